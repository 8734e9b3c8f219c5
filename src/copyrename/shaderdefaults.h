#pragma once

#include "morv0/text.h"

// The textures that a shader shows where a material names none, without their extension but with its dot. Read once
// for each shader; empty for one that can't be read. Any thread may ask, and the answer stays valid until
// ForgetShaderDefaults.
const std::vector<std::string>& GetShaderDefaultTextures(const std::string& shaderName);
void ForgetShaderDefaults();
