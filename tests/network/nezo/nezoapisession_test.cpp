#include "network/nezo/nezoapisession.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <memory>
#include <thread>

#include "base/text.h"
#include "front/nameserver.h"
#include "support/eventually.h"

namespace {

using namespace KeloBase;
using namespace std::chrono_literals;
using front::Bytes;
using front::DIALOG;
using front::NameServer;
using Door = front::Server::Door;
using Events = std::vector<int>;

constexpr int DISCONNECTED = 10199, CONNECT_FAILED = 10299, ANSWER = 10300, DONE = 10301;
constexpr const char* FRONT = "tcp://127.0.0.1:6500";

Bytes answer_package(front::View text, std::uint32_t number = 1, int flow = DIALOG) {
    return front::package(flow, number, NameServer::answer_body(text));
}

// The fixture is the API.
class Nezo : public testing::Test, public Handler {
protected:
    Nezo() { api.create(); }
    ~Nezo() override {
        api.call([&] { session.reset(); });
    }

    int on_event(int code, void* param) override {
        heard.push_back(code);
        if (code == ANSWER) answer = static_cast<const char*>(param);
        if (code == DONE && deletes_when_done) session.reset();
        return 0;
    }

    /// A new session, at its first connect.
    void start(const char* host, int port) {
        NezoUserInfo identity;
        std::memset(&identity, 'x', sizeof identity);
        set_text(identity.NezoEnvID, "env");
        if (session) session->stop();  // its last events run before the call
        api.call([&] {
            session.reset();
            heard.clear();
            Clock::advance(0);
            session = std::make_unique<NezoApiSession>(host, port, &identity, &api, this, 0x0111,
                                                       NetworkProfile{.nezo_field_id = 0x116E, .nezo_version = 2});
            EXPECT_EQ(session->start(), 1);
        });
        Clock::advance(SECOND);
    }
    void start() { start(front::LOOPBACK, names.port()); }

    /// A new session whose request the server has got.
    void start_and_ask() {
        const std::size_t before = tcp.data_count();
        start();
        ASSERT_TRUE(tcp.wait_data(before + 1));
    }

    /// All events so far, once `code` is among them so many times.
    Events events_until(int code, long times = 1) {
        Events copy;
        EXPECT_TRUE(eventually([&] {
            api.call([&] { copy = heard; });
            return std::ranges::count(copy, code) >= times;
        })) << code;
        return copy;
    }

