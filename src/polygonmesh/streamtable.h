#pragma once
// The data of one kind of element of an editable mesh: a column for each stream of its layout.
//
// Element i of the table is value i of every stream, and belongs to the mesh element that its owner handle names. The
// mesh keeps both in step. Whoever only wants to read or write values does this:
//
//   if (MeshStreamWriter<Vector> positions{mesh.m_VertexData, MeshSemantic::Position})
//       for (Vector& position : positions.values) position *= 2;

#include "polygonmesh/handles.h"
#include "polygonmesh/streamlayout.h"

#include <memory>

class CUtlMemoryPoolBase;

// One element's values of all streams, packed as the layout says: for carrying them to an element that doesn't exist
// yet. Empty until something fills it.
class CPolygonMeshRecordBuffer {
public:
    CPolygonMeshRecordBuffer() = default;
    CPolygonMeshRecordBuffer(const CPolygonMeshRecordBuffer&) = delete;
    CPolygonMeshRecordBuffer& operator=(const CPolygonMeshRecordBuffer&) = delete;

    // Makes room for a record of the layout, which must outlive the buffer.
    void Bind(const CPolygonMeshStreamLayout* layout);
    bool IsBound() const { return m_pLayout != nullptr; }
    // Null for a stream that the record doesn't have.
    void* GetValue(PolygonMeshStreamId_t id);
    const void* GetValue(PolygonMeshStreamId_t id) const {
        return const_cast<CPolygonMeshRecordBuffer*>(this)->GetValue(id);
    }

private:
    const CPolygonMeshStreamLayout* m_pLayout = nullptr;
    std::byte* m_pStorage = m_Inline;
    alignas(4) std::byte m_Inline[24];
    std::unique_ptr<std::byte[]> m_pHeap;
};

class CPolygonMeshStreamTable {
public:
    CPolygonMeshStreamTable() = default;
    CPolygonMeshStreamTable(const CPolygonMeshStreamTable& other) { *this = other; }
    CPolygonMeshStreamTable& operator=(const CPolygonMeshStreamTable& other);

    int GetElementCount() const { return m_Owners.Count(); }
    bool IsElement(int index) const { return index >= 0 && index < GetElementCount(); }
    template <class Handle> Handle GetOwner(int index) const { return {m_Owners[index]}; }
    template <class Handle> void SetOwner(int index, Handle owner) { m_Owners[index] = owner.id; }
    // Goes up with every change that has one of the classes (MeshChangeClass).
    uint64_t GetChangeCounter(MeshChangeClass changeClass) const;

    // --- Streams ------------------------------------------------------------------------------------------

    const CPolygonMeshStreamLayout& GetLayout() const { return m_Layout; }
    // Streams that only one of the two layouts has in a slot lose their values or begin with the default.
    void SetLayout(const CPolygonMeshStreamLayout& layout);
    // The layout's CreateStream, with the values.
    PolygonMeshStreamId_t CreateStream(MeshValueKind kind, PolygonMeshStreamDesc_t desc, int semantic = -1);
    // The stream with that meaning, which is added under its usual name when it is missing.
    PolygonMeshStreamId_t FindOrCreateStream(MeshSemantic semantic, MeshValueKind kind);
    void RemoveStream(PolygonMeshStreamId_t id);

    // All values in element order; none when there is no such stream or its values are no T.
    template <class T> std::span<const T> GetValues(PolygonMeshStreamId_t id) const {
        return m_Layout.HasStream(id) ? m_Streams[id.Index()].GetValues<T>() : std::span<const T>();
    }
    template <class T> std::span<const T> GetValues(MeshSemantic semantic) const {
        return GetValues<T>(m_Layout.GetStreamBySemantic(semantic));
    }
    // The same for writing, until ReleaseStream, which raises the change counters. One writer at a time: null without
    // the stream or while it is open. MeshStreamWriter does both.
    CPolygonMeshValueStore* AcquireStream(PolygonMeshStreamId_t id);
    bool ReleaseStream(PolygonMeshStreamId_t id);

    // --- Elements. Indices out of range do nothing. -------------------------------------------------------

