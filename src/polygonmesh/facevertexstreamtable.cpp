/*
 * Stores grids of finer values, the patches, for face corners, beside the ordinary streams of the
 * base table. m_Levels has one level for each element, and m_Patches one pointer for each element
 * in each used stream of m_SubdivisionLayout. The memory comes from m_Pools, where value width and
 * level choose the pool, so a patch has to be freed with the level it was made for. Methods that
 * add, remove or move elements keep these arrays in step with the base table, and m_nSubdivided
 * counts the elements above level 0.
 */
#include "polygonmesh/streamtable.h"

#include "morv0/memory.h"

#include <cstring>

namespace {

int WordsOf(PolygonMeshStreamId_t id) { return StreamDataTypeComponentCount(id.kind); }
// In bytes: points of the grid, times words of a value, times 4.
size_t PatchSize(PolygonMeshStreamId_t id, int level) { return size_t(SubdivisionPointCount(level)) * WordsOf(id) * 4; }

} // namespace

// --- Patches ---

CSubdivisionPatchPools::CSubdivisionPatchPools() = default;
CSubdivisionPatchPools::~CSubdivisionPatchPools() = default;

// The level starts at 1, as level 0 has no patch and would index in front of the tables. A pool is
// made when its first patch is asked for.
void* CSubdivisionPatchPools::AllocZero(int wordsPerValue, int level) {
    // Finer patches are rarer.
    static constexpr struct {
        int blocksPerBlob;
        const char* name;
    } kLevels[kMaxSubdivisionLevel] = {{2048, "Polygon Mesh Data Pool - level 1"},
                                       {1024, "Polygon Mesh Data Pool - level 2"},
                                       {512, "Polygon Mesh Data Pool - level 3"},
                                       {256, "Polygon Mesh Data Pool - level 4"},
                                       {128, "Polygon Mesh Data Pool - level 5"}};
    // One row for each value width, one column for each level. With five levels, two words at
    // level 3 give (2 - 1) * 5 + 3 - 1 = 7.
    auto& pool = m_Pools[(wordsPerValue - 1) * kMaxSubdivisionLevel + level - 1];
    if (!pool) {
        const auto& [blocksPerBlob, name] = kLevels[level - 1];
        const size_t size = size_t(SubdivisionPointCount(level)) * wordsPerValue * 4;
        pool = std::make_unique<CUtlMemoryPoolBase>(size, blocksPerBlob, 4, name);
    }
    return pool->AllocZero();
}

// Width and level must be those of the allocation, since they find the pool again. Null is
// ignored, so callers needn't test for it.
void CSubdivisionPatchPools::Free(void* patch, int wordsPerValue, int level) {
    if (patch) m_Pools[(wordsPerValue - 1) * kMaxSubdivisionLevel + level - 1]->Free(patch);
}

// Pointers to the patches are left dangling, so the callers drop theirs as well.
void CSubdivisionPatchPools::Clear() {
    for (auto& pool : m_Pools)
        if (pool) pool->Clear();
}

