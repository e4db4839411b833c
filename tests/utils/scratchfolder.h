#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "support/temporaryfolder.h"

/// A test that runs in an empty working directory of its own.
class ScratchFolder : public testing::Test {
protected:
    void SetUp() override { std::filesystem::current_path(folder_.path()); }
    void TearDown() override { std::filesystem::current_path(home_); }

    static void write(const char* path, const std::string& content) {
        std::ofstream(path, std::ios::binary) << content;
    }

private:
    std::filesystem::path home_ = std::filesystem::current_path();
    TemporaryFolder folder_;
};
