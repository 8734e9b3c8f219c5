/*
 * Tests the ways between imported meshes, polygon meshes and their stored elements, and the
 * storage of navigation data. A small source mesh made by the fixture is converted to a polygon
 * mesh, which is then checked, exported again or written to an element and read back. Two
 * numberings meet here: positions are numbered by vertex, while face sets refer to corners, so the
 * same vertex appears under several corner numbers. Data that doesn't fit together is expected to
 * be refused or to give an empty mesh.
 */
#include "movieobjects/polygonmesh.h"

#include "movieobjects/meshconversion.h"
#include "movieobjects/navigation.h"
#include "movieobjects_test.h"
#include "navmesh/editmesh.h"
#include "polygonmesh/edits.h"

#include <limits>

class PolygonMeshElementTest : public MovieObjectsTest {
protected:
    // A square and a triangle beside it, of two materials.
    CDmeMesh* MakeMesh() {
        auto* mesh = Create<CDmeMesh>();
        CDmeVertexData* state = mesh->FindOrCreateBaseState("bind");
        // The position of each corner: corners 0 to 3 form the square and corners 4 to 6 the
        // triangle, from vertices 1, 4 and 2. The two faces share the edge between vertices 1 and
        // 2 and run along it in opposite directions.
        const CUtlVector<int32_t> indices{0, 1, 2, 3, 1, 4, 2};
        state->SetField<Vector>(state->CreateField(DmeVertexField::Position),
                                CUtlVector<Vector>{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 0, 0}},
                                indices);
        state->SetField<Vector2D>(state->CreateField(DmeVertexField::Texcoord),
                                  CUtlVector<Vector2D>{{0.25f, 0.1f}},
                                  CUtlVector<int32_t>{-1, 0, 0, 0, 0, 0, 0});
        state->SetField<Color>(
            state->CreateField(DmeVertexField::Color), CUtlVector<Color>{{255, 0, 128, 255}}, CUtlVector<int32_t>(7));
        // A -1 ends a face. The second face of this set has two corners only; it is left out of
        // the result without making the conversion fail.
        AddFaceSet(mesh, "materials/a.kmat", {0, 1, 2, 3, -1, 0, 1, -1});
        AddFaceSet(mesh, "materials/b.kmat", {4, 5, 6, -1});
        return mesh;
    }
    void AddFaceSet(CDmeMesh* mesh, const char* material, const CUtlVector<int32_t>& faces) {
        auto* set = Create<CDmeFaceSet>();
        set->m_Faces.CopyArray(faces);
        set->m_Material = Create<CDmeMaterial>();
        set->m_Material->m_MaterialName.Set(material);
        mesh->m_FaceSets.AddToTail(set->GetHandle());
    }
    // The values belong to corners of faces, not to vertices, so one vertex may have several.
    static std::span<const Vector2D> GetTexcoords(const CPolygonMesh& mesh) {
        return mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
    }
};

TEST_F(PolygonMeshElementTest, ImportedMeshesBecomePolygonMeshes) {
    CDmeMesh* source = MakeMesh();
    CPolygonMesh mesh;
    ASSERT_TRUE(ConvertDmeMeshToPolygonMesh(mesh, *source));
    EXPECT_EQ(mesh.GetVertexCount(), 5);
    EXPECT_EQ(mesh.GetFaceCount(), 2);
    // Four edges of the square and three of the triangle, less the one they share.
    EXPECT_EQ(mesh.GetAllEdges().Count(), 6);
    EXPECT_STREQ(mesh.GetMaterialName(1), "materials/b.kmat");
    EXPECT_EQ(mesh.m_FaceData.GetValues<int32_t>(MeshSemantic::MaterialIndex)[1], 1);
    EXPECT_FLOAT_EQ(GetTexcoords(mesh)[0].y, 0.1f);
    const PolygonMeshStreamId_t color = mesh.m_FaceVertexData.GetLayout().FindStream("color", 0);
    // Bytes become fractions: 128 / 255 = 0.50196.
    EXPECT_NEAR(mesh.m_FaceVertexData.GetValues<Vector4D>(color)[0].z, 0.50196f, 1e-5f);

    // The flag in the source turns v into 1 - 0.1 = 0.9, and keepTexcoordV overrides that flag.
    source->FindBaseState("bind")->m_bFlipVCoordinates = true;
    ConvertDmeMeshToPolygonMesh(mesh, *source);
    EXPECT_FLOAT_EQ(GetTexcoords(mesh)[0].y, 0.9f);
    ConvertDmeMeshToPolygonMesh(mesh, *source, {.keepTexcoordV = true});
    EXPECT_FLOAT_EQ(GetTexcoords(mesh)[0].y, 0.1f);
    // A mesh without any state has nothing to convert, which counts as a failure.
    EXPECT_FALSE(ConvertDmeMeshToPolygonMesh(mesh, *Create<CDmeMesh>()));
}

