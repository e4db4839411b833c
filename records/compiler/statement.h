#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace RecordCompiler {

struct Place {
    std::string file;
    int line = 0;

    std::string text() const { return file + ':' + std::to_string(line); }
};

/// A fault in a record file. The text names file and line and says what to mend.
struct Error : std::runtime_error {
    Error(const Place& place, const std::string& message) : runtime_error(place.text() + ": error: " + message) {}
};

/// The lines of a comment, without their marks.
using Comment = std::vector<std::string>;

/// A line that begins in the first column and the indented lines below it, read word by word.
class Statement {
public:
    Statement(std::string file, Comment comment) : file_(std::move(file)), comment_(std::move(comment)) {}
    void append(std::string word, int line) { words_.push_back({std::move(word), line, ""}); }
    void set_last_remark(std::string remark) { words_.back().remark = std::move(remark); }

    /// The comment directly above the statement.
    const Comment& comment() const { return comment_; }
    /// The comment directly behind the word that was taken last.
    const std::string& remark() const { return words_[next_ - 1].remark; }
    /// Where the next word stands, or the last one if none is left.
    Place place() const;
    bool done() const { return next_ == words_.size(); }
    /// Empty if no word is left.
    std::string_view peek() const { return done() ? std::string_view() : words_[next_].text; }

    /// Takes the next word if it is `word`.
    bool accept(std::string_view word);
    /// These take the next word or throw; `what` is what the message says was expected.
    std::string word(const std::string& what);
    std::string name(const std::string& what);
    int number(const std::string& what, int least, int most);
    [[noreturn]] void expected(const std::string& what) const;

private:
    struct Word {
        std::string text;
        int line;
        std::string remark;
    };

    std::string file_;
    Comment comment_;
    std::vector<Word> words_;
    std::size_t next_ = 0;
};

struct RecordFile {
    std::string path;
    Comment heading;  ///< The comment at the top, if a blank line follows it.
    std::vector<Statement> statements;
};

RecordFile read_statements(const std::string& path, const std::string& text);

}  // namespace RecordCompiler
