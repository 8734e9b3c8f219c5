/*
 * Turns a mesh with indexed vertex data into a polygon mesh. The face sets are flattened into
 * lists of faces and corners, while the state's fields become streams: positions in a table for
 * vertices, the others in a table for corners. BuildFromData joins them and gives a result for
 * each face. Faces keep the order in which they were gathered in all lists, so one index leads
 * from a result back to the face set and the place where the polygon began.
 */
#include "common/resourcename.h"
#include "morv0/logging.h"
#include "movieobjects/meshconversion.h"
#include "movieobjects/meshvaluekinds.h"
#include "polygonmesh/edits.h"

#include <algorithm>

// What a field of vertex data means to a polygon mesh; -1 for fields that only the user knows.
static int FindSemanticOfField(const CDmeVertexDataBase::Semantic& field) {
    // Each entry covers `count` semantics in a row, so it relies on their order in MeshSemantic.
    // "texcoord" with index 1 is the one after Texcoord; with index 2 it is past the count and
    // gives -1.
    static constexpr struct {
        const char* name;
        MeshSemantic first; // others with that name follow
        int count = 1;
    } fields[] = {{"position", MeshSemantic::Position},
                  {"normal", MeshSemantic::Normal},
                  {"texcoord", MeshSemantic::Texcoord, 2},
                  {"tangent", MeshSemantic::Tangent},
                  {"blendweight", MeshSemantic::BlendWeight0, 4},
                  {"blendweights", MeshSemantic::BlendWeight0, 4},
                  {"blendindices", MeshSemantic::BlendIndex0, 4}};
    for (const auto& known : fields)
        if (K_stricmp_fast(known.name, field.name) == 0 && field.index >= 0 && field.index < known.count)
            return int(known.first) + field.index;
    return -1;
}

static PolygonMeshStreamDesc_t MakeStreamDesc(const CDmeVertexDataBase::Semantic& field, int semantic) {
    PolygonMeshStreamDesc_t desc;
    desc.name = field.name.substr(0, 63);
    desc.semanticIndex = field.index;
    // A field without a known semantic keeps the description's default change classes.
    if (semantic >= 0) desc.changeClasses = GetMeshSemanticInfo(MeshSemantic(semantic)).changeClasses;
    return desc;
}

template <class T> static void FillStream(CPolygonMeshStreamTable& table, PolygonMeshStreamId_t id, auto&& getValue) {
    // The writer gives as many values as the table has elements, so the element count has to be
    // set before a stream is filled.
    MeshStreamWriter<T> writer(table, id);
    for (size_t i = 0; i < writer.values.size(); ++i) writer.values[i] = getValue(int(i));
}

static CPolygonMeshStreamTable MakeVertexTable(const CDmeVertexData& state) {
    CPolygonMeshStreamTable table;
    const int field = state.FindField(DmeVertexField::Position);
    // A state without positions gives a table without elements or streams.
    if (field < 0) return table;
    const CUtlVector<Vector>& positions = state.GetPositions();
    // One element for each position, not for each vertex of the state: corners that differ only in
    // normal or texcoord still meet in one vertex of the polygon mesh.
    table.SetElementCount(positions.Count());
    constexpr int semantic = int(MeshSemantic::Position);
    const PolygonMeshStreamId_t id =
        table.CreateStream(MeshValueKind::Vector, MakeStreamDesc(state.GetFieldSemantic(field), semantic), semantic);
    FillStream<Vector>(table, id, [&](int i) { return positions[i]; });
    return table;
}

// --- Data of corners ------------------------------------------------------------------------------------

