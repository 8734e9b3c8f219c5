#pragma once
// How a texture lies on a triangle: where its coordinates grow, and the frames that lighting and map files need.

#include "mathlib/vector.h"

#include <optional>

// The texture coordinate x grows by 1 for each unit of length along u; y grows along v.
struct TextureGradients {
    Vector u{1, 0, 0}, v{0, 1, 0};
};
// Nothing when the texture has no extent on the triangle.
std::optional<TextureGradients> ComputeTriangleTextureGradients(const Vector positions[3], const Vector2D texCoords[3]);

// The tangent of length 1, as vertices carry it: w is -1 where the texture is mirrored, else 1. Directions of length 0
// are replaced by some that fit the normal.
Vector4D ComputeTangentAndFlip(const Vector& gradientU, const Vector& gradientV, const Vector& normal);

// The texture as a projection: a point lies on the texel direction·point / scale + shift, whole repeats aside.
struct TextureAxis_t {
    Vector direction;
    float shift = 0; // in texels, from 0 to the texture's size
    float scale = 1;
};
struct TextureAxes {
    TextureAxis_t u, v;
};
std::optional<TextureAxes> ComputeTextureAxes(const Vector positions[3], const Vector2D texCoords[3],
                                              const Vector2D& textureSize);

// Of length 1, towards whoever sees the corners run clockwise.
Vector ComputeTriangleNormal(const Vector& a, const Vector& b, const Vector& c);

// Whether both are the same place on a repeating texture. Places on either side of 0 never are.
bool AreTexCoordsCongruent(const Vector2D& a, const Vector2D& b);
