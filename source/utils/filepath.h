#pragma once

/// Turns every '\' into '/', then gives the file name the case in which a regular file of its directory has it; a name
/// that exists exactly as given stays. When a file is found for a path without a directory, "./" is put in front:
/// `path` needs two bytes of room behind its terminator.
void valid_file_path(char* path);
