#pragma once
// One value for each element of a mesh: the column behind every data stream.
//
// A value is 1 to 8 words of 32 bits. Everything but blending treats it as bytes, so that one class serves all types.

#include "morv0/vector.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

enum class MeshValueType : uint8_t {
    Invalid,
    Int,
    Float,
    IntFloat, // such as a bone and its weight
    Vector2D,
    Vector,
    Vector4D,
    Quaternion,
    Transform, // position, scale, orientation
    Count
};
int MeshValueWordCount(MeshValueType type); // of 32 bits; 0 for none

// Writes the value between a (t = 0) and b (t = 1). Numbers are blended, an integer is b's when t is above 0.5,
// rotations take the shorter way. False for Invalid.
bool BlendMeshValue(MeshValueType type, void* out, const void* a, const void* b, float t);

class CPolygonMeshValueStore {
public:
    // A type without a default value begins with zeros.
    explicit CPolygonMeshValueStore(MeshValueType type = MeshValueType::Invalid, const void* defaultValue = nullptr);

    MeshValueType GetBaseDataType() const { return m_Type; }
    int GetWordCount() const { return m_nSize / 4; } // of one value
    int GetValueCount() const { return m_nCount; }
    const void* GetDefaultValue() const { return m_Default.data(); }

    // All values, or nothing when T isn't as large as one of them.
    template <class T> std::span<T> GetValues() { return {reinterpret_cast<T*>(m_Data.data()), CountAs<T>()}; }
    template <class T> std::span<const T> GetValues() const {
        return {reinterpret_cast<const T*>(m_Data.data()), CountAs<T>()};
    }
    const void* GetData() const { return m_Data.data(); }
    const void* GetValue(int index) const { return At(index); }

    // --- What keeps the store in step with its elements. New values are the default. ---
    void Reserve(int count);
    void SetValueCount(int count);
    int AddValue() { return AddValues(1); }
    int AddValues(int count);    // the index of the first
    void RemoveValue(int index); // the last value moves into the gap; nothing happens beyond the end
    void ResetValue(int index);  // to the default

    // Indices are the caller's to check.
    void SetValue(int index, const void* value);
    void SetValues(std::span<const int> indices, const void* values);
    void SetFirstValues(int count, const void* values);
    void GetValues(std::span<const int> indices, void* out) const;

    // These return false, and change nothing, when an index is out of range or the types differ.
    bool CopyValue(int to, int from);
    bool CopyValueFrom(int to, const CPolygonMeshValueStore& source, int from);
    // All source values, or those listed, one after the other from `first` on.
    bool CopyValuesFrom(int first, const CPolygonMeshValueStore& source);
    bool CopyValuesFrom(int first, const CPolygonMeshValueStore& source, std::span<const int> sourceIndices);
    bool InterpolateValue(int to, int a, int b, float t);

private:
    template <class T> size_t CountAs() const { return sizeof(T) == size_t(m_nSize) ? size_t(m_nCount) : 0; }
    std::byte* At(int index) { return m_Data.data() + size_t(index) * m_nSize; }
    const std::byte* At(int index) const { return m_Data.data() + size_t(index) * m_nSize; }
    bool IsIndex(int index) const { return index >= 0 && index < m_nCount; }

    MeshValueType m_Type;
    int m_nSize;      // in bytes, of one value
    int m_nCount = 0; // beside the bytes, since values without a type have none
    std::array<std::byte, 32> m_Default{};
    CUtlVector<std::byte> m_Data;
};
