#pragma once
// The things of a map that light is baked for.
//
//     CBakedLightingTarget target(node, path);
//     if (target.GetKind() == BakedLightingKind::None) return;
//     MapTriangles_t lit = target.GetVertexPositionsAndNormals(); // where the baker finds out how bright it is
//     target.PreviewVertexLighting(lighting, lit.positions, lit.normals);

#include "mapdoc/instances/instance.h"
#include "mapdoc/maptriangles.h"

enum class BakedLightingKind { None, Mesh, Model, StaticOverlay, LightProbe };
enum class BakedLightingType { None, PerVertex, LightProbeVolume };

// A node as it is seen through instances. Light is a factor and a colour for each vertex: LinearToRgbm.
class CBakedLightingTarget {
public:
    explicit CBakedLightingTarget(CMapNode* node, CMapInstancePath path = {});

    BakedLightingKind GetKind() const { return m_Kind; }
    CUtlString GetDescription() const;
    BakedLightingType GetBakedLightingType() const; // what the user and the game want
    matrix3x4_t GetWorldTransform() const;

    // In the world: three for each triangle, and what PreviewVertexLighting and StoreVertexLighting take light for.
    CUtlVector<Vector> GetGeometryPositions() const;
    MapTriangles_t GetVertexPositionsAndNormals() const;

    // For this view of the node, or for the node itself, with which it is saved. False, with nothing changed, when the
    // light doesn't fit the vertices. Overlays take it by position. Models that are baked with the terrain below them
    // take on its shape, too, when positions and normals are given.
    bool PreviewVertexLighting(std::span<const Vector4D> lighting, std::span<const Vector> positions = {},
                               std::span<const Vector> normals = {}) const;
    bool StoreVertexLighting(std::span<const Vector4D> lighting, std::span<const Vector> positions = {}) const;
    void ClearVertexLighting() const;

private:
    CMapNode* m_pNode;
    CMapInstancePath m_Path;
    BakedLightingKind m_Kind = BakedLightingKind::None;
};

// Shows the light that the map's file has for the places where its nodes are seen. Documents call it when they have
// read a map, and when nodes are seen at new places.
void PreviewStoredLighting(const CMapDoc& document);

// As vertex data has it: the normal, and a direction perpendicular to it, in two numbers from 0 to 1 each.
Vector4D PackNormalAndTangent(const Vector& normal);
