/*
 * Checks code that builds shapes or transforms them: box and sphere primitives, hulls of meshes
 * and points, bent normals, scaling with mirroring, and a mapping from the square to the sphere.
 * The primitives also serve as input, as pieces for the hull tests and as a closed cell for ray
 * tracing. Expected values come from geometry, such as a box's volume or the direction away from a
 * wall. The helpers and these tests read vertex stream 0 of a primitive as its positions.
 */
#include "gridmesh.h"
#include "hullvolume.h"
#include "mathlib/plane.h"
#include "meshprocessing/appendmesh.h"
#include "meshprocessing/bentnormals.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/meshhulls.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/renderprimitives.h"
#include "meshprocessing/scaleandmirror.h"
#include "meshprocessing/spheresampling.h"

#include <gtest/gtest.h>

namespace {

// The two texture limits differ, so that mixing up U and V shows.
const RenderPrimitiveLook_t kLook{.maxU = 2, .maxV = 3, .material = "wood", .bone = "root"};
constexpr HullSimplificationParams_t kExact{.m_nAlgorithm = HullSimplificationAlgorithm_t::Exact};

// Reads one element of the first stream of a type, by data index. The stream has to exist, and T
// has to fit its type.
template <class T> T First(const CMeshStreamSet& streams, MeshStreamType type, int index) {
    return streams.GetStream(streams.FindStreamByType(type)).GetValues<T>()[index];
}

// The faces' own normals lead away from the centre.
void ExpectLooksOutwards(const CPolygonMeshData& mesh, const Vector& center) {
    // The plane's normal depends on the order of the points, so a face wound the wrong way gives a
    // negative product. One point is enough for a flat face, since its points lie equally far
    // along the normal. The test suits convex shapes with the centre inside.
    for (FaceHandle_t face : mesh.m_Faces.GetAllHandles()) {
        std::vector<Vector> points;
        for (VertexHandle_t vertex : mesh.GetVerticesOfFace(face))
            points.push_back(mesh.m_Vertices.GetValue<Vector>(0, vertex));
        Vector normal;
        float d;
        ComputePolygonPlane(points.data(), int(points.size()), normal, d);
        EXPECT_GT(DotProduct(normal, points[0] - center), 0);
    }
}

} // namespace

TEST(RenderPrimitives, BoxesShareVerticesButNotNormals) {
    const Vector center(1, 2, 3);
    const CPolygonMeshData box = BuildBoxRenderPrimitive(center, {2, 4, 6}, 3, 2, 4, kLook);
    // A grid of 4 x 3 x 5 points without the 2 x 1 x 3 inside the box leaves 54 shared vertices.
    EXPECT_EQ(box.m_Vertices.Count(), 4 * 3 * 5 - 2 * 1 * 3);
    EXPECT_EQ(box.m_Faces.Count(), 2 * (3 * 2 + 3 * 4 + 2 * 4));
    // Each face has 4 edges and shares each of them with one neighbour, which makes two edges per
    // face.
    EXPECT_EQ(box.m_Edges.Count(), 2 * box.m_Faces.Count());
    // This is the centre plus half the size, (1 + 1, 2 + 2, 3 + 3). That it equals the size is a
    // coincidence.
    EXPECT_EQ(box.m_Vertices.m_Streams.GetStream(0).GetValues<Vector>()[7], Vector(2, 4, 6));
    EXPECT_STREQ(box.GetMaterialName(0), "wood");
    EXPECT_STREQ(box.GetString(0), "root");
    ExpectLooksOutwards(box, center);
    for (HalfEdgeHandle_t corner : box.m_FaceVertices.GetAllHandles()) {
        const Vector p = box.m_Vertices.GetValue<Vector>(0, box.GetHalfEdgeVertex(corner));
        // Along a side's normal the distance from the centre is half the size on that axis, and
        // the smallest is 1.
        EXPECT_GT(DotProduct(box.m_FaceVertices.GetValue<Vector>(0, corner), p - center), 0.99f);
    }
    // Without any subdivisions along one axis the result is an empty mesh.
    EXPECT_TRUE(BuildBoxRenderPrimitive(center, {2, 4, 6}, 1, 0, 1, kLook).IsEmpty());
}

