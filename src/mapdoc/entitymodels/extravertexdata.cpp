/*
 * Keeps named Vector4D values for the vertices of a model, in one stream for each pair of mesh and
 * draw call, below an element that an attribute of the map node points to. A write creates the
 * element, the stream and the field where they are missing, while a read creates nothing. Writes
 * and removals raise the field's counter in its stream. The removal that takes a stream's last
 * values takes the stream too, and the attribute goes with the last stream.
 */
#include "mapdoc/entitymodels/extravertexdata.h"

#include "mapdoc/entitymodels/modelhelper.h"

#include <numeric>

CLASS(CDmExtraVertexStream, CDmElement)
CLASS(CDmExtraVertexData, CDmElement)

static constexpr const char* kAttribute = "extra_vertex_data";

CDmExtraVertexStream* CDmExtraVertexData::FindStream(int mesh, int drawCall) const {
    for (int i = 0; i < m_ExtraStreams.Count(); ++i)
        if (CDmExtraVertexStream* stream = m_ExtraStreams.GetElement(i);
            stream && stream->m_nMeshIndex == mesh && stream->m_nDrawCallIndex == drawCall)
            return stream;
    return nullptr;
}

// One stream with a field called texcoord$1 is enough to make the whole element count as old.
static bool HasOldForm(const CDmExtraVertexData& data) {
    for (int i = 0; i < data.m_ExtraStreams.Count(); ++i)
        if (const CDmExtraVertexStream* stream = data.m_ExtraStreams.GetElement(i))
            if (const CDmeVertexData* vertices = stream->m_VertexData;
                vertices && vertices->FindField("texcoord$1") >= 0)
                return true;
    return false;
}

CDmExtraVertexData* GetExtraVertexData(const CMapNode& node) {
    const CDmAttribute* attribute = node.GetAttribute(kAttribute);
    if (!attribute || attribute->GetType() != DmAttributeType_t::Element) return nullptr;
    auto* data = ElementCast<CDmExtraVertexData>(attribute->GetValueElement());
    // Old data reads as null here, so FindOrCreateStream puts a new element in its place at the
    // next write.
    return data && !HasOldForm(*data) ? data : nullptr;
}

static CDmExtraVertexStream* FindOrCreateStream(CMapNode& node, int mesh, int drawCall) {
    const DmFileId_t file = node.GetFileId();
    CDmExtraVertexData* data = GetExtraVertexData(node);
    if (!data) {
        data = g_pDataModel->CreateElement<CDmExtraVertexData>("", file);
        CDmAttribute* attribute = data ? node.GetOrCreateAttribute(kAttribute, DmAttributeType_t::Element) : nullptr;
        if (!attribute) return nullptr;
        attribute->SetValue(data->GetHandle());
    }
    if (CDmExtraVertexStream* stream = data->FindStream(mesh, drawCall)) return stream;
    auto* stream = g_pDataModel->CreateElement<CDmExtraVertexStream>("", file);
    if (!stream) return nullptr;
    stream->m_nMeshIndex = mesh;
    stream->m_nDrawCallIndex = drawCall;
    stream->m_VertexData = g_pDataModel->CreateElement<CDmeVertexData>("", file);
    data->m_ExtraStreams.AddToTail(stream->GetHandle());
    return stream;
}

// The counters stand in the order of the fields, and missing ones start at 0: with no counters yet
// and field 2, three zeros are added and the last becomes 1.
static void CountChange(CDmExtraVertexStream& stream, int field) {
    while (stream.m_FieldDataStates.Count() <= field) stream.m_FieldDataStates.AddToTail(0);
    stream.m_FieldDataStates.Set(field, stream.m_FieldDataStates[field] + 1);
}

bool SetExtraVertexField(CMapNode& node, int mesh, int drawCall, const char* name, std::span<const Vector4D> values) {
    CDmExtraVertexStream* stream = FindOrCreateStream(node, mesh, drawCall);
    if (!stream || !stream->m_VertexData) return false;
    const int field = stream->m_VertexData->CreateField(name, DmAttributeType_t::Vector4Array);
    if (field < 0) return false;
    // Values are reached through indices, so each vertex is pointed at the value in its own place:
    // three values get the indices 0, 1 and 2.
    std::vector<int32_t> indices(values.size());
    std::iota(indices.begin(), indices.end(), 0);
    stream->m_VertexData->SetField<Vector4D>(field, values, indices);
    CountChange(*stream, field);
    if (auto* helper = node.FindHelper<CModelHelper>()) helper->UpdateMeshSnapshots();
    return true;
}

