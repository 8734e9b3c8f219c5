#pragma once
// Which lights a viewport marks, so that one sees which of them compete for the slots of baked shadows.

#include "mapdoc/shadowslots/shadowslots.h"

struct LightMark_t {
    const ShadowLight_t* light;
    Color shapeColor, boxColor; // of what it could light, and of what it does light
    bool isFilled;
};
// The selected lights and those that they touch, in the colours of their slots. Without selected lights, those for
// which there was no slot.
std::vector<LightMark_t> MarkLights(std::span<const ShadowLight_t> lights, std::span<CMapNode* const> selected);
