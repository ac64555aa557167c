#pragma once
#include <string>

// Folders that tests use. They stand in one small file, so that all others are the same wherever the project lies, and a
// compiler cache finds them again.
extern const std::string SOURCE_DIR, BUILD_DIR;
