#pragma once

#include "datamodel/documents.h"

#include <span>

// Documents of the film tool from before formats had names: "tqm_v1" to "tqm_v9". Each is brought to the first version
// of "dmx".
std::span<const DmLegacyFormat_t> GetFilmToolFormats();
