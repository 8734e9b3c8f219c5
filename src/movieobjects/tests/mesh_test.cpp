/*
 * Checks the parts of a mesh: vertex fields with their indices, polygons, materials, bounds, delta
 * states and component selections. A field keeps its values in one array and an index for each
 * vertex in another, so values can be shared between vertices. Bounds and face counts are derived
 * from such arrays, and indices that lead outside must do no harm. The tests for undo and for
 * destroying elements watch the global data model, which they leave as they found it.
 */
#include "movieobjects/mesh.h"

#include "movieobjects/component.h"
#include "movieobjects_test.h"

class MeshElementTest : public MovieObjectsTest {};

TEST_F(MeshElementTest, FieldsAreArraysWithIndices) {
    auto* vertices = Create<CDmeVertexData>();
    const int position = vertices->CreateField(DmeVertexField::Position);
    // The name differs only in case, so the existing field is returned and no second one is made.
    EXPECT_EQ(vertices->CreateField("POSITION$0", DmAttributeType_t::Vector3Array), position);
    EXPECT_EQ(vertices->FindField(DmeVertexField::Position), position);
    vertices->SetField<Vector>(
        position, CUtlVector<Vector>{{1, 0, 0}, {0, 2, 0}}, CUtlVector<int32_t>{0, 1, 0, 1, 0, 1});
    // Vertices are counted by indices, not by values: two positions are shared by six vertices.
    EXPECT_EQ(vertices->GetVertexCount(), 6);
    // Returns the index of the first new vertex. A field created later has to start with an index
    // for all ten.
    EXPECT_EQ(vertices->AddVertices(4), 6);
    EXPECT_EQ(vertices->GetVertexCount(), 10);
    const int later = vertices->CreateField(DmeVertexField::Texcoord1);
    EXPECT_EQ(vertices->GetFieldIndices(later).Count(), 10);
    EXPECT_EQ(vertices->GetFieldSemantic(later).name, "texcoord");
    EXPECT_EQ(vertices->GetFieldSemantic(later).index, 1);

    EXPECT_EQ(vertices->CreateField("blendweights$0", DmAttributeType_t::FloatArray), -1);
    vertices->SetValue("taken", 1.0f);
    // The name belongs to a plain float attribute. Creation fails as a whole and must not leave
    // the array of indices behind.
    EXPECT_EQ(vertices->CreateField("taken", DmAttributeType_t::FloatArray), -1);
    EXPECT_FALSE(vertices->HasAttribute("takenIndices"));
    // Listed, but not what everybody expects under that name.
    vertices->CreateField("texcoord$0", DmAttributeType_t::Vector3Array);
    // Looking up a standard field also checks its type, so it refuses what a lookup by name still
    // finds.
    EXPECT_EQ(vertices->FindField(DmeVertexField::Texcoord), -1);
    EXPECT_GE(vertices->FindField("texcoord$0"), 0);
    vertices->CreateField("speed", DmAttributeType_t::FloatArray);
    EXPECT_GE(vertices->FindField(DmeVertexField::Speed), 0) << "as old files name it";
}

TEST_F(MeshElementTest, PolygonsEndWithMinusOne) {
    auto* faces = Create<CDmeFaceSet>();
    faces->m_Faces.CopyArray(CUtlVector<int32_t>{0, 1, 2, -1, 3, 4, 5, 6, -1});
    // Counting starts at the given index and stops at the next -1: from 0 there are 3 vertices,
    // and from 4 there are 4. Starting on a -1, behind the end or before the beginning gives 0.
    for (const auto& [first, count] : {std::pair{0, 3}, {4, 4}, {3, 0}, {9, 0}, {-1, 0}})
        EXPECT_EQ(faces->GetNextPolygonVertexCount(first), count) << first;
}

TEST_F(MeshElementTest, ReplacedMaterialsAreShared) {
    auto* mesh = Create<CDmeMesh>();
    CDmeFaceSet* sets[4];
    // The first two are the same material, written with other slashes and capitals. The last set
    // gets no material at all.
    const char* names[] = {"materials/a.kmat", "Materials\\A.kmat", "materials/b.kmat", nullptr};
    for (int i = 0; i < 4; ++i) {
        sets[i] = Create<CDmeFaceSet>();
        mesh->m_FaceSets.AddToTail(sets[i]->GetHandle());
        if (!names[i]) continue;
        sets[i]->m_Material = Create<CDmeMaterial>("paint");
        sets[i]->m_Material->m_MaterialName.Set(names[i]);
    }
    mesh->ReplaceMaterial("materials/a.kmat", "materials\\new.kmat");
    EXPECT_STREQ(sets[0]->m_Material->GetMaterialName(), "materials/new.kmat");
    EXPECT_STREQ(sets[0]->m_Material->GetName(), "paint");
    // Sets that get the new material share one element instead of having a copy each.
    EXPECT_EQ(sets[0]->m_Material.Get(), sets[1]->m_Material.Get());
    EXPECT_STREQ(sets[2]->m_Material->GetMaterialName(), "materials/b.kmat");
    // An empty name matches none of these materials, while a null name stands for all of them. A
    // set without a material stays without one.
    mesh->ReplaceMaterial("", "materials/none.kmat");
    EXPECT_STREQ(sets[2]->m_Material->GetMaterialName(), "materials/b.kmat");
    mesh->ReplaceMaterial(nullptr, "materials/all.kmat");
    EXPECT_EQ(sets[2]->m_Material.Get(), sets[0]->m_Material.Get());
    EXPECT_FALSE(sets[3]->m_Material);
}

