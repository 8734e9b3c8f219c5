/*
 * Stands in for the engine's physics interface: it makes hulls and meshes, draws collision shapes
 * for a preview, and answers questions about groups, interactions and surfaces from the small
 * tables at the top. Hulls go through BuildHull, which keeps them small enough for byte indices,
 * and then through MakeHull, which packs them into the engine's records; round shapes in the
 * preview take the same path. The simulation itself is in the worlds that CreateWorld hands out.
 */
#include "standin/physics.h"

#include "iface/globals.h"
#include "meshprocessing/meshhulls.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/shapetriangles.h"
#include "morv0/text.h"
#include "standin_physics/world.h"
#include "toolrender/toolmaterials.h"

namespace {

// By number.
constexpr const char* kGroups[] = {"", "none", "trigger", "conditionallysolid", "default", "debris"};
// By bit.
constexpr const char* kInteractions[] = {"solid",
                                         "ladder",
                                         "climbversus",
                                         "blocklos",
                                         "blocksound",
                                         "passbullets",
                                         "npcclip",
                                         "playerclip",
                                         "sky",
                                         "water",
                                         "static",
                                         "teleportclip",
                                         "player",
                                         "npc",
                                         "navclip",
                                         nullptr,
                                         nullptr,
                                         nullptr,
                                         "window"};

// What surfaces are like. Others have the defaults.
constexpr struct {
    const char* name;
    float friction, bounciness;
} kSurfaces[] = {{"", 0.8f, 0},
                 {"default", 0.8f, 0},
                 {"wood", 0.7f, 0.1f},
                 {"stone", 0.8f, 0},
                 {"metal", 0.5f, 0.1f},
                 {"rubber", 1, 0.6f},
                 {"ice", 0.05f, 0}};

// Set takes its size in bytes, so six indices of four bytes make a block of 24.
template <class Records> CUtlBinaryBlock MakeBlock(const Records& records) {
    CUtlBinaryBlock block;
    block.Set(std::data(records), std::size(records) * sizeof *std::data(records));
    return block;
}

struct CollisionFilter final : ICollisionFilter {
    // Asks from one side: what the shape itself wants to interact with doesn't count. A shape
    // whose interactAs is 0 isn't found by any query, though PhysicsShape::CollidesWith takes it
    // as solid. One excluded bit outweighs the wanted ones.
    bool Accepts(const CollisionAttributes_t& query, const CollisionAttributes_t& shape) const override {
        return shape.group != CollisionAttributes_t::GROUP_NONE && query.interactWith & shape.interactAs &&
               !(query.interactExclude & shape.interactAs);
    }
};

// Hulls count their edges in a byte, so a shape of many corners gets a simpler one.
std::optional<CQuickHull> BuildHull(std::span<const Vector> points) {
    constexpr int kMost = 255;
    std::optional<CQuickHull> hull =
        BuildHullFromPoints(points, {.m_nAlgorithm = HullSimplificationAlgorithm_t::Exact});
    // The exact hull is kept whenever it fits. Merging is a second try, and if its result still
    // has more than 255 half-edges, or there was no hull to begin with, the caller gets nothing.
    if (hull && hull->m_HalfEdges.Count() > kMost)
        hull = CreateFaceMergedHull({.m_flMergeAngle = 0, .m_nMaxHalfEdges = kMost}, *hull);
    return hull && hull->m_HalfEdges.Count() <= kMost ? std::move(hull) : std::nullopt;
}

RnHull_t MakeHull(const CQuickHull& from) {
    RnHull_t hull;
    // A point inside is enough here, as PhysicsShape::MakeHull works out the mass centre itself
    // and needs this one just as the tip of its pyramids.
    hull.m_vCentroid = from.m_vInteriorPoint;
    hull.m_Bounds = {};
    std::vector<Vector> vertices;
    for (const QuickHullVertex_t& vertex : from.m_Vertices) {
        vertices.push_back(vertex.position);
        hull.m_Bounds.AddPoint(vertex.position);
    }
    std::vector<RnHalfEdge_t> edges;
    // The indices fit into bytes because the hulls come from BuildHull. With at most 255
    // half-edges a closed hull has at most 127 edges, and so no more than 129 corners and faces
    // together. A hull from elsewhere would have to keep to this too, or its indices would wrap
    // around.
    for (const QuickHullHalfEdge_t& edge : from.m_HalfEdges)
        edges.push_back({uint8_t(edge.next), uint8_t(edge.twin), uint8_t(edge.origin), uint8_t(edge.face)});
    std::vector<Plane_t> planes;
    // One edge stands for its face, and the others are reached through next. Faces and planes must
    // stay in the same order.
    for (const QuickHullFace_t& face : from.m_Faces) {
        hull.m_Faces.push_back(uint8_t(face.edge));
        planes.push_back(face.plane);
    }
    hull.m_Vertices = MakeBlock(vertices);
    hull.m_Edges = MakeBlock(edges);
    hull.m_Planes = MakeBlock(planes);
    return hull;
}

// Round shapes are shown with corners: the hull of a ball around each point.
std::vector<Vector> GetBallPoints(std::span<const Vector> centers, float radius) {
    constexpr int kSides = 8, kRings = 4;
    constexpr float kPi = 3.14159265f;
    std::vector<Vector> points;
    // The first and last ring are the poles, where the sides would fall together, so they get one
    // point. That makes 1 + 3 * 8 + 1 = 26 points for a ball and 52 for the two ends of a capsule.
    // They lie on the surface, so the flat faces between them run slightly inside it.
    for (const Vector& center : centers)
        for (int ring = 0; ring <= kRings; ++ring)
            for (int side = 0; side < (ring % kRings == 0 ? 1 : kSides); ++side) {
                const float up = kPi * float(ring) / kRings, around = 2 * kPi * float(side) / kSides;
                points.push_back(
                    center +
                    Vector(std::sin(up) * std::cos(around), std::sin(up) * std::sin(around), std::cos(up)) * radius);
            }
    return points;
}

void AppendShapes(ShapeTriangles_t& triangles, const KPhysics2ShapeDef_t& shapes) {
    const auto addBalls = [&](std::span<const Vector> centers, float radius) {
        // One hull around the points of both ends also closes the middle of a capsule. Where no
        // hull can be built, the shape is left out of the preview.
        if (const auto hull = BuildHull(GetBallPoints(centers, radius))) AppendTriangles(triangles, MakeHull(*hull));
    };
    for (const RnSphereDesc_t& sphere : shapes.m_spheres)
        addBalls({&sphere.m_Sphere.m_vCenter, 1}, sphere.m_Sphere.m_flRadius);
    for (const RnCapsuleDesc_t& capsule : shapes.m_capsules)
        addBalls(capsule.m_Capsule.m_vCenter, capsule.m_Capsule.m_flRadius);
    for (const RnHullDesc_t& hull : shapes.m_hulls) AppendTriangles(triangles, hull.m_Hull);
    for (const RnMeshDesc_t& mesh : shapes.m_meshes) AppendTriangles(triangles, mesh.m_Mesh);
}

class StandInPhysics final : public IPhysics2Interface {
public:
    // --- Shapes ---------------------------------------------------------------------------------------------

