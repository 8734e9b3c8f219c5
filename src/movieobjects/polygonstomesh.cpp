/*
 * Flattens a half-edge mesh into the vertex fields and face sets of a CDmeMesh.
 * ConvertPolygonMeshToDmeMesh walks the faces once and makes a new vertex of each corner, noting
 * which rows of the vertex and corner tables it takes its values from. The same walk collects the
 * vertex numbers of the faces by lightmap bias and material. AddFields then turns the rows into
 * fields, and AddFaceSet makes a face set of each group. Rows and groups number the corners alike,
 * so they have to be built in the same loop.
 */
#include "movieobjects/meshconversion.h"
#include "movieobjects/meshvaluekinds.h"

#include <algorithm>
#include <map>
#include <numeric>

// Finds the corner whose two edges come closest to a right angle, that is, with the smallest
// absolute cosine. Of corners with 30, 60 and 90 degrees (0.87, 0.5 and 0) the last is taken; 60
// and 120 degrees count the same. Of equal corners the first one found stays, and if none is below
// 1 the face keeps its own first half-edge.
HalfEdgeHandle_t FindBestFaceStartHalfEdge(const CPolygonMesh& mesh, FaceHandle_t face) {
    HalfEdgeHandle_t best = mesh.GetFirstHalfEdgeOfFace(face);
    float bestCosine = 1;
    const auto positionAt = [&](HalfEdgeHandle_t h) { return mesh.GetPosition(mesh.GetHalfEdgeVertex(h)); };
    for (const HalfEdgeHandle_t h : mesh.Loop(face)) {
        // The corner lies at the vertex of the next half-edge, between the vertices of its two
        // neighbours, and it is this middle half-edge that is returned.
        const HalfEdgeHandle_t corner = mesh.GetNextHalfEdge(h);
        const Vector position = positionAt(corner);
        const Vector before = VectorNormalized(positionAt(h) - position);
        const Vector after = VectorNormalized(positionAt(mesh.GetNextHalfEdge(corner)) - position);
        const float cosine = std::abs(DotProduct(before, after));
        if (cosine >= bestCosine) continue;
        bestCosine = cosine;
        best = corner;
    }
    return best;
}

// --- Fields ---------------------------------------------------------------------------------------------

// A field for each stream. `rows` tells the entry of the table that each corner has. Corners share the values of their
// vertex, but not those of their own.
static void AddFields(CDmeVertexData& state, const CPolygonMeshStreamTable& table, const CUtlVector<int32_t>& rows,
                      bool perCorner) {
    const CPolygonMeshStreamLayout& layout = table.GetLayout();
    for (const PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        const char* name = layout[id].name.Get();
        // Skinning data would need a weight for each joint.
        if (K_stricmp_fast(name, "blendweights") == 0 || K_stricmp_fast(name, "blendindices") == 0) continue;
        const std::string fieldName = std::string(name) + "$" + std::to_string(layout[id].semanticIndex);
        WithMeshValueKind(id.kind, [&]<class T>(std::type_identity<T>) {
            const int field = state.CreateField(fieldName, ArrayTypeOf(DmValueType<T>::type));
            const std::span<const T> values = table.GetValues<T>(id);
            // Vertex values are stored once, and the rows serve as indices into them. Corner
            // values are written out instead, one for each corner, with the indices 0, 1, 2 and so
            // on. Rows 4, -1, 4 give the values 4, T() and 4 under the indices 0, 1, 2.
            if (!perCorner) return state.SetField<T>(field, values, rows);
            CUtlVector<T> cornerValues;
            for (const int row : rows) cornerValues.push_back(row >= 0 ? values[row] : T());
            CUtlVector<int32_t> indices(rows.size());
            std::iota(indices.begin(), indices.end(), 0);
            state.SetField<T>(field, cornerValues, indices);
        });
    }
}

// --- Faces ----------------------------------------------------------------------------------------------

static void AddFaceSet(CDmeMesh& mesh, const char* materialName, int lightmapScaleBias,
                       const CUtlVector<int32_t>& faces) {
    auto* material = g_pDataModel->CreateElement<CDmeMaterial>("material", mesh.GetFileId());
    auto* faceSet = g_pDataModel->CreateElement<CDmeFaceSet>("faceSet", mesh.GetFileId());
    if (!material || !faceSet) return;
    material->m_MaterialName.Set(materialName);
    faceSet->m_Faces.CopyArray(faces);
    faceSet->m_Material = material;
    faceSet->SetValue<int32_t>("lightmapScaleBias", lightmapScaleBias);
    mesh.m_FaceSets.AddToTail(faceSet->GetHandle());
}

void ConvertPolygonMeshToDmeMesh(CDmeMesh& mesh, const CPolygonMesh& polygonMesh) {
    // Both are empty if the mesh has no such stream. Faces then count as having no material, or a
    // bias of 0.
    const std::span<const int32_t> materials = polygonMesh.m_FaceData.GetValues<int32_t>(MeshSemantic::MaterialIndex),
                                   biases = polygonMesh.m_FaceData.GetValues<int32_t>(MeshSemantic::LightmapScaleBias);
    CUtlVector<int32_t> vertexRows, cornerRows;                        // of each corner
    std::map<std::pair<int32_t, int32_t>, CUtlVector<int32_t>> groups; // by bias and material, as in m_Faces
    for (const FaceHandle_t face : polygonMesh.GetAllFaces()) {
        const int row = polygonMesh.GetFaceDataIndex(face);
        const int material = materials.empty() ? -1 : materials[row];
        const bool hasMaterial = material >= 0 && material < polygonMesh.GetMaterialCount();
        // Faces without a valid material join no face set, though their corners still become
        // vertices. The pointer stays good while other groups are added, since a std::map doesn't
        // move its entries.
        CUtlVector<int32_t>* group = hasMaterial ? &groups[{biases.empty() ? 0 : biases[row], material}] : nullptr;
        HalfEdgeHandle_t h = FindBestFaceStartHalfEdge(polygonMesh, face);
        for (int left = polygonMesh.GetFaceVertexCount(face); left > 0; --left, h = polygonMesh.GetNextHalfEdge(h)) {
            // Has to come before the push_back below: the count is still the number of the vertex
            // about to be added. A quad after a single triangle adds 3, 4, 5, 6 and then -1 as its
            // end.
            if (group) group->push_back(vertexRows.Count());
            vertexRows.push_back(polygonMesh.GetVertexDataIndex(polygonMesh.GetHalfEdgeVertex(h)));
            cornerRows.push_back(polygonMesh.GetFaceVertexDataIndex(h));
        }
        if (group) group->push_back(-1);
    }

    CDmeVertexData* state = mesh.FindOrCreateBaseState("bind");
    if (!state) return;
    mesh.m_CurrentState = state;
    state->AddVertices(vertexRows.Count());
    AddFields(*state, polygonMesh.m_VertexData, vertexRows, false);
    AddFields(*state, polygonMesh.m_FaceVertexData, cornerRows, true);
    // The map is sorted, so the face sets come by rising bias and, within one bias, by rising
    // material index.
    for (const auto& [key, faces] : groups) AddFaceSet(mesh, polygonMesh.GetMaterialName(key.second), key.first, faces);
}
