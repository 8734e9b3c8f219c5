#pragma once
// A grid of values over a terrain, which is centred on its origin: what the layers of a terrain are made of.
//
// Rows begin at the edge with the greatest y, columns at the one with the least x. A position has the values of the
// nearest sample, also beyond the edges.

#include "mathlib/aabb.h"
#include "mathlib/matrix.h"

#include <span>
#include <vector>

struct TerrainSamples_t {
    int width = 0, height = 0;
    int channels = 1;
    std::vector<float> values{}; // all channels of a sample side by side; empty: all are 0
    Vector2D terrainSize;
    float halfHeight = 1; // what a value of 1 means as a height

    int Count() const { return width * height; }
    Vector2D GetPosition(int sample) const;
    int FindNearest(float x, float y) const; // -1 without samples
    std::vector<int> FindInBox(const AABB_t& box) const;

    // That many values for each position, whatever the layer has: a colour from a single value is grey.
    void GetValues(std::span<const Vector2D> positions, int valuesPerPosition, std::span<float> out) const;
    float GetHeight(float x, float y) const; // within the terrain's box
    // Moves the points by the first value in height; of three and more values, the others move them sideways.
    void Displace(std::span<Vector> points) const;
    // The displaced point, and how the surface lies there: along x, along y, and up.
    matrix3x4_t GetSurfaceFrame(const Vector& point) const;
};
