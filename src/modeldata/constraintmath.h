#pragma once
// What constraints of all kinds compute with.

#include "modeldata/model.h"

#include <cstddef>
#include <memory_resource>
#include <span>
#include <type_traits>

// Arrays for one solve. They cost no allocation while they are small.
class Scratch {
public:
    template <class T> std::span<T> Array(size_t count) {
        static_assert(std::is_trivially_destructible_v<T>);
        T* elements = static_cast<T*>(m_Memory.allocate(count * sizeof(T), alignof(T)));
        std::uninitialized_value_construct_n(elements, count);
        return {elements, count};
    }

private:
    alignas(16) std::byte m_Buffer[1024];
    std::pmr::monotonic_buffer_resource m_Memory{m_Buffer, sizeof m_Buffer};
};

// Roots hang on the model itself.
inline CTransform ParentTransform(const CModel& model, std::span<const CTransform> bones, int bone) {
    const int parent = model.GetBoneParent(bone);
    return parent < 0 ? CTransform() : bones[parent];
}
inline CTransform LocalTransform(const CModel& model, std::span<const CTransform> bones, int bone) {
    return ConcatCTransforms(InvertCTransform(ParentTransform(model, bones, bone)), bones[bone]);
}
