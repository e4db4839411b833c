#include "protocol/vazupackage.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "protocol/packageframer.h"
#include "support/bytes.h"

using namespace KeloBase;

namespace {

using Node = VazuNode::Header;
using Package = VazuPackage::Header;

// A node in memory of exactly its capacity, so that the address sanitizer sees every overrun.
struct Tree {
    Tree(std::uint16_t id, std::size_t capacity, bool references = false)
        : memory(sizeof(Node) + capacity), builder(references) {
        builder.begin(node(), id, capacity);
    }
    Node* node() { return reinterpret_cast<Node*>(memory.data()); }
    void leaf(std::uint16_t id, std::string_view text) {
        text.copy(static_cast<char*>(builder.append(id, static_cast<std::uint16_t>(text.size()))), text.size());
    }

    std::vector<char> memory;
    VazuNode builder;
};

std::vector<char> package_of(std::string_view body, std::uint32_t sequence = 1) {
    std::vector<char> bytes(sizeof(Package) + body.size());
    const Package header{static_cast<std::uint16_t>(body.size()), 2, sequence};
    std::memcpy(bytes.data(), &header, sizeof header);
    body.copy(bytes.data() + sizeof header, body.size());
    return bytes;
}

Package* header_of(std::vector<char>& bytes) { return reinterpret_cast<Package*>(bytes.data()); }

std::vector<int> child_ids(Node* node, VazuNode::References references) {
    std::vector<int> ids;
    VazuNode::Iterator children(node, references);
    while (const Node* child = children.next()) ids.push_back(child->id);
    return ids;
}

std::string flattened(Node* node) {
    std::string bytes(node->size(), '?');
    EXPECT_EQ(VazuNode::from_pointer(bytes.data(), node), bytes.size());
    return bytes;
}

}  // namespace

TEST(VazuPackage, HasTheBytesOfTheWire) {
    auto bytes = package_of(std::string(100, '?'), 0x01020304);
    VazuPackage package;
    package.attach(header_of(bytes));
    VazuNode* root = package.alloc(0x1234);
    std::memcpy(root->append(0x0400, 3), "abc", 3);
    root->append(0x0106, 0);
    const std::size_t size = package.commit();

    EXPECT_EQ(bytes_at(bytes.data(), size),
              from_hex("1b00 0200 04030201  00 00 3412 1300 1300  00 01 0004 0300 0300 616263  00 01 0601 0000 0000"));
    EXPECT_EQ(root->append(1, 0), nullptr) << "the package is closed";
}

TEST(VazuPackage, TakesALeafExactlyWhenItFits) {
    for (std::uint16_t room = 0; room < 40; ++room) {
        auto bytes = package_of(std::string(std::max<std::size_t>(room, 8), '?'));
        header_of(bytes)->length = room;
        VazuPackage package;
        package.attach(header_of(bytes));
        VazuNode* root = package.alloc(1);
        EXPECT_EQ(root->append(1, UINT16_MAX), nullptr);
        EXPECT_EQ(root->append(1, 10) != nullptr, room >= 26) << room;
        EXPECT_EQ(package.commit(), room >= 26 ? 34u : 16u) << room;
        EXPECT_EQ(VazuPackage::check_child_node(header_of(bytes)), 0) << room;
    }
}

TEST(VazuNode, ATreeOfReferencesFlattensToTheTreeOfCopies) {
    const std::string expected = from_hex(
        "00 00 0300 2b00 2b00  00 00 0200 1a00 1a00  00 00 0100 0a00 0a00  00 01 0a00 0200 0200 6162"
        "00 00 0900 0000 0000  00 01 0b00 0100 0100 63");
    for (int references = 0; references < 4; ++references) {
        const bool in_middle = references & 1;
        const bool in_outer = references & 2;
        Tree inner(1, 10);
        inner.leaf(10, "ab");
        Tree empty(9, 0);
        Tree middle(2, 100, in_middle);
        ASSERT_TRUE(middle.builder.append(inner.node(), true));
        ASSERT_TRUE(middle.builder.append(empty.node(), true));
        Tree outer(3, 100, true);
        ASSERT_TRUE(outer.builder.append(middle.node(), in_outer));
        outer.leaf(11, "c");

        EXPECT_EQ(int{middle.node()->stored}, in_middle ? 16 : 26);
        EXPECT_EQ(int{outer.node()->stored}, in_outer ? 17 : 43);
        EXPECT_EQ(flattened(outer.node()), expected) << references;
    }
}

