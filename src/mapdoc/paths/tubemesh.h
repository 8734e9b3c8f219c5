#pragma once
// Tubes around lines, for cables and for what paths collide with.

#include "mathlib/vector.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <span>

class CDmeMesh;

// All lists but the indices are empty or have an entry for each vertex.
struct TubeMesh_t {
    CUtlVector<int> indices{}; // three for each triangle
    CUtlVector<Vector> positions{}, normals{};
    CUtlVector<Vector4D> tangents{};
    CUtlVector<Vector2D> texcoords{};
    CUtlVector<Vector> colors{}; // from 0 to 1
};

struct TubeOptions_t {
    int sides = 6;
    std::span<const Vector> colors = {};           // of each point; white without them
    std::span<const float> textureParameters = {}; // along the tube; without them, evenly from 0 to 1
    bool textureAround = false;                    // x runs around the tube, and y along it
    bool flipTangents = false;
    float alongOffset = 0, aroundOffset = 0, aroundScale = 1; // of the texture
};

// A ring at each point, whose first vertex is repeated at its end. Nothing for fewer than 2 points or 3 sides.
TubeMesh_t BuildTubeMesh(std::span<const Vector> points, std::span<const float> radii,
                         const TubeOptions_t& options = {});

// Fills a new mesh. Without a material it has none.
void StoreTubeMesh(const TubeMesh_t& tube, TextView material, CDmeMesh& mesh);
