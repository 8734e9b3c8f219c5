#pragma once
// The source of a shader, as far as one of its programs depends on it.
//
// A compiled program holds digests of what it was made from. It is out of date when they differ from those of the
// source as it is now. The shader compiler prepares the source in exactly this way.

#include "kfx/programfile.h"
#include "morv0/text.h"

#include <optional>

class CUtlBuffer;

// What the source is read for: a program, or one of the settings in its HEADER block.
enum KfxSourceSection : int {
    KFX_SECTION_MODES = KFX_PROGRAM_MAX + 1, // a KfxProgram is a section too
    KFX_SECTION_VERSION,
    KFX_SECTION_DEV_SHADER,
    KFX_SECTION_COMPILE_TARGETS,
    KFX_SECTION_DESCRIPTION,
};

// Appends the text of the file and of all that it includes, with a zero byte at the end: without comments, without what
// doesn't concern the section, and with single spaces. False, and a message in the log, when a file can't be read or
// understood.
bool KfxReadAndPrepForCrc(CUtlBuffer& out, TextView path, int section);

// Of a program's source; nothing when that can't be read. The location is the game folder that holds the shader.
std::optional<MD5Value_t> GetKfxSourceDigest(TextView shader, TextView location, KfxProgram program);

// Of the first places that a shader's variables can get their values from, as many as a compiler knew; nothing when we
// know fewer.
std::optional<MD5Value_t> GetKfxVariableSourceDigest(int sourceCount);
