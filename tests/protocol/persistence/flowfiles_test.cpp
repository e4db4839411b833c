#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "protocol/persistence/flowexporter.h"
#include "protocol/persistence/flowimporter.h"
#include "protocol/persistence/vazuflowimporter.h"
#include "protocol/persistence/vazuflowpersistence.h"
#include "support/bytes.h"
#include "support/temporaryfolder.h"
#include "support/textflows.h"

using namespace KeloBase;

namespace {

// The records of the packages "a" and "b".
const std::string RECORD_A = from_hex("1100  00 00 3412 0900 0900  00 01 0004 0100 0100 61");
const std::string RECORD_B = from_hex("1100  00 00 3412 0900 0900  00 01 0004 0100 0100 62");

class FlowFiles : public testing::Test {
protected:
    std::string content(const std::string& name) const {
        return (std::ostringstream() << std::ifstream(folder + '/' + name).rdbuf()).str();
    }
    void write(const std::string& name, const std::string& bytes) const { std::ofstream(folder + '/' + name) << bytes; }

    const TemporaryFolder temporary;
    const std::string& folder = temporary.path();
};

// Runs `work` while no file can grow beyond `size` bytes.
template <class Work>
int with_full_disk(rlim_t size, Work work) {
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit tight{size, usual.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tight);
    const int result = work();
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    return result;
}

// Commits a package whose root holds a reference to `leaf`, and is `size` bytes long when flat.
void put_reference(VazuFlow& flow, std::string& leaf, std::size_t size) {
    const auto length = static_cast<std::uint16_t>(size - 2 * sizeof(VazuNode::Header));
    const VazuNode::Header header{0, VazuNode::LEAF, 0x0400, length, length};
    leaf = bytes_at(&header, sizeof header) + std::string(length, 'a');
    VazuFlowWriter writer(&flow, true);
    writer.alloc_node(0x1234)->append(reinterpret_cast<VazuNode::Header*>(leaf.data()), true);
    writer.commit_node();
}

}  // namespace

TEST_F(FlowFiles, TheExporterAppendsWhatIsCommittedAfterItsStart) {
    write("day.flow", from_hex("0100 78"));
    CachedFlow flow(100, 100);
    put_message(flow, "before");
    {
        FlowExporter exporter(&flow, "day", folder);
        EXPECT_EQ(exporter.on_export(), 0);
        put_message(flow, "a");
        put_message(flow, "bc");
        flow.restart(0);
        put_message(flow, "d");
        EXPECT_EQ(exporter.on_export(), 1);
        EXPECT_EQ(content("day.flow"), from_hex("0100 78  0100 61"));
    }
    EXPECT_EQ(content("day.flow"), from_hex("0100 78  0100 61  0200 6263  0100 64"));
}

TEST_F(FlowFiles, TheLongestMessageComesBackAndALongerOneIsRefused) {
    const std::string longest(UINT16_MAX, 'x');
    CachedFlow flow(100, 100);
    FlowExporter exporter(&flow, "day", folder);
    put_message(flow, longest);
    put_message(flow, longest + 'x');
    EXPECT_EQ(exporter.on_export(), 1);
    EXPECT_EQ(exporter.on_export(), -1);

    CachedFlow copy(100, 100);
    CachedFlow::Iterator reader(&copy);
    EXPECT_EQ(FlowImporter(&copy, "day", folder).on_import(), 1);
    EXPECT_EQ(read_messages(reader), Texts{longest});
}

TEST_F(FlowFiles, PackagesAreSavedAsFlatRootsUnderNameOrId) {
    for (const auto& [name, file] : {std::pair<const char*, const char*>{nullptr, "0abc.vazu"}, {"own", "own.vazu"}}) {
        VazuFlow flow(0x0abc, 100, 100, nullptr, 5, false, name);
        VazuFlowWriter writer(&flow);
        put_package(writer, "before");
        std::string leaf;
        {
            VazuFlowPersistence persistence(&flow, folder);
            EXPECT_EQ(persistence.save(), 0);
            put_reference(flow, leaf, 17);
            put_package(writer, "b");
            EXPECT_EQ(persistence.save(), 1);
            EXPECT_EQ(content(file), RECORD_A);
        }
        EXPECT_EQ(content(file), RECORD_A + RECORD_B);
    }
}

TEST_F(FlowFiles, ImportersCutATornRecordOffWhereverItEnds) {
    const std::string bytes = RECORD_A + RECORD_B;
    const Texts messages = {RECORD_A.substr(2), RECORD_B.substr(2)};
    const Texts packages = {from_hex("1100 0200 08000000") + messages[0], from_hex("1100 0200 09000000") + messages[1]};
    for (std::size_t size = 0; size <= bytes.size(); ++size) {
        write("day.flow", bytes.substr(0, size));
        write("0002.vazu", bytes.substr(0, size));
        CachedFlow plain(100, 100);
        VazuFlow flow(2, 100, 100, nullptr, 7, false);
        EXPECT_EQ(FlowImporter(&plain, "day", folder).on_import(), 1);
        EXPECT_TRUE(VazuFlowImporter(&flow, folder).load());

        const std::size_t whole = size / RECORD_A.size();
        CachedFlow::Iterator plain_reader(&plain);
        CachedFlow::Iterator reader(&flow);
        EXPECT_EQ(read_messages(plain_reader), Texts(messages.data(), messages.data() + whole)) << size;
        EXPECT_EQ(read_messages(reader), Texts(packages.data(), packages.data() + whole)) << size;
        EXPECT_EQ(content("day.flow"), bytes.substr(0, whole * RECORD_A.size())) << size;
        EXPECT_EQ(content("0002.vazu"), content("day.flow")) << size;
    }
}