// Both grids are stored row by row, with segments + 1 points on a side. A target that is as coarse
// or coarser picks points of the source; a finer one blends the four corners of the source cell
// around each point. The divisions rely on one segment count being a multiple of the other.
void ResampleSubdivisionPatch(MeshValueKind kind, void* to, int toLevel, const void* from, int fromLevel) {
    const MeshValueType type = GetMeshValueType(kind);
    const int size = MeshValueWordCount(type) * 4;
    const int toSegments = SubdivisionSegments(toLevel), fromSegments = SubdivisionSegments(fromLevel);
    if (toSegments == 0 || fromSegments == 0) return;
    auto source = [&](int i, int j) {
        // With 4 segments a row has 5 points, so point (1, 2) is value 1 * 5 + 2 = 7.
        return static_cast<const std::byte*>(from) + (i * (fromSegments + 1) + j) * size;
    };
    // Integers are numbers here, not names: they are blended too, and cut.
    auto blend = [&](void* out, const void* a, const void* b, float t) {
        if (type != MeshValueType::Int) {
            BlendMeshValue(type, out, a, b, t);
            return;
        }
        int32_t x, y;
        std::memcpy(&x, a, 4);
        std::memcpy(&y, b, 4);
        // Doubles hold each int32 exactly, and the difference can't overflow in them. Halfway from
        // 1 to 2 is 1.5, which becomes 1.
        x = int32_t(double(x) + (double(y) - x) * t);
        std::memcpy(out, &x, 4);
    };

    auto* out = static_cast<std::byte*>(to);
    for (int i = 0; i <= toSegments; ++i)
        for (int j = 0; j <= toSegments; ++j, out += size) {
            if (toSegments <= fromSegments) {
                // From 4 segments to 2 the step is 2, and point (1, 2) takes source point (2, 4).
                // Equal levels have step 1, a plain copy.
                const int step = fromSegments / toSegments;
                std::memcpy(out, source(i * step, j * step), size_t(size));
                continue;
            }
            const int step = toSegments / fromSegments;
            // The last row and column have no cell of their own, so they use the far side of the
            // last one. From 2 segments to 4 the step is 2: i = 3 lies in cell 1 with u = 0.5, and
            // i = 4 is held to cell 1 with u = 1 instead of reading beyond the source.
            const int cellI = std::min(i / step, fromSegments - 1), cellJ = std::min(j / step, fromSegments - 1);
            const float u = float(i - cellI * step) / float(step), v = float(j - cellJ * step) / float(step);
            float near[4], far[4];
            blend(near, source(cellI, cellJ), source(cellI + 1, cellJ), u);
            blend(far, source(cellI, cellJ + 1), source(cellI + 1, cellJ + 1), u);
            blend(out, near, far, v);
        }
}

// Null also for a corner that has no patch. The size test keeps a caller from reading the values
// as a type of another width.
const void* CPolygonMeshFaceVertexStreamTable::FindPatch(PolygonMeshStreamId_t id, int index, size_t valueSize) const {
    if (!m_SubdivisionLayout.HasStream(id) || !IsElement(index) || valueSize != size_t(WordsOf(id)) * 4) return nullptr;
    return m_Patches[id.Index()][index];
}

// Reads the level from m_Levels, which must be set beforehand. A patch that exists is left alone;
// a new one gets the stream's default value at each point.
void CPolygonMeshFaceVertexStreamTable::CreatePatch(PolygonMeshStreamId_t id, int index) {
    if (!m_SubdivisionLayout.HasStream(id) || GetSubdivisionLevel(index) == 0) return;
    void*& patch = m_Patches[id.Index()][index];
    if (patch) return;
    const int level = m_Levels[index], size = WordsOf(id) * 4;
    patch = m_Pools.AllocZero(WordsOf(id), level);
    for (int point = 0; point < SubdivisionPointCount(level); ++point)
        std::memcpy(
            static_cast<std::byte*>(patch) + point * size, m_SubdivisionLayout[id].defaultValue.data(), size_t(size));
}

// Call it before m_Levels[index] changes, because the level chooses the pool. The slot becomes
// null, so a second call does nothing.
void CPolygonMeshFaceVertexStreamTable::FreePatch(PolygonMeshStreamId_t id, int index) {
    m_Pools.Free(std::exchange(m_Patches[id.Index()][index], nullptr), WordsOf(id), m_Levels[index]);
}

// Overwrites a patch that exists and creates none. `values` must hold a full grid for the corner's
// present level.
void CPolygonMeshFaceVertexStreamTable::SetPatch(PolygonMeshStreamId_t id, int index, const void* values) {
    if (!m_SubdivisionLayout.HasStream(id) || !IsElement(index)) return;
    if (void* patch = m_Patches[id.Index()][index]) std::memcpy(patch, values, PatchSize(id, m_Levels[index]));
}

