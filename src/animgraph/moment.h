#pragma once
// A moment on the graph's clock, in seconds. A loaded game has another clock, and all of them move to it.

#include "schemalib/member_types.h"

struct AnimMoment_t {
    constexpr AnimMoment_t(float seconds = 0) : m_flSeconds(seconds) {}
    constexpr operator float() const { return m_flSeconds; }
    float m_flSeconds;
};
template <> struct TypeOf<AnimMoment_t> : SimpleType<AnimMoment_t, TypeKind::Float32> {};
