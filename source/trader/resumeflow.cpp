#include "trader/resumeflow.h"

#include <algorithm>

#include "trader/userapisession.h"

namespace KeloBase {

void ResumeFlow::open(UserApiSession& session, Resume resume, const Origin& origin, int server_count) {
    close();
    file_.open(path_, origin.trading_day, origin.owner);

    // Returns that the front sent after its login answer may have been delivered before it.
    const bool goes_on = origin == origin_;
    if (goes_on && session.may_have_fed(&*flow_)) server_count = std::max(server_count, position_);

    int wanted = 0;
    if (resume == Resume::file) wanted = goes_on ? position_ : file_.read();
    if (resume == Resume::now) wanted = server_count;
    position_ = std::max(std::min(wanted, server_count), 0);
    origin_ = origin;

    if (!flow_) flow_.emplace(flow_id_);
    session.subscribe_flow(&*flow_, position_);
    inbox_.open(&*flow_);
}

void ResumeFlow::close() {
    inbox_.close();
    file_.close();
}

}  // namespace KeloBase
