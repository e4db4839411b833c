// A day of xmdapi in a few minutes: 100 million records and 1,000 reconnections, and the memory that they leave behind.
// Give section names to run only those.

#include "base/clock.h"
#include "feeds.h"
#include "support/ownnetwork.h"

using namespace bench;
using KeloBase::Clock;
using KeloBase::SECOND;

namespace {

constexpr int CONNECTIONS = 1'000;
constexpr long long RECORDS_EACH = 100'000;

/// `is_read` tells that the library has taken in what was sent, `lose` ends the connection, `meanwhile` helps it back.
void day(Customer& customer, const long long& sent, long long step, auto send, auto is_read, auto lose,
         auto meanwhile) {
    const auto await = [&](long long count) {
        const double limit = now() + 10e6;
        while (customer.heard < count) require(now() < limit, "every record");
    };
    double after_first_million = 0;
    for (int connection = 1; connection <= CONNECTIONS; ++connection) {
        for (long long done = 0; done < RECORDS_EACH; done += step) {
            send(step);
            await(sent - step);
        }
        await(sent);
        if (connection * RECORDS_EACH == 1'000'000) after_first_million = resident_kib();
        lose();
        require(eventually([&] { return meanwhile(), customer.subscriptions > connection; }), "login");
    }
    const double in_the_evening = resident_kib();
    print("more than after the first million", in_the_evening - after_first_million, "KiB", "< 512");

    customer.held = true;
    for (long long done = 0; done < 500'000; done += step) {
        send(step);
        require(eventually(is_read), "the library reads on");
    }
    const double peak = resident_kib();
    customer.held = false;
    await(sent);
    print("a backlog of half a million", peak - in_the_evening, "KiB");
    print("when it is worked off", resident_kib() - in_the_evening, "KiB", "<= 10240");
    require(customer.disordered == 0, "the order");
}

void tcp() {
    FrontFeed feed;
    Customer customer(feed);
    day(
        customer, feed.sent, 500, [&](long long count) { feed.publish(count); },
        [&] { return feed.tcp().unsent() == 0; }, [&] { feed.tcp().cut(); },
        [&] {
            if (feed.tcp().connected() == 0) Clock::advance(SECOND / 10);
        });
}

void multicast() {
    GroupFeed feed;
    Customer customer(feed);
    day(
        customer, feed.sent, 100, [&](long long count) { feed.flood(count); }, [&] { return feed.is_read(); },
        [&] { require(eventually([&] { return Clock::advance(SECOND), !customer.connected; }), "silence"); },
        [&] {
            if (!customer.connected) Clock::advance(SECOND / 10);
            feed.send_heartbeat();
        });
}

}  // namespace

int main(int argc, char** argv) {
    if (!enter_own_network()) std::puts("No network of its own: the floods share the host's loopback interface.");
    Clock::advance(0);
    return run_sections(argc, argv, {{"tcp", tcp}, {"multicast", multicast}});
}
