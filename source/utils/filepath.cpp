#include "utils/filepath.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace {

/// Empty when there is no such file.
std::string stored_name(const fs::path& directory, const std::string& name) {
    std::error_code error;
    if (fs::is_regular_file(directory / name, error)) return name;
    for (fs::directory_iterator entry(directory, error), end; entry != end; entry.increment(error)) {
        std::string stored = entry->path().filename();
        if (strcasecmp(stored.c_str(), name.c_str()) == 0 && fs::is_regular_file(entry->symlink_status(error)))
            return stored;
    }
    return {};
}

}  // namespace

void valid_file_path(char* path) {
    std::replace(path, path + std::strlen(path), '\\', '/');
    const char* slash = std::strrchr(path, '/');
    const char* name = slash ? slash + 1 : path;
    const std::string directory = slash ? std::string(path, static_cast<std::size_t>(name - path)) : "./";
    const std::string stored = stored_name(directory, name);
    if (!stored.empty()) std::strcpy(path, (directory + stored).c_str());
}
