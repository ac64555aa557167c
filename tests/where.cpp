/*
 * Fills both folder names from macros, which the build must define as string literals.
 */
#include "where.h"

const std::string SOURCE_DIR = AQUILEX_SOURCE, BUILD_DIR = AQUILEX_BUILD;