TEST_F(PolygonMeshElementTest, RefusedFacesAreReported) {
    CDmeMesh* source = MakeMesh();
    AddFaceSet(source, "materials/b.kmat", {0, 1, 3, -1, 0, 99, 1, -1}); // over another face, and with no such vertex
    CPolygonMesh mesh;
    // One list for each face set, so the faces added here are reported in the third list.
    CUtlVector<CUtlVector<PolygonMeshFailedFace_t>> failures;
    EXPECT_FALSE(ConvertDmeMeshStateToPolygonMesh(mesh, *source, *source->FindBaseState("bind"), {}, &failures));
    // The conversion reports failure, yet the two good faces are still there.
    EXPECT_EQ(mesh.GetFaceCount(), 2);
    ASSERT_EQ(failures.Count(), 3);
    ASSERT_EQ(failures[2].Count(), 2);
    // The start is the index within the set's face list: the second face begins after 0, 1, 3 and
    // -1, at 4.
    EXPECT_EQ(failures[2][1].start, 4);
}

TEST_F(PolygonMeshElementTest, PolygonMeshesCanBeExported) {
    CPolygonMesh mesh;
    ConvertDmeMeshToPolygonMesh(mesh, *MakeMesh());
    // Values that differ from face to face, so that the export has to keep them apart in separate
    // face sets.
    const PolygonMeshStreamId_t bias =
        mesh.m_FaceData.FindOrCreateStream(MeshSemantic::LightmapScaleBias, MeshValueKind::Int);
    for (int face = 0; face < 2; ++face)
        MeshStreamWriter<int32_t>(mesh.m_FaceData, bias).values[face] = face == 0 ? 2 : -1;

    auto* out = Create<CDmeMesh>();
    ConvertPolygonMeshToDmeMesh(*out, mesh);
    ASSERT_EQ(out->m_FaceSets.Count(), 2);
    // The exported state counts corners, 4 + 3, not the five vertices.
    EXPECT_EQ(out->m_CurrentState->GetVertexCount(), 7);
    CDmeFaceSet* first = out->m_FaceSets.GetElement(0);
    // The set of the triangle comes first, although it is the second face and has the second
    // material. Its corners still keep their numbers 4 to 6.
    EXPECT_EQ(first->GetValue<int>("lightmapScaleBias"), -1);
    EXPECT_STREQ(first->m_Material->GetMaterialName(), "materials/b.kmat");
    EXPECT_EQ(first->m_Faces.Get(), (CUtlVector<int32_t>{4, 5, 6, -1}));
    // The triangle begins at its right angle.
    const CDmeVertexData* state = out->m_CurrentState;
    const CDmArrayRef<int32_t> positions = state->GetFieldIndices(state->FindField(DmeVertexField::Position));
    ExpectNear(state->GetPositions()[positions[4]], {1, 0, 0});

    CPolygonMesh again;
    EXPECT_TRUE(ConvertDmeMeshToPolygonMesh(again, *out));
    // Corners at the same vertex come together again, so the way there and back gives five
    // vertices and not seven.
    EXPECT_EQ(again.GetVertexCount(), 5);
    EXPECT_EQ(again.GetFaceCount(), 2);
}