    RnHull_t* CreateHull(int32_t count, const Vector* points) override {
        // A negative count is taken as no points. The hull belongs to the caller, who gives it
        // back through DestroyHull.
        const auto hull = BuildHull({points, size_t(std::max(count, 0))});
        if (!hull) return nullptr;
        return new RnHull_t(MakeHull(*hull));
    }

    void DestroyHull(RnHull_t* hull) override { delete hull; }

    RnMesh_t* CreateMesh(std::span<const int32_t> indices, std::span<const Vector> points,
                         std::span<const uint8_t> materials) override {
        std::vector<int32_t> used;
        auto mesh = std::make_unique<RnMesh_t>();
        // One or two indices left over at the end are ignored.
        for (size_t i = 0; i + 2 < indices.size(); i += 3) {
            const std::span<const int32_t> triangle = indices.subspan(i, 3);
            const int32_t a = triangle[0], b = triangle[1], c = triangle[2];
            const bool isInside =
                std::ranges::all_of(triangle, [&](int32_t k) { return k >= 0 && size_t(k) < points.size(); });
            // Bad triangles are left out, and their materials with them, so that both lists stay
            // in step: if the second of three triangles goes, the materials 4, 5, 6 become 4, 6.
            // The index into materials must therefore come from i and not from what has been kept
            // so far.
            if (!isInside || a == b || b == c || c == a) continue;
            used.insert(used.end(), triangle.begin(), triangle.end());
            if (i / 3 < materials.size()) mesh->m_Materials.push_back(materials[i / 3]);
        }
        // A mesh without a usable triangle counts as a failure, and nothing is made.
        if (used.empty()) return nullptr;
        AABB_t bounds;
        // Points that no triangle uses stay in the mesh and widen its bounds. Taking them out
        // would mean numbering the indices anew.
        for (const Vector& point : points) bounds.AddPoint(point);
        mesh->m_vMin = bounds.m_vMinBounds, mesh->m_vMax = bounds.m_vMaxBounds;
        mesh->m_Triangles = MakeBlock(used);
        mesh->m_Vertices = MakeBlock(points);
        return mesh.release();
    }

    void DestroyMesh(RnMesh_t* mesh) override { delete mesh; }

    // Each part is a body and moves the bone at its place.
    std::vector<const char*> GetRagdollBodies(const KPhysXAggregateData_t& data) const override {
        std::vector<const char*> bodies;
        // Parts and names belong together by their index, so what the longer list has beyond the
        // shorter one is dropped. The pointers lead into the names of data and last no longer than
        // they do.
        for (size_t i = 0; i < std::min(data.m_parts.size(), data.m_boneNames.size()); ++i)
            bodies.push_back(data.m_boneNames[i].Get());
        return bodies;
    }

