#pragma once
// Which data the elements of an editable mesh carry, and how one element's data is packed into a record.
//
// A layout has six slots for each kind of value. Streams are told apart by name, in any case, and semantic index:
// "texcoord" 0 and "texcoord" 1. The well-known ones have a place in the semantic map as well.

#include "morv0/strings.h"
#include "morv0/text.h"
#include "polygonmesh/valuestore.h"

#include <bit>
#include <memory>

enum class MeshValueKind : uint8_t { Float, Vector2D, Vector, Vector4D, Int, Count };
inline constexpr int kMeshValueKinds = int(MeshValueKind::Count), kMeshSlotsPerKind = 6;
inline constexpr int kMeshStreamSlots = kMeshValueKinds * kMeshSlotsPerKind;
MeshValueType GetMeshValueType(MeshValueKind kind);
int StreamDataTypeComponentCount(int kind); // 32-bit words of one value; 0 for kinds that don't exist

// Two bytes, as in map files.
struct PolygonMeshStreamId_t {
    uint8_t kind = 0xff, slot = 0xff;

    constexpr bool IsValid() const { return kind < kMeshValueKinds && slot < kMeshSlotsPerKind; }
    constexpr bool operator==(const PolygonMeshStreamId_t&) const = default;
    constexpr int Index() const { return kind * kMeshSlotsPerKind + slot; } // 0 to 29 for valid ones
    static constexpr PolygonMeshStreamId_t FromIndex(int index) {
        return {uint8_t(index / kMeshSlotsPerKind), uint8_t(index % kMeshSlotsPerKind)};
    }
};

// A set of streams, walked kind by kind and slot by slot.
class PolygonMeshStreamSet_t {
public:
    bool Contains(PolygonMeshStreamId_t id) const { return id.IsValid() && (m_nBits >> id.Index() & 1); }
    void Set(PolygonMeshStreamId_t id, bool isIn) {
        m_nBits = (m_nBits & ~(1u << id.Index())) | uint32_t(isIn) << id.Index();
    }
    int Count() const { return std::popcount(m_nBits); }
    friend PolygonMeshStreamSet_t operator&(PolygonMeshStreamSet_t a, PolygonMeshStreamSet_t b) {
        a.m_nBits &= b.m_nBits;
        return a;
    }

    struct Iterator {
        uint32_t bits;
        PolygonMeshStreamId_t operator*() const { return PolygonMeshStreamId_t::FromIndex(std::countr_zero(bits)); }
        Iterator& operator++() {
            bits &= bits - 1;
            return *this;
        }
        bool operator==(const Iterator&) const = default;
    };
    Iterator begin() const { return {m_nBits}; }
    Iterator end() const { return {0}; }

private:
    uint32_t m_nBits = 0;
};

// Something for each stream. Most meshes have few of them, and a map has thousands of meshes: what isn't used takes no
// memory, and reads as empty.
template <class T> class MeshStreamSlots {
public:
    MeshStreamSlots() = default;
    MeshStreamSlots(MeshStreamSlots&&) noexcept = default;
    MeshStreamSlots(const MeshStreamSlots& other) { *this = other; }
    MeshStreamSlots& operator=(MeshStreamSlots&&) noexcept = default;
    MeshStreamSlots& operator=(const MeshStreamSlots& other) {
        if (this == &other) return *this;
        std::vector<std::unique_ptr<T>> copies;
        copies.reserve(other.m_Slots.size());
        for (const auto& slot : other.m_Slots) copies.push_back(std::make_unique<T>(*slot));
        m_Slots = std::move(copies);
        m_nBits = other.m_nBits;
        return *this;
    }

    const T& operator[](int index) const {
        static const T none{};
        return IsUsed(index) ? *m_Slots[Place(index)] : none;
    }
    T& operator[](int index) { // which is used from now on
        if (!IsUsed(index)) {
            m_Slots.insert(m_Slots.begin() + Place(index), std::make_unique<T>());
            m_nBits |= 1u << index;
        }
        return *m_Slots[Place(index)];
    }
    void Free(int index) {
        if (!IsUsed(index)) return;
        m_Slots.erase(m_Slots.begin() + Place(index));
        m_nBits &= ~(1u << index);
    }

private:
    bool IsUsed(int index) const { return m_nBits >> index & 1; }
    int Place(int index) const { return std::popcount(m_nBits & ((1u << index) - 1)); }

    std::vector<std::unique_ptr<T>> m_Slots;
    uint32_t m_nBits = 0;
};