void CPolygonMeshFaceVertexStreamTable::SetSubdivisionLevel(int index, int level) {
    if (!IsElement(index) || level < 0 || level > kMaxSubdivisionLevel) return;
    const int oldLevel = m_Levels[index];
    if (level != oldLevel) {
        for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) {
            // The slot has to be empty, or CreatePatch would keep the old patch with its old size.
            void* old = std::exchange(m_Patches[id.Index()][index], nullptr);
            // CreatePatch needs the new level already; the old one lives on in oldLevel for
            // resampling and freeing.
            m_Levels[index] = uint8_t(level);
            CreatePatch(id, index);
            if (old && level > 0)
                ResampleSubdivisionPatch(MeshValueKind(id.kind), m_Patches[id.Index()][index], level, old, oldLevel);
            m_Pools.Free(old, WordsOf(id), oldLevel);
        }
        // Repeated for a layout without streams, where the loop doesn't run.
        m_Levels[index] = uint8_t(level);
        // From 0 to 3 adds one, from 3 to 1 nothing, and from 3 to 0 takes one away.
        m_nSubdivided += int(level > 0) - int(oldLevel > 0);
    }
    CountChange();
}

// The level and the patches of the source, in streams that both have in the same slot.
void CPolygonMeshFaceVertexStreamTable::CopyPatches(int to, const CPolygonMeshFaceVertexStreamTable& source, int from) {
    if (&source == this && to == from) return;
    // Going through level 0 drops the old patches, so the next call doesn't resample values that
    // are about to be replaced. Streams that the source lacks then start from their defaults.
    if (source.m_Levels[from] != m_Levels[to]) SetSubdivisionLevel(to, 0);
    SetSubdivisionLevel(to, source.m_Levels[from]);
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) {
        if (!source.m_SubdivisionLayout.HasStream(id)) continue;
        const void* patch = source.m_Patches[id.Index()][from];
        if (patch) {
            CreatePatch(id, to);
            // The levels are equal by now, so the size fits both patches.
            std::memcpy(m_Patches[id.Index()][to], patch, PatchSize(id, m_Levels[to]));
        } else {
            FreePatch(id, to);
        }
    }
}

// The patches of all the source's corners, for the corners here that begin with `first` and have none yet.
void CPolygonMeshFaceVertexStreamTable::CopyPatchesOfStream(PolygonMeshStreamId_t to, int first,
                                                            const CPolygonMeshFaceVertexStreamTable& source,
                                                            PolygonMeshStreamId_t from) {
    // The slots of `to` must already reach first + the source's element count, and both streams
    // need the same value width. Levels are read from the source.
    for (int i = 0; i < source.GetElementCount(); ++i) {
        const void* patch = source.m_Patches[from.Index()][i];
        if (!patch) continue;
        void* copy = m_Pools.AllocZero(WordsOf(to), source.m_Levels[i]);
        std::memcpy(copy, patch, PatchSize(to, source.m_Levels[i]));
        m_Patches[to.Index()][first + i] = copy;
    }
}

// --- Subdivision streams ---

void CPolygonMeshFaceVertexStreamTable::MatchPatchesToLayout() {
    // Takes the count from the base table, which must have its new size before this is called.
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds())
        m_Patches[id.Index()].resize(GetElementCount());
    CountChange();
}

void CPolygonMeshFaceVertexStreamTable::SetLayout(const CPolygonMeshStreamLayout& layout,
                                                  const CPolygonMeshStreamLayout& subdivisionLayout) {
    Base::SetLayout(layout);
    // Patches of streams that go are freed while the old layout still lists them. Streams in both
    // layouts keep theirs, and new ones get slots but no patches here.
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) {
        if (subdivisionLayout.HasStream(id)) continue;
        for (int i = 0; i < GetElementCount(); ++i) FreePatch(id, i);
        m_Patches.Free(id.Index());
    }
    m_SubdivisionLayout = subdivisionLayout;
    MatchPatchesToLayout();
}

