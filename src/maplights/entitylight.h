#pragma once
// A light as its entity describes it: point, directional, spot and orthographic lights.
//
// The map editor fills the members from the entity's keys and then calls FinalizeEntityLight, which sets those of the
// second group.

#include "mathlib/aabb.h"

#include <cfloat>

class CLightView;

enum class EntityLightType_t : int32_t { None, Point, Directional, Spot, Orthographic };

struct EntityLightDesc_t {
    EntityLightType_t m_nType = EntityLightType_t::None;
    Vector m_vColor; // times the brightness
    Vector m_vSecondaryColor;
    float m_flRange = 1024; // 1 to 56755.84
    float m_flFalloff = 0;
    float m_flConstantAttenuation = 0, m_flLinearAttenuation = 0, m_flQuadraticAttenuation = 0;
    float m_flInnerConeAngle = 45, m_flOuterConeAngle = 45; // in degrees, from the middle
    int32_t m_nCookie = -1;                                 // texture; -1: none
    bool m_bCapsule = false;                                // a point light that is a line
    float m_flSourceSize = 0; // radius; for directional and orthographic lights the tangent of the angular diameter
    float m_flSourceExtra = 0;
    float m_flOrthoWidth = 512, m_flOrthoHeight = 512;
    float m_flMaxDistance = 0;  // replaces the range in views, when it is positive
    float m_flNearDistance = 1; // where views begin, and where the light has the strength of its colour
    Vector m_vPosition;
    Vector m_vDirection{1, 0, 0}; // where the light faces; for directional lights where it comes from
    Vector m_vUp{0, 0, 1};        // for capsules the line itself

    float m_flCosInner = 1, m_flCosOuter = 1, m_flTanOuter = 1; // of the cone angles
    float m_flConeScale = 1;                                    // 1 / (inner - outer cosine)
    float m_flRangeNormalizer = 0;
    uint32_t m_nFlags = 0; // bits 0 to 2: constant, linear and quadratic attenuation
    // What the light can reach. Without a type that is nothing, at a place where nothing is.
    AABB_t m_Bounds{{FLT_MAX, FLT_MAX, FLT_MAX}, {FLT_MAX, FLT_MAX, FLT_MAX}};
};

// Without any attenuation the light has a constant one. The colours are scaled so that the brightness at a distance of
// 100 stays the same.
void SetEntityLightAttenuation(EntityLightDesc_t& light, float quadratic, float linear, float constant);
void SetEntityLightSourceRadius(EntityLightDesc_t& light, float radius);
void SetEntityLightAngularDiameter(EntityLightDesc_t& light, float degrees);

// Light weaker than the threshold counts as none, which limits the range of lights that fade with the distance.
void FinalizeEntityLight(EntityLightDesc_t& light, float intensityThreshold);
float EntityLightRangeForThreshold(const EntityLightDesc_t& light, float threshold);

// One camera sees less than half of all directions, so that much of a wider spot light is used: degrees from the
// middle.
inline constexpr float kWidestSpotView = 89;
// The cameras that see what the light lights, up to six; far = 0 takes the light's own reach. Returns their number.
int EntityLightViews(const EntityLightDesc_t& light, float farDistance, CLightView views[6]);

// A random ray of the light from two numbers between 0 and 1; the scene is what directional lights aim at.
bool GenerateEntityLightRay(const EntityLightDesc_t& light, Vector& origin, Vector& direction, float u0, float u1,
                            const Vector& sceneCenter, float sceneRadius);

// Where a point looks for the light: the middle of its source, or with two random numbers any place on it.
inline constexpr Vector2D kNoJitter{3.4028234663852886e38f, 3.4028234663852886e38f};
Vector EntityLightShadowTarget(const EntityLightDesc_t& light, const Vector& shaded, const Vector2D& jitter);

// Places on a disk with the radii t0 and t1, and on the unit disk; both spread evenly.
Vector DiskOffset(float u0, float u1, const Vector& t0, const Vector& t1);
Vector2D SquareToConcentricDisc(float u, float v);
