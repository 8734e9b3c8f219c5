#pragma once
// One light of any kind, as light baking and the previews of the map editor use it.
//
// The light shines through a window into a frustum: clip x and y run from -1 to 1 across it, clip z from 0 at the near
// plane to 1 at the far end. Inside, the light fades towards the window's edges, towards both ends, with the distance
// and with the angle. Lights with an area also have a luminaire, the shape that emits.
//
// barnlight_setup.h makes descriptions, barnlight_evaluation.h tells what they light.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

#include <variant>

#define LUMINAIRE_TYPES(ROW)                                                                                           \
    ROW(PUNCTUAL, 0, "Zero-area light")                                                                                \
    ROW(QUAD, 1, "Quad-shaped light")                                                                                  \
    ROW(DISK, 2, "Disk-shaped light")                                                                                  \
    ROW(SPHERE, 3, "Spherical light")                                                                                  \
    ROW(TUBE, 4, "Tube light without end caps")                                                                        \
    ROW(TUBE_WITH_END_CAPS, 5, "Tube light with end caps")
ENUM(LuminaireType_t, uint8_t, LUMINAIRE_TYPES)

struct LuminaireQuad_t {
    FIELDS(LuminaireQuad_t)
    FIELD(Vector[4], m_Positions) // in rows, not around the edge: 0 to 1 runs beside 2 to 3
    FIELD(Vector, m_vNormal)
    END_FIELDS
    bool operator==(const LuminaireQuad_t&) const = default;
};

struct LuminaireDisk_t {
    FIELDS(LuminaireDisk_t)
    FIELD(Vector, m_vCenter)
    FIELD(Vector[2], m_ScaledTangents) // from the centre to the edge
    FIELD(Vector, m_vNormal)
    END_FIELDS
    bool operator==(const LuminaireDisk_t&) const = default;
};

struct LuminaireSphere_t {
    FIELDS(LuminaireSphere_t)
    FIELD(Vector, m_vPosition)
    FIELD(float, m_flRadius)
    END_FIELDS
    bool operator==(const LuminaireSphere_t&) const = default;
};

struct LuminaireTube_t {
    FIELDS(LuminaireTube_t)
    FIELD(Vector[2], m_Endpoints)
    FIELD(Vector[2], m_Tangents) // of length 1, perpendicular to the tube
    FIELD(float, m_flRadius)
    FIELD(float, m_flEndcapAreaPercentage) // from 0 to 1
    END_FIELDS
    bool operator==(const LuminaireTube_t&) const = default;
};

struct BarnLightDesc_t {
    FIELDS(BarnLightDesc_t)
    FIELD(KMatrix, m_mToClipSpace) // from the world
    FIELD(KMatrix, m_mFromClipSpace)
    FIELD(Vector4D, m_vNearPlane) // normal·p = w
    // With w = 0 the direction to a light that is infinitely far away. Else w is the square of the distance at which
    // the light has the strength of its colour.
    FIELD(Vector4D, m_vLightPosition)
    FIELD(Vector2D, m_vInnerRadius) // the part of the window without fading
    FIELD(float, m_flShape)         // of the window: 0 a rectangle, 1 an ellipse, and between
    FIELD(Vector2D, m_vSkirt)       // steepness of the fades at the near and the far end; 0: none
    FIELD(Vector, m_vColor)
    FIELD(int32_t, m_nCookie, -1)                    // texture in the window; -1: none
    FIELD(Vector2D, m_vDistanceFade, Vector2D(1, 0)) // distance·y + x, from 0 to 1
    FIELD(Quaternion, m_qOrientation)
    FIELD(Vector, m_vAngleFade, Vector(1, 0, 0)) // as the distance's; z is half the length of a light that is a line
    FIELD(LuminaireType_t, m_nLuminaireType)
    FIELD(float, m_flLightColorToRadiance) // of the luminaire's surface
    FIELD(bool, m_bLightInsideFrustum)     // the frustum is a box around the light
    FIELD(bool, m_bSphericalCookie)
    END_FIELDS

    // What m_nLuminaireType says.
    std::variant<std::monostate, LuminaireQuad_t, LuminaireDisk_t, LuminaireSphere_t, LuminaireTube_t> m_Luminaire;

    bool operator==(const BarnLightDesc_t& other) const;
    void SaveLuminaire(CKV3TransferSaveContext& context) const;
    void LoadLuminaire(CKV3TransferLoadContext& context);
};

// Give a light an area. Its position and orientation are set before; sizes are radii and half lengths.
void SetLuminaireQuad(BarnLightDesc_t& light, float halfWidth, float halfHeight);
void SetLuminaireDisk(BarnLightDesc_t& light, float radiusLeft, float radiusUp);
void SetLuminaireSphere(BarnLightDesc_t& light, float radius);
void SetLuminaireTube(BarnLightDesc_t& light, float radius, float halfLength, bool endCaps);

float EllipseArea(float a, float b);
float RectangleArea(float halfWidth, float halfHeight);
float SphereArea(float radius);
float TubeArea(float radius, float halfLength, bool endCaps);
