#pragma once
// The values of poses by their type, so that an operation is written once for all that blend alike.

#include "mathlib/quaternion.h"
#include "modeldata/compressedchannels.h"

#include <algorithm>

namespace PoseElement {

template <int n> struct Floats { // a number, or a vector
    float v[n];
};
struct Factor : Floats<1> {};
struct Bytes { // a colour
    uint8_t v[4];
};
struct Flag {
    uint8_t v;
};

// Calls function(T()) for the type; types that poses can't have are left alone.
template <class Function> void Visit(PoseChannelType_t type, Function function) {
    switch (type) {
    case PoseChannelType_t::Float: return function(Floats<1>());
    case PoseChannelType_t::Vector: return function(Floats<3>());
    case PoseChannelType_t::Quaternion: return function(Quaternion());
    case PoseChannelType_t::Int: return function(int32_t());
    case PoseChannelType_t::Bool: return function(Flag());
    case PoseChannelType_t::Color: return function(Bytes());
    case PoseChannelType_t::Vector2D: return function(Floats<2>());
    case PoseChannelType_t::Vector4D: return function(Floats<4>());
    case PoseChannelType_t::Factor: return function(Factor());
    }
}

inline int32_t Truncate(float value) { // the nearest there is; 0 for what is no number
    return value != value ? 0 : int32_t(std::clamp(value, -2147483648.0f, 2147483520.0f));
}

template <int n> void Blend(Floats<n>& a, const Floats<n>& b, float t) {
    for (int i = 0; i < n; ++i) a.v[i] = (1 - t) * a.v[i] + t * b.v[i];
}
inline void Blend(int32_t& a, int32_t b, float t) { a = Truncate((1 - t) * float(a) + t * float(b)); }
inline void Blend(Bytes& a, const Bytes& b, float t) {
    for (int i = 0; i < 4; ++i) a.v[i] = uint8_t(Truncate((1 - t) * a.v[i] + t * b.v[i]));
}
inline void Blend(Flag& a, Flag b, float t) {
    if (t > 0.5f) a = b;
}
inline void Blend(Quaternion& a, const Quaternion& b, float t) { a = QuaternionNlerp(a, b, t); }

} // namespace PoseElement
