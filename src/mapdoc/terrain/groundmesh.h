#pragma once
// The surface of a terrain's ground: a regular grid of quads, raised by one layer and painted by three others.
//
// Where the displacement has no height, the ground has a hole.

#include "mapdoc/terrain/samples.h"
#include "meshutils/mesh.h"

class RayTracingEnvironment;

struct TerrainGroundGrid_t {
    int quadsX = 0, quadsY = 0;
    float quadSize = 16;
    Vector2D origin; // of the first corner, in the terrain's space

    int PointCount() const { return (quadsX + 1) * (quadsY + 1); }
};

struct TerrainGroundSources_t { // null: 0 everywhere
    const TerrainSamples_t* displacement = nullptr;
    const TerrainSamples_t* blends[3] = {};
};

CUtlVector<Vector> PlaceGroundPoints(const TerrainGroundGrid_t& grid, const TerrainSamples_t* displacement);

// With normals, tangents, texture coordinates that repeat every 128 units, and the blend weights. Each quad is split
// along its shorter diagonal.
CMesh BuildGroundMesh(const TerrainGroundGrid_t& grid, const TerrainGroundSources_t& sources,
                      const matrix3x4_t& transform = g_MatrixIdentity);

// Replaces the environment's triangles by those of the ground.
void BuildGroundRayTracing(const TerrainGroundGrid_t& grid, const TerrainSamples_t* displacement,
                           RayTracingEnvironment& environment);
