#pragma once
// Baked shadows have four slots, and lights that touch can't share one.
//
//     CComputeBakedShadowAssignment assignment(world);
//     if (assignment.Update()) for (const ShadowLight_t& light : assignment.GetLights()) …

#include "mapdoc/lights/lights.h"
#include "mapdoc/shadowslots/lightshapes.h"

inline constexpr int kShadowSlots = 4;

// A light at one of the places where it is seen.
struct ShadowLight_t {
    LightInstance_t light{};
    std::vector<BarnLightDesc_t> description{}; // with these two one sees whether it has changed
    LightBakeSettings_t settings{};

    bool isDirectional = false; // lights everything, and has no shape
    LightShapePtr shape{};
    matrix3x4_t toWorld{}; // from the shape
    Vector sphereCenter{};
    float sphereRadius = 0;

    std::optional<OrientedBox_t> reach{}; // what its rays get to, as far as that is known
    LightShapePtr clippedShape{};         // the part of the shape in there; may be null
    bool isReachPending = true;

    std::vector<int> overlaps{}; // the lights that it touches
    int slot = -1;               // none was left
};

void FindOverlaps(std::span<ShadowLight_t> lights);
struct ShadowSlots_t {
    int failed = 0, highest = 0; // lights without a slot; the last slot in use, but for the first directional lights
};
// By their overlaps. Those with the fewest choices come first.
ShadowSlots_t AssignShadowSlots(std::span<ShadowLight_t> lights);

class CComputeBakedShadowAssignment {
public:
    explicit CComputeBakedShadowAssignment(CMapWorld& world, bool reportsFailures = false)
        : m_World(world), m_bReportsFailures(reportsFailures) {}

    // Takes in what has changed in the map. False: nothing.
    bool Update();
    const std::vector<ShadowLight_t>& GetLights() const { return m_Lights; }
    const ShadowLight_t* FindLight(const CMapNode* light,
                                   const CMapInstancePath& path = {}) const; // null: it has no slot
    // Something near the light has changed, and it may reach farther or less far.
    void InvalidateLight(const CMapNode* light);

private:
    void ReportFailures() const;

    CMapWorld& m_World;
    std::vector<ShadowLight_t> m_Lights;
    bool m_bReportsFailures;
    bool m_bUpToDate = false;
};
