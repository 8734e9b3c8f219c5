/*
 * Gives each stream of a layout its slot, its meaning and its byte offset in a packed record. The
 * descriptions, the set of used slots and the semantic map have to agree, so single streams come
 * and go through CreateStream and RemoveStream, which update all three and then let Pack lay out
 * the offsets anew. MergeFrom asks ConflictsWith first, so that it adds all missing streams or
 * none.
 */
#include "polygonmesh/streamlayout.h"

#include <algorithm>

MeshValueType GetMeshValueType(MeshValueKind kind) {
    static constexpr MeshValueType kTypes[] = {MeshValueType::Float,
                                               MeshValueType::Vector2D,
                                               MeshValueType::Vector,
                                               MeshValueType::Vector4D,
                                               MeshValueType::Int};
    return kTypes[int(kind)];
}

// An id that was never set has kind 0xff, so the range is checked before the cast. The 0 makes
// MeshStreamWriter refuse such an id.
int StreamDataTypeComponentCount(int kind) {
    return kind >= 0 && kind < kMeshValueKinds ? MeshValueWordCount(GetMeshValueType(MeshValueKind(kind))) : 0;
}

// Entries are found by their place alone and must follow the order of MeshSemantic. The last value
// holds the change classes: 3 is rendering and shape, and with 0 a finished write raises no
// counter.
const MeshSemanticInfo& GetMeshSemanticInfo(MeshSemantic semantic) {
    static constexpr MeshSemanticInfo kSemantics[int(MeshSemantic::Count)] = {
        {"position", 0, 3},     {"normal", 0, 1},       {"tangent", 0, 1},           {"color", 0, 1},
        {"texcoord", 0, 1},     {"texcoord", 1, 1},     {"materialindex", 0, 1},     {"blendweight", 0, 1},
        {"blendweight", 1, 1},  {"blendweight", 2, 1},  {"blendweight", 3, 1},       {"blendindex", 0, 1},
        {"blendindex", 1, 1},   {"blendindex", 2, 1},   {"blendindex", 3, 1},        {"textureAxisU", 0, 0},
        {"textureAxisU", 1, 0}, {"textureAxisV", 0, 0}, {"textureAxisV", 1, 0},      {"textureScale", 0, 0},
        {"textureScale", 1, 0}, {"flags", 0, 3},        {"lightmapScaleBias", 0, 1},
    };
    return kSemantics[int(semantic)];
}

const MeshSemanticInfo& GetSubdivisionSemanticInfo(SubdivisionSemantic semantic) {
    static constexpr MeshSemanticInfo kSemantics[] = {{"displacement", 0, 3}, {"texcoord", 0, 1}};
    return kSemantics[int(semantic)];
}

CPolygonMeshStreamLayout& CPolygonMeshStreamLayout::operator=(const CPolygonMeshStreamLayout& other) {
    m_Streams = other.m_Streams;
    m_Semantics = other.m_Semantics;
    m_UsedStreams = other.m_UsedStreams;
    m_nPackedSize = other.m_nPackedSize;
    ++m_nChangeCounter; // counts what happened here, wherever the streams come from
    return *this;
}

PolygonMeshStreamId_t CPolygonMeshStreamLayout::FindStream(TextView name, int semanticIndex) const {
    for (PolygonMeshStreamId_t id : m_UsedStreams) {
        const PolygonMeshStreamDesc_t& stream = m_Streams[id.Index()];
        if (stream.semanticIndex == semanticIndex && K_stricmp_fast(stream.name, name) == 0) return id;
    }
    return {};
}

PolygonMeshStreamId_t CPolygonMeshStreamLayout::CreateStream(MeshValueKind kind, PolygonMeshStreamDesc_t desc,
                                                             int semantic) {
    if (desc.name.IsEmpty() || desc.semanticIndex < 0 || FindStream(desc.name, desc.semanticIndex).IsValid()) return {};
    if (semantic >= 0 && m_Semantics[semantic].IsValid()) return {};
    // The slot runs up to the first gap. In a full kind it reaches 6, where IsValid fails and
    // nothing has been changed yet.
    PolygonMeshStreamId_t id{uint8_t(kind), 0};
    while (id.IsValid() && m_UsedStreams.Contains(id)) ++id.slot;
    if (!id.IsValid()) return {};

    m_Streams[id.Index()] = std::move(desc);
    m_UsedStreams.Set(id, true);
    if (semantic >= 0) m_Semantics[semantic] = id;
    Pack();
    return id;
}