PolygonMeshStreamId_t CPolygonMeshFaceVertexStreamTable::CreateSubdivisionStream(MeshValueKind kind,
                                                                                 PolygonMeshStreamDesc_t desc,
                                                                                 int semantic) {
    const PolygonMeshStreamId_t id = m_SubdivisionLayout.CreateStream(kind, std::move(desc), semantic);
    if (id.IsValid()) MatchPatchesToLayout();
    return id;
}

PolygonMeshStreamId_t CPolygonMeshFaceVertexStreamTable::FindOrCreateSubdivisionStream(SubdivisionSemantic semantic,
                                                                                       MeshValueKind kind) {
    const PolygonMeshStreamId_t found = m_SubdivisionLayout.GetStreamBySemantic(semantic);
    // `kind` matters just for a new stream; one that is found is returned whatever its kind.
    if (found.IsValid()) return found;
    return CreateSubdivisionStream(kind, PolygonMeshStreamDesc_t(GetSubdivisionSemanticInfo(semantic)), int(semantic));
}

// One holder at a time: a second call fails until ReleaseSubdivisionStream, which then counts the
// change under the stream's own change classes.
bool CPolygonMeshFaceVertexStreamTable::AcquireSubdivisionStream(PolygonMeshStreamId_t id) {
    if (!m_SubdivisionLayout.HasStream(id) || m_OpenSubdivisionStreams.Contains(id)) return false;
    m_OpenSubdivisionStreams.Set(id, true);
    return true;
}

bool CPolygonMeshFaceVertexStreamTable::ReleaseSubdivisionStream(PolygonMeshStreamId_t id) {
    if (!m_OpenSubdivisionStreams.Contains(id)) return false;
    m_OpenSubdivisionStreams.Set(id, false);
    CountChange(m_SubdivisionLayout[id].changeClasses);
    return true;
}

// --- Elements ---

CPolygonMeshFaceVertexStreamTable&
CPolygonMeshFaceVertexStreamTable::operator=(const CPolygonMeshFaceVertexStreamTable& other) {
    // Clearing the pools would otherwise destroy the patches that are to be copied.
    if (this == &other) return *this;
    Base::operator=(other);
    m_Pools.Clear();
    m_SubdivisionLayout = other.m_SubdivisionLayout;
    m_OpenSubdivisionStreams = {};
    m_nSubdivided = other.m_nSubdivided;
    m_Levels = other.m_Levels;
    // These pointers led into the cleared pools. The slots are made anew, then filled with copies
    // from this table's own pools.
    m_Patches = {};
    MatchPatchesToLayout();
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) CopyPatchesOfStream(id, 0, other, id);
    return *this;
}

int CPolygonMeshFaceVertexStreamTable::AddElement(HalfEdgeHandle_t owner) {
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) m_Patches[id.Index()].push_back(nullptr);
    m_Levels.push_back(0);
    return Base::AddElement(owner);
}

bool CPolygonMeshFaceVertexStreamTable::RemoveElement(int index) {
    if (!IsElement(index)) return false;
    // Gives the patches back and corrects m_nSubdivided while the index still means this element.
    SetSubdivisionLevel(index, 0);
    // FastRemove moves the last entry into the gap, so the levels and the base records have to
    // move alike. The patches themselves stay where they are in memory.
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) m_Patches[id.Index()].FastRemove(index);
    m_Levels.FastRemove(index);
    return Base::RemoveElement(index);
}

void CPolygonMeshFaceVertexStreamTable::SetElementCount(int count) {
    // Must come before the base shrinks, as SetSubdivisionLevel ignores indices that are no longer
    // elements. When the table grows, the loop doesn't run.
    for (int i = count; i < GetElementCount(); ++i) SetSubdivisionLevel(i, 0);
    Base::SetElementCount(count);
    m_Levels.resize(count);
    MatchPatchesToLayout();
}