TEST(RenderPrimitives, EachSideOfABoxHasTheWholeTexture) {
    const CPolygonMeshData box = BuildBoxRenderPrimitive({}, {2, 2, 2}, 1, 1, 1, kLook);
    const CUtlVector<HalfEdgeHandle_t> top = box.GetFaceVertices(box.m_Faces.GetHandleByDataIndex(0));
    const Vector2D expected[] = {{0, 3}, {2, 3}, {2, 0}, {0, 0}};
    // Texture coordinates are in corner stream 2 and span the 2 by 3 of kLook. Stream 1 has four
    // components, here +X and a sign of 1.
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(box.m_FaceVertices.GetValue<Vector2D>(2, top[i]), expected[i]);
        EXPECT_EQ(box.m_FaceVertices.GetValue<Vector4D>(1, top[i]), Vector4D(1, 0, 0, 1));
    }
}

TEST(RenderPrimitives, Spheres) {
    const Vector center(1, 2, 3);
    const CPolygonMeshData sphere = BuildSphereRenderPrimitive(center, 5, 4, 6, kLook);
    // The vertices form a full grid of (4 + 1) x (6 + 1), so those that meet at a pole or at the
    // seam stay separate.
    EXPECT_EQ(sphere.m_Vertices.Count(), 5 * 7);
    EXPECT_EQ(sphere.m_Faces.Count(), 4 * 6);
    ExpectLooksOutwards(sphere, center);
    const Vector pole = First<Vector>(sphere.m_Vertices.m_Streams, MeshStreamType::Position3D, 5);
    EXPECT_LT((pole - Vector(1, 2, 8)).Length(), 1e-5f);
}

TEST(MeshHulls, OneForAllForEachMeshOrForEachPiece) {
    // The two boxes in this mesh reach from x = 99 to 107, so one hull around both has a volume of
    // 8 x 2 x 2 = 32, while separate hulls have 8 each.
    CPolygonMeshData boxes = BuildBoxRenderPrimitive({100, 0, 0}, {2, 2, 2}, 1, 1, 1, kLook);
    AppendPolygonMeshData(boxes, BuildBoxRenderPrimitive({106, 0, 0}, {2, 2, 2}, 2, 2, 2, kLook));
    const CPolygonMeshData small = BuildBoxRenderPrimitive({0, 0, 0}, {0.5f, 0.5f, 0.5f}, 1, 1, 1, kLook);
    // The null entry has to be passed over without adding a hull.
    const CPolygonMeshData* meshes[] = {&boxes, nullptr, &small};
    const struct {
        HullImportMode_t mode;
        std::vector<double> volumes;
    } cases[] = {
        {HullImportMode_t::HullPerMesh, {32, 0.125}},
        {HullImportMode_t::HullPerElement, {8, 8, 0.125}},
    };
    for (const auto& test : cases) {
        CUtlVector<CQuickHull> hulls;
        ASSERT_TRUE(BuildHullsFromMeshes(hulls, meshes, test.mode, kExact));
        ASSERT_EQ(size_t(hulls.Count()), test.volumes.size());
        for (int i = 0; i < hulls.Count(); ++i) EXPECT_NEAR(Volume(hulls[i]), test.volumes[i], 1e-2);
        // Neither call may remove anything here: the limit of 0 excludes nothing, and the thinnest
        // box measures 0.5.
        RemoveSmallHulls(hulls, 0);
        RemoveThinHulls(hulls, 0.4f);
        EXPECT_EQ(size_t(hulls.Count()), test.volumes.size());
        // Doubling turns the box of 0.5 into one of 1, and the limit of 1 then has to remove
        // exactly that hull. The larger ones stay.
        ScaleHullList(hulls, 2);
        RemoveSmallHulls(hulls, 1);
        EXPECT_EQ(size_t(hulls.Count()), test.volumes.size() - 1);
    }
    CUtlVector<CQuickHull> single;
    EXPECT_TRUE(BuildHullsFromMeshes(single, meshes, HullImportMode_t::SingleHull, kExact));
    EXPECT_EQ(single.Count(), 1);
    // An empty list of meshes gives no hull, even in the mode that makes a single one.
    EXPECT_FALSE(BuildHullsFromMeshes(single, {}, HullImportMode_t::SingleHull, kExact));
}