TEST_F(PolygonMeshElementTest, PolygonMeshesAreStoredExactly) {
    CPolygonMesh mesh;
    ConvertDmeMeshToPolygonMesh(mesh, *MakeMesh());
    mesh.SetMaterialCount(4); // two without a name: faces refer to them by number
    mesh.SetMaterialName(3, "materials/last.kmat");
    const PolygonMeshStreamId_t displacement =
        mesh.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    // The subdivision level is set before the patch is asked for, since the patch below belongs to
    // that level of corner 2.
    mesh.m_FaceVertexData.SetSubdivisionLevel(2, 2);
    mesh.m_FaceVertexData.GetOrCreatePatch<Vector>(displacement, 2)[8] = Vector(1, 2, 3);
    // A stream with a name, an index and a link kind of its own shows that the description is
    // stored along with the values.
    PolygonMeshStreamDesc_t desc;
    desc.name = "own";
    desc.semanticIndex = 3;
    desc.linkKind = 1;
    const PolygonMeshStreamId_t own = mesh.m_VertexData.CreateStream(MeshValueKind::Float, desc);
    {
        MeshStreamWriter<float> values(mesh.m_VertexData, own);
        values.values[0] = 4;
        // A value that can't be kept as it is: reading it back gives 0.
        values.values[1] = std::numeric_limits<float>::quiet_NaN();
    }

    auto* element = Create<CDmePolygonMesh>();
    // The second call must replace what the first one stored. The counts below would grow if it
    // added streams instead.
    for (int i = 0; i < 2; ++i) element->SetPolygonMesh(mesh);
    EXPECT_EQ(element->m_SubdivisionData->m_Streams.Count(), 1);
    EXPECT_EQ(element->m_VertexData->m_Streams.Count(), 2);
    CPolygonMesh read;
    element->GetPolygonMesh(read);
    EXPECT_EQ(read.GetFaceCount(), 2);
    EXPECT_EQ(read.GetMaterialCount(), 4);
    EXPECT_STREQ(read.GetMaterialName(3), "materials/last.kmat");
    EXPECT_TRUE(std::ranges::equal(read.GetPositions(), mesh.GetPositions()));
    EXPECT_TRUE(std::ranges::equal(GetTexcoords(read), GetTexcoords(mesh)));
    // The stream ids come from the original mesh and are used on the one read back, so a stored
    // mesh has to give its streams the same ids again.
    EXPECT_EQ(read.m_FaceVertexData.GetPatch<Vector>(displacement, 2)[8], Vector(1, 2, 3));
    EXPECT_EQ(read.m_VertexData.GetLayout()[own].linkKind, 1);
    EXPECT_EQ(read.m_VertexData.GetValues<float>(own)[0], 4);
    EXPECT_EQ(read.m_VertexData.GetValues<float>(own)[1], 0) << "no number";

    // The arrays hold five vertices but the size now says four. The mesh being read into still
    // holds the earlier result, and must end up empty rather than half filled or unchanged.
    element->m_VertexData->m_nSize = 4;
    element->GetPolygonMesh(read);
    EXPECT_EQ(read.GetVertexCount(), 0) << "the data doesn't fit";
}

// Storing a mesh creates further elements for its data. Destroying the main element has to take
// them along, whether it belongs to a file or to none.
TEST_F(PolygonMeshElementTest, StoredMeshesGoWithAllTheirParts) {
    CPolygonMesh mesh;
    ConvertDmeMeshToPolygonMesh(mesh, *MakeMesh());
    // Whatever is pending from the setup is settled before the count is taken, so that it can't
    // shift the comparison later.
    ResolveChanges();
    const int before = g_pDataModel->GetElementCount();
    for (const DmFileId_t file : {m_File, DmFileId_t()}) {
        auto* element = g_pDataModel->CreateElement<CDmePolygonMesh>("", file);
        element->SetPolygonMesh(mesh);
        // Storing again also checks that the parts of the first storing don't stay behind.
        element->SetPolygonMesh(mesh);
        g_pDataModel->DestroyElement(element->GetHandle());
        ResolveChanges();
        EXPECT_EQ(g_pDataModel->GetElementCount(), before);
    }
}

