/*
 * Keeps the values of mesh elements in columns, one store for each used stream, and carries them
 * between elements, tables and records. Each store must hold as many values as m_Owners has
 * entries, so adding, removing and appending treat all used streams and the owners alike. A new
 * layout goes into m_Layout first, and MatchStreamsToLayout then makes or frees the stores.
 */
#include "polygonmesh/streamtable.h"

#include <bit>
#include <cstring>

// --- Records ---

void CPolygonMeshRecordBuffer::Bind(const CPolygonMeshStreamLayout* layout) {
    // Binding again drops what the record held. The inline bytes aren't cleared, so whoever binds
    // has to write every stream, as InterpolateToRecord and AverageElementData do.
    m_pLayout = layout;
    m_pHeap.reset();
    m_pStorage = m_Inline;
    if (layout && layout->GetPackedSize() > int(sizeof(m_Inline))) {
        m_pHeap = std::make_unique<std::byte[]>(layout->GetPackedSize());
        m_pStorage = m_pHeap.get();
    }
}

// The offset is read from the layout at each call, but the room was measured in Bind: the layout's
// streams must not change while the record is in use.
void* CPolygonMeshRecordBuffer::GetValue(PolygonMeshStreamId_t id) {
    return m_pLayout && m_pLayout->HasStream(id) ? m_pStorage + (*m_pLayout)[id].byteOffset : nullptr;
}

// --- Streams ---

CPolygonMeshStreamTable& CPolygonMeshStreamTable::operator=(const CPolygonMeshStreamTable& other) {
    m_Layout = other.m_Layout;
    m_Streams = other.m_Streams;
    m_UsedStreams = other.m_UsedStreams;
    // Writers belong to the table they opened. The counters aren't copied either; this table's own
    // go up instead.
    m_OpenStreams = {};
    m_Owners = other.m_Owners;
    CountChange();
    return *this;
}

uint64_t CPolygonMeshStreamTable::GetChangeCounter(MeshChangeClass changeClass) const {
    return m_ChangeCounters[std::countr_zero(uint32_t(changeClass))];
}

void CPolygonMeshStreamTable::CountChange(uint32_t changeClasses) {
    for (int i = 0; i < kMeshChangeClasses; ++i)
        if (changeClasses >> i & 1) ++m_ChangeCounters[i];
}

// Slots used both before and after are skipped and keep their values, even if the stream there now
// has another name.
void CPolygonMeshStreamTable::MatchStreamsToLayout() {
    for (int i = 0; i < kMeshStreamSlots; ++i) {
        const PolygonMeshStreamId_t id = PolygonMeshStreamId_t::FromIndex(i);
        const bool isUsed = m_Layout.HasStream(id);
        if (isUsed == m_UsedStreams.Contains(id)) continue;
        m_UsedStreams.Set(id, isUsed);
        m_OpenStreams.Set(id, false);
        m_Streams.Free(i);
        if (!isUsed) continue;
        m_Streams[i] =
            CPolygonMeshValueStore(GetMeshValueType(MeshValueKind(id.kind)), m_Layout[id].defaultValue.data());
        m_Streams[i].SetValueCount(GetElementCount());
    }
    CountChange();
}

void CPolygonMeshStreamTable::SetLayout(const CPolygonMeshStreamLayout& layout) {
    m_Layout = layout;
    MatchStreamsToLayout();
}

PolygonMeshStreamId_t CPolygonMeshStreamTable::CreateStream(MeshValueKind kind, PolygonMeshStreamDesc_t desc,
                                                            int semantic) {
    const PolygonMeshStreamId_t id = m_Layout.CreateStream(kind, std::move(desc), semantic);
    if (id.IsValid()) MatchStreamsToLayout();
    return id;
}

PolygonMeshStreamId_t CPolygonMeshStreamTable::FindOrCreateStream(MeshSemantic semantic, MeshValueKind kind) {
    // The meaning decides, whatever kind the found stream has. The kind asked for matters only for
    // a new one.
    const PolygonMeshStreamId_t found = m_Layout.GetStreamBySemantic(semantic);
    if (found.IsValid()) return found;
    return CreateStream(kind, PolygonMeshStreamDesc_t(GetMeshSemanticInfo(semantic)), int(semantic));
}

void CPolygonMeshStreamTable::RemoveStream(PolygonMeshStreamId_t id) {
    if (!m_Layout.HasStream(id)) return;
    m_Layout.RemoveStream(id);
    MatchStreamsToLayout();
}

// The store sits behind a pointer of its own, so making other streams doesn't move it while it is
// open.
CPolygonMeshValueStore* CPolygonMeshStreamTable::AcquireStream(PolygonMeshStreamId_t id) {
    if (!m_Layout.HasStream(id) || m_OpenStreams.Contains(id)) return nullptr;
    m_OpenStreams.Set(id, true);
    return &m_Streams[id.Index()];
}

bool CPolygonMeshStreamTable::ReleaseStream(PolygonMeshStreamId_t id) {
    if (!m_OpenStreams.Contains(id)) return false;
    m_OpenStreams.Set(id, false);
    CountChange(m_Layout[id].changeClasses);
    return true;
}

// --- Elements ---

int CPolygonMeshStreamTable::AddElementOf(uint32_t ownerId) {
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].AddValue();
    CountChange();
    return m_Owners.AddToTail(ownerId);
}