    bool BuildCollisionPreviewMesh(const KPhysXAggregateData_t& data, bool collisionOnly,
                                   std::span<const matrix3x4_t> bones, CollisionPreviewMesh_t* mesh) override {
        constexpr auto kMoves = uint32_t(KPhysXBodyPart_t::KPhysXFlagEnum_t::FLAG_ALWAYS_DYNAMIC_ON_CLIENT);
        std::vector<ToolVertex_t> vertices;
        std::vector<uint32_t> indices;
        for (int i = 0; i < data.m_parts.Count(); ++i) {
            if (collisionOnly && data.m_parts[i].m_nFlags & kMoves) continue;
            ShapeTriangles_t triangles;
            AppendShapes(triangles, data.m_parts[i].m_rnShape);
            // The pose that was passed in goes first, bone by bone, so a short list of bones is
            // filled up from the bind pose.
            const matrix3x4_t place = size_t(i) < bones.size()          ? bones[size_t(i)]
                                      : data.m_bindPose.IsValidIndex(i) ? data.m_bindPose[i]
                                                                        : matrix3x4_t();
            for (size_t corner = 0; corner < triangles.positions.size(); ++corner) {
                // Taken before the vertex is added, so it is the number of that vertex. Corners
                // aren't shared, because neighbouring faces need different normals at the same
                // place; the indices simply count up.
                indices.push_back(uint32_t(vertices.size()));
                vertices.push_back({.position = place.TransformVector(triangles.positions[corner]),
                                    .normal = place.RotateVector(triangles.normals[corner])});
            }
        }
        // Asked before makeBuffer uses the device. Up to here mesh hasn't been touched, so the
        // caller keeps what was in it.
        if (vertices.empty() || !g_pRenderDevice) return false;
        const auto makeBuffer = [](RenderBufferKind kind, const auto& values) {
            return g_pRenderDevice->CreateBuffer({.kind = kind,
                                                  .count = int32_t(values.size()),
                                                  .stride = int32_t(sizeof values[0]),
                                                  .name = "Collision preview"},
                                                 std::as_bytes(std::span(values)));
        };
        std::vector<Vector> corners;
        for (const uint32_t index : indices) corners.push_back(vertices[index].position);
        *mesh = {makeBuffer(RenderBufferKind::Vertices, vertices),
                 makeBuffer(RenderBufferKind::Indices, indices),
                 GetColoredVertexLayout(),
                 int32_t(indices.size()),
                 std::move(corners)};
        // If one buffer couldn't be made, mesh has been filled all the same, and the result alone
        // tells of the failure.
        return mesh->vertices && mesh->indices;
    }

    // --- What collides --------------------------------------------------------------------------------------

    int FindCollisionGroup(CUtlStringToken name) const override {
        const auto found = std::ranges::find(kGroups, name, [](const char* group) { return CUtlStringToken(group); });
        // The empty name has a place in the table just so that the numbers fit, and gives -1 like
        // an unknown one. The name "default" gives 4.
        return found == std::end(kGroups) || !**found ? -1 : int(found - std::begin(kGroups));
    }

    uint64_t GetInteractionMask(const char* list) const override {
        uint64_t mask = 0;
        // The place in the table is the bit, and its gaps keep the later names where they belong:
        // "window" is bit 18, or 262144. Case doesn't matter, and unknown names add nothing.
        for (const CUtlString& name : K_SplitString(list, ", "))
            for (size_t bit = 0; bit < std::size(kInteractions); ++bit)
                if (kInteractions[bit] && K_stricmp_fast(name, kInteractions[bit]) == 0) mask |= uint64_t(1) << bit;
        return mask;
    }

    // Bits 0 and 10, so 1 + 1024 = 1025.
    uint64_t GetDefaultInteractionMask() const override { return GetInteractionMask("solid, static"); }

    bool FindSurfaceProperties(CUtlStringToken name, SurfaceProperties_t* properties) const override {
        const auto found =
            std::ranges::find(kSurfaces, name, [](const auto& surface) { return CUtlStringToken(surface.name); });
        if (found == std::end(kSurfaces)) return false;
        // Just these two values are written. The others keep what the caller had in them, and for
        // an unknown surface all of them do.
        properties->values[1] = found->friction;
        properties->values[2] = found->bounciness;
        return true;
    }

    std::unique_ptr<IPhysicsWorld> CreateWorld() override { return MakePhysicsWorld(); }

    const ICollisionFilter* GetCollisionFilter() const override {
        // It has no state, so one filter serves all callers. It stays ours, and they mustn't
        // delete it.
        static const CollisionFilter filter;
        return &filter;
    }
};

} // namespace

std::shared_ptr<IPhysics2Interface> MakePhysics(StandInHost&) { return std::make_shared<StandInPhysics>(); }
