#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "client/inbox.h"
#include "trader/positionfile.h"

namespace KeloBase {

class UserApiSession;

/// The values of the customer's resume type. Any other means `start`.
enum class Resume : int { start = 0, file = 1, now = 2 };

/// The private or the public flow of a login, and how far the customer has heard it. For the callback thread; it must
/// outlive the session that feeds it.
class ResumeFlow {
public:
    /// Which flow a position counts in.
    struct Origin {
        std::string trading_day;
        std::string owner;  ///< the library and, for a private flow, the user

        bool operator==(const Origin&) const = default;
    };

    ResumeFlow(ChannelReactor& reactor, std::uint16_t flow_id, std::string path)
        : flow_id_(flow_id), path_(std::move(path)), inbox_(reactor) {}

    /// At a login: decides where the flow goes on, and has `session` ask for it from there.
    void open(UserApiSession& session, Resume resume, const Origin& origin, int server_count);

    /// What has not been delivered is asked for again by the next `open`, if the resume type says so.
    void close();

    bool has_news() { return inbox_.has_news(); }

    /// A package counts as heard once `deliver(root)` has returned.
    template <class Deliver>
    bool drain(Inbox::Portion portion, Deliver deliver) {
        return inbox_.drain(portion, [&](VazuNode::Header* root) {
            deliver(root);
            position_ = inbox_.position();
            file_.write(position_);
            return true;
        });
    }

private:
    const std::uint16_t flow_id_;
    const std::string path_;
    std::optional<VazuFlow> flow_;  // from the first `open` on
    Inbox inbox_;
    PositionFile file_;

    // Within one run of the program these count, so a file that cannot be used costs nothing at a reconnection.
    std::optional<Origin> origin_;
    int position_ = 0;
};

}  // namespace KeloBase