TEST(VazuNode, AChildThatDoesNotFitChangesNothing) {
    Tree child(1, 40000);
    child.leaf(1, std::string(39992, 'x'));
    Tree parent(2, 16, true);
    EXPECT_FALSE(parent.builder.append(child.node(), false));
    EXPECT_TRUE(parent.builder.append(child.node(), true));
    EXPECT_FALSE(parent.builder.append(child.node(), true)) << "the expanded length would wrap";
    EXPECT_EQ(int{parent.node()->length}, 40008);
    EXPECT_EQ(int{parent.node()->stored}, 8);
}

TEST(VazuNode, ReferencesAreFollowedOnlyOnRequest) {
    Tree child(7, 9);
    child.leaf(70, "x");
    Tree parent(1, 100, true);
    parent.leaf(6, "a");
    parent.builder.append(child.node(), true);
    parent.leaf(8, "b");
    EXPECT_EQ(child_ids(parent.node(), VazuNode::References::follow), (std::vector{6, 7, 8}));
    EXPECT_EQ(child_ids(parent.node(), VazuNode::References::refuse), std::vector{6});

    Node reference;
    VazuNode::write_reference(&reference, child.node());
    EXPECT_EQ(child_ids(&reference, VazuNode::References::follow), std::vector{70});
    EXPECT_TRUE(child_ids(&reference, VazuNode::References::refuse).empty());
}

TEST(VazuNode, AWalkEndsWhereAReceivedNodeIsWrong) {
    for (const char* second : {"80 00 0000 0000 0010", "00 01 0200 0100 0100", "00 01 0200 ffff ffff", "00 01 02"}) {
        const std::string bytes = from_hex("00 00 0000 0000 0000  00 01 0100 0000 0000") + from_hex(second);
        std::vector<char> memory(bytes.begin(), bytes.end());
        auto* node = reinterpret_cast<Node*>(memory.data());
        node->length = node->stored = static_cast<std::uint16_t>(bytes.size() - sizeof(Node));
        EXPECT_EQ(child_ids(node, VazuNode::References::refuse), std::vector{1}) << second;
    }
}

TEST(VazuPackage, ScramblesAsThePeerDoes) {
    const struct {
        const char* clear;
        std::uint32_t sequence;
        const char* scrambled;
    } cases[] = {
        {"", 9, "0000 0280 09000000"},
        {"abc", 1, "0300 0280 01000000 737071"},
        {"abcd", 2, "0400 0280 02000000 a784be1c"},
        {"hello, world", 0x01020304, "0c00 0280 04030201 20d2f707 4ffed770 208cbb14"},
        {"hello, world!!!", 0xffffffff, "0f00 0280 ffffffff c8bbd3d6 a797f3a1 c8e59fc5 e9e9e9"},
    };
    for (const auto& [clear, sequence, scrambled] : cases) {
        const auto original = package_of(clear, sequence);
        auto source = original;
        std::vector<char> copy(source.size());
        VazuPackage::encrypt(header_of(source), header_of(copy));
        EXPECT_EQ(bytes_at(copy.data(), copy.size()), from_hex(scrambled)) << clear;
        EXPECT_FALSE(VazuPackage::decrypt(header_of(source)));
        EXPECT_EQ(source, original);

        VazuPackage::encrypt(header_of(source), header_of(source));
        EXPECT_EQ(source, copy);
        EXPECT_TRUE(VazuPackage::decrypt(header_of(source)));
        EXPECT_EQ(source, original);
    }
}

