#pragma once

#include "front/server.h"

namespace front {

/// Tells whoever asks the address of a front.
///
///     NameServer names(front.address());
///     ... a client is given names.address() ...
///     Package request = names.tcp().data().at(0);  // its first leaf is the client's identity
class NameServer {
public:
    /// Without a text it takes requests and stays silent until answer() is called.
    explicit NameServer(std::optional<std::string> text = {}) : text_(std::move(text)) {
        server_.ask_on_accept(false);
        server_.heartbeats(false);
        server_.on_package([this](const Package& package) {
            if (package.is_subscribe_request()) server_.ask(DIALOG, 0);
            if (package.is_data() && text_) answer(*text_);
        });
    }

    int port() const { return server_.port(); }
    std::string address() const { return server_.address(); }

    /// For what was received, and for every fault.
    Server& tcp() { return server_; }

    /// The text for later requests.
    void answer_with(std::optional<std::string> text) {
        server_.together([&] { text_ = std::move(text); });
    }

    /// An answer now, asked for or not.
    void answer(View text) { server_.publish(DIALOG, answer_body(text)); }

    /// The text stands directly in the root node, without a leaf.
    static Bytes answer_body(View text) { return root(0, Bytes(text) + '\0'); }

private:
    std::optional<std::string> text_;
    Server server_;
};

}  // namespace front
