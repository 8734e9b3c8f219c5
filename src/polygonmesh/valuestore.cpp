/*
 * Keeps the values of a mesh stream as one packed run of bytes, and blends single values by type.
 * The type fixes the size of a value through kTypes, and nearly every method works with that size
 * alone; only BlendMeshValue looks at what the words mean. The count is kept apart from the bytes
 * and has to change together with them, which SetValueCount and AddValues see to.
 */
#include "polygonmesh/valuestore.h"

#include "mathlib/transform.h"

#include <cstring>

namespace {

struct TypeInfo {
    int words;
    int integers; // the first so many words can't be blended
};
// Indexed by the type's number, so the rows must stand in the order of the enum. A type added
// there without a row here would have 0 words, like Invalid.
constexpr TypeInfo kTypes[int(MeshValueType::Count)] = {
    {0, 0}, // Invalid
    {1, 1}, // Int
    {1, 0}, // Float
    {2, 1}, // IntFloat
    {2, 0}, // Vector2D
    {3, 0}, // Vector
    {4, 0}, // Vector4D
    {4, 0}, // Quaternion
    {8, 0}, // Transform
};

// Values are small, and a copy of known size is a move or two.
void CopyWords(void* to, const void* from, int size) {
    switch (size) {
    // A store without a type has no bytes, so its pointers may be null, which memcpy doesn't
    // allow.
    case 0: break;
    case 4: std::memcpy(to, from, 4); break;
    case 8: std::memcpy(to, from, 8); break;
    case 12: std::memcpy(to, from, 12); break;
    case 16: std::memcpy(to, from, 16); break;
    default: std::memcpy(to, from, size_t(size)); break;
    }
}

} // namespace

int MeshValueWordCount(MeshValueType type) { return kTypes[int(type)].words; }

bool BlendMeshValue(MeshValueType type, void* out, const void* a, const void* b, float t) {
    // For Invalid, `out` isn't touched.
    const auto [words, integers] = kTypes[int(type)];
    if (words == 0) return false;

    if (type == MeshValueType::Quaternion || type == MeshValueType::Transform) {
        CTransform from, to, blended;
        // A rotation is a transform that does nothing else.
        size_t offset = type == MeshValueType::Quaternion ? offsetof(CTransform, orientation) : 0;
        // A transform fills all 32 bytes from the start; a quaternion fills just the 16 of the
        // orientation, and both inputs keep the same default position and scale. This relies on
        // CTransform having the layout of the stored words.
        std::memcpy(reinterpret_cast<std::byte*>(&from) + offset, a, size_t(words) * 4);
        std::memcpy(reinterpret_cast<std::byte*>(&to) + offset, b, size_t(words) * 4);
        CTransformSlerpApprox(blended, from, to, t);
        QuaternionNormalize(blended.orientation); // two rotations of length 0 are none
        std::memcpy(out, reinterpret_cast<std::byte*>(&blended) + offset, size_t(words) * 4);
        return true;
    }

    // An IntFloat of (3, 0.2) and one of (7, 0.6) give (3, 0.4) at t = 0.5 and (7, 0.5) at t =
    // 0.75. Each word is read before it is written, so `out` may be a or b itself.
    if (integers > 0) std::memmove(out, t > 0.5f ? b : a, 4);
    for (int i = integers; i < words; ++i) {
        float x, y;
        std::memcpy(&x, static_cast<const std::byte*>(a) + i * 4, 4);
        std::memcpy(&y, static_cast<const std::byte*>(b) + i * 4, 4);
        x = (y - x) * t + x;
        std::memcpy(static_cast<std::byte*>(out) + i * 4, &x, 4);
    }
    return true;
}

CPolygonMeshValueStore::CPolygonMeshValueStore(MeshValueType type, const void* defaultValue)
    : m_Type(type), m_nSize(MeshValueWordCount(type) * 4) {
    // The default value must have as many bytes as the type needs. The largest type, with 8 words,
    // just fills the 32 bytes of m_Default.
    if (defaultValue) std::memcpy(m_Default.data(), defaultValue, size_t(m_nSize));
}

