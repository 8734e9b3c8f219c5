/*
 * Turns a decal's mesh into surfaces, one for each material in use, and finds the world triangles
 * they may land on. MakeOverlaySurfaces comes first; GetOverlayReach then gives the box for
 * GatherTriangles, whose result ProjectOverlaySurfaces takes. LightOverlaySurfaces must follow the
 * projection, since it lights the projected points and a projection clears the light. Each step
 * fills in more of the same OverlaySurface_t, and all positions are where the decal is seen.
 */
#include "mapdoc/overlays/overlaysurfaces.h"

#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshsubdivision.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"
#include "morv0/kdtree.h"
#include "polygonmesh/facepolygons.h"

// A subdivided mesh is baked in a copy, so that the decal has the shape one sees while the node's
// mesh stays as it is.
std::vector<OverlaySurface_t> MakeOverlaySurfaces(const CPolygonMesh& mesh, const matrix3x4_t& toWorld) {
    CPolygonMesh baked;
    if (mesh.HasSubdivisionLevels()) {
        baked = mesh;
        const CPolygonMeshChangeGuard change(baked, "MakeOverlaySurfaces", false, false);
        BakeSubdivisionForFaces(baked, baked.GetAllFaces(), true);
    }
    const CPolygonMesh& flat = mesh.HasSubdivisionLevels() ? baked : mesh;
    constexpr float kGrid = 0.125f; // so that projections of shared edges meet
    std::vector<OverlaySurface_t> surfaces;
    // Surfaces keep the mesh's material index, which may differ from their place in the list: if
    // material 1 of three has no faces, the two surfaces have materials 0 and 2.
    for (int material = 0; material < flat.GetMaterialCount(); ++material) {
        CUtlVector<CMeshFacePolygon> polygons =
            GetFacePolygons(flat,
                            {.material = material,
                             .transform = toWorld,
                             .firstAttribute = GetExtraAttributeStreamId(flat, ExtraMeshStream::TintColor),
                             .secondAttribute = GetExtraAttributeStreamId(flat, ExtraMeshStream::BlendParams)});
        if (polygons.empty()) continue;
        for (CMeshFacePolygon& polygon : polygons) {
            polygon.SnapPositions(kGrid);
            polygon.RecenterTexCoords();
        }
        surfaces.push_back({.material = material, .polygons = std::move(polygons)});
    }
    return surfaces;
}

AABB_t GetOverlayReach(std::span<const OverlaySurface_t> surfaces, float distance) {
    AABB_t reach;
    for (const OverlaySurface_t& surface : surfaces)
        for (const CMeshFacePolygon& polygon : surface.polygons)
            for (const Vector& position : polygon.GetPositions()) {
                // Both ends count: the face itself and the same corner moved by the distance
                // against the normal.
                reach.AddPoint(position);
                reach.AddPoint(position - polygon.GetNormal() * distance);
            }
    const Vector margin(1, 1, 1);
    // A face at height 64 that looks up, with a distance of 16, reaches from 48 to 64, and from 47
    // to 65 with the margin. Without polygons the box stays invalid and gets no margin.
    if (reach.IsValid()) reach.Init(reach.m_vMinBounds - margin, reach.m_vMaxBounds + margin);
    return reach;
}

void ProjectOverlaySurfaces(std::span<OverlaySurface_t> surfaces, const MapTriangles_t& world,
                            const OverlayProjection& projection) {
    // Smooth normals are used only if there is one for each corner; otherwise every triangle gives
    // its flat one.
    const bool hasNormals = world.normals.Count() == world.positions.Count();
    for (OverlaySurface_t& surface : surfaces) {
        surface.projection = ProjectOverlayOntoTriangles(surface.polygons, world.positions, projection);
        // Light and normals belong to single projected points, so the old ones can't stay once the
        // points are new.
        surface.lighting.clear();
        surface.normals.clear();
        // A source tells which world triangle a point landed on and how much each corner weighs
        // there. This keeps the normals in the order of the projected points, as drawing expects.
        for (const auto& [triangle, weights] : surface.projection.sources) {
            const Vector* const corners = world.positions.data() + triangle * 3;
            Vector normal = CrossProduct(corners[1] - corners[0], corners[2] - corners[0]);
            if (const Vector* smooth = world.normals.data() + triangle * 3; hasNormals)
                normal = smooth[0] * weights.x + smooth[1] * weights.y + smooth[2] * weights.z;
            // A mean of unit normals is shorter than one unit: weights of 0.5 and 0.5 between two
            // at right angles give about 0.71.
            surface.normals.push_back(VectorNormalized(normal));
        }
    }
}

// --- Light ----------------------------------------------------------------------------------------------

