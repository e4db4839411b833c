#pragma once

#include <span>

struct ErrorText {
    int id;
    char lang;
    const char* text;  ///< a GBK constant
};

/// Defined by each library. Of two texts with one key the later holds.
std::span<const ErrorText> library_error_texts();

/// The library's error texts by id and language. Any thread, and also while the process exits.
class ErrorQuery {
public:
    static ErrorQuery* get_instance();

    /// The text under the key (lang - '0') * 3000 + id, or "Unknown Error". It stays valid for ever.
    const char* get_error_msg(int id, char lang) const;
};