// Adds a stream with a value for each vertex of the state, which is a corner of the polygon mesh. Without usable
// indices the values stay 0.
template <class T, class Stored>
static void AddFieldStream(CPolygonMeshStreamTable& table, const CDmeVertexData& state, int field, auto&& convert) {
    // Stored is the type in the attribute and T the one in the stream; `convert` leads from one to
    // the other, as from Color to Vector4D.
    const CDmArrayRef<Stored> values(state.GetFieldData(field));
    const CDmeVertexDataBase::Semantic name = state.GetFieldSemantic(field);
    const int semantic = FindSemanticOfField(name);
    // An empty field gets no stream. One with an unknown semantic is dropped only if the state
    // asks for that; otherwise it is kept with semantic -1.
    if (values.IsEmpty() || (semantic < 0 && state.GetValue<bool>("__ignoreInvalidAttributes"))) return;
    // Created before the indices are checked, so the field exists in the polygon mesh even when
    // its values can't be assigned.
    const PolygonMeshStreamId_t id =
        table.CreateStream(MeshValueKindOf<T>::value, MakeStreamDesc(name, semantic), semantic);
    const CDmArrayRef<int32_t> indices = state.GetFieldIndices(field);
    if (indices.Count() != table.GetElementCount()) return;
    FillStream<T>(table, id, [&](int vertex) {
        // An index out of range takes the first value, which exists because empty fields have
        // returned above. Values {a, b} with indices {1, 0, 7} give b, a, a.
        return convert(values[values.Get().IsValidIndex(indices[vertex]) ? indices[vertex] : 0]);
    });
}

static CPolygonMeshFaceVertexStreamTable MakeFaceVertexTable(const CDmeVertexData& state, bool keepTexcoordV) {
    CPolygonMeshFaceVertexStreamTable table;
    // Has a row for each vertex of the state, and cornerData holds the row of each corner. Both
    // must count vertices in the same way.
    table.SetElementCount(state.GetVertexCount());
    const int positions = state.FindField(DmeVertexField::Position);
    // When nothing is to be flipped this is -1, which no field in the loop equals. Otherwise a V
    // of 0.25 becomes 0.75.
    const int flipped = state.m_bFlipVCoordinates && !keepTexcoordV ? state.FindField(DmeVertexField::Texcoord) : -1;
    for (int field = 0; field < state.m_VertexFormat.Count(); ++field) {
        const CDmAttribute* data = state.GetFieldData(field);
        // Positions are left out because they are in the vertex table.
        if (!data || field == positions) continue;
        // Colors go from bytes to floats: 255 becomes 1 and 51 becomes 0.2.
        if (data->GetType() == DmAttributeType_t::ColorArray)
            AddFieldStream<Vector4D, Color>(
                table, state, field, [](Color c) { return Vector4D(c.r, c.g, c.b, c.a) * (1 / 255.0f); });
        else if (field == flipped)
            AddFieldStream<Vector2D, Vector2D>(
                table, state, field, [](const Vector2D& uv) { return Vector2D(uv.x, 1 - uv.y); });
        else
            WithMeshArrayType(data->GetType(), [&]<class T>(std::type_identity<T>) {
                AddFieldStream<T, T>(table, state, field, [](const T& value) { return value; });
            });
    }
    return table;
}

// --- Faces ----------------------------------------------------------------------------------------------

namespace {

// Lists that run side by side. cornerCounts, materialIndices and sources have an entry for each
// face; cornerVertices and cornerData have one for each corner, face after face. With counts {3,
// 4}, the corners of the second face are entries 3 to 6. An entry added to one list needs its
// partners in the others.
struct GatheredFaces {
    CUtlVector<int> cornerCounts, cornerVertices, cornerData, materialIndices;
    CUtlVector<CUtlString> materials;
    struct Source {
        int faceSet, start;
    };
    CUtlVector<Source> sources;
};

} // namespace

static int FindOrAddMaterial(CUtlVector<CUtlString>& materials, const char* name) {
    const int found = materials.Find(name);
    if (found >= 0) return found;
    // A name that can't be made into a resource name is stored as an empty one, so its faces still
    // have a material index.
    return materials.AddToTail(FixupResourceNameForType(ResourceType("kmat"), name).value_or(""));
}

