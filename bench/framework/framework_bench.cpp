// The messaging framework beside the raw socket. Give section names to run only those.

#include <time.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "front/server.h"
#include "measure.h"
#include "network/tcp/tcpvazuclientsession.h"
#include "protocol/vazuflowreader.h"
#include "protocol/vazuflowwriter.h"
#include "rawsocket.h"
#include "support/eventually.h"

using namespace KeloBase;
using namespace bench;

namespace {

constexpr std::size_t PACKAGE_SIZE = 200;
constexpr std::uint16_t RECORD_SIZE = PACKAGE_SIZE - 3 * front::HEADER_SIZE;
constexpr std::size_t MILLION = 1'000'000;

void* begin_package(VazuFlowWriter& writer) {
    void* record = writer.alloc_node(1)->append(1, RECORD_SIZE);
    require(record, "room for a record");
    return std::memset(record, 0, RECORD_SIZE);
}

struct EchoServer : front::Server {
    EchoServer(bool spin, bool echo) : Server({spin, SERVER_CPU}) {
        record(false);
        if (!echo) return;
        on_package([this](const front::Package& package) {
            if (package.is_data()) publish(front::DIALOG, package.body);
        });
    }
};

/// A connected session, written to and read from by the calling thread.
struct Client {
    Client(front::Server& server, bool spin)
        : reactor(nullptr, spin ? ChannelReactor::FOREVER : 150), session(&reactor, nullptr) {
        session.publish(&requests);
        session.subscribe(&answers);
        reactor.create();
        reactor.call([&] {
            pin(IO_CPU);
            session.open(front::LOOPBACK, server.port());
        });
        require(server.wait_subscribed(front::DIALOG), "connection");
    }

    void write() {
        begin_package(writer);
        writer.commit_node();
    }

    double trip() {
        const double start = now();
        write();
        while (!reader.read()) cpu_relax();
        return now() - start;
    }

    VazuFlow requests{VAZU_DIALOG_SUBJECT};
    VazuFlow answers{VAZU_DIALOG_SUBJECT};
    VazuFlowWriter writer{&requests};
    VazuFlowReader reader{&answers};
    ChannelReactor reactor;
    TcpVazuClientSession session;
};

void round_trips(const Rhythm& rhythm, const char* p50_goal, const char* p99_goal) {
    Samples ours;
    Samples raw;
    for (int round = 0; round < rhythm.rounds; ++round) {
        raw_ping_pong(rhythm, PACKAGE_SIZE, PACKAGE_SIZE, raw);
        EchoServer server(rhythm.spin, true);
        Client client(server, rhythm.spin);
        rhythm.play(ours, [&] { return client.trip(); });
    }
    compare_round_trips(ours, raw, p50_goal, p99_goal);
}

void stream() {
    const front::Bytes body = front::root(1, front::leaf(1, front::zeros(RECORD_SIZE)));
    Samples rates;
    Samples ratios;
    for (int pair = 0; pair < 10; ++pair) {
        EchoServer server(true, false);
        const double raw = raw_stream(server, body, MILLION);
        require(server.wait_closed(), "the raw socket's end");
        Client client(server, true);
        const double start = now();
        for (std::size_t i = 0; i < MILLION; ++i) client.write();
        while (server.data_count() < 2 * MILLION) cpu_relax();
        const double rate = MILLION / (now() - start);
        rates.add(rate);
        ratios.add(rate / raw);
    }
    print("packages, median", rates.percentile(50), "M/s");
    print("against the raw socket, median", ratios.percentile(50), "x", ">= 0.9");
}

void hand_over() {
    constexpr int COUNT = 200'000;
    VazuFlow flow(VAZU_DIALOG_SUBJECT);
    VazuFlowReader reader(&flow);
    Samples times(COUNT);
    std::atomic<int> taken{0};
    std::thread other([&] {
        pin(IO_CPU);
        for (int i = 1; i <= COUNT; ++i) {
            VazuNode::Header* root;
            while (!(root = reader.read())) cpu_relax();
            double start;
            std::memcpy(&start, VazuNode::Iterator(root).next()->content(), sizeof start);
            times.add(now() - start);
            taken = i;
        }
    });
    VazuFlowWriter writer(&flow);
    for (int i = 1; i <= COUNT; ++i) {
        void* record = begin_package(writer);
        const double start = now();
        std::memcpy(record, &start, sizeof start);
        writer.commit_node();
        while (taken != i) cpu_relax();
    }
    other.join();
    print("commit to read, p50", times.percentile(50), "us", "< 0.5");
}

void write_calls() {
    EchoServer server(true, false);
    Client client(server, true);
    Samples times(MILLION);
    for (std::size_t i = 0; i < MILLION; ++i) {
        const double start = now();
        client.write();
        times.add(now() - start);
    }
    print("a million in a row, p50", times.percentile(50), "us");
    print("p99.9", times.percentile(99.9), "us");
    print("p99.99", times.percentile(99.99), "us");
    print("longest, interrupts included", times.percentile(100), "us");
}

void idle() {
    EchoServer server(false, true);
    const double before = resident_kib();
    Client client(server, false);
    client.trip();
    print("resident", resident_kib() - before, "KiB", "< 1024");

    const auto processor_time = [&] {
        timespec time;
        client.reactor.call([&] { clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time); });
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
    };
    const double start = processor_time();
    Thread::sleep(5000);
    print("of a core", (processor_time() - start) / 5 * 100, "%", "< 1");
}

// Last, because it takes the clock over.
void reconnections() {
    Clock::advance(0);
    EchoServer server(false, true);
    Client client(server, false);
    double after_ten = 0;
    for (int i = 1; i <= 1000; ++i) {
        server.cut();
        require(eventually([&] { return client.answers.get_run() == i; }), "the loss");
        Clock::advance(SECOND);
        require(server.wait_accepted(i + 1), "the next connection");
        client.trip();
        if (i == 10) after_ten = resident_kib();
    }
    print("resident after 1,000, beyond that after ten", resident_kib() - after_ten, "KiB", "< 512");
}

}  // namespace

int main(int argc, char** argv) {
    return run_sections(argc, argv,
                        {
                            {"idle", idle},
                            {"spinning", [] { round_trips(SPINNING, "<= 1.2", "<= 1.5"); }},
                            {"sleeping", [] { round_trips(SLEEPING, "<= 1.5", ""); }},
                            {"stream", stream},
                            {"hand-over", hand_over},
                            {"write-calls", write_calls},
                            {"reconnections", reconnections},
                        });
}