    template <class Handle> int AddElement(Handle owner) { return AddElementOf(owner.id); }
    // The last element moves into the gap; its owner still names the old index.
    bool RemoveElement(int index);
    void SetElementCount(int count); // without owners
    void ClearElements();            // keeps the streams
    void Reserve(int count);
    bool CopyElement(int to, int from);
    // Values of streams that both have in the same slot.
    bool CopyElementFrom(int to, const CPolygonMeshStreamTable& source, int from);
    void ResetElement(int index); // to the defaults
    bool InterpolateElement(int to, int a, int b, float t);
    // Adds the other's elements, and the streams that are missing here. False, and nothing changes, on a conflict.
    bool Append(const CPolygonMeshStreamTable& other);

    // --- Elements as records ------------------------------------------------------------------------------

    bool SetElementData(const CPolygonMeshRecordBuffer& record, int index);
    bool InterpolateToRecord(CPolygonMeshRecordBuffer& record, int a, int b, float t) const;
    // The mean of numbers and vectors, and the first element's integers.
    bool AverageElementData(CPolygonMeshRecordBuffer& record, std::span<const int> indices) const;

    // Raises the counters of all these classes.
    void CountChange(uint32_t changeClasses = MESH_CHANGES_RENDERING | MESH_CHANGES_SHAPE);

protected:
    // Appends with this layout in place of the other's own, which differs in its links at most.
    bool AppendAs(const CPolygonMeshStreamTable& other, const CPolygonMeshStreamLayout& layout);

private:
    int AddElementOf(uint32_t ownerId);
    void MatchStreamsToLayout();

    CPolygonMeshStreamLayout m_Layout;
    MeshStreamSlots<CPolygonMeshValueStore> m_Streams;
    PolygonMeshStreamSet_t m_UsedStreams, m_OpenStreams;
    CUtlVector<uint32_t> m_Owners; // the ids of their handles
    std::array<uint64_t, kMeshChangeClasses> m_ChangeCounters{};
};

// Opens a stream for writing, for as long as it lives. False, and without values, when that can't be, or when its
// values are no T.
template <class T> struct MeshStreamWriter {
    MeshStreamWriter(CPolygonMeshStreamTable& table, PolygonMeshStreamId_t id) : m_Table(table), m_Id(id) {
        const bool holdsT = StreamDataTypeComponentCount(id.kind) * 4 == int(sizeof(T)); // damaged meshes may not
        CPolygonMeshValueStore* store = holdsT ? table.AcquireStream(id) : nullptr;
        m_bOpen = store != nullptr;
        if (store) values = store->GetValues<T>();
    }
    MeshStreamWriter(CPolygonMeshStreamTable& table, MeshSemantic semantic)
        : MeshStreamWriter(table, table.GetLayout().GetStreamBySemantic(semantic)) {}
    ~MeshStreamWriter() {
        if (m_bOpen) m_Table.ReleaseStream(m_Id);
    }
    MeshStreamWriter(const MeshStreamWriter&) = delete;
    MeshStreamWriter& operator=(const MeshStreamWriter&) = delete;
    explicit operator bool() const { return m_bOpen; }

    std::span<T> values;

private:
    CPolygonMeshStreamTable& m_Table;
    PolygonMeshStreamId_t m_Id;
    bool m_bOpen;
};

// --- Face corners -------------------------------------------------------------------------------------------------

// A corner of level 1 to 5 is subdivided: each subdivision stream holds a grid of values for it, its patch.
inline constexpr int kMaxSubdivisionLevel = 5;
constexpr int SubdivisionSegments(int level) { return level > 0 ? 1 << (level - 1) : 0; } // on each side
constexpr int SubdivisionPointCount(int level) {
    return level > 0 ? (SubdivisionSegments(level) + 1) * (SubdivisionSegments(level) + 1) : 0;
}

// The memory of patches: one pool for each size. Patches are given back before their pools end.
class CSubdivisionPatchPools {
public:
    CSubdivisionPatchPools();
    ~CSubdivisionPatchPools();
    void* AllocZero(int wordsPerValue, int level);
    void Free(void* patch, int wordsPerValue, int level); // null is nothing
    void Clear();                                         // takes all back

private:
    std::array<std::unique_ptr<CUtlMemoryPoolBase>, 4 * kMaxSubdivisionLevel> m_Pools; // made when first needed
};

// Fills a patch from one of another level: finer ones are interpolated, coarser ones take every n-th point.
void ResampleSubdivisionPatch(MeshValueKind kind, void* to, int toLevel, const void* from, int fromLevel);

