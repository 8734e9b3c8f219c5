#pragma once
// Convex hulls of meshes and of points, for physics shapes.

#include "meshprocessing/hullsimplification.h"
#include "polygonmesh/polygonmeshdata.h"

// One hull around all meshes together, one for each mesh, or one for each piece of a mesh that hangs together.
enum class HullImportMode_t : int32_t { SingleHull = 0, HullPerMesh = 1, HullPerElement = 2 };

// Simplified as the settings say. Points in one plane get a hull one unit thick. Nothing for fewer than four points.
std::optional<CQuickHull> BuildHullFromPoints(std::span<const Vector> points,
                                              const HullSimplificationParams_t& settings);
// Appends the hulls. False when one of them can't be built or a mesh has no positions; the others are there.
bool BuildHullsFromMeshes(CUtlVector<CQuickHull>& hulls, std::span<const CPolygonMeshData* const> meshes,
                          HullImportMode_t mode, const HullSimplificationParams_t& settings);

void ScaleHullList(CUtlVector<CQuickHull>& hulls, float factor);
// The radius is measured from the mean of the vertices. Values that aren't positive remove nothing.
void RemoveSmallHulls(CUtlVector<CQuickHull>& hulls, float minRadius);
void RemoveThinHulls(CUtlVector<CQuickHull>& hulls, float minThickness);