enum class MeshSemantic : uint8_t {
    Position, // of vertices
    Normal,
    Tangent,
    Color,
    Texcoord,
    Texcoord1,
    MaterialIndex, // of faces
    BlendWeight0,
    BlendWeight1,
    BlendWeight2,
    BlendWeight3,
    BlendIndex0,
    BlendIndex1,
    BlendIndex2,
    BlendIndex3,
    TextureAxisU,
    TextureAxisU1,
    TextureAxisV,
    TextureAxisV1,
    TextureScale,
    TextureScale1,
    Flags, // of faces and edges
    LightmapScaleBias,
    Count
};
// In the layout of what subdivided corners carry.
enum class SubdivisionSemantic : uint8_t { Displacement, Texcoord, Count };

// What finished writes to a stream change, added up.
enum MeshChangeClass : uint32_t {
    MESH_CHANGES_RENDERING = 1,
    MESH_CHANGES_SHAPE = 2,
    MESH_CHANGES_CLASS4 = 4,
    MESH_CHANGES_CLASS8 = 8,
};
inline constexpr int kMeshChangeClasses = 4;

struct MeshSemanticInfo {
    const char* name;
    int semanticIndex;
    uint32_t changeClasses;
};
const MeshSemanticInfo& GetMeshSemanticInfo(MeshSemantic semantic);
const MeshSemanticInfo& GetSubdivisionSemanticInfo(SubdivisionSemantic semantic);

struct PolygonMeshStreamDesc_t {
    CUtlString name;
    int semanticIndex = -1;
    uint32_t parameter = 0; // the creator's
    uint32_t changeClasses = 0;
    // The stream of subdivided corners that refines this one. It is only meant when the link kind is 0.
    uint32_t linkKind = 0;
    PolygonMeshStreamId_t subdivisionStream;
    std::array<uint32_t, 4> defaultValue{}; // the words of a value
    int byteOffset = -1;                    // in a packed record

    PolygonMeshStreamDesc_t() = default;
    explicit PolygonMeshStreamDesc_t(const MeshSemanticInfo& info)
        : name(info.name), semanticIndex(info.semanticIndex), changeClasses(info.changeClasses) {}
    bool HasLink() const { return linkKind != 0 || subdivisionStream != PolygonMeshStreamId_t{}; }
};

class CPolygonMeshStreamLayout {
public:
    CPolygonMeshStreamLayout() = default;
    CPolygonMeshStreamLayout(const CPolygonMeshStreamLayout& other) { *this = other; }
    CPolygonMeshStreamLayout& operator=(const CPolygonMeshStreamLayout& other);

    const PolygonMeshStreamDesc_t& operator[](PolygonMeshStreamId_t id) const { return m_Streams[id.Index()]; }
    bool HasStream(PolygonMeshStreamId_t id) const { return m_UsedStreams.Contains(id); }
    PolygonMeshStreamId_t FindStream(TextView name, int semanticIndex) const;
    PolygonMeshStreamId_t GetStreamBySemantic(MeshSemantic s) const { return m_Semantics[int(s)]; }
    PolygonMeshStreamId_t GetStreamBySemantic(SubdivisionSemantic s) const { return m_Semantics[int(s)]; }
    PolygonMeshStreamSet_t GetUsedStreamIds() const { return m_UsedStreams; }
    int GetPackedSize() const { return m_nPackedSize; } // of a record, in bytes
    uint64_t GetChangeCounter() const { return m_nChangeCounter; }

    // A new stream in the first free slot of its kind. No stream when the name is empty or taken, the index negative,
    // the kind full, or the place in the semantic map (-1 for none) taken.
    PolygonMeshStreamId_t CreateStream(MeshValueKind kind, PolygonMeshStreamDesc_t desc, int semantic = -1);
    void RemoveStream(PolygonMeshStreamId_t id);
    void SetLink(PolygonMeshStreamId_t id, uint32_t linkKind, PolygonMeshStreamId_t subdivisionStream);

    // Whether some stream of the other can't be had here beside the present ones.
    bool ConflictsWith(const CPolygonMeshStreamLayout& other) const;
    // Adds the streams that the other has and this one lacks. False, and nothing changes, on a conflict.
    bool MergeFrom(const CPolygonMeshStreamLayout& other);

private:
    void Pack();

    MeshStreamSlots<PolygonMeshStreamDesc_t> m_Streams;
    std::array<PolygonMeshStreamId_t, int(MeshSemantic::Count)> m_Semantics;
    PolygonMeshStreamSet_t m_UsedStreams;
    int m_nPackedSize = 0;
    uint64_t m_nChangeCounter = 1;
};
