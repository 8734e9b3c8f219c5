#pragma once
// What the logs compute with values, for each type.

#include "curvelog/rotations.h"
#include "curvelog/timeselection.h"
#include "curvelog/valuetypes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <vector>

inline uint8_t RoundToByte(float x) { return uint8_t(std::lrint(std::clamp(x, 0.0f, 255.0f))); }

// All bytes 0. What can't be read from a compressed layer is this.
template <class T> T ZeroValue() {
    if constexpr (std::is_same_v<T, DmeTime_t>) return kInvalidTime;
    return std::bit_cast<T>(std::array<char, sizeof(T)>{});
}

// From a (t = 0) to b (t = 1). Types that aren't blended give a.
template <class T> T BlendValues(const T& a, const T& b, float t) {
    if (t == 0) return a; // rotations too
    if constexpr (!kIsBlended<T>) {
        return a;
    } else if constexpr (std::is_same_v<T, Color>) {
        Color out;
        for (int i = 0; i < 4; ++i) out[i] = RoundToByte((1 - t) * a[i] + t * b[i]);
        return out;
    } else if constexpr (std::is_same_v<T, DmeTime_t>) {
        return TimeFromTicks(double(1 - t) * a.m_nTicks + double(t) * b.m_nTicks);
    } else if constexpr (std::is_same_v<T, QAngle>) {
        return QAngleFastSlerp(a, b, t);
    } else if constexpr (std::is_same_v<T, QuaternionStorage>) {
        return QuaternionFastSlerp(a, b, t);
    } else {
        return (1 - t) * a + t * b;
    }
}

// `changed` in the components of the mask, else `kept`. Types without components are taken as a whole.
template <class T> T SelectComponents(const T& changed, const T& kept, int mask) {
    if constexpr (std::is_same_v<T, Vector>) {
        return {mask & 1 ? changed.x : kept.x, mask & 2 ? changed.y : kept.y, mask & 4 ? changed.z : kept.z};
    } else if constexpr (std::is_same_v<T, QuaternionStorage>) {
        return (mask & 7) == 7 ? changed : QuaternionStorage(MaskQuaternionAxes(kept, changed, mask));
    } else {
        return mask ? changed : kept;
    }
}

// One number of a value: see CDmeLogLayer::GetValueComponent.
template <class T> float GetComponent(const T& value, int component) {
    if constexpr (std::is_same_v<T, CUtlSymbolLarge>)
        return 0;
    else if constexpr (std::is_same_v<T, DmeTime_t>)
        return float(value.GetSeconds());
    else if constexpr (std::is_arithmetic_v<T>)
        return float(value);
    else if constexpr (std::is_same_v<T, KMatrix>)
        return value[component / 4][component % 4];
    else
        return float(value[component]);
}

// How far one value is from another: in seconds, in degrees, or as the length of the difference. Values of other types
// are equal or not.
template <class T> float Distance(const T& a, const T& b) {
    if constexpr (std::is_same_v<T, float>) {
        return std::abs(a - b);
    } else if constexpr (std::is_same_v<T, int32_t>) {
        return float(std::abs(double(a) - b));
    } else if constexpr (std::is_same_v<T, DmeTime_t>) {
        return float(std::abs(a.GetSeconds() - b.GetSeconds()));
    } else if constexpr (std::is_same_v<T, QuaternionStorage>) {
        return QuaternionAngleDiff(a, b);
    } else if constexpr (std::is_same_v<T, QAngle>) {
        return Vector(a.x - b.x, a.y - b.y, a.z - b.z).Length();
    } else if constexpr (std::is_same_v<T, Color>) {
        return Vector4D(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a).Length();
    } else if constexpr (requires { (a - b).Length(); }) {
        return (a - b).Length();
    } else {
        return a == b ? 0 : 1;
    }
}

// A rotation can be written with either sign.
template <class T> bool IsSameValue(const T& a, const T& b) {
    if constexpr (std::is_same_v<T, QuaternionStorage>) return a == b || Quaternion(a) == -Quaternion(b);
    return a == b;
}

// Values of all other types are equal or not, whatever the tolerance.
template <class T> inline constexpr bool kHasTolerance = std::is_same_v<T, float> || LogValueType<T>::tolerance > 0;

template <class T> bool AreWithin(const T& a, const T& b, float tolerance) {
    if constexpr (kHasTolerance<T>)
        return IsSameValue(a, b) || Distance(a, b) <= tolerance;
    else
        return a == b;
}

// The mean of blended values. With weights, which add up to 1, some rounding differs.
template <class T> T MeanValue(std::span<const T> values, std::span<const float> weights = {}) {
    const auto sum = [&](auto component) { // of one number of each value
        decltype(component(values[0]) * 1.0f) total = 0;
        for (size_t i = 0; i < values.size(); ++i)
            total += component(values[i]) * (weights.empty() ? 1.0f : weights[i]);
        return weights.empty() ? total / float(values.size()) : total;
    };
    if constexpr (std::is_same_v<T, float>) {
        return sum([](float value) { return value; });
    } else if constexpr (std::is_same_v<T, DmeTime_t>) {
        const double ticks = sum([](DmeTime_t value) { return double(value.m_nTicks); });
        return TimeFromTicks(weights.empty() ? ticks : std::floor(ticks + 0.5));
    } else if constexpr (std::is_same_v<T, QAngle>) {
        std::vector<QuaternionStorage> rotations;
        for (const QAngle& angles : values) rotations.push_back(AngleQuaternion(angles));
        return QuaternionAngles(MeanValue<QuaternionStorage>(rotations, weights));
    } else if constexpr (std::is_same_v<T, QuaternionStorage>) {
        const std::vector<Quaternion> rotations(values.begin(), values.end());
        return weights.empty() ? QuaternionAverage(rotations) : QuaternionLogAverage(rotations, weights.data());
    } else if constexpr (std::is_same_v<T, Color>) {
        Color mean;
        for (int i = 0; i < 4; ++i) mean[i] = RoundToByte(sum([i](const Color& value) { return float(value[i]); }));
        return mean;
    } else {
        T mean;
        for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
            mean[int(i)] = sum([i](const T& value) { return value[int(i)]; });
        return mean;
    }
}
