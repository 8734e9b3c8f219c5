/*
 * Checks operations on data at the corners of faces: normals, tangents, their conversion to vertex
 * data and their change under a transform. Most tests fold a grid of two squares into a floor and
 * a wall, so that the corners of one vertex can differ between its faces. Normals have to be set
 * before tangents are computed, and the tests keep to that order. Expected values are worked out
 * by hand from the fold, or computed anew from the faces after the change.
 */
#include "gridmesh.h"
#include "mathlib/transform.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/tangents.h"
#include "meshprocessing/vertexstreams.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// The limit is for the distance between the two, and a failure prints both vectors.
void ExpectNear(const Vector& a, const Vector& b) {
    EXPECT_LT((a - b).Length(), 1e-4f) << a.x << ' ' << a.y << ' ' << a.z << " is not " << b.x << ' ' << b.y << ' '
                                       << b.z;
}

// A floor and a wall that share the edge from vertex 1 to vertex 4.
struct FoldedMesh : GridMesh {
    // Moving vertices 2 and 5 raises the second square, so face 0 looks along Z and face 1 along
    // -X.
    FoldedMesh() : GridMesh(2, 1) {
        m_Vertices.SetValue(positions, v[2], Vector(1, 0, 1));
        m_Vertices.SetValue(positions, v[5], Vector(1, 1, 1));
    }
    // The stream is looked up at each call, so tests may add streams in between. Face and vertex
    // are both needed to find a corner, since a vertex can have another value in each of its
    // faces.
    template <class T> T Get(MeshStreamType type, FaceHandle_t face, VertexHandle_t vertex) const {
        return m_FaceVertices.GetValue<T>(m_FaceVertices.m_Streams.FindStreamByType(type),
                                          FindFaceVertex(face, vertex));
    }
    Vector Normal(int face, int vertex) const { return Get<Vector>(MeshStreamType::Normal3D, f[face], v[vertex]); }
    Vector4D Tangent(int face, int vertex) const {
        return Get<Vector4D>(MeshStreamType::TangentAndFlip, f[face], v[vertex]);
    }
};

} // namespace

TEST(CornerNormals, AreFlatOrSmooth) {
    FoldedMesh mesh;
    // Smoothing needs normals to start from, and none have been set yet.
    EXPECT_FALSE(SmoothVertexNormals(mesh, mesh.v));
    ASSERT_TRUE(SetFlatFaceNormals(mesh, mesh.f));
    ExpectNear(mesh.Normal(0, 1), {0, 0, 1});
    ExpectNear(mesh.Normal(1, 1), {-1, 0, 0});
    const NormalGroups groups = GroupFaceVertexNormals(mesh, mesh.m_FaceVertices.GetAllHandles());
    // Each of the 8 corners is a group of its own, although the four normals of a face are equal.
    EXPECT_EQ(groups.count, 8);

    // Only vertex 1 is smoothed. Its two corners then share a normal and form one group, so 8
    // groups become 7, while vertex 4 at the other end of the edge stays hard.
    ASSERT_TRUE(SmoothVertexNormals(mesh, {&mesh.v[1], 1}));
    for (int face : {0, 1}) ExpectNear(mesh.Normal(face, 1), VectorNormalized({-1, 0, 1}));
    ExpectNear(mesh.Normal(0, 4), {0, 0, 1});
    EXPECT_EQ(GroupFaceVertexNormals(mesh, mesh.m_FaceVertices.GetAllHandles()).count, 7);

    // This smooths across the whole fold: vertex 4 now gets the mean of both faces too, while
    // vertex 5 belongs to the wall alone.
    RecomputeMeshNormals(mesh);
    ExpectNear(mesh.Normal(1, 4), VectorNormalized({-1, 0, 1}));
    ExpectNear(mesh.Normal(1, 5), {-1, 0, 0});
}