TEST_F(FlowFiles, DamageEndsAnImportAndLeavesTheFileAlone) {
    const std::string damages[] = {
        from_hex("0000"),
        from_hex("0700 00000000000000"),
        from_hex("0110  00 00 0100 f90f f90f") + std::string(4089, 'x'),
        from_hex("f8ff") + std::string(0xfff8, 'x'),
        from_hex("ffff"),                           // reaches beyond the end, but is no torn record
        from_hex("0800  80 00 0000 0000 0000"),     // a reference
        from_hex("0800  00 00 0100 ffff ffff"),     // a root longer than its record
        from_hex("0900  00 00 0100 0100 ff00 78"),  // a root that is not flat
    };
    for (const std::string& damage : damages) {
        const std::string bytes = RECORD_A + damage + RECORD_B;
        write("0002.vazu", bytes);
        VazuFlow flow(2);
        EXPECT_FALSE(VazuFlowImporter(&flow, folder).load()) << &damage - damages;
        EXPECT_EQ(flow.get_count(), 1) << &damage - damages;
        EXPECT_TRUE(content("0002.vazu") == bytes) << &damage - damages;
    }

    write("day.flow", RECORD_A + damages[0] + RECORD_B);
    CachedFlow flow(100, 100);
    EXPECT_EQ(FlowImporter(&flow, "day", folder).on_import(), 0);
    EXPECT_EQ(flow.get_count(), 1);
    EXPECT_EQ(content("day.flow"), RECORD_A + damages[0] + RECORD_B);
}

TEST_F(FlowFiles, WithoutAFileEveryoneSaysSo) {
    VazuFlow flow(2);
    EXPECT_EQ(FlowImporter(&flow, "day", folder).on_import(), 0);
    EXPECT_FALSE(VazuFlowImporter(&flow, folder).load());
    for (const std::string& nowhere : {folder + "/missing", folder + std::string(5000, 'x')}) {
        EXPECT_EQ(FlowExporter(&flow, "day", nowhere).on_export(), -1);
        EXPECT_EQ(VazuFlowPersistence(&flow, nowhere).save(), -1);
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST_F(FlowFiles, AFailedWriteLeavesNoTornRecordAndNoGap) {
    CachedFlow plain(100, 100);
    VazuFlow flow(2);
    VazuFlowWriter writer(&flow);
    FlowExporter exporter(&plain, "day", folder);
    VazuFlowPersistence persistence(&flow, folder);
    for (const std::string& record : {RECORD_A, RECORD_B}) {
        put_message(plain, record.substr(2));
        put_package(writer, record.substr(record.size() - 1));
    }
    EXPECT_EQ(exporter.on_export(), 1);
    EXPECT_EQ(persistence.save(), 1);

    for (std::size_t room = 0; room < RECORD_B.size(); ++room) {
        EXPECT_EQ(with_full_disk(RECORD_A.size() + room, [&] { return exporter.on_export(); }), -1);
        EXPECT_EQ(with_full_disk(RECORD_A.size() + room, [&] { return persistence.save(); }), -1);
    }
    EXPECT_EQ(exporter.on_export(), 1);
    EXPECT_EQ(persistence.save(), 1);
    EXPECT_EQ(content("day.flow"), RECORD_A + RECORD_B);
    EXPECT_EQ(content("0002.vazu"), RECORD_A + RECORD_B);
}

TEST_F(FlowFiles, WhatExceedsABodyWhenFlatIsRefused) {
    VazuFlow flow(2);
    VazuFlowPersistence persistence(&flow, folder);
    std::string leaves[2];
    put_reference(flow, leaves[0], 4096);
    put_reference(flow, leaves[1], 4097);
    EXPECT_EQ(persistence.save(), 1);
    EXPECT_EQ(persistence.save(), -1);

    VazuFlow copy(2);
    VazuFlowReader reader(&copy);
    EXPECT_TRUE(VazuFlowImporter(&copy, folder).load());
    EXPECT_EQ(read_packages(reader), Texts{std::string(4080, 'a')});
}

TEST(VazuFlowSender, StartsBehindThePositionAndPassesARefusedNodeOnlyBySeek) {
    VazuFlow flow(2, 100, 100, nullptr, 5, false);
    VazuFlowWriter writer(&flow);
    std::string leaf;
    put_package(writer, "a");
    put_reference(flow, leaf, 60000);
    put_package(writer, "b");
    EXPECT_EQ(flow.make_sender(4), nullptr);
    EXPECT_EQ(flow.make_sender(9), nullptr);

    const auto sender = flow.make_sender(6);
    ASSERT_NE(sender, nullptr);
    std::size_t size = 0;
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(sender->read(size), nullptr);
        EXPECT_EQ(size, 60000u);
    }
    ASSERT_TRUE(sender->seek(7));
    const VazuNode::Header* root = sender->read(size);
    EXPECT_EQ(bytes_at(root, size), RECORD_B.substr(2));
    EXPECT_EQ(sender->read(size), nullptr);
    EXPECT_EQ(size, 0u);
}
