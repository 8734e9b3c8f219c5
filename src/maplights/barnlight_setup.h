#pragma once
// Makes light descriptions from what light entities say.
//
// All are made as if the light stood at the origin and faced +X; TransformBarnLightDesc then puts them in their place.
// Functions that return a number of descriptions write none when `out` is null, so that the caller can ask for the
// number first.

#include "maplights/barnlight.h"

struct EntityLightDesc_t;

// The window that a rectangular light shines through: it lies at x = 0 and the light reaches up to x = range.
struct BarnWindow_t {
    float halfWidth = 1, halfHeight = 1;
    float spread = 0; // the sides meet at x = -1 / spread; 0: they are parallel
};
KMatrix ComputeBarnToClipMatrix(const BarnWindow_t& window, float range, const Vector2D& shear);
Vector4D ComputeBarnLightPosition(const BarnWindow_t& window, float range, const Vector2D& shear);
// m_vSkirt from the parts of the range, 0 to 1, in which the light fades in and out.
Vector2D ComputeBarnSkirt(float nearSkirt, float farSkirt, const BarnWindow_t& window, float range);
float BarnShapeFromKey(float key); // m_flShape from 0 (rectangle) to 1 (ellipse)
// Half the width and height of a source that is seen under an angle. Anisotropy from -1 to 1 narrows one of them;
// w is that of the light's position.
Vector2D ComputeLuminaireExtent(float sizeDegrees, float anisotropy, float w);
// How much stronger a light is at the window than some distance behind it.
float BarnIntensityScale(const Vector4D& lightPosition, float distance);

// Lights that shine to all sides, or into a cone of up to 180 degrees from its middle.
struct OmniLight_t {
    Vector color;
    float range = 0;
    float outerAngle = 180, innerAngle = 180;
    float halfLength = 0; // of a light that is a line along Y
    float farSkirt = 0;   // the part of the range, 0 to 1, in which it fades out
    float windowSize = 1; // of the cube around the light that cubeFaces look through
};
// One description with a box around the light, or one for each side of a cube that is lit.
int BarnLightDescsForOmni(BarnLightDesc_t* out, const OmniLight_t& light, bool cubeFaces);

// localToWorld receives the place of each description. The normalization is the part of the light's reach at which it
// has the strength of its colour; 0: at 100 units.
int BarnLightDescsFromEntityLight(BarnLightDesc_t* out, matrix3x4_t* localToWorld, const EntityLightDesc_t& light,
                                  bool cubeFaces, float normalization);

// The transform has no scale.
BarnLightDesc_t TransformBarnLightDesc(const BarnLightDesc_t& light, const matrix3x4_t& transform);
