#include "network/socket/tcpsocket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <list>

#include "network/reactor/channelreactor.h"
#include "network/socket/uri.h"
#include "support/eventually.h"

using namespace KeloBase;

namespace {

constexpr const char* LOOPBACK = "127.0.0.1";
constexpr int PATIENCE_MS = 20000;

struct Listener {
    explicit Listener(int backlog = 5) {
        EXPECT_TRUE(socket.open() && socket.bind(LOOPBACK, 0) && socket.listen(backlog));
    }
    int port() const { return socket.get_local().port; }

    bool join(TcpSocket& client, TcpSocket& served) {
        return client.open() && client.connect(LOOPBACK, port()) && socket.recv_avaliable(PATIENCE_MS) > 0 &&
               served.open(socket.accept());
    }

    TcpSocket socket;
};

// A port that is taken, and on which nobody listens.
int bind_anywhere(TcpSocket& socket) {
    EXPECT_TRUE(socket.open() && socket.set_option(SOL_SOCKET, SO_REUSEADDR, 0) && socket.bind(LOOPBACK, 0));
    socket.get_pair_name();
    return socket.get_local().port;
}

bool has_no_delay(const TcpSocket& socket) {
    int value = 0;
    socklen_t size = sizeof value;
    return socket.get_option(IPPROTO_TCP, TCP_NODELAY, &value, &size) && value != 0;
}

}  // namespace

TEST(Uri, ReadsWhatIsThere) {
    const struct {
        const char *text, *protocol, *host;
        int port;
        const char* path;
    } cases[] = {
        {"tcp://127.0.0.1:6500", "tcp", "127.0.0.1", 6500, ""},
        {"udp://host:1/a/b:c", "udp", "host", 1, "a/b:c"},
        {"tcp://host/x:5", "tcp", "host", 0, "x:5"},
        {"tcp://host", "tcp", "host", 0, ""},
        {"tcp://host:", "tcp", "host", 0, ""},
        {"tcp://host:http", "tcp", "host", 0, ""},
        {"tcp://host:0100x", "tcp", "host", 100, ""},
        {"tcp://host:70000", "tcp", "host", 70000, ""},
        {"tcp://host:4294967376", "tcp", "host", INT_MAX, ""},
        {"tcp://:5", "tcp", "", 5, ""},
        {"tcp:/host:5", "tcp", "", 0, ""},
        {"host:123", "host", "", 0, ""},
        {"tcp", "tcp", "", 0, ""},
        {"", "", "", 0, ""},
        {nullptr, "", "", 0, ""},
    };
    for (const auto& [text, protocol, host, port, path] : cases) {
        const Uri uri(text);
        EXPECT_EQ(uri.get_protocol(), protocol) << text;
        EXPECT_EQ(uri.get_host(), host) << text;
        EXPECT_EQ(uri.get_port(), port) << text;
        EXPECT_EQ(uri.get_path(), path) << text;
    }
}

TEST(TcpSocket, ConnectsAndCarriesBytes) {
    Listener listener;
    EXPECT_EQ(listener.socket.accept(), 0);
    TcpSocket client;
    TcpSocket served;
    ASSERT_TRUE(listener.join(client, served));
    EXPECT_EQ(client.get_peer(), (Endpoint{LOOPBACK, listener.port()}));
    EXPECT_EQ(client.get_local(), served.get_peer());
    EXPECT_TRUE(has_no_delay(client) && has_no_delay(served));
    EXPECT_EQ(fcntl(client.get_fd(), F_GETFL) & O_NONBLOCK, 0);

    char bytes[8] = {};
    EXPECT_EQ(served.recv(bytes, sizeof bytes), -1);
    EXPECT_EQ(errno, EAGAIN);
    EXPECT_EQ(client.send("abc", 3), 3);
    ASSERT_GT(served.recv_avaliable(PATIENCE_MS), 0);
    EXPECT_EQ(served.recv(bytes, sizeof bytes), 3);
    EXPECT_STREQ(bytes, "abc");
}

TEST(TcpSocket, ABrokenConnectionIsAnErrorAndNoSignal) {
    Listener listener;
    TcpSocket client;
    TcpSocket served;
    ASSERT_TRUE(listener.join(client, served));
    served.close();
    EXPECT_TRUE(eventually([&] { return client.send("x", 1) < 0 && errno == EPIPE; }));
}