class CPolygonMeshFaceVertexStreamTable : public CPolygonMeshStreamTable {
    using Base = CPolygonMeshStreamTable;

public:
    CPolygonMeshFaceVertexStreamTable() = default;
    CPolygonMeshFaceVertexStreamTable(const CPolygonMeshFaceVertexStreamTable& other) : Base() { *this = other; }
    CPolygonMeshFaceVertexStreamTable& operator=(const CPolygonMeshFaceVertexStreamTable& other);

    int GetSubdivisionLevel(int index) const { return IsElement(index) ? m_Levels[index] : 0; }
    std::span<const uint8_t> GetSubdivisionLevels() const { return m_Levels; }
    int GetSubdividedCount() const { return m_nSubdivided; }
    // Patches are made, resampled or freed with it. Levels above 5 change nothing.
    void SetSubdivisionLevel(int index, int level);

    const CPolygonMeshStreamLayout& GetSubdivisionLayout() const { return m_SubdivisionLayout; }
    void SetLayout(const CPolygonMeshStreamLayout& layout, const CPolygonMeshStreamLayout& subdivisionLayout);
    PolygonMeshStreamId_t CreateSubdivisionStream(MeshValueKind kind, PolygonMeshStreamDesc_t desc, int semantic = -1);
    PolygonMeshStreamId_t FindOrCreateSubdivisionStream(SubdivisionSemantic semantic, MeshValueKind kind);
    // As AcquireStream and ReleaseStream, for the patches of one stream.
    bool AcquireSubdivisionStream(PolygonMeshStreamId_t id);
    bool ReleaseSubdivisionStream(PolygonMeshStreamId_t id);

    // The grid of a corner, row by row; nothing without the stream, the corner's level or a patch.
    template <class T> std::span<const T> GetPatch(PolygonMeshStreamId_t id, int index) const {
        const void* patch = FindPatch(id, index, sizeof(T));
        return {static_cast<const T*>(patch), patch ? size_t(SubdivisionPointCount(m_Levels[index])) : 0};
    }
    template <class T> std::span<T> GetPatch(PolygonMeshStreamId_t id, int index) {
        std::span<const T> patch = std::as_const(*this).template GetPatch<T>(id, index);
        return {const_cast<T*>(patch.data()), patch.size()};
    }
    // The same, and a patch of default values for a subdivided corner that has none in this stream.
    template <class T> std::span<T> GetOrCreatePatch(PolygonMeshStreamId_t id, int index) {
        CreatePatch(id, index);
        return GetPatch<T>(id, index);
    }

    // Writes the whole grid of a corner that has a patch in this stream.
    void SetPatch(PolygonMeshStreamId_t id, int index, const void* values);

    // As those of the base, levels and patches included.
    int AddElement(HalfEdgeHandle_t owner);
    bool RemoveElement(int index);
    void SetElementCount(int count);
    void ClearElements();
    void Reserve(int count);
    bool CopyElement(int to, int from);
    bool CopyElementFrom(int to, const CPolygonMeshFaceVertexStreamTable& source, int from);
    void ResetElement(int index);
    bool Append(const CPolygonMeshFaceVertexStreamTable& other);
    // Whether Append would refuse.
    bool ConflictsWith(const CPolygonMeshFaceVertexStreamTable& other) const;

private:
    const void* FindPatch(PolygonMeshStreamId_t id, int index, size_t valueSize) const;
    void CreatePatch(PolygonMeshStreamId_t id, int index);
    void FreePatch(PolygonMeshStreamId_t id, int index);
    void CopyPatches(int to, const CPolygonMeshFaceVertexStreamTable& source, int from);
    void CopyPatchesOfStream(PolygonMeshStreamId_t to, int first, const CPolygonMeshFaceVertexStreamTable& source,
                             PolygonMeshStreamId_t from);
    void MatchPatchesToLayout();
    // The other's layout, with the links leading to where its subdivision streams are in this layout.
    static CPolygonMeshStreamLayout TranslateLinks(const CPolygonMeshFaceVertexStreamTable& other,
                                                   const CPolygonMeshStreamLayout& subdivisionLayout);

    CPolygonMeshStreamLayout m_SubdivisionLayout;
    PolygonMeshStreamSet_t m_OpenSubdivisionStreams;
    int m_nSubdivided = 0;
    CUtlVector<uint8_t> m_Levels;
    MeshStreamSlots<CUtlVector<void*>> m_Patches; // one for each element, or null
    CSubdivisionPatchPools m_Pools;
};
