// Whatever a reactor drives may be removed and deleted at any moment.

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <tuple>

#include "network/reactor/channelreactor.h"
#include "support/eventually.h"

using namespace KeloBase;

namespace {

enum Kind { TIMER, HANDLER, SENDER, RECEIVER };
const char* const KINDS[] = {"Timer", "Handler", "Sender", "Receiver"};

enum Moment {
    WHILE_ITS_APPEND_IS_QUEUED,
    IN_ITS_OWN_TURN,
    IN_THE_TURN_BEFORE,
    IN_THE_TURN_AFTER,
    FROM_ANOTHER_THREAD,
    BEFORE_THE_START,
    AFTER_THE_END,
};
const char* const MOMENTS[] = {"WhileItsAppendIsQueued", "InItsOwnTurn",   "InTheTurnBefore", "InTheTurnAfter",
                               "FromAnotherThread",      "BeforeTheStart", "AfterTheEnd"};

// Has a turn in every pass, in the way of its kind. A turn that returns false has deleted the member, which then
// answers so that the reactor would have to touch it again.
class Member : Handler, Channel {
public:
    Member(ChannelReactor& reactor, Kind kind, const std::function<bool()>& turn)
        : reactor_(reactor), kind_(kind), turn_(turn), informer_(&reactor, this) {
        if (kind == RECEIVER) descriptor_.send();
        if (kind == TIMER) timer_ = reactor.append_timer(1, 0, true, this);
        if (kind == HANDLER) reactor.append_handler(this);
        if (kind >= SENDER) reactor.append_channel(this);
    }

    ~Member() override {
        // The second removal finds nothing, and must leave the others listed.
        for (int i = 0; i < 2; ++i) {
            if (kind_ == TIMER) reactor_.free_timer(timer_);
            if (kind_ == HANDLER) reactor_.free_handler(this);
            if (kind_ >= SENDER) reactor_.delete_channel(this);
        }
    }

private:
    bool on_timer(int /*id*/) override { return turn_(); }
    bool on_handle() override { return turn_(); }
    int send() override { return kind_ == SENDER && turn_() ? SEND_BUSY : SEND_IDLE; }
    int recv() override { return turn_(); }
    int get_fd() override { return descriptor_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override { descriptor_.get_fd(read_fd, write_fd); }

    ChannelReactor& reactor_;
    const Kind kind_;
    const std::function<bool()>& turn_;
    HandlerInformer informer_;
    InformChannel descriptor_;
    Timer* timer_ = nullptr;
};

class Removal : public testing::TestWithParam<std::tuple<Kind, Moment>> {};

}  // namespace

TEST_P(Removal, EndsItsTurnsAndSparesTheOthers) {
    const Kind kind = std::get<0>(GetParam());
    const Moment moment = std::get<1>(GetParam());
    ChannelReactor reactor(nullptr, 150);
    std::unique_ptr<Member> victim;
    std::atomic<bool> removed{false};
    std::atomic<int> turns[3] = {};

    const auto remove = [&] {
        victim.reset();
        removed = true;
    };
    const std::function<bool()> turn_before = [&] {
        if (++turns[0] == 3 && moment == IN_THE_TURN_BEFORE) remove();
        return true;
    };
    const std::function<bool()> own_turn = [&] {
        EXPECT_FALSE(removed);
        if (++turns[1] == 3 && moment == IN_ITS_OWN_TURN) remove();
        return !removed;
    };
    const std::function<bool()> turn_after = [&] {
        if (++turns[2] == 3 && moment == IN_THE_TURN_AFTER) remove();
        return true;
    };

    std::unique_ptr<Member> before;
    std::unique_ptr<Member> after;
    if (moment != BEFORE_THE_START) reactor.create();
    reactor.call([&] {
        before = std::make_unique<Member>(reactor, kind, turn_before);
        victim = std::make_unique<Member>(reactor, kind, own_turn);
        after = std::make_unique<Member>(reactor, kind, turn_after);
        if (moment == WHILE_ITS_APPEND_IS_QUEUED) remove();
    });
    if (moment == FROM_ANOTHER_THREAD || moment == AFTER_THE_END) {
        EXPECT_TRUE(eventually([&] { return turns[1] > 0; }));
    }
    if (moment == AFTER_THE_END) {
        reactor.stop();
        reactor.join();
    }
    if (moment >= FROM_ANOTHER_THREAD) remove();
    if (moment >= BEFORE_THE_START) reactor.create();

    ASSERT_TRUE(eventually([&] { return removed.load(); }));
    const int goal = std::max(turns[0].load(), turns[2].load()) + 5;
    EXPECT_TRUE(eventually([&] { return turns[0] > goal && turns[2] > goal; }));
}

INSTANTIATE_TEST_SUITE_P(
    Reactor, Removal,
    testing::Combine(testing::Values(TIMER, HANDLER, SENDER, RECEIVER),
                     testing::Values(WHILE_ITS_APPEND_IS_QUEUED, IN_ITS_OWN_TURN, IN_THE_TURN_BEFORE, IN_THE_TURN_AFTER,
                                     FROM_ANOTHER_THREAD, BEFORE_THE_START, AFTER_THE_END)),
    [](const auto& row) { return std::string(KINDS[std::get<0>(row.param)]) + MOMENTS[std::get<1>(row.param)]; });