bool CPolygonMeshStreamTable::RemoveElement(int index) {
    if (!IsElement(index)) return false;
    // The stores have to fill the gap as FastRemove does. Removing element 1 of 5 puts element 4
    // at index 1, and the mesh element that GetOwner names there must then learn its new index.
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].RemoveValue(index);
    m_Owners.FastRemove(index);
    CountChange();
    return true;
}

void CPolygonMeshStreamTable::SetElementCount(int count) {
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].SetValueCount(count);
    // This clears the owners of elements that stay, too, so each has to be set again.
    m_Owners.assign(count, VertexHandle_t{}.id);
    CountChange();
}

void CPolygonMeshStreamTable::ClearElements() { SetElementCount(0); }

void CPolygonMeshStreamTable::Reserve(int count) {
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].Reserve(count);
    m_Owners.reserve(count);
}

bool CPolygonMeshStreamTable::CopyElement(int to, int from) { return CopyElementFrom(to, *this, from); }

bool CPolygonMeshStreamTable::CopyElementFrom(int to, const CPolygonMeshStreamTable& source, int from) {
    if (!IsElement(to) || !source.IsElement(from)) return false;
    // Slots are matched by number, not by name. Streams that the source lacks keep their value,
    // and so does the owner.
    for (PolygonMeshStreamId_t id : m_UsedStreams& source.m_UsedStreams)
        m_Streams[id.Index()].SetValue(to, source.m_Streams[id.Index()].GetValue(from));
    CountChange();
    return true;
}

void CPolygonMeshStreamTable::ResetElement(int index) {
    if (!IsElement(index)) return;
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].ResetValue(index);
}

bool CPolygonMeshStreamTable::InterpolateElement(int to, int a, int b, float t) {
    if (!IsElement(to) || !IsElement(a) || !IsElement(b)) return false;
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].InterpolateValue(to, a, b, t);
    CountChange();
    return true;
}

bool CPolygonMeshStreamTable::Append(const CPolygonMeshStreamTable& other) { return AppendAs(other, other.m_Layout); }

bool CPolygonMeshStreamTable::AppendAs(const CPolygonMeshStreamTable& other, const CPolygonMeshStreamLayout& layout) {
    // Appending a table to itself reads from a copy, as its stores would grow meanwhile. The
    // layout is copied too, because it may be the very one that MergeFrom changes.
    if (&other == this) return AppendAs(CPolygonMeshStreamTable(other), CPolygonMeshStreamLayout(layout));
    if (!m_Layout.MergeFrom(layout)) return false;
    MatchStreamsToLayout();
    // With 10 elements here and 4 there, the new values go to 10 to 13. Streams that only this
    // table has grow as well, to stay level with the owners.
    const int first = GetElementCount(), count = first + other.GetElementCount();
    for (PolygonMeshStreamId_t id : m_UsedStreams) m_Streams[id.Index()].SetValueCount(count);
    for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        // The same stream may sit in another slot here.
        const PolygonMeshStreamId_t own = m_Layout.FindStream(layout[id].name, layout[id].semanticIndex);
        m_Streams[own.Index()].CopyValuesFrom(first, other.m_Streams[id.Index()]);
    }
    // The ids come over unchanged, so the caller has to set owners that fit its own mesh.
    m_Owners.insert(m_Owners.end(), other.m_Owners.begin(), other.m_Owners.end());
    CountChange();
    return true;
}

// --- Elements as records ---

bool CPolygonMeshStreamTable::SetElementData(const CPolygonMeshRecordBuffer& record, int index) {
    if (!IsElement(index) || !record.IsBound()) return false;
    for (PolygonMeshStreamId_t id : m_UsedStreams)
        if (const void* value = record.GetValue(id)) m_Streams[id.Index()].SetValue(index, value);
    CountChange();
    return true;
}

bool CPolygonMeshStreamTable::InterpolateToRecord(CPolygonMeshRecordBuffer& record, int a, int b, float t) const {
    if (!IsElement(a) || !IsElement(b)) return false;
    // From here on the record points to this table's layout and must not be used after the table
    // ends.
    record.Bind(&m_Layout);
    for (PolygonMeshStreamId_t id : m_UsedStreams) {
        const CPolygonMeshValueStore& stream = m_Streams[id.Index()];
        BlendMeshValue(stream.GetBaseDataType(), record.GetValue(id), stream.GetValue(a), stream.GetValue(b), t);
    }
    return true;
}

bool CPolygonMeshStreamTable::AverageElementData(CPolygonMeshRecordBuffer& record, std::span<const int> indices) const {
    for (int index : indices)
        if (!IsElement(index)) return false;
    record.Bind(&m_Layout);
    // Without indices this is infinity, but then the loop that uses it doesn't run and all values
    // come out as zeros.
    const float weight = 1 / float(indices.size());
    for (PolygonMeshStreamId_t id : m_UsedStreams) {
        const CPolygonMeshValueStore& stream = m_Streams[id.Index()];
        void* out = record.GetValue(id);
        const size_t size = size_t(stream.GetWordCount()) * 4;
        // Integers can be indices, and halfway between materials 2 and 5 there is no material.
        if (stream.GetBaseDataType() == MeshValueType::Int) {
            const int32_t none = 0;
            std::memcpy(out, indices.empty() ? &none : stream.GetValue(indices[0]), size);
            continue;
        }
        float mean[4] = {}, value[4];
        for (int index : indices) {
            std::memcpy(value, stream.GetValue(index), size);
            for (int word = 0; word < stream.GetWordCount(); ++word) mean[word] += value[word] * weight;
        }
        std::memcpy(out, mean, size);
    }
    return true;
}