TEST(VertexStreams, TakeTheMeanOfTheCorners) {
    FoldedMesh mesh;
    SetFlatFaceNormals(mesh, mesh.f);
    const CTransform turned{{4, 0, 0}, 1, AngleQuaternion({0, 90, 0})};
    CMeshStreamSet& corners = mesh.m_FaceVertices.m_Streams;
    const int number = corners.AddStream("number", MeshStreamType::GenericInt),
              bone = corners.AddStream("bone", MeshStreamType::BoneIndexAndWeight),
              frame = corners.AddStream("frame", MeshStreamType::GenericTransform);
    // The two faces give vertex 1 different values: numbers 5 and 6, bones 7 and 8, and frames
    // that lie 4 units and a quarter turn apart.
    for (int face : {0, 1}) {
        const HalfEdgeHandle_t corner = mesh.FindFaceVertex(mesh.f[face], mesh.v[1]);
        const struct {
            int bone;
            float weight;
        } weights[] = {{7, 0.75f}, {8, 0.25f}};
        mesh.m_FaceVertices.SetValue(number, corner, face + 5);
        mesh.m_FaceVertices.SetValue(bone, corner, weights[face]);
        mesh.m_FaceVertices.SetValue(frame, corner, face ? turned : CTransform());
    }
    // A vertex without corners has nothing to take a mean of and must get defaults: (1, 0, 0) as
    // its normal and an identity transform.
    const VertexHandle_t lone = mesh.AddVertex();
    const int position = mesh.m_FaceVertices.m_Streams.AddStream("position", MeshStreamType::GenericFloat);
    EXPECT_GE(position, 0); // the vertices have a stream of that name
    // The result is false because one stream finds its name taken. The others must be converted
    // all the same, and the positions of the vertices must survive.
    EXPECT_FALSE(ConvertFaceVertexStreamsToVertexStreams(mesh));

    EXPECT_EQ(corners.GetStreamCount(), 0);
    auto get = [&]<class T>(const char* name, VertexHandle_t vertex, T) {
        return mesh.m_Vertices.GetValue<T>(mesh.m_Vertices.m_Streams.FindStreamByName(name), vertex);
    };
    ExpectNear(get("normal", mesh.v[1], Vector()), VectorNormalized({-1, 0, 1}));
    ExpectNear(get("normal", lone, Vector()), {1, 0, 0});
    EXPECT_EQ(get("number", mesh.v[1], 0), 6); // the corner added last comes first
    // The greater weight wins, 0.75 against 0.25, although the corner with bone 8 comes first. The
    // value is read as two ints because only the bone index at its front matters here.
    EXPECT_EQ((get("bone", mesh.v[1], std::array<int, 2>())[0]), 7);
    EXPECT_TRUE(CTransformsAlmostEqual(
        get("frame", mesh.v[1], CTransform()), {{2, 0, 0}, 1, AngleQuaternion({0, 45, 0})}, 1e-4f, 1e-4f));
    EXPECT_EQ(get("frame", lone, CTransform()), CTransform());
    EXPECT_EQ(mesh.At(mesh.v[1]), Vector(1, 0, 0));
}

TEST(Tangents, FollowTheTextureAndStopAtItsSeams) {
    GridMesh mesh(2, 1);
    EXPECT_FALSE(ComputeTangents(mesh)); // there are no normals
    SetFlatFaceNormals(mesh, mesh.f);
    const int texcoords = mesh.AddTexcoords();
    auto tangentAt = [&](int face, int vertex) {
        return mesh.m_FaceVertices.GetValue<Vector4D>(
            mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::TangentAndFlip),
            mesh.FindFaceVertex(mesh.f[face], mesh.v[vertex]));
    };
    ASSERT_TRUE(ComputeTangents(mesh));
    ExpectNear(tangentAt(0, 1).XYZ(), {1, 0, 0});
    EXPECT_EQ(tangentAt(0, 1).w, 1);

    // The second square shows the texture mirrored: u falls from 1 at their edge.
    for (HalfEdgeHandle_t corner : mesh.GetFaceVertices(mesh.f[1])) {
        const Vector p = mesh.At(mesh.GetHalfEdgeVertex(corner));
        mesh.m_FaceVertices.SetValue(texcoords, corner, Vector2D(2 - p.x, p.y));
    }
    ASSERT_TRUE(ComputeTangents(mesh));
    // At the shared edge u is 1 in both squares and the normals agree, so only the difference in
    // handedness keeps the two corners from being summed.
    ExpectNear(tangentAt(0, 1).XYZ(), {1, 0, 0});
    ExpectNear(tangentAt(1, 1).XYZ(), {-1, 0, 0});
    EXPECT_EQ(tangentAt(1, 1).w, -1);
}

