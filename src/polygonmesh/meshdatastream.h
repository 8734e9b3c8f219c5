#pragma once
// Named data of a mesh's elements: positions, normals, texture coordinates, weights, and whatever an operation needs.
//
// A stream holds one value for each element of a table, or for each entry of a morph. The set of a table's streams
// keeps them in step with the elements.

#include "morv0/strings.h"
#include "morv0/text.h"
#include "polygonmesh/valuestore.h"

#include <memory>
#include <optional>

class KeyValues3;

enum class MeshStreamType : int32_t {
    Invalid,
    GenericInt,
    ColorInt, // packed
    GenericFloat,
    Morph,
    UserAnimationFloat,
    GenericIntFloat,
    BoneIndexAndWeight,
    GenericVector2D,
    Position2D,
    Texcoord2D,
    GenericVector3D,
    Position3D,
    Normal3D, // this, the next two and xyz of TangentAndFlip keep length 1 when they are blended
    Tangent3D,
    BentNormal,
    LocalVector,
    GenericVector4D,
    TangentAndFlip, // w is the sign of the bitangent
    GenericQuaternion,
    GenericTransform,
    ExtractedMotion,
    Transform,
    Count
};
const char* GetMeshStreamTypeName(MeshStreamType type); // as in files, "position_3d"
MeshValueType GetMeshStreamValueType(MeshStreamType type);

class CMeshDataStream : public CPolygonMeshValueStore {
public:
    CMeshDataStream(TextView name, MeshStreamType type, uint32_t flags = 0, const void* defaultValue = nullptr);

    const CUtlString& GetName() const { return m_Name; }
    void SetName(TextView name) { m_Name = name; }
    MeshStreamType GetType() const { return m_StreamType; }
    const char* GetTypeName() const { return GetMeshStreamTypeName(m_StreamType); }
    uint32_t GetFlags() const { return m_nFlags; } // the owner's, and kept in copies

    bool CopyValuesFrom(int first, const CMeshDataStream& source);
    bool CopyValuesFrom(int first, const CMeshDataStream& source, std::span<const int> sourceIndices);
    bool InterpolateValue(int to, int a, int b, float t);

private:
    CUtlString m_Name;
    MeshStreamType m_StreamType;
    uint32_t m_nFlags;
};

// Streams are found by index, by type or by name without regard to case; a stream stays where it is in memory until it
// is removed. Asking for one that isn't there gives the empty stream "InvalidStream".
class CMeshStreamSet {
public:
    CMeshStreamSet() = default;
    CMeshStreamSet(const CMeshStreamSet& other) { *this = other; }
    CMeshStreamSet(CMeshStreamSet&&) = default;
    CMeshStreamSet& operator=(const CMeshStreamSet& other);
    CMeshStreamSet& operator=(CMeshStreamSet&&) = default;

    int GetStreamCount() const { return m_Streams.Count(); }
    int GetValueCount() const { return m_nValueCount; }

    // The new stream's index, or -1 for a name that is taken and for Invalid. Every element gets the default value.
    int AddStream(TextView name, MeshStreamType type, uint32_t flags = 0, const void* defaultValue = nullptr);
    void RemoveStream(int index);
    void RemoveAllStreams(); // the elements stay: streams added later have a value for each
    void Clear();            // no streams and no elements
    bool RenameStream(int index, TextView name);

    int FindStreamByName(TextView name) const; // -1 for none, as below
    int FindStreamByType(MeshStreamType type) const;
    CMeshDataStream& GetStream(int index);
    const CMeshDataStream& GetStream(int index) const;
    const char* GetStreamName(int index) const; // null out of range
    MeshStreamType GetStreamType(int index) const { return GetStream(index).GetType(); }
    uint32_t GetStreamFlags(int index) const { return GetStream(index).GetFlags(); }
    CUtlVector<CMeshDataStream*> GetAllStreams();
    CUtlVector<CMeshDataStream*> GetStreamsOfType(MeshStreamType type);

    // --- One value in every stream ---
    int AddValue() { return AddValues(1); }
    int AddValues(int count); // the index of the first
    void RemoveValue(int index);
    bool CopyValue(int to, int from);
    bool InterpolateValue(int to, int a, int b, float t);
    void Reserve(int count);

    // Streams that both sets have by name have the same type.
    bool HasSameStreamTypes(const CMeshStreamSet& other) const;
    // Adds the other's values, or those listed, after the own ones, and the streams that are missing here. False, and
    // nothing changes, when types differ.
    bool AppendStreamSet(const CMeshStreamSet& other, std::optional<std::span<const int>> indices = {});
    // Value i becomes the old value order[i]. False unless there is an entry for each value.
    bool ReorderValues(std::span<const int> order);

    void WriteKV3(KeyValues3& table) const;
    void HashStreams(uint64_t& state) const; // a CRC64 that goes on

private:
    int m_nValueCount = 0;
    CUtlVector<std::unique_ptr<CMeshDataStream>> m_Streams;
};
