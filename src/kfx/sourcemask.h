#pragma once

#include "kfx/shadersource.h"

#include <span>

// Blanks out comments and, for any section but the features program, the blocks of the file that don't concern it.
// Lines keep their places. False, and a message in the log, for text outside of all blocks.
bool MaskUnusedShaderSource(std::span<char> text, int section);
