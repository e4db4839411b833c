#pragma once

#include <string>
#include <string_view>

namespace KeloBase {

/// An address written protocol://host:port/path. What the text does not give is empty, or 0.
class Uri {
public:
    explicit Uri(std::string_view text);
    explicit Uri(const char* text) : Uri(std::string_view(text ? text : "")) {}

    const std::string& get_protocol() const { return protocol_; }
    const std::string& get_host() const { return host_; }
    const std::string& get_path() const { return path_; }

    /// The number that was read, also when it is no valid port.
    int get_port() const { return port_; }

private:
    std::string protocol_;
    std::string host_;
    std::string path_;
    int port_ = 0;
};

}  // namespace KeloBase