TEST_F(PolygonMeshElementTest, VertexAttributesFollowEachOther) {
    CDmeVertexData* state = MakeMesh()->FindBaseState("bind");
    const int position = state->FindField(DmeVertexField::Position), uv = state->FindField(DmeVertexField::Texcoord);
    const int flags = state->CreateField("flags$0", DmAttributeType_t::BoolArray);
    // The offsets add up in this order: the position takes components 0 to 2, the flags take none,
    // and the texture coordinate starts at 3, which makes 5 in all.
    const VertexFieldInfo_t fields[] = {{state, position}, {state, flags}, {state, uv, true}};
    VertexAttributeLayout_t layout = GenerateAttributesFromInfo(fields);
    EXPECT_EQ(layout.componentCount, 5);
    EXPECT_EQ(layout.attributes[1].componentCount, 0);
    EXPECT_EQ(layout.attributes[2].componentOffset, 3);
    EXPECT_EQ(layout.attributes[2].vertexDataName, "bind");
    EXPECT_FALSE(layout.attributes[2].highPrecision);
    // Precision depends on the values and not just on the type, so the layout has to be generated
    // again after the data has changed.
    CDmArrayRef<Vector2D>(state->GetFieldData(uv)).Set(0, {17, 0});
    EXPECT_TRUE(GenerateAttributesFromInfo(fields).attributes[2].highPrecision);
}

TEST_F(PolygonMeshElementTest, NavigationIsStored) {
    auto* data = Create<CDmeNavData>();
    EXPECT_TRUE(data->m_bUseProjectDefaults);
    EXPECT_EQ(data->m_flRadius.Count(), 1);
    CNavGenParams settings;
    settings.m_bUseProjectDefaults = false;
    settings.m_nEdgeMaxLen = 7;
    // The two hulls differ in what they set, which shows that each value comes back with its own
    // hull.
    settings.m_vecHulls = {{.m_flRadius = 3}, {.m_bEnabled = false, .m_nMaxSlope = 20}};
    data->SetFromSettings(settings);
    EXPECT_EQ(data->GetSettings().m_vecHulls, settings.m_vecHulls);
    EXPECT_EQ(data->GetSettings().m_nEdgeMaxLen, 7);
    // The stored count is limited by the arrays, which have entries for two hulls.
    data->m_nHulls = 50; // more than there are
    EXPECT_EQ(data->GetSettings().m_vecHulls.Count(), 2);
    // The project defaults take precedence over the stored hulls, which stay in the element
    // unused.
    data->m_bUseProjectDefaults = true;
    EXPECT_EQ(data->GetSettings().m_vecHulls, CNavGenParams().m_vecHulls);

    auto* mesh = Create<CDmeNavEditMesh>();
    NavEditMeshArrays_t arrays;
    // One area: one id, one tag, four connections and four vertices. The lengths of these arrays
    // have to agree with each other.
    arrays.areasUniqueId = {7};
    arrays.areasTag = {-1};
    arrays.areasConnections = {-1, -1, -1, -1};
    arrays.areasVertices = {{1, 2, 3}, {4, 2, 3}, {4, 5, 3}, {1, 5, 3}};
    // A property without a name has to survive as well, and the count below includes it.
    arrays.properties = {{"kind", "ladder"}, {"", "x"}};
    CNavEditMesh stored, loaded;
    EXPECT_TRUE(stored.ConstructFromArrays(arrays));
    mesh->SetFromNavMesh(stored);
    EXPECT_TRUE(mesh->ApplyToNavMesh(loaded));
    arrays = loaded.CopyToArrays();
    EXPECT_EQ(arrays.areasUniqueId[0], 7);
    EXPECT_EQ(arrays.areasVertices[0], Vector(1, 2, 3));
    EXPECT_STREQ(arrays.properties[0].second.Get(), "ladder");
    EXPECT_EQ(arrays.properties.Count(), 2);
    mesh->m_AreasTag.Set(0, 5); // numbers of what isn't there mean none
    // The area keeps its vertices and connections but loses its id, so the arrays no longer
    // describe the same number of areas.
    mesh->m_AreasUniqueId.RemoveAll();
    EXPECT_FALSE(mesh->ApplyToNavMesh(loaded));
}
