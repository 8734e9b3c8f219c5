#pragma once
// What the map builder is told about a decal: how it lies on the world, and its polygons.

#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <cfloat>

struct StaticOverlayMeshPiece_t {
    CUtlVector<Vector> positions;
    CUtlVector<Vector2D> texCoords;
    // One for each position, or none.
    CUtlVector<Vector4D> tints, blendParams;
};

// For one material of an overlay, as it is seen in one place.
struct StaticOverlayInstance_t {
    int m_nProjectionMode = 0; // the overlay node's
    float m_flProjectionFar = 0;
    int m_nRenderOrder = 0;
    bool m_bProjectOnBackfaces = false;
    float m_flBackfacingAngleInDegrees = 90;
    bool m_bDisabledInLowQuality = false;
    Color m_Color{255, 255, 255, 255};
    CUtlString m_MaterialName;
    CUtlVector<int> m_Targets; // ids of the nodes that it lies on, where it was given some
    CUtlVector<StaticOverlayMeshPiece_t> m_Pieces;
    Vector m_vLightingOrigin{FLT_MAX, FLT_MAX, FLT_MAX}; // this one stands for the overlay's own place
    CUtlString m_LightingOriginName;
};