void CPolygonMeshValueStore::Reserve(int count) { m_Data.reserve(size_t(count) * m_nSize); }

void CPolygonMeshValueStore::SetValueCount(int count) {
    if (count > m_nCount) {
        AddValues(count - m_nCount);
    } else {
        m_nCount = count;
        m_Data.resize(size_t(count) * m_nSize);
    }
}

int CPolygonMeshValueStore::AddValues(int count) {
    int first = m_nCount;
    m_nCount += count;
    m_Data.resize(size_t(m_nCount) * m_nSize);
    // Resizing alone wouldn't give the new values the default.
    for (int i = first; i < m_nCount; ++i) ResetValue(i);
    return first;
}

void CPolygonMeshValueStore::RemoveValue(int index) {
    if (!IsIndex(index)) return;
    // Removing 1 of 5 values puts value 4 in place 1 and leaves 4 values. The order isn't kept, so
    // whoever holds indices must renumber the moved element too.
    CopyValue(index, m_nCount - 1);
    SetValueCount(m_nCount - 1);
}

void CPolygonMeshValueStore::ResetValue(int index) { SetValue(index, m_Default.data()); }

void CPolygonMeshValueStore::SetValue(int index, const void* value) { CopyWords(At(index), value, m_nSize); }

void CPolygonMeshValueStore::SetValues(std::span<const int> indices, const void* values) {
    const auto* value = static_cast<const std::byte*>(values);
    // The values lie packed in the order of the indices. Where an index comes twice, the later
    // value stays.
    for (int index : indices) SetValue(index, std::exchange(value, value + m_nSize));
}

void CPolygonMeshValueStore::SetFirstValues(int count, const void* values) {
    if (count > 0) std::memcpy(m_Data.data(), values, size_t(count) * m_nSize);
}

void CPolygonMeshValueStore::GetValues(std::span<const int> indices, void* out) const {
    auto* value = static_cast<std::byte*>(out);
    for (int index : indices) CopyWords(std::exchange(value, value + m_nSize), At(index), m_nSize);
}

bool CPolygonMeshValueStore::CopyValue(int to, int from) {
    if (!IsIndex(to) || !IsIndex(from)) return false;
    // A value copied onto itself is skipped, as memcpy mustn't be given overlapping memory.
    if (to != from) SetValue(to, At(from));
    return true;
}

bool CPolygonMeshValueStore::CopyValueFrom(int to, const CPolygonMeshValueStore& source, int from) {
    return CopyValuesFrom(to, source, {&from, 1});
}

bool CPolygonMeshValueStore::CopyValuesFrom(int first, const CPolygonMeshValueStore& source) {
    // Subtracting `first` can't overflow as adding it to a count could. With 10 values and `first`
    // at 8, a source of 3 is refused.
    if (source.m_Type != m_Type || first < 0 || source.m_nCount > m_nCount - first) return false;
    if (!source.m_Data.empty()) std::memmove(At(first), source.m_Data.data(), source.m_Data.size());
    return true;
}

bool CPolygonMeshValueStore::CopyValuesFrom(int first, const CPolygonMeshValueStore& source,
                                            std::span<const int> sourceIndices) {
    // Beyond the end the right side is negative, so the size is made signed to compare properly.
    if (source.m_Type != m_Type || first < 0 || int64_t(sourceIndices.size()) > m_nCount - first) return false;
    // All indices are checked before the first copy, so that a bad one changes nothing.
    for (int index : sourceIndices)
        if (!source.IsIndex(index)) return false;
    for (int index : sourceIndices) CopyWords(At(first++), source.At(index), m_nSize);
    return true;
}

bool CPolygonMeshValueStore::InterpolateValue(int to, int a, int b, float t) {
    return IsIndex(to) && IsIndex(a) && IsIndex(b) && BlendMeshValue(m_Type, At(to), At(a), At(b), t);
}
