#pragma once
// What a material's input shows until the artist chooses something.

#include "morv0/strings.h"

// An input as its shader describes it.
struct MaterialInput_t {
    CUtlString m_DefaultTexture; // may be empty
    float m_DefaultValue[4] = {};
    CUtlString m_TextureSuffix; // "color", "normal": the kind of texture that it takes
};

// A texture's path, or a value as "[1.000000 0.500000 0.000000 1.000000]".
std::string GetMaterialInputDefault(const MaterialInput_t& input);