TEST(MeshHulls, LeaveOutWhatIsNoPoint) {
    // NaN doesn't equal even itself, so a search for duplicates would never find a match among
    // these points.
    std::vector<Vector> points(20'000, Vector(NAN, 0, 0)); // to compare each of them with all others takes long
    // Eight corners of a unit cube are scattered among them. The bits of i give the coordinates,
    // so i = 5, at index 500, is (1, 0, 1).
    for (int i = 0; i < 8; ++i) points[i * 100] = Vector(i & 1, i >> 1 & 1, i >> 2);
    const auto hull = BuildHullFromPoints(points, kExact);
    ASSERT_TRUE(hull);
    EXPECT_NEAR(Volume(*hull), 1, 1e-4f);
}

TEST(MeshHulls, FlatPointsGetAThickness) {
    const GridMesh grid(2, 2);
    const auto hull = BuildHullFromPoints(grid.m_Vertices.m_Streams.GetStream(0).GetValues<Vector>(), kExact);
    ASSERT_TRUE(hull);
    EXPECT_TRUE(hull->IsConsistent());
    // The grid covers an area of 4, so the hull must be more than 0.25 thick on average.
    EXPECT_GT(Volume(*hull), 1);
    // Also a large floor, whose hull others build again from its corners.
    const std::array floor{Vector(), Vector(4000, 0, 0), Vector(4000, 4000, 0), Vector(0, 4000, 0)};
    const auto thin = BuildHullFromPoints(floor, kExact);
    ASSERT_TRUE(thin);
    // For an area of 16 million the tolerance of 40000 means a thickness of 1, give or take
    // 0.0025.
    EXPECT_NEAR(Volume(*thin), 4000.f * 4000, 40000);
    EXPECT_TRUE(CQuickHull().Construct(thin->Positions()));
    // Three points are refused, although four in one plane are given a thickness.
    EXPECT_FALSE(BuildHullFromPoints(std::array{Vector(), Vector(1, 0, 0), Vector(0, 1, 0)}, kExact));
}

TEST(MeshHulls, AreSimplifiedAsAskedFor) {
    const CPolygonMeshData sphere = BuildSphereRenderPrimitive({300, 0, 0}, 10, 16, 16, kLook);
    const std::span<const Vector> points = sphere.m_Vertices.m_Streams.GetStream(0).GetValues<Vector>();
    for (const auto algorithm :
         {HullSimplificationAlgorithm_t::QEM, HullSimplificationAlgorithm_t::IVR, HullSimplificationAlgorithm_t::IFR}) {
        const auto hull =
            BuildHullFromPoints(points, {.m_flMergeAngle = 5, .m_nMaxVertices = 40, .m_nAlgorithm = algorithm});
        ASSERT_TRUE(hull);
        EXPECT_LE(hull->m_Vertices.Count(), 40);
        // A ball of radius 10 has a volume of 4189. The wide tolerance leaves room for what is
        // lost or gained with at most 40 vertices.
        EXPECT_NEAR(Volume(*hull), 4189, 900);
    }
}

TEST(BentNormals, LeadAwayFromWhatBlocksTheLight) {
    GridMesh mesh(2, 1); // a floor, and a wall at its end
    // Moving the last column to x = 1 and up to z = 50 turns the second square into a wall that
    // faces -X, towards the floor.
    mesh.m_Vertices.SetValue(mesh.positions, mesh.v[2], Vector(1, 0, 50));
    mesh.m_Vertices.SetValue(mesh.positions, mesh.v[5], Vector(1, 1, 50));
    SetFlatFaceNormals(mesh, mesh.f);
    ComputeBentNormalStream(mesh);
    const int stream = mesh.m_FaceVertices.m_Streams.FindStreamByName("bentnormal");
    ASSERT_GE(stream, 0);
    // The stream belongs to corners, so a value is looked up by face and vertex together. The
    // floor and the wall have different normals at the edge they share.
    auto bentNormal = [&](int face, int vertex) {
        return mesh.m_FaceVertices.GetValue<Vector>(stream, mesh.FindFaceVertex(mesh.f[face], mesh.v[vertex]));
    };
    // The wall stands on the +X side, so the floor's normal has to lean towards -X while still
    // pointing mostly up.
    EXPECT_LT(bentNormal(0, 0).x, -0.02f);
    EXPECT_GT(bentNormal(0, 0).z, 0.8f);
    EXPECT_NEAR(bentNormal(0, 0).Length(), 1, 1e-5f);
    EXPECT_GT(bentNormal(1, 2).x, -1.01f);
    EXPECT_LT(bentNormal(1, 2).x, -0.99f); // nothing is in its way

    GridMesh bare(1, 1);
    // This mesh was given no normals, and its face has the material -1. The call then has to leave
    // the corners without any new stream.
    bare.m_Faces[bare.f[0]].material = -1;
    ComputeBentNormalStream(bare);
    EXPECT_EQ(bare.m_FaceVertices.m_Streams.GetStreamCount(), 0);
}

TEST(BentNormals, AreTheSameInEveryJob) {
    RayTracingEnvironment environment;
    // One triangle stands at y = 1 beside the points, and a large one lies below them. The light
    // blocked by the first pushes the result towards -Y.
    environment.AddTriangle(0, {-9, 1, -9}, {9, 1, -9}, {0, 1, 9}, {1, 1, 1});
    environment.AddTriangle(0, {-90, -90, -1}, {90, -90, -1}, {0, 90, -1}, {1, 1, 1});
    environment.SetupAccelerationStructure();
    const std::vector<Vector> positions(250), normals(250, Vector(0, 0, 1));
    const CUtlVector<Vector> result = ComputeBentNormals(environment, positions, normals);
    ASSERT_EQ(result.Count(), 250);
    // The points share one position and normal. Points that are 100 apart must match exactly,
    // wherever the work was divided.
    for (int i : {0, 30}) EXPECT_EQ(result[i], result[100 + i]);
    EXPECT_LT(result[0].y, -0.1f);

    RayTracingEnvironment cell; // nothing can be seen from inside
    AddPolygonMeshToRayTracer(BuildBoxRenderPrimitive({}, {9, 9, 9}, 1, 1, 1, kLook), cell, false);
    // This has unit length, since 0.36 + 0.64 = 1. With each direction blocked there is nothing to
    // average, and the normal has to come back unchanged.
    const Vector normal(0, 0.6f, 0.8f);
    EXPECT_EQ(ComputeBentNormals(cell, std::array{Vector()}, std::array{normal})[0], normal);
}

// A mirrored frame would be left-handed, which a quaternion can't hold. The forward and up
// directions are therefore expected as mirrored, and the third axis has to make up for it.
TEST(ScaleAndMirror, MirroredFramesStayRightHanded) {
    const CTransform frame{{1, 2, 3}, 1, AngleQuaternion({0, 30, 0})};
    const CScaleAndMirrorSettings mirror{.m_flScale = 2, .m_bMirrorX = true};
    const CTransform result = mirror.TransformCTransform(frame);
    EXPECT_EQ(result.position, Vector(-2, 4, 6));
    EXPECT_LT((QuaternionForward(result.orientation) - VectorNormalized({-0.8660254f, 0.5f, 0})).Length(), 1e-5f);
    EXPECT_LT((QuaternionUp(result.orientation) - Vector(0, 0, 1)).Length(), 1e-5f);
    EXPECT_TRUE(mirror.FlipsWinding());
    // Two mirrored axes amount to a rotation, so the winding stays. The extra parentheses keep the
    // macro from splitting its argument at the commas.
    EXPECT_FALSE((CScaleAndMirrorSettings{1, true, true}.FlipsWinding()));
    EXPECT_TRUE(CScaleAndMirrorSettings().IsIdentity());
}

TEST(ScaleAndMirror, ChildrenStayWithTheirParents) {
    const CTransform parent{{5, 1, 0}, 1, AngleQuaternion({10, 80, 20})},
        child{{3, 0, 1}, 1, AngleQuaternion({0, 45, 9})};
    for (const CScaleAndMirrorSettings& settings : {CScaleAndMirrorSettings{2, true, false, false, true},
                                                    CScaleAndMirrorSettings{1, false, true, true, false},
                                                    CScaleAndMirrorSettings{}}) {
        // The rule is that placing a child in the model and then transforming it gives the same as
        // transforming the parent and the relative child separately and joining them.
        const CTransform inModel = settings.TransformCTransform(ConcatCTransforms(parent, child), false);
        const CTransform relative = settings.TransformCTransformRelativeToParent(parent, child);
        EXPECT_TRUE(CTransformsAlmostEqual(
            ConcatCTransforms(settings.TransformCTransform(parent), relative), inModel, 1e-4f, 1e-4f));
        Vector origin = child.position;
        QAngle angles = QuaternionAngles(child.orientation);
        // This form changes origin and angles in place. It has to agree with the CTransform form
        // and with the one for points alone.
        settings.TransformRelativeToParent(parent, origin, angles);
        EXPECT_LT((origin - relative.position).Length(), 1e-4f);
        EXPECT_LT((origin - settings.TransformPointRelativeToParent(parent, child.position)).Length(), 1e-4f);
        // Rotations are compared instead of angles, because different angles can describe the same
        // rotation.
        EXPECT_TRUE(CTransformsAlmostEqual({{}, 1, AngleQuaternion(angles)}, {{}, 1, relative.orientation}, 1, 1e-3f));
    }
}

TEST(SphereSampling, SpreadsPointsEvenly) {
    // The middle of the square maps to +Z, the middle of its right edge to +X, and a corner to -Z.
    EXPECT_EQ(SquareToSphereEqualArea(0.5f, 0.5f), Vector(0, 0, 1));
    EXPECT_LT((SquareToSphereEqualArea(1, 0.5f) - Vector(1, 0, 0)).Length(), 1e-6f);
    EXPECT_LT((SquareToSphereEqualArea(1, 0) - Vector(0, 0, -1)).Length(), 1e-6f);
    int inCap[3] = {}; // a sixth of the sphere lies above 2/3 on each axis
    for (int i = 0; i < 300; ++i)
        for (int j = 0; j < 300; ++j) {
            // The 0.5 takes the middle of each cell, which keeps samples off the square's border.
            const Vector direction = SquareToSphereEqualArea((float(i) + 0.5f) / 300, (float(j) + 0.5f) / 300);
            ASSERT_NEAR(direction.Length(), 1, 1e-5f);
            for (int axis = 0; axis < 3; ++axis) inCap[axis] += direction[axis] > 2 / 3.0f;
        }
    // A sixth of the 90000 samples is 15000, and 1 percent of that is allowed as error.
    for (int count : inCap) EXPECT_NEAR(count, 15000, 150);
}
