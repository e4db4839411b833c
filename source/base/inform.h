#pragma once

namespace KeloBase {

/// Carries a wake-up from a flow's commit to whoever reads the flow.
class Inform {
public:
    virtual ~Inform() = default;

    /// Any thread, and under the flow's lock: it must not wait. `now` false only says that work is likely to come.
    virtual void wake_up(bool now) = 0;
};

}  // namespace KeloBase
