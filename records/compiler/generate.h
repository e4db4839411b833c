#pragma once

#include <map>
#include <string>

#include "dictionary.h"

namespace RecordCompiler {

/// The C++ of a resolved dictionary, as texts by file name. `folder` is that of the record files and, in the build
/// folder, that of the headers: "records/stock". `public_header` is empty where the library has no public structures.
///
/// A text depends only on what it declares, so that it stays the same when other records change.
std::map<std::string, std::string> generate(const Dictionary& dictionary, const std::string& folder,
                                            const std::string& public_header);

}  // namespace RecordCompiler