// The stream, and the field's place in it.
static std::pair<CDmExtraVertexStream*, int> FindField(const CMapNode& node, int mesh, int drawCall, const char* name) {
    const CDmExtraVertexData* data = GetExtraVertexData(node);
    CDmExtraVertexStream* stream = data ? data->FindStream(mesh, drawCall) : nullptr;
    // The place is -1 when the data, the stream, its vertices or the field is missing, so callers
    // that see 0 or more may use the stream and its m_VertexData without testing for null.
    return {stream, stream && stream->m_VertexData ? stream->m_VertexData->FindField(name) : -1};
}

static std::span<const Vector4D> GetValues(const CDmeVertexData& vertices, int field) {
    const CDmAttribute* values = vertices.GetFieldData(field);
    // A field of another type gives an empty span, which GetExtraVertexField returns as a present
    // field without values.
    if (!values || values->GetType() != DmAttributeType_t::Vector4Array) return {};
    return values->GetValue<CUtlVector<Vector4D>>();
}

static int CountValues(const CDmeVertexData& vertices, int field) { // of any type
    const CDmAttribute* values = vertices.GetFieldData(field);
    return values ? values->GetElementCount() : 0;
}

std::optional<std::span<const Vector4D>> GetExtraVertexField(const CMapNode& node, int mesh, int drawCall,
                                                             const char* name) {
    const auto [stream, field] = FindField(node, mesh, drawCall, name);
    if (field < 0) return {};
    return GetValues(*stream->m_VertexData, field);
}

bool RemoveExtraVertexField(CMapNode& node, int mesh, int drawCall, const char* name) {
    const auto [stream, field] = FindField(node, mesh, drawCall, name);
    if (field < 0) return false;
    CDmeVertexData& vertices = *stream->m_VertexData;
    vertices.ClearField(field);
    CountChange(*stream, field);
    // Values are counted here, not fields, so a field that stays in the format without values
    // doesn't keep the stream.
    for (int i = 0; i < vertices.m_VertexFormat.Count(); ++i)
        if (CountValues(vertices, i) > 0) return true; // the stream has other data
    // This can't be null, as FindField has just found the stream through it.
    CDmExtraVertexData* data = GetExtraVertexData(node);
    data->m_ExtraStreams.Remove(data->m_ExtraStreams.Find(stream->GetHandle()));
    if (data->m_ExtraStreams.Count() == 0) node.RemoveAttribute(kAttribute);
    return true;
}

// Fields without values fit whatever the count. For 100 vertices, fields with 100 and 0 values
// pass, while one with 96 fails the stream; a count of -1 fails it even if it holds no values.
static bool HasValuesFor(const CDmExtraVertexStream& stream, int vertexCount) {
    const CDmeVertexData* vertices = stream.m_VertexData;
    for (int i = 0; vertices && i < vertices->m_VertexFormat.Count(); ++i)
        if (const int count = CountValues(*vertices, i); count > 0 && count != vertexCount) return false;
    return vertices && vertexCount >= 0;
}

void DropMismatchedStreams(CMapNode& node, const std::function<int(int, int)>& count) {
    CDmExtraVertexData* data = GetExtraVertexData(node);
    if (!data) return;
    // From the end, since a removal moves the later entries down and a forward loop would skip
    // one.
    for (int i = data->m_ExtraStreams.Count() - 1; i >= 0; --i) {
        const CDmExtraVertexStream* stream = data->m_ExtraStreams.GetElement(i);
        if (!stream || !HasValuesFor(*stream, count(stream->m_nMeshIndex, stream->m_nDrawCallIndex)))
            data->m_ExtraStreams.Remove(i);
    }
    if (data->m_ExtraStreams.Count() == 0) node.RemoveAttribute(kAttribute);
}