static GatheredFaces GatherFaces(const CDmeMesh& mesh, const CDmeVertexData& state) {
    GatheredFaces faces;
    const CDmArrayRef<int32_t> positions = state.GetFieldIndices(state.FindField(DmeVertexField::Position));
    for (int set = 0; set < mesh.m_FaceSets.Count(); ++set) {
        const CDmeFaceSet* faceSet = mesh.m_FaceSets.GetElement(set);
        const CDmeMaterial* material = faceSet ? faceSet->m_Material.Get() : nullptr;
        // Skipped sets still count in `set`, so a source's number is the index in m_FaceSets.
        if (!material) continue;
        const int materialIndex = FindOrAddMaterial(faces.materials, material->GetMaterialName());
        // The step passes the polygon and its -1, so `count` must be set before any `continue`.
        // For {0, 1, 2, -1, 3, 4, -1, 5, 6, 7, 8, -1} the starts are 0, 4 and 7; the polygon at 4
        // has two corners and is left out.
        for (int start = 0, count; start < faceSet->m_Faces.Count(); start += count + 1) {
            count = faceSet->GetNextPolygonVertexCount(start);
            if (count < 3) continue;
            faces.cornerCounts.push_back(count);
            faces.materialIndices.push_back(materialIndex);
            faces.sources.push_back({set, start});
            for (int corner = start; corner < start + count; ++corner) {
                const int vertex = faceSet->m_Faces[corner];
                // A vertex without a position index becomes -1 instead of being dropped, or the
                // corner lists would no longer fit cornerCounts.
                faces.cornerVertices.push_back(positions.Get().IsValidIndex(vertex) ? positions[vertex] : -1);
                faces.cornerData.push_back(vertex);
            }
        }
    }
    return faces;
}

// --- Conversion -----------------------------------------------------------------------------------------

bool ConvertDmeMeshToPolygonMesh(CPolygonMesh& out, const CDmeMesh& mesh, const DmeMeshConversionOptions_t& options) {
    const CDmeVertexData* state = mesh.FindBaseState("bind");
    // Without a state "bind" this returns false before `out` is touched.
    return state && ConvertDmeMeshStateToPolygonMesh(out, mesh, *state, options);
}

bool ConvertDmeMeshStateToPolygonMesh(CPolygonMesh& out, const CDmeMesh& mesh, const CDmeVertexData& state,
                                      const DmeMeshConversionOptions_t& options,
                                      CUtlVector<CUtlVector<PolygonMeshFailedFace_t>>* failures) {
    const GatheredFaces faces = GatherFaces(mesh, state);
    CPolygonMeshStreamTable faceTable;
    faceTable.SetElementCount(faces.cornerCounts.Count());
    // Gives each face its index in faces.materials, which goes to BuildFromData along with this
    // table.
    FillStream<int32_t>(faceTable,
                        faceTable.FindOrCreateStream(MeshSemantic::MaterialIndex, MeshValueKind::Int),
                        [&](int face) { return faces.materialIndices[face]; });

    CUtlVector<PolygonMeshAddFaceResult_t> results;
    const int added = BuildFromData(out,
                                    {.vertexData = MakeVertexTable(state),
                                     .faceVertexData = MakeFaceVertexTable(state, options.keepTexcoordV),
                                     .faceData = faceTable,
                                     .faceVertexCounts = faces.cornerCounts,
                                     .cornerVertices = faces.cornerVertices,
                                     .cornerData = faces.cornerData,
                                     .materials = faces.materials},
                                    &results);
    if (failures) {
        // Done before the return on success, so lists from an earlier call don't remain. Face sets
        // without failures get an empty list, which keeps the index the same as in m_FaceSets.
        failures->clear();
        failures->resize(mesh.m_FaceSets.Count());
    }
    const int gathered = faces.cornerCounts.Count();
    // Polygons left out while gathering aren't part of `gathered`, so they don't count as
    // failures.
    if (added == gathered) return true;

    Warning("Conversion from DmeMesh to PolygonMesh removed %i of %i faces.\n", gathered - added, gathered);
    for (int face = 0; face < results.Count(); ++face) {
        if (results[face].code == AddFaceResult::Success) continue;
        // Leads back to the mesh: if the polygon at 4 in the example above was left out, the one
        // at 7 is face 1, and its source says 7.
        const GatheredFaces::Source& source = faces.sources[face];
        // The list and the warnings are independent: a caller may ask for either, both or neither.
        if (failures) (*failures)[source.faceSet].push_back({source.start, results[face]});
        if (options.reportFailedFaces)
            Warning(" Failed to add face %i: %s\n", face, GetAddFaceResultString(results[face].code));
    }
    return false;
}