TEST_F(MeshElementTest, BoundsAreThoseOfWhatIsSelected) {
    auto* mesh = Create<CDmeMesh>();
    EXPECT_EQ(mesh->GetBoundingSphere().radius, 0);
    CDmeVertexData* state = mesh->FindOrCreateBaseState("bind");
    EXPECT_EQ(mesh->FindOrCreateBaseState("BIND"), state);
    // The bounds below are those of the current state, so it has to be chosen first.
    mesh->SetCurrentBaseState("bind");
    state->SetField<Vector>(state->CreateField(DmeVertexField::Position),
                            CUtlVector<Vector>{{0, 0, 0}, {4, 0, 0}, {0, 100, 0}},
                            CUtlVector<int32_t>{0, 1, 2});
    EXPECT_EQ(mesh->GetBoundingBox(), AABB_t(Vector(0, 0, 0), Vector(4, 100, 0)));
    auto* selection = Create<CDmeSingleIndexedComponent>();
    // There is no vertex 77, and it must be skipped. Without vertex 2 the box ends at (4, 0, 0),
    // which gives a sphere around (2, 0, 0) with radius 2.
    selection->m_Components.CopyArray(CUtlVector<int32_t>{0, 1, 77});
    EXPECT_EQ(mesh->ComputeBoundingBox(nullptr, selection), AABB_t(Vector(0, 0, 0), Vector(4, 0, 0)));
    ExpectNear(mesh->ComputeBoundingSphere(nullptr, selection).center, {2, 0, 0});
    EXPECT_FLOAT_EQ(mesh->ComputeBoundingSphere(nullptr, selection).radius, 2);
}

TEST_F(MeshElementTest, DeltaStatesHaveWeights) {
    auto* mesh = Create<CDmeMesh>();
    for (int i = 0; i < 2; ++i) mesh->m_DeltaStates.AddToTail(Create<CDmeVertexDeltaData>()->GetHandle());
    // The weights are never added here by hand: the mesh extends them when a delta state is added.
    // Removing the states doesn't shorten the lagged weights.
    EXPECT_EQ(mesh->m_DeltaStateWeights.Count(), 2);
    mesh->m_DeltaStates.RemoveAll();
    EXPECT_EQ(mesh->m_DeltaStateWeightsLagged.Count(), 2);

    // Undo and redo bring back both together.
    auto* other = Create<CDmeMesh>();
    g_pDataModel->SetUndoEnabled(true);
    // Each addition has a scope of its own and so is one step of undo. The second round shows that
    // undo and redo leave nothing behind that would upset the next pass.
    for (int i = 0; i < 3; ++i) {
        const CUndoScope add("Add");
        other->m_DeltaStates.AddToTail(Create<CDmeVertexDeltaData>()->GetHandle());
    }
    for (int round = 0; round < 2; ++round) {
        for (int count = 2; count >= 0; --count) {
            g_pDataModel->Undo();
            EXPECT_EQ(other->m_DeltaStates.Count(), count);
            EXPECT_EQ(other->m_DeltaStateWeights.Count(), count);
        }
        for (int count = 1; count <= 3; ++count) {
            g_pDataModel->Redo();
            EXPECT_EQ(other->m_DeltaStateWeights.Count(), count);
        }
    }
    // The data model is global, so undo is switched off and its history dropped before other tests
    // run.
    g_pDataModel->SetUndoEnabled(false);
    g_pDataModel->WipeUndo();
}

// Nobody collects elements that are in no file.
TEST_F(MeshElementTest, MeshesInNoFileTakeTheirPartsAlong) {
    const int before = g_pDataModel->GetElementCount();
    auto* mesh = g_pDataModel->CreateElement<CDmeMesh>("");
    auto* other = g_pDataModel->CreateElement<CDmeMesh>("");
    mesh->FindOrCreateBaseState("own");
    other->m_BaseStates.AddToTail(mesh->FindOrCreateBaseState("shared")->GetHandle());
    g_pDataModel->DestroyElement(mesh->GetHandle());
    // Four elements were made. The mesh takes "own" with it, but "shared" is also listed by the
    // other mesh, so these two remain until that one is destroyed as well.
    EXPECT_EQ(g_pDataModel->GetElementCount(), before + 2);
    EXPECT_TRUE(other->FindBaseState("shared"));
    g_pDataModel->DestroyElement(other->GetHandle());
    EXPECT_EQ(g_pDataModel->GetElementCount(), before);
}

TEST_F(MeshElementTest, ComponentsListIndicesOrHaveThemAll) {
    auto* component = Create<CDmeSingleIndexedComponent>();
    component->m_Components.CopyArray(CUtlVector<int32_t>{7, 9});
    // There are fewer weights than indices, and the second component must still be found.
    component->m_Weights.CopyArray(CUtlVector<float>{0.5f});
    EXPECT_EQ(component->GetComponent(0)->weight, 0.5f);
    EXPECT_EQ(component->GetComponent(1)->index, 9);
    // A complete component ignores its list: entry i is simply index i, below the given count.
    // Entry 2 is therefore 2, and entry 3 doesn't exist.
    component->m_bComplete = true;
    component->m_nCompleteCount = 3;
    EXPECT_EQ(component->GetComponent(2)->index, 2);
    EXPECT_FALSE(component->GetComponent(3));
    auto* other = Create<CDmeSingleIndexedComponent>();
    EXPECT_FALSE(component->IsEqual(*other));
    // Clearing makes both components empty, so only their types can still tell them apart. Types
    // that aren't known count as the same, but 0 is a known one.
    component->Clear();
    component->m_nComponentType = 5;
    other->m_nComponentType = 7;
    EXPECT_TRUE(component->IsEqual(*other)) << "both are of no known type";
    other->m_nComponentType = 0;
    EXPECT_FALSE(component->IsEqual(*other));
}
