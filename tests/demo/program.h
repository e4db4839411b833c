#pragma once

#include <sys/types.h>

#include <string>

#include "support/temporaryfolder.h"

/// An example program at work, as a customer starts it: in an empty folder, with its password in the environment.
/// Whatever it does otherwise than expected throws std::runtime_error. If it still runs at the end, it is killed.
class Program {
public:
    /// `arguments` are separated by spaces.
    Program(const std::string& path, const std::string& arguments);
    ~Program();

    /// Waits for its next line, and shows it.
    void says(const std::string& expected);

    /// Waits until it has ended without another word.
    void ends(int expected_status = 0);

private:
    std::string next_line();

    const TemporaryFolder folder_;
    pid_t process_ = 0;
    int output_ = -1;
};

// This front takes any codes, so the ones below mean nothing.

inline Program one_order(const std::string& front) {
    return {EXAMPLES "/one_order",
            "--front " + front +
                " --flow-path . --account 12345 --account-type 0 --investor 12345 --shareholder A123456789"
                " --exchange 1 --security 600000 --direction 2 --price 10.5 --volume 1000"
                " --price-type 3 --time-condition 4 --volume-condition 5 --cancel-flag 6"};
}
