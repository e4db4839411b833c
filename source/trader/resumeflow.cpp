#include "trader/resumeflow.h"

#include <algorithm>

#include "trader/userapisession.h"

namespace KeloBase {

void ResumeFlow::open(UserApiSession& session, Resume resume, const std::string& trading_day, int server_count) {
    close();
    file_.open(path_, trading_day);

    int wanted = 0;
    if (resume == Resume::file) wanted = trading_day == trading_day_ ? position_ : file_.read();
    if (resume == Resume::now) wanted = server_count;
    position_ = std::max(std::min(wanted, server_count), 0);
    trading_day_ = trading_day;

    if (!flow_) flow_.emplace(flow_id_);
    session.subscribe_flow(&*flow_, position_);
    inbox_.open(&*flow_);
}

void ResumeFlow::close() {
    inbox_.close();
    file_.close();
}

}  // namespace KeloBase
