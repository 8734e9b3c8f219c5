#pragma once

#include "datamodel/encodings.h"

// From version 3 on a prefix element may come first; before version 4 a type could be "type:linked type".
inline constexpr int KEYVALUES2_VERSION = 4;

bool WriteKeyValues2Document(CUtlBuffer& buffer, CDmElement* root, KeyValues2Mode mode);
bool ReadKeyValues2Document(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root);