TEST(VazuPackage, ChecksRootAndChildren) {
    const struct {
        const char* what;
        const char* body;
        int result;
    } cases[] = {
        {"empty root", "00 00 0100 0000 0000", 0},
        {"two leaves", "00 00 0100 1100 1100  00 01 0100 0100 0100 ff  00 01 0200 0000 0000", 0},
        {"kinds are not checked", "00 07 0100 0800 0800  00 07 0100 0000 0000", 0},
        {"nor are grandchildren", "00 00 0100 1000 1000  00 00 0100 0800 0800  ffffffffffffffff", 0},
        {"body of one byte", "00", -9},
        {"body of seven bytes", "00 00 0100 0000 00", -9},
        {"root longer than the body", "00 00 0100 0100 0100", -9},
        {"root shorter than the body", "00 00 0100 0000 0000 ff", -9},
        {"root's length too large", "00 00 0100 0900 0800  00 01 0100 0000 0000", -9},
        {"root's stored length too large", "00 00 0100 0800 0900  00 01 0100 0000 0000", -9},
        {"root's lengths wrap", "00 00 0100 f8ff f8ff", -9},
        {"root is a reference", "80 00 0100 0000 0000", -11},
        {"lengths come before the marker", "80 00 0100 0100 0100", -9},
        {"child is a reference", "00 00 0100 0800 0800  01 01 0100 ffff ffff", -11},
        {"second child is one", "00 00 0100 1000 1000  00 01 0100 0000 0000  80 00 0000 0000 0000", -11},
        {"child overruns", "00 00 0100 0900 0900  00 01 0100 0200 0200 ff", -9},
        {"child's lengths wrap", "00 00 0100 0800 0800  00 01 0100 f8ff f8ff", -9},
        {"child's lengths differ", "00 00 0100 0900 0900  00 01 0100 0100 0000 ff", -9},
        {"rest too short for a child", "00 00 0100 0f00 0f00  00 01 0100 0000 0000  00 01 0100 0000 00", -9},
    };
    for (const auto& [what, body, result] : cases) {
        auto bytes = package_of(from_hex(body));
        EXPECT_EQ(VazuPackage::check_child_node(header_of(bytes)), result) << what;
    }
}

namespace {

// Feeds `bytes` as far as the framer takes them, and appends the packages that come out.
void feed(PackageFramer& framer, std::string_view bytes, std::vector<std::string>& packages) {
    while (!bytes.empty() && !framer.is_broken()) {
        const std::span<char> room = framer.room();
        ASSERT_FALSE(room.empty());
        const std::size_t size = bytes.copy(room.data(), room.size());
        bytes.remove_prefix(size);
        framer.filled(size);
        while (const Package* package = framer.next()) packages.push_back(bytes_at(package, package->size()));
    }
}

}  // namespace

TEST(PackageFramer, FindsThePackagesAtEverySplitPoint) {
    std::vector<std::string> sent;
    std::string stream;
    for (std::size_t length : {0u, 9u, 4096u, 0u, 4096u, 1u, 200u}) {
        const auto package = package_of(std::string(length, static_cast<char>('a' + sent.size())));
        stream += sent.emplace_back(package.begin(), package.end());
    }
    for (std::size_t capacity : {MAX_PACKAGE_SIZE + 1u, 32768u}) {
        PackageFramer framer(capacity);
        std::vector<std::string> packages;
        for (std::size_t split = 0; split <= stream.size(); ++split) {
            packages.clear();
            feed(framer, std::string_view(stream).substr(0, split), packages);
            feed(framer, std::string_view(stream).substr(split), packages);
            ASSERT_EQ(packages, sent) << split;
        }
        packages.clear();
        for (const char& byte : stream) feed(framer, {&byte, 1}, packages);
        EXPECT_EQ(packages, sent);
    }
}

TEST(PackageFramer, BreaksAtTheHeaderOfAnOversizedBodyUntilItIsReset) {
    const std::string heartbeat(8, '\0');
    PackageFramer framer(8192);
    std::vector<std::string> packages;
    feed(framer, heartbeat + from_hex("0110 0100 010000"), packages);
    EXPECT_FALSE(framer.is_broken());
    feed(framer, from_hex("00"), packages);
    EXPECT_TRUE(framer.is_broken());

    framer.reset();
    feed(framer, heartbeat + from_hex("0110 0100 01000000") + std::string(4097, 'x'), packages);
    EXPECT_TRUE(framer.is_broken());
    EXPECT_EQ(packages, (std::vector{heartbeat, heartbeat}));
}
