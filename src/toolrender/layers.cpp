/*
 * Translates between layer numbers and tokens through one table, which both functions read: one by
 * index, the other by search.
 */
#include "toolrender/layers.h"

#include <algorithm>
#include <array>

namespace {

// The index is the layer's number, so the order must follow ToolLayer_t: entry 10 is the first
// overlay.
constexpr std::array<CUtlStringToken, TOOLLAYER_COUNT> kLayers = {
    CUtlStringToken{},
    CUtlStringToken{0xAD5C6AD3u},
    CUtlStringToken{0x374C5E1Fu},
    CUtlStringToken{0xC27DB942u},
    CUtlStringToken{0xBB5C21EAu},
    CUtlStringToken{0xD3E6A7ECu},
    CUtlStringToken{0xA11E5085u},
    CUtlStringToken{0x386D27A6u},
    CUtlStringToken{0x167A8C1Au},
    CUtlStringToken{0xF8FA1976u},
    CUtlStringToken{"Tools_Unlit_Overlay0"},
    CUtlStringToken{"Tools_Unlit_Overlay1"},
    CUtlStringToken{"Tools_Unlit_Overlay2"},
    CUtlStringToken{"Tools_Unlit_Overlay3"},
    CUtlStringToken{"Tools_ScreenSpace"},
    CUtlStringToken{"Tools_ScreenSpace_Overlay"},
};

} // namespace

CUtlStringToken GetToolLayerToken(int layer) {
    // Numbers out of range get the same token as TOOLLAYER_NONE.
    return layer >= 0 && layer < TOOLLAYER_COUNT ? kLayers[layer] : CUtlStringToken{};
}

int FindToolLayer(CUtlStringToken token) {
    const auto at = std::ranges::find(kLayers, token);
    return at == kLayers.end() ? TOOLLAYER_NONE : int(at - kLayers.begin());
}