void LightOverlaySurfaces(std::span<OverlaySurface_t> surfaces, std::span<const Vector4D> lighting,
                          std::span<const Vector> positions) {
    CVertexKDTree tree;
    // Light and positions belong together by index, so whatever one list has beyond the other is
    // ignored.
    const int count = int(std::min(lighting.size(), positions.size()));
    if (count > 0) tree.BuildMidpoint(&positions[0].x, count);
    // Boxes from a 32nd of a unit on, each twice as large, until one holds something.
    const auto lightAt = [&](const Vector& point) -> Vector4D {
        // With the nearest light 0.1 units away along one axis, boxes of 1/32, 1/16 and 1/8 hold
        // nothing, and that of 1/4, which reaches 0.125 each way, finds it.
        for (float size = 1 / 32.0f; size <= 32; size *= 2) {
            const Vector half(size / 2, size / 2, size / 2);
            const Vector mins = point - half, maxs = point + half;
            const std::vector<int> near = tree.FindVertsInBox(&mins.x, &maxs.x);
            if (near.empty()) continue;
            Vector sum;
            // RGBM colours carry a multiplier of their own, so they are averaged as linear light
            // and encoded again afterwards.
            for (const int i : near) sum += RgbmToLinear(lighting[size_t(i)]);
            return LinearToRgbm(sum / float(near.size()));
        }
        return {};
    };
    for (OverlaySurface_t& surface : surfaces) {
        surface.lighting.clear();
        // The vertex buffers contain the light, so they must be made again, also when the light is
        // taken away.
        surface.drawn.reset();
        if (count == 0) continue;
        for (const Vector& point : surface.projection.positions) surface.lighting.push_back(lightAt(point));
    }
}

// Gives the projected result in the form of world triangles, with flat normals from the corners'
// winding rather than the smooth ones kept in the surface.
MapTriangles_t GetOverlayTriangles(std::span<const OverlaySurface_t> surfaces) {
    MapTriangles_t triangles;
    for (const OverlaySurface_t& surface : surfaces) {
        const CUtlVector<Vector>& points = surface.projection.positions;
        for (int i = 0; i + 2 < points.Count(); i += 3) {
            const Vector normal = VectorNormalized(CrossProduct(points[i + 1] - points[i], points[i + 2] - points[i]));
            for (int k = 0; k < 3; ++k) {
                triangles.positions.push_back(points[i + k]);
                triangles.normals.push_back(normal);
            }
        }
    }
    return triangles;
}

// --- The surfaces of a map ------------------------------------------------------------------------------

static bool TouchesBox(const CMapNode& node, const MapTriangleQuery_t& query) {
    const AABB_t& bounds = node.GetSeenBounds();
    // A node without valid bounds counts as touching, so that its triangles aren't lost.
    if (query.ignoreBox || !bounds.IsValid()) return true;
    Vector mins, maxs;
    TransformAABB(query.toSpace, bounds.m_vMinBounds, bounds.m_vMaxBounds, mins, maxs);
    const Vector touch(0.01f, 0.01f, 0.01f); // flat nodes have flat boxes
    return query.box.IntersectsBox(mins - touch, maxs + touch);
}

// Triangles are appended, so several calls can fill one list.
void GatherTriangles(const CMapNode& top, const MapTriangleQuery_t& query, GatheredNodes which, MapTriangles_t& out) {
    const SeenNodeVisitor gather = [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t& toSpace) {
        MapTriangleQuery_t own = query;
        own.toSpace = toSpace;
        const bool isBent = std::ranges::any_of(path, &CMapInstance::GetDeformation); // its own box says little
        // The node asked for skips the box test but must be visible itself. Nodes seen through a
        // deforming instance skip the test too.
        if (!node.IsVisible() || (&node != &top && !isBent && !TouchesBox(node, own))) return false;
        // For Meshes both sides must be true, for OthersThanMeshes both false: a node is a mesh if
        // it is its own mesh node.
        if (which == GatheredNodes::All || (which == GatheredNodes::Meshes) == (node.GetMeshNode() == &node)) {
            // Bent triangles need the transform that leads to the node's world; only afterwards is
            // the node's own added, for the plain triangles and the helpers.
            const bool isAdded = AddBentTriangles(own, node, path, out);
            ConcatTransforms(toSpace, node.GetTransformMatrix(), own.toSpace);
            if (!isAdded) node.GetTrianglesInBox(own, out);
            for (const auto& helper : node.GetHelpers()) helper->GetTrianglesInBox(own, out);
        }
        // A tile world is walked with the same visitor, so tiles within tiles are found as well.
        if (CMapWorld* tiles = node.GetTileWorld()) VisitSeenNodes(*tiles, gather, toSpace);
        return true;
    };
    auto& first = const_cast<CMapNode&>(top);
    if (!top.IsWorld() || query.ignoreBox) return VisitSeenNodes(first, gather, query.toSpace);

    // Few of a world's nodes lie near the box.
    if (!gather(first, {}, query.toSpace)) return;
    matrix3x4_t toWorld;
    // The box lies in the space of the result, but children are searched in the world's. Without
    // an inverse, only the world's own triangles are found.
    if (!MatrixInverseGeneral(query.toSpace, toWorld)) return;
    AABB_t near;
    TransformAABB(toWorld, query.box.m_vMinBounds, query.box.m_vMaxBounds, near.m_vMinBounds, near.m_vMaxBounds);
    const Vector margin(1, 1, 1); // for rounding: each is asked exactly
    near.Init(near.m_vMinBounds - margin, near.m_vMaxBounds + margin);
    for (CMapNode* node : top.FindChildNodesInBox(near))
        if (!node->IsInstanceTarget()) VisitSeenNodes(*node, gather, query.toSpace);
}
