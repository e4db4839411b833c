#pragma once

// The layouts of the records as the platform knows them. They must not be derived from the library's tables.

#include <optional>
#include <span>
#include <vector>

#include "front/wire.h"

/// A record's members in order, naturally aligned: c, h, i, l and d are char, int16, int32, int64 and double, and a
/// number is a text of so many bytes. B is a business unit that leaves as a copy of the investor I; both are texts.
class Shape {
public:
    struct Member {
        std::size_t offset, size;
        bool is_text;
    };

    explicit Shape(front::View members);

    std::size_t size() const { return (end_ + alignment_ - 1) / alignment_ * alignment_; }
    const std::vector<Member>& members() const { return members_; }

    /// Records at their worst, gaps included: with no text terminated, and with rubbish behind each terminator.
    std::vector<front::Bytes> dirty_records() const;

    /// As copied member by member: zero in the gaps, behind the end of each text, and in its last byte.
    front::Bytes cleaned(front::View record) const;

    /// As a request or a filter leaves: cleaned, and with I in B.
    front::Bytes sent(front::View record) const;

    /// Zero in the last byte of each text, and otherwise as it is.
    front::Bytes terminated(front::Bytes record) const;

    /// A record made of the members with these indexes. "7:121" widens or cuts a text to so many bytes.
    front::Bytes picked(front::View record, front::View indexes) const;

private:
    void add(std::size_t size, bool is_text);

    std::vector<Member> members_;
    std::optional<Member> investor_, business_unit_;
    std::size_t end_ = 0;
    std::size_t alignment_ = 1;
};

/// A record on the trade connection, by its name in the front's dialect.
struct RecordFacts {
    front::View name, members;
};

struct QueryFacts {
    front::View name;
    int query_id, row_id;
    front::View filter, row;
    front::View columns = "";  ///< Those of the row that make up the result, where it differs from the row.
};

// Each library's shapetables.cpp has these two.
std::span<const RecordFacts> record_facts();
std::span<const QueryFacts> query_facts();

Shape shape_of(front::View record);
const QueryFacts& query_named(front::View name);
