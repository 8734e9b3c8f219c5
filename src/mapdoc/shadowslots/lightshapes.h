#pragma once
// The volumes of lights as convex shapes, to see which of them touch.

#include "maplights/barnlight.h"
#include "mathlib/boxes.h"

#include <memory>

// Cones open along +X, with their tip at the origin.
struct LightShape_t {
    std::vector<Vector> points{};
    std::vector<std::array<int, 3>> triangles{};
};
// Many lights share one.
using LightShapePtr = std::shared_ptr<const LightShape_t>;

LightShapePtr GetSphereShape(); // around a radius of 1
// A part of the ball of radius 1, at least as wide as the cosine says; below -1 it is the whole ball.
LightShapePtr GetConeShape(float cosine);
// Flat at the far end when it is narrow. The angle is from the middle, in radians.
LightShape_t MakeSpotShape(float angle, float range);
// What shines through the window: a frustum, or with a round window a tube. It stands where the light stands.
LightShape_t MakeFrustumShape(const BarnLightDesc_t& light);

// Where its sides meet, for drawing.
std::vector<std::array<int, 2>> GetShapeEdges(const LightShape_t& shape);
// The part of the surface that lies in the box, which is in the world. Null when nothing is left.
LightShapePtr ClipShape(const LightShape_t& shape, const matrix3x4_t& toWorld, const OrientedBox_t& box);
