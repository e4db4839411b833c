#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "network/tcp/tcpvazuclientsession.h"
#include "network/tcp/tcpvazuserversession.h"
#include "support/eventually.h"
#include "support/textflows.h"

using namespace KeloBase;

namespace {

constexpr const char* LOOPBACK = "127.0.0.1";
constexpr std::uint16_t NEWS = 3;

// One end of a connection, with dialog flows of its own.
struct End : VazuClientSession {
    explicit End(ChannelReactor* reactor) : VazuClientSession(reactor) {
        session->publish(&outgoing);
        session->subscribe(&incoming);
    }

    void on_connected() override { ++connections; }
    void on_disconnected(int reason) override { last_reason = reason; }
    void on_wrong_connect() override {}
    VazuChannel* get_channel() override { return session->get_channel(); }

    VazuFlow outgoing{VAZU_DIALOG_SUBJECT};
    VazuFlow incoming{VAZU_DIALOG_SUBJECT};
    VazuFlowWriter writer{&outgoing};
    std::atomic<int> connections{0};
    std::atomic<int> last_reason{1};
    std::optional<TcpVazuClientSession> session{std::in_place, reactor_, this};
};

struct Client : End {
    Client(ChannelReactor* reactor, int port, int news_count = 0)
        : End(reactor), news(NEWS, 4096, 4096, nullptr, news_count, false) {
        session->subscribe(&news);
        reactor->call([&] { session->open(LOOPBACK, port); });
    }
    ~Client() override { session.reset(); }

    VazuFlow news;
    VazuFlowReader news_reader{&news};
    VazuFlowReader answers{&incoming};
};

// Answers every request with its text and an exclamation mark.
struct Echo : End, Handler {
    Echo(ChannelReactor* reactor, int fd, std::atomic<int>& count) : End(reactor), alive(count) {
        ++alive;
        session->open(fd);
    }
    ~Echo() override {
        reactor_->free_handler(this);
        session.reset();
        --alive;
    }

    void on_created() override { reactor_->append_handler(this); }
    bool on_handle() override {
        const Texts texts = read_packages(requests);
        for (const std::string& text : texts) put_package(writer, text + "!");
        return !texts.empty();
    }

    std::atomic<int>& alive;
    VazuFlowReader requests{&incoming, reactor_};
};

struct Upper : VazuServerSession {
    using VazuServerSession::VazuServerSession;

    VazuClientSession* create_client_session(int fd) override {
        return echoes ? new Echo(reactor_, fd, alive) : nullptr;
    }
    void on_client_created(VazuClientSession* /*session*/) override {
        on_client();
        ++clients;
    }

    bool echoes = true;
    std::function<void()> on_client = [] {};
    std::atomic<int> clients{0};
    std::atomic<int> alive{0};
};

// Waits until `count` packages have come.
Texts receive(VazuFlowReader& reader, std::size_t count) {
    EXPECT_TRUE(eventually([&] { return reader.backlog() >= count; }));
    return read_packages(reader);
}

class TcpServer : public testing::Test {
protected:
    TcpServer() {
        server_reactor.create();
        client_reactor.create();
    }

    // The port, or 0.
    int open(TcpVazuServerSession& session, int port = 0) {
        server_reactor.call(
            [&] { port = session.open(LOOPBACK, port) ? session.get_channel()->get_socket()->get_local().port : 0; });
        return port;
    }

    ChannelReactor server_reactor{nullptr, 150};
    ChannelReactor client_reactor{nullptr, 150};
    VazuFlow news{NEWS, 4096, 4096, nullptr, 0, false};
    VazuFlowWriter news_writer{&news};
    Upper upper{&server_reactor};
    TcpVazuServerSession server{&server_reactor, &upper};
};

}  // namespace

TEST_F(TcpServer, AnswersEachClientAndSendsAllTheNewsTheyLack) {
    put_package(news_writer, "one");
    put_package(news_writer, "two");
    server.publish(&news);
    const int port = open(server);
    Client first(&client_reactor, port);
    Client second(&client_reactor, port, 1);
    second.get_channel()->set_encrypt(true);

    for (Client* client : {&first, &second}) {
        Texts expected;
        for (std::size_t i = 0; i < 1000; ++i) {
            const std::string text(i * 4, client == &first ? 'f' : 's');
            put_package(client->writer, text);
            expected.push_back(text + "!");
        }
        EXPECT_TRUE(receive(client->answers, expected.size()) == expected);
    }
    put_package(news_writer, "three");
    EXPECT_EQ(receive(first.news_reader, 3), (Texts{"one", "two", "three"}));
    EXPECT_EQ(receive(second.news_reader, 2), (Texts{"two", "three"}));
}

TEST_F(TcpServer, APlainSessionServesWhereNobodyMakesAnother) {
    upper.echoes = false;
    put_package(news_writer, "one");
    for (VazuServerSession* above : std::initializer_list<VazuServerSession*>{nullptr, &upper}) {
        VazuFlow requests(VAZU_DIALOG_SUBJECT);
        VazuFlowReader reader(&requests);
        TcpVazuServerSession plain(&server_reactor, above);
        plain.publish(&news);
        plain.subscribe(&requests);
        Client client(&client_reactor, open(plain));
        put_package(client.writer, "hello");
        EXPECT_EQ(receive(reader, 1), Texts{"hello"});
        EXPECT_EQ(receive(client.news_reader, 1), Texts{"one"});
    }
    EXPECT_EQ(upper.clients, 1);
}

TEST_F(TcpServer, DeletesTheSessionOfAClientThatLeftAndNoOther) {
    const int port = open(server);
    Client staying(&client_reactor, port);
    {
        Client leaving(&client_reactor, port);
        ASSERT_TRUE(eventually([&] { return upper.alive == 2; }));
    }
    EXPECT_TRUE(eventually([&] { return upper.alive == 1; }));
    put_package(staying.writer, "still here");
    EXPECT_EQ(receive(staying.answers, 1), Texts{"still here!"});
    EXPECT_EQ(staying.connections, 1);
}

TEST_F(TcpServer, AClientResumesAfterTheServerWasClosedAndOpenedAgain) {
    server.publish(&news);
    const int port = open(server);
    Client client(&client_reactor, port);
    put_package(news_writer, "one");
    put_package(client.writer, "a");
    EXPECT_EQ(receive(client.news_reader, 1), Texts{"one"});
    EXPECT_EQ(receive(client.answers, 1), Texts{"a!"});

    server_reactor.call([&] {
        server.close(CLOSE_ASKED);
        EXPECT_EQ(upper.alive, 0);
        EXPECT_EQ(open(server, port), port);
    });
    put_package(news_writer, "two");
    ASSERT_TRUE(eventually([&] { return client.connections == 2; }));
    EXPECT_LT(client.last_reason, 0);
    put_package(client.writer, "b");
    EXPECT_EQ(receive(client.news_reader, 1), Texts{"two"});
    EXPECT_EQ(receive(client.answers, 1), Texts{"b!"});
}

TEST_F(TcpServer, MayBeClosedWhileItAnnouncesAClient) {
    upper.on_client = [&] { server.close(CLOSE_ASKED); };
    Client client(&client_reactor, open(server));
    ASSERT_TRUE(eventually([&] { return upper.clients == 1; }));
    EXPECT_EQ(upper.alive, 0);
}

TEST_F(TcpServer, CannotOpenAPortThatIsServed) {
    TcpVazuServerSession second(&server_reactor, nullptr);
    EXPECT_EQ(open(second, open(server)), 0);
    EXPECT_EQ(second.get_channel()->get_fd(), 0);
}