TEST(Tangents, WithoutATextureStandOnTheNormals) {
    FoldedMesh mesh;
    RecomputeMeshNormals(mesh);
    ASSERT_TRUE(ComputeTangents(mesh));
    for (int vertex : {0, 1, 3, 4}) {
        // Without a texture the direction around the normal is free, so only the right angle and
        // the unit length are checked.
        EXPECT_NEAR(DotProduct(mesh.Tangent(0, vertex).XYZ(), mesh.Normal(0, vertex)), 0, 1e-5f);
        EXPECT_NEAR(mesh.Tangent(0, vertex).XYZ().Length(), 1, 1e-5f);
    }
}

TEST(MeshTransform, KeepsNormalsOnTheSurface) {
    FoldedMesh mesh;
    mesh.m_Vertices.SetValue(mesh.positions, mesh.v[2], Vector(2, 0, 1)); // a slope instead of the wall
    mesh.m_Vertices.SetValue(mesh.positions, mesh.v[5], Vector(2, 1, 1));
    CMeshMorph& morph = mesh.m_Vertices.m_Morphs[mesh.m_Vertices.m_Morphs.AddMorph("smile")];
    morph.m_Values.AddStream("position", MeshStreamType::Position3D);
    const Vector offset(1, 1, 0);
    morph.m_Values.GetStream(0).SetValue(morph.AddEntry(mesh.v[0].id), &offset);
    SetFlatFaceNormals(mesh, mesh.f);
    ComputeTangents(mesh);
    const float flip = mesh.Tangent(1, 2).w;

    matrix3x4_t matrix;
    SetScaleMatrix(2, 1, 1, matrix);
    matrix.SetColumn(3, {10, 0, 0});
    TransformPolygonMeshData(mesh, matrix);
    EXPECT_EQ(mesh.At(mesh.v[5]), Vector(14, 1, 1));
    // The slope's normal ran along (-1, 0, 1). A stretch by 2 along X has to halve its x: (-0.5,
    // 0, 1) is at right angles to the new slope (2, 0, 1), but (-2, 0, 1) would not be.
    ExpectNear(mesh.Normal(1, 2), VectorNormalized({-0.5f, 0, 1}));
    EXPECT_EQ(mesh.Tangent(1, 2).w, flip);
    // Offsets of a morph are stretched but not moved, so the 10 along X must not be added.
    EXPECT_EQ(mesh.m_Vertices.m_Morphs[0].m_Values.GetStream(0).GetValues<Vector>()[0], Vector(2, 1, 0));
    const MeshBounds_t bounds = ComputePositionBounds(mesh);
    EXPECT_EQ(bounds.mins, Vector(10, 0, 0));
    EXPECT_EQ(bounds.maxs, Vector(14, 1, 1));
    // The bounds of an empty mesh are inside out, with mins beyond maxs.
    EXPECT_GT(ComputePositionBounds({}).mins.x, ComputePositionBounds({}).maxs.x);
}

TEST(MeshTransform, MirroredFacesGoOnLookingOutwards) {
    // One or three negative factors mirror the mesh, while two only turn it.
    for (const Vector& scale : {Vector(-1, 1, 1), Vector(-1, -1, 1), Vector(-1, -1, -1)}) {
        FoldedMesh mesh;
        SetFlatFaceNormals(mesh, mesh.f);
        ScalePolygonMeshData(mesh, scale);
        const Vector normal = mesh.Normal(1, 2);
        // The normal computed from the corner order must match the scaled one. If a mirrored face
        // kept its old order, the two would point in opposite ways.
        SetFlatFaceNormals(mesh, mesh.f); // as the faces run now
        ExpectNear(mesh.Normal(1, 2), normal);
    }
}
