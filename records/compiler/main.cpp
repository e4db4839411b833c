#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "generate.h"

namespace {

using namespace RecordCompiler;
using std::filesystem::path;

std::optional<std::string> read_file(const path& file) {
    std::ifstream in(file, std::ios::binary);
    if (!in) return std::nullopt;
    std::ostringstream text;
    text << in.rdbuf();
    return text.str();
}

void add_file(Dictionary& dictionary, const std::string& file) {
    const std::optional<std::string> text = read_file(file);
    if (!text) throw std::runtime_error(file + ": error: cannot be read");
    dictionary.parse(read_statements(file, *text));
}

/// A file that would not change keeps its time, so that nothing is rebuilt for it.
void update_file(const path& file, const std::string& text) {
    if (read_file(file) == text) return;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream out(file, std::ios::binary);
    if (!(out << text).flush()) throw std::runtime_error(file.string() + ": error: cannot be written");
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fputs(
            "usage: recordc ROOT FOLDER [--shared FILE] [--public HEADER] FILE...\n"
            "Writes the C++ of the record files to ROOT/FOLDER, and the public structures to HEADER.\n",
            stderr);
        return 2;
    }
    Dictionary shared;
    Dictionary dictionary;
    path public_header;
    for (int i = 3; i < argc; ++i) {
        const std::string argument = argv[i];
        if (argument == "--shared" && i + 1 < argc) {
            add_file(shared, argv[++i]);
        } else if (argument == "--public" && i + 1 < argc) {
            public_header = argv[++i];
        } else {
            add_file(dictionary, argument);
        }
    }
    if (dictionary.name_space.empty()) throw std::runtime_error("recordc: error: no file has a 'namespace' setting");
    shared.resolve({});
    dictionary.resolve(shared);

    for (const auto& [name, text] : generate(dictionary, argv[2], public_header.filename())) {
        update_file(name == public_header.filename() ? public_header : path(argv[1]) / argv[2] / name, text);
    }
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
