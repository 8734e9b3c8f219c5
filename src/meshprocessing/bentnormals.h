#pragma once
// Bent normals: the mean direction from which light reaches a surface that its own mesh shades.

#include "polygonmesh/polygonmeshdata.h"
#include "raytrace/raytrace.h"

// Adds the triangles of all faces that have a material, with its number as user value, and builds the environment.
// Texture coordinates are kept where the environment has them.
void AddPolygonMeshToRayTracer(const CPolygonMeshData& mesh, RayTracingEnvironment& environment, bool withTexcoords);

// One for each position; the normal itself where nothing but the surface can be seen. The result doesn't depend on the
// number of threads.
CUtlVector<Vector> ComputeBentNormals(const RayTracingEnvironment& environment, std::span<const Vector> positions,
                                      std::span<const Vector> normals);

// Writes them to the corners' stream "bentnormal", for all faces that have a material.
void ComputeBentNormalStream(CPolygonMeshData& mesh);
