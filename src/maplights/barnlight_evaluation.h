#pragma once
// What a light does: how strongly it lights a point, how far it reaches, and where its rays start.

#include "maplights/barnlight.h"
#include "mathlib/aabb.h"

// From 0 to 1, without the window's shape. The clip position is that of the world position. toLight may be null; it is
// m_vLightPosition for lights that are infinitely far away. Lights with an area have some of the fades by their nature;
// applyAllFades adds the others.
float BarnLightAttenuation(const BarnLightDesc_t& light, Vector* toLight, const Vector& clip, const Vector& world,
                           bool applyAllFades);
// From 1 inside the window to 0 at its edge.
float BarnLightWindowShape(const BarnLightDesc_t& light, const Vector2D& clip);

Vector BarnLightWorldToClip(const KMatrix& toClip, const Vector& world);
Vector BarnLightClipOriginToWorld(const BarnLightDesc_t& light); // the middle of the near window
Vector4D BarnLightNearPlane(const KMatrix& fromClip);            // normal·p = w

AABB_t BarnLightBounds(const BarnLightDesc_t& light);
bool IsBarnLightGlobal(const BarnLightDesc_t& light); // lights the whole map
// Where the fades reach 0. The cosine is below -1 for lights that shine to all sides.
float BarnLightMaxDistance(const BarnLightDesc_t& light);
float BarnLightAngleFadeCosine(const BarnLightDesc_t& light);
// How much of the light's view the near window takes up: its solid angle times m_vLightPosition.w, or for a light that
// is infinitely far away the area that faces it.
float BarnLightWindowSolidAngle(const KMatrix& fromClip, const Vector4D& lightPosition, float scale);

// Random points and rays from numbers between 0 and 1. False for lights without an area; normal may be null.
bool SampleLuminaire(const BarnLightDesc_t& light, Vector& point, Vector* normal, float u0, float u1);
// u0 and u1 choose the point, u2 and u3 the direction. Returns how far the ray goes; 0: there is none.
float GenerateBarnLightRay(const BarnLightDesc_t& light, Vector& origin, Vector& direction, float u0, float u1,
                           float u2, float u3);
