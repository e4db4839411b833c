#include "front/marketfront.h"

#include <gtest/gtest.h>

namespace front {
namespace {

TEST(MarketFront, AnswersEachCodeAndEndsAnInquiry) {
    MarketFront front;
    const Record row = market_record("MarketData", {{"SecurityID", "600000"}, {"Volume", 1LL << 40}});
    front.set_rows("ReqInquiryMarketDataMirror", {row.bytes()});
    front.set_error("ReqSubIOPV", {12, "no right"});

    const Socket client = Socket::open(SOCK_STREAM);
    ASSERT_TRUE(client.connect(front.port()));
    const Bytes stream = subscribe_request(DIALOG, 0) +
                         package(DIALOG, 1, root(0x6014, leaf(0x100a, "1one") + leaf(0x100a, "2two"))) +
                         package(DIALOG, 2, root(0x300f, leaf(0x1016, bytes_of(7) + zeros(32))));
    ASSERT_EQ(send(client.fd(), stream.data(), stream.size(), 0), std::ssize(stream));

    Bytes received;
    std::vector<Package> answers;
    while (answers.size() < 4) {
        char buffer[4096];
        const ssize_t size = recv(client.fd(), buffer, sizeof buffer, 0);
        ASSERT_GT(size, 0);
        answers = parse(received.append(buffer, static_cast<std::size_t>(size)));
        std::erase_if(answers, [](const Package& each) { return !each.is_data(); });
    }
    EXPECT_EQ(front.codes("ReqSubIOPV"), (std::vector<std::string>{"1:one", "2:two"}));
    EXPECT_EQ(answers[1].id(), 0x6015);
    EXPECT_EQ(answers[1].leaf(0), "2two" + zeros(28));
    EXPECT_EQ(get<int>(answers[1].leaf(1)), 12);
    EXPECT_EQ(answers[2].leaf(1), row.bytes());
    EXPECT_EQ(answers[3].leaf(0).substr(0, 5), bytes_of(7) + "3");
}

}  // namespace
}  // namespace front
