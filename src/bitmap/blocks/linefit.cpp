/*
 * Fits straight lines to clouds of four-channel colours. A Scatter holds running sums, and a
 * covariance matrix is built from them when an axis or a leftover distance is asked for, so groups
 * can be joined and split cheaply. FitLine centres the colours, takes the axis from such a Scatter
 * and stretches it to the outermost colours. RefitLine solves for better ends once each colour has
 * a place, which PlaceOnLine can supply.
 */
#include "bitmap/blocks/linefit.h"

#include <algorithm>
#include <cmath>

// --- Scatter ---

Scatter::Scatter(Float4 color) : m_Sum(color), m_flCount(1) {
    for (int i = 0; i < 4; ++i) m_Products[i] = color * color[i];
}

Scatter& Scatter::operator+=(const Scatter& other) {
    m_Sum += other.m_Sum;
    for (int i = 0; i < 4; ++i) m_Products[i] += other.m_Products[i];
    m_flCount += other.m_flCount;
    return *this;
}

Scatter Scatter::operator-(const Scatter& other) const {
    Scatter difference = *this;
    difference.m_Sum -= other.m_Sum;
    for (int i = 0; i < 4; ++i) difference.m_Products[i] -= other.m_Products[i];
    difference.m_flCount -= other.m_flCount;
    return difference;
}

struct Scatter::Covariance {
    Float4 rows[4];
    float trace = 0;

    explicit Covariance(const Scatter& scatter) {
        // The lower bound of 1 keeps an empty scatter from dividing by zero.
        const Float4 mean = scatter.m_Sum * (1 / std::max(scatter.m_flCount, 1.0f));
        for (int i = 0; i < 4; ++i) {
            // Sum of products less mean times sum: values 1 and 3 give 10 - 2 * 4 = 2, the squared
            // distances from their mean.
            rows[i] = scatter.m_Products[i] - mean * scatter.m_Sum[i];
            trace += rows[i][i];
        }
    }
    // The matrix is symmetric, so its rows can serve as columns here.
    Float4 operator*(Float4 v) const { return (rows[0] * v[0] + rows[1] * v[1]) + (rows[2] * v[2] + rows[3] * v[3]); }
    // Multiplying again and again turns any direction towards that of the largest scatter.
    Float4 Axis() const {
        // Written this way round, the test also turns away a trace that is no number.
        if (!(trace > 0)) return Float4{};
        int widest = 0;
        for (int i = 1; i < 4; ++i)
            if (rows[i][i] > rows[widest][widest]) widest = i;
        const float scale = 1 / trace; // keeps the length in range
        Float4 axis = rows[widest] * scale;
        for (int step = 0; step < 3; ++step) axis = *this * axis * scale;
        return axis;
    }
};

Float4 Scatter::Axis() const { return Covariance(*this).Axis(); }

float Scatter::DistanceFromLine() const {
    const Covariance covariance(*this);
    const Float4 axis = covariance.Axis();
    const float length = Dot(axis, axis);
    if (!(length > 0)) return 0;
    // The trace is the whole scatter, and the quotient is the part along the axis. Rounding may
    // push the rest just below 0.
    return std::max(0.0f, covariance.trace - Dot(covariance * axis, axis) / length);
}

// --- Lines ---

ColorLine FitLine(std::span<const Float4> colors) {
    Float4 mean{};
    for (Float4 color : colors) mean += color;
    // Needs at least one colour.
    mean *= 1 / float(colors.size());
    Scatter scatter;
    for (Float4 color : colors) scatter += Scatter(color - mean);
    const Float4 axis = scatter.Axis();
    const float length = Dot(axis, axis);
    if (!(length > 0)) return {{mean, mean}};
    float low = 0, high = 0;
    for (Float4 color : colors) {
        // `length` is squared, so a place counts in multiples of the unscaled axis.
        const float place = Dot(color - mean, axis) / length;
        low = std::min(low, place);
        high = std::max(high, place);
    }
    return {{mean + axis * low, mean + axis * high}};
}

ColorLine RefitLine(std::span<const Float4> colors, std::span<const float> places, const ColorLine& line) {
    float aa = 0, ab = 0, bb = 0;
    Float4 a{}, b{};
    for (size_t i = 0; i < colors.size(); ++i) {
        const float t = places[i], s = 1 - t;
        aa += s * s, ab += s * t, bb += t * t;
        a += colors[i] * s, b += colors[i] * t;
    }
    // Near 0 when the places hardly differ: four colours at 0.5 give 1 * 1 - 1 * 1. Places 0 and 1
    // give 1, and the ends become those two colours.
    const float determinant = aa * bb - ab * ab;
    if (determinant < 1e-4f) return line;
    const float scale = 1 / determinant;
    return {{(a * bb - b * ab) * scale, (b * aa - a * ab) * scale}};
}

float PlaceOnLine(const ColorLine& line, Float4 color) {
    const Float4 direction = line.ends[1] - line.ends[0];
    const float length = Dot(direction, direction);
    // Where both ends coincide, every colour is placed at 0.
    return length > 0 ? std::clamp(Dot(color - line.ends[0], direction) / length, 0.0f, 1.0f) : 0;
}