void CPolygonMeshStreamLayout::RemoveStream(PolygonMeshStreamId_t id) {
    if (!HasStream(id)) return;
    m_Streams.Free(id.Index());
    m_UsedStreams.Set(id, false);
    // A meaning left behind would lead GetStreamBySemantic to an empty slot and make CreateStream
    // refuse a new stream with it.
    std::ranges::replace(m_Semantics, id, PolygonMeshStreamId_t{});
    Pack();
}

void CPolygonMeshStreamLayout::SetLink(PolygonMeshStreamId_t id, uint32_t linkKind,
                                       PolygonMeshStreamId_t subdivisionStream) {
    if (!HasStream(id)) return;
    m_Streams[id.Index()].linkKind = linkKind;
    m_Streams[id.Index()].subdivisionStream = subdivisionStream;
}

// Gives every stream its place in a record, kind by kind.
void CPolygonMeshStreamLayout::Pack() {
    // Offsets are counted from 0 each time: a Vector2D and a Vector alone lie at 0 and 8 in a
    // record of 20 bytes. A Float added later moves both up by 4, so a record bound earlier has to
    // be bound again.
    m_nPackedSize = 0;
    for (PolygonMeshStreamId_t id : m_UsedStreams) {
        m_Streams[id.Index()].byteOffset = m_nPackedSize;
        m_nPackedSize += 4 * StreamDataTypeComponentCount(id.kind);
    }
    ++m_nChangeCounter;
}

bool CPolygonMeshStreamLayout::ConflictsWith(const CPolygonMeshStreamLayout& other) const {
    // Counts the slots of each kind that a merge would fill: four Float streams here and three
    // unmatched ones there make 7, more than the 6 there are.
    std::array<int, kMeshValueKinds> missing{};
    for (PolygonMeshStreamId_t id : other.GetUsedStreamIds()) {
        const PolygonMeshStreamDesc_t& theirs = other[id];
        const PolygonMeshStreamId_t match = FindStream(theirs.name, theirs.semanticIndex);
        if (!match.IsValid()) {
            ++missing[id.kind];
            continue;
        }
        const PolygonMeshStreamDesc_t& own = (*this)[match];
        // Links clash only when both streams have one and they differ, as MergeFrom fills in a
        // missing one. Default values aren't compared; the present one stays.
        const bool sameLink = own.linkKind == theirs.linkKind && own.subdivisionStream == theirs.subdivisionStream;
        if (match.kind != id.kind || own.parameter != theirs.parameter || own.changeClasses != theirs.changeClasses ||
            (own.HasLink() && theirs.HasLink() && !sameLink))
            return true;
    }
    for (PolygonMeshStreamId_t id : GetUsedStreamIds()) ++missing[id.kind];
    return std::ranges::max(missing) > kMeshSlotsPerKind;
}

bool CPolygonMeshStreamLayout::MergeFrom(const CPolygonMeshStreamLayout& other) {
    if (ConflictsWith(other)) return false;
    for (PolygonMeshStreamId_t id : other.GetUsedStreamIds()) {
        PolygonMeshStreamDesc_t theirs = other[id];
        const PolygonMeshStreamId_t match = FindStream(theirs.name, theirs.semanticIndex);
        if (match.IsValid()) {
            if (!(*this)[match].HasLink()) SetLink(match, theirs.linkKind, theirs.subdivisionStream);
        } else {
            const auto semantic = std::ranges::find(other.m_Semantics, id);
            // The meaning may be that of another stream here: the new one then goes without.
            const bool isFree =
                semantic != other.m_Semantics.end() && !m_Semantics[semantic - other.m_Semantics.begin()].IsValid();
            // There is room, since ConflictsWith has counted the slots. The new slot may differ
            // from the other's, so whoever copies values must look the stream up by name.
            CreateStream(
                MeshValueKind(id.kind), std::move(theirs), isFree ? int(semantic - other.m_Semantics.begin()) : -1);
        }
    }
    // SetLink raises no counter, so a merge that brings nothing but links shows only through this.
    ++m_nChangeCounter;
    return true;
}