    NameServer names;
    front::Server& tcp = names.tcp();
    ChannelReactor api{nullptr, 0};
    Events heard;
    std::string answer;
    bool deletes_when_done = false;
    std::unique_ptr<NezoApiSession> session;
};

TEST_F(Nezo, AsksWithItsIdentityAndHandsTheAnswerOver) {
    deletes_when_done = true;
    names.answer_with(FRONT);
    start();
    EXPECT_EQ(events_until(DONE), (Events{ANSWER, DONE}));
    EXPECT_EQ(answer, FRONT);
    EXPECT_TRUE(tcp.wait_closed());

    Bytes identity = front::zeros(124);
    front::put<std::int16_t>(identity, 0, 2);
    front::put_text(identity, 2, 13, "env");
    for (const auto& [offset, size] : {std::pair{15u, 11u}, {26u, 16u}, {42u, 16u}, {58u, 65u}}) {
        front::put_text(identity, offset, size, Bytes(size - 1, 'x'));
    }
    const std::vector<front::Package> got = tcp.received();
    ASSERT_EQ(got.size(), 2u);
    EXPECT_TRUE(got[0].scrambled && got[1].scrambled);
    EXPECT_EQ(front::package(got[0].flow, got[0].number, got[0].body), front::subscribe_request(DIALOG, 0));
    EXPECT_EQ(front::package(got[1].flow, got[1].number, got[1].body),
              front::package(DIALOG, 1, front::root(0x0111, front::leaf(0x116E, identity))));
}

TEST_F(Nezo, TheAnswerIsBoundedByItsBodyInWhateverPiecesItComes) {
    const std::string longest(4088, 'a');
    const std::pair<Bytes, std::string> cases[] = {
        {front::heartbeat() + front::scrambled(answer_package(FRONT)), FRONT},
        {answer_package(FRONT, 1, front::PUBLIC), FRONT},
        {front::package(DIALOG, 1, front::root(0, "open end")) + "more text", "open end"},
        {front::package(DIALOG, 1, front::root(0)) + "more text", ""},
        {front::package(DIALOG, 1, front::root(0, longest)) + "more text", longest},
    };
    for (const auto& [bytes, text] : cases) {
        for (std::size_t piece : {std::size_t{0}, bytes.size() / 40 + 1}) {
            tcp.split(piece, 100us);
            start_and_ask();
            tcp.send(bytes);
            EXPECT_EQ(events_until(DONE), (Events{ANSWER, DONE}));
            EXPECT_EQ(answer, text);
        }
    }
}

TEST_F(Nezo, ABadPackageOrALostConnectionIsReportedAndTheSameIsAskedAgain) {
    const auto sending = [&](Bytes bytes) { return [this, bytes] { tcp.send(bytes); }; };
    const std::function<void()> faults[] = {
        sending(answer_package(FRONT, 2)),
        sending(front::package(DIALOG, 1, "7 bytes")),
        sending(front::header(4097, DIALOG, 1)),
        sending(front::header(0, 0, 1)),
        sending(front::subscribe_request(front::PRIVATE, 0)),
        [&] { tcp.reset(); },
        [&] {
            tcp.cut_after(20);
            names.answer(FRONT);
        },
    };
    start_and_ask();
    long lost = 0;
    for (const auto& fault : faults) {
        fault();
        events_until(DISCONNECTED, ++lost);
        Clock::advance(SECOND);
        ASSERT_TRUE(tcp.wait_data(static_cast<std::size_t>(lost) + 1));
        EXPECT_EQ(tcp.data().back().body, tcp.data().front().body);
    }
    names.answer(FRONT);
    EXPECT_EQ(events_until(DONE).size(), std::size(faults) + 2);
    EXPECT_EQ(answer, FRONT);
}

TEST_F(Nezo, EverySubscribeRequestIsAnsweredAlsoThroughAFullSocket) {
    constexpr std::size_t ASKS = 100'000;  // 15 MB of requests
    start_and_ask();
    tcp.record(false);
    tcp.deafen(true);
    Bytes asks;
    for (std::size_t each = 0; each < ASKS; ++each) asks += front::subscribe_request(DIALOG, 0);
    tcp.send(asks + answer_package(FRONT));
    EXPECT_EQ(events_until(DONE), (Events{ANSWER, DONE}));
    tcp.deafen(false);
    EXPECT_TRUE(tcp.wait_data(ASKS + 1, 120s));
}

TEST_F(Nezo, AfterTheAnswerNothingIsHeededAndNothingIsTriedAgain) {
    start_and_ask();
    tcp.send(answer_package(FRONT) + answer_package("second") + front::junk(50'000));
    events_until(DONE);
    tcp.ask(DIALOG, 0);
    tcp.cut();
    EXPECT_EQ(events_until(DISCONNECTED), (Events{ANSWER, DONE, DISCONNECTED}));
    Clock::advance(2 * SECOND);
    EXPECT_FALSE(tcp.wait_accepted(2, 50ms));
    EXPECT_EQ(tcp.data_count(), 1u);
}

TEST_F(Nezo, EveryFailedConnectIsReportedUntilAnotherAddressServes) {
    front::Server refusing, stalling;
    refusing.door(Door::REFUSE);
    stalling.door(Door::STALL);
    names.answer_with(FRONT);
    const std::pair<const char*, int> addresses[] = {
        {front::LOOPBACK, refusing.port()},
        {front::LOOPBACK, stalling.port()},
        {front::LOOPBACK, names.port() + 65536},
        {"no address", names.port()},
    };
    const auto after_some_seconds = [&](int code, long times) {
        return eventually([&] {
            Clock::advance(100 * MILLISECOND);
            long count = 0;
            api.call([&] { count = std::ranges::count(heard, code); });
            return count >= times;
        });
    };
    for (const auto& [host, port] : addresses) {
        start(host, port);
        ASSERT_TRUE(after_some_seconds(CONNECT_FAILED, 3)) << host << ":" << port;
        session->set_connect_string(front::LOOPBACK, names.port());
        ASSERT_TRUE(after_some_seconds(DONE, 1));
        Events events = events_until(DONE);
        std::erase(events, CONNECT_FAILED);
        EXPECT_EQ(events, (Events{ANSWER, DONE}));
    }
}

TEST_F(Nezo, ASilentServerIsWaitedForWithoutEndAndWithoutWork) {
    start_and_ask();
    Clock::advance(3600 * SECOND);
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(300ms);
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10);
    names.answer(FRONT);
    EXPECT_EQ(events_until(DONE), (Events{ANSWER, DONE}));
}

TEST_F(Nezo, ItNeverWaitsForAnApiThatIsBusy) {
    start_and_ask();
    api.call([&] {
        // The second request shows that the session has read these bytes.
        tcp.send(front::subscribe_request(DIALOG, 0) + answer_package(FRONT) + answer_package("second"));
        EXPECT_TRUE(tcp.wait_data(2));
        session->stop();
    });
    EXPECT_EQ(events_until(DONE), (Events{ANSWER, DONE}));
    EXPECT_EQ(answer, FRONT);
}

TEST_F(Nezo, ItMayBeDeletedAtAnyMoment) {
    names.answer_with(FRONT);
    tcp.split(5, 100us);
    for (Door door : {Door::OPEN, Door::ACCEPT_AND_CLOSE, Door::REFUSE, Door::STALL}) {
        tcp.door(door);
        for (auto time = 0us; time < 4ms; time += 100us) {
            start();  // deletes the one before
            std::this_thread::sleep_for(time);
        }
    }
    session->stop();
    EXPECT_TRUE(tcp.wait_closed());
}

}  // namespace