TEST(TcpSocket, AnAddressIsFourDecimalNumbers) {
    const std::pair<const char*, const char*> cases[] = {
        {"10.0.0.8", "10.0.0.8"}, {"010.000.000.008", "10.0.0.8"}, {"10.0.0.8\r", "10.0.0.8"}};
    for (const auto& [text, meant] : cases) {
        const auto address = make_address(text, 1);
        ASSERT_TRUE(address) << text;
        EXPECT_EQ(address->sin_addr.s_addr, inet_addr(meant)) << text;
    }
    for (const char* text :
         {"10.0.5", "0x10.0.0.8", "10.0.0.8.1", "10.0.0.8x", "10.0.0.256", "1000.0.0.8", "host", ""}) {
        EXPECT_FALSE(make_address(text, 1)) << text;
    }
}

TEST(TcpSocket, AFailedConnectCloses) {
    Listener listener;
    TcpSocket unserved;
    const struct {
        const char* host;
        int port;
    } cases[] = {
        {LOOPBACK, bind_anywhere(unserved)},
        {LOOPBACK, listener.port() + 65536},
        {LOOPBACK, listener.port() - 65536},
        {LOOPBACK, 0},
        {"localhost", listener.port()},
        {"127.0.0.256", listener.port()},
        {"", listener.port()},
        {nullptr, listener.port()},
    };
    for (const auto& [host, port] : cases) {
        TcpSocket client;
        ASSERT_TRUE(client.open());
        EXPECT_FALSE(client.connect(host, port)) << testing::PrintToString(host) << " " << port;
        EXPECT_FALSE(client.is_valid());
    }
    EXPECT_EQ(listener.socket.accept(), 0);
}

TEST(TcpSocket, AConnectionWithItselfIsNone) {
    TcpSocket socket;
    EXPECT_FALSE(socket.connect(LOOPBACK, bind_anywhere(socket)));
    EXPECT_FALSE(socket.is_valid());
}

TEST(TcpSocket, GivesUpAConnectThatIsNotAnswered) {
    Listener listener(0);
    std::list<TcpSocket> clients;
    do {
        ASSERT_LT(clients.size(), 10u) << "the listener's queue never fills";
        ASSERT_TRUE(clients.emplace_back().open());
    } while (clients.back().connect(LOOPBACK, listener.port()));
    EXPECT_FALSE(clients.back().is_valid());
}

TEST(TcpSocket, SignalsNeitherEndAWaitNorProlongItForEver) {
    std::signal(SIGUSR1, [](int) {});
    Listener listener;
    std::jthread nuisance([waiter = pthread_self()](std::stop_token stop) {
        for (; !stop.stop_requested(); Thread::sleep(1)) pthread_kill(waiter, SIGUSR1);
    });
    EXPECT_EQ(listener.socket.recv_avaliable(50), 0);
}

TEST(TcpSocket, WithoutADescriptorEverythingFails) {
    TcpSocket socket;
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{0, usual.rlim_max};
    ASSERT_TRUE(socket.open());
    setrlimit(RLIMIT_NOFILE, &none);
    const bool opened = socket.open();
    setrlimit(RLIMIT_NOFILE, &usual);

    EXPECT_FALSE(opened);
    EXPECT_EQ(socket.get_fd(), 0);
    char byte = 0;
    EXPECT_LT(socket.send(&byte, 1), 0);
    EXPECT_LT(socket.recv(&byte, 1), 0);
    EXPECT_LT(socket.recv_avaliable(0), 0);
    EXPECT_FALSE(socket.connect(LOOPBACK, Listener().port()));
}

TEST(Descriptors, AForkedChildKeepsNoConnectionAlive) {
    Listener listener;
    TcpSocket client;
    TcpSocket served;
    ASSERT_TRUE(listener.join(client, served));
    const pid_t child = fork();
    if (child == 0) {
        client.send("order", 5);
        pause();
    }
    ASSERT_GT(child, 0);
    client.close();
    char byte;
    EXPECT_TRUE(served.recv_avaliable(PATIENCE_MS) > 0 && served.recv(&byte, 1) == 0);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST(Descriptors, AForkIsNoPointOfCancellation) {
    int status = 0;
    std::thread([&] {
        pthread_cancel(pthread_self());
        const pid_t child = fork();
        if (child == 0) _exit(7);
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
        waitpid(child, &status, 0);
    }).join();
    EXPECT_EQ(WEXITSTATUS(status), 7);
}

TEST(Descriptors, AClosedStandardStreamIsNotTaken) {
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        const int kept = dup(stream);
        close(stream);
        bool joined, taken;
        {
            Listener listener;
            TcpSocket client;
            TcpSocket served;
            joined = listener.join(client, served);
            const ChannelReactor reactor(nullptr, 0);
            taken = fcntl(stream, F_GETFD) != -1;
        }
        dup2(kept, stream);
        close(kept);
        EXPECT_TRUE(joined && !taken) << stream;
    }
}