void CPolygonMeshFaceVertexStreamTable::ClearElements() {
    // Empties the pools at once instead of patch by patch, which is why m_nSubdivided is reset by
    // hand below.
    m_Pools.Clear();
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) m_Patches[id.Index()].clear();
    m_Levels.clear();
    m_nSubdivided = 0;
    Base::ClearElements();
}

void CPolygonMeshFaceVertexStreamTable::Reserve(int count) {
    Base::Reserve(count);
    m_Levels.reserve(count);
    for (PolygonMeshStreamId_t id : m_SubdivisionLayout.GetUsedStreamIds()) m_Patches[id.Index()].reserve(count);
}

bool CPolygonMeshFaceVertexStreamTable::CopyElement(int to, int from) { return CopyElementFrom(to, *this, from); }

bool CPolygonMeshFaceVertexStreamTable::CopyElementFrom(int to, const CPolygonMeshFaceVertexStreamTable& source,
                                                        int from) {
    // If the base refuses the copy, the patches stay untouched.
    if (!Base::CopyElementFrom(to, source, from)) return false;
    CopyPatches(to, source, from);
    return true;
}

void CPolygonMeshFaceVertexStreamTable::ResetElement(int index) {
    Base::ResetElement(index);
    SetSubdivisionLevel(index, 0);
}

// --- Appending ---

CPolygonMeshStreamLayout
CPolygonMeshFaceVertexStreamTable::TranslateLinks(const CPolygonMeshFaceVertexStreamTable& other,
                                                  const CPolygonMeshStreamLayout& subdivisionLayout) {
    // A subdivision stream can have another id after a merge. Links are therefore looked up again
    // in the given layout by name and semantic index; those of another kind or without a target
    // stay as they are.
    CPolygonMeshStreamLayout layout = other.GetLayout();
    for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        const PolygonMeshStreamId_t link = layout[id].subdivisionStream;
        if (layout[id].linkKind != 0 || !other.m_SubdivisionLayout.HasStream(link)) continue;
        const PolygonMeshStreamDesc_t& target = other.m_SubdivisionLayout[link];
        layout.SetLink(id, 0, subdivisionLayout.FindStream(target.name, target.semanticIndex));
    }
    return layout;
}

bool CPolygonMeshFaceVertexStreamTable::ConflictsWith(const CPolygonMeshFaceVertexStreamTable& other) const {
    // Tries the merge on a copy, so the test leaves this table unchanged.
    CPolygonMeshStreamLayout merged = m_SubdivisionLayout;
    return !merged.MergeFrom(other.m_SubdivisionLayout) || GetLayout().ConflictsWith(TranslateLinks(other, merged));
}

bool CPolygonMeshFaceVertexStreamTable::Append(const CPolygonMeshFaceVertexStreamTable& other) {
    // The copy keeps the source from growing while it is read. It has another address, so this
    // happens once.
    if (&other == this) return Append(CPolygonMeshFaceVertexStreamTable(other));
    if (ConflictsWith(other)) return false;
    m_SubdivisionLayout.MergeFrom(other.m_SubdivisionLayout);
    // Taken before the base grows: with 10 elements here, the source's corner 3 becomes corner 13.
    const int first = GetElementCount();
    AppendAs(other, TranslateLinks(other, m_SubdivisionLayout));
    m_Levels.insert(m_Levels.end(), other.m_Levels.begin(), other.m_Levels.end());
    m_nSubdivided += other.m_nSubdivided;
    MatchPatchesToLayout();
    for (PolygonMeshStreamId_t id : other.m_SubdivisionLayout.GetUsedStreamIds()) {
        const PolygonMeshStreamDesc_t& theirs = other.m_SubdivisionLayout[id];
        // The same stream may have different ids in the two tables, so name and semantic index
        // pair them.
        CopyPatchesOfStream(m_SubdivisionLayout.FindStream(theirs.name, theirs.semanticIndex), first, other, id);
    }
    return true;
}
