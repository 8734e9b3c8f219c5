#pragma once
// The materials of lines, surfaces and handles that tools draw, and the states in which they do so.

#include "iface/sceneobject.h"
#include "mathlib/color.h"
#include "toolrender/layers.h"

struct ToolRenderState_t {
    CResourceHandle material; // empty: nothing is drawn
    int layer = TOOLLAYER_OPAQUE;
    std::shared_ptr<const CRenderAttributes> attributes; // one for each state; may be null

    auto operator<=>(const ToolRenderState_t& other) const {
        return std::tuple(material.Get(), layer, attributes.get()) <=>
               std::tuple(other.material.Get(), other.layer, other.attributes.get());
    }
    bool operator==(const ToolRenderState_t& other) const { return (*this <=> other) == 0; }
};

// Bits of a state. Each of the unnamed ones is a value for the shaders.
enum ToolStateFlags_t : uint32_t {
    TOOLSTATE_WIRE = 0x1,
    TOOLSTATE_TRANSLUCENT = 0x2,
    TOOLSTATE_ON_TOP = 0x10, // without a depth test
    TOOLSTATE_THICK = 0x20,
    TOOLSTATE_2D_VIEW = 0x40,
    TOOLSTATE_DEPTH_BIAS = 0x100,
};
ToolRenderState_t GetModeRenderState(uint32_t flags);
ToolRenderState_t GetSelectionOverlayState(bool isTwoSided);

enum class ToolHandleShape : int {
    None,
    Square,
    Circle,
    Cross,
    Ring,
    SquareRing,
    EdgedCircle,
    Diamond,
    EdgedDiamond,
};
ToolRenderState_t GetHandleRenderState(ToolHandleShape shape, bool isOnTop, bool hasBorder, bool isTranslucent);
ToolRenderState_t GetTexturedHandleRenderState(const CResourceHandle& texture, bool isOnTop, bool isTranslucent);

// The only vertex that drawing code makes.
struct ToolVertex_t {
    Vector position;
    Vector normal{0, 0, 1};
    Vector texcoord{};
    Vector4D tangent{1, 0, 0, 1};
    Color color{255, 255, 255, 255};
};
static_assert(sizeof(ToolVertex_t) == 56);
const RenderInputLayout_t* GetColoredVertexLayout(); // of the host's device; null without one
