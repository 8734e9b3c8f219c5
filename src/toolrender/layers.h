#pragma once
// The layers in which renderers draw what tools show, one over the other.

#include "morv0/stringtoken.h"

enum ToolLayer_t : int {
    TOOLLAYER_NONE = 0, // with the map itself
    TOOLLAYER_OPAQUE = 4,
    TOOLLAYER_SELECTION_PASS = 5, // models, while the renderer asks what is where
    TOOLLAYER_TRANSLUCENT = 6,
    TOOLLAYER_SELECTION = 7,
    TOOLLAYER_OPAQUE_ON_TOP = 8, // without a depth test, as are all from here on
    TOOLLAYER_TRANSLUCENT_ON_TOP = 9,
    TOOLLAYER_OVERLAY_0 = 10, // to 13
    TOOLLAYER_SCREEN = 14,
    TOOLLAYER_SCREEN_OVERLAY = 15,
    TOOLLAYER_COUNT = 16,
};

// What is drawn in these layers covers scene objects with certain flags (SceneObjectFlags_t) and nothing else.
inline constexpr CUtlStringToken TOOLOVERLAY_SELECTED_OUTSIDE{0x0C90A1B8u}, TOOLOVERLAY_SELECTED{0xA0E318A6u},
    TOOLOVERLAY_OUTLINE{0xB1829BDEu}, // around all that is selected
    TOOLOVERLAY_NOT_EDITED{0x2F75182Du};

CUtlStringToken GetToolLayerToken(int layer);
int FindToolLayer(CUtlStringToken token); // TOOLLAYER_NONE for all others
