#pragma once
// Lines through clouds of colours: what most block encoders look for.

#include <span>

using Float4 = float __attribute__((vector_size(16)));

inline float Dot(Float4 a, Float4 b) {
    const Float4 product = a * b;
    return (product[0] + product[1]) + (product[2] + product[3]);
}

struct ColorLine {
    Float4 ends[2]{};
};

// Along the direction in which the colours differ most, as long as they reach.
ColorLine FitLine(std::span<const Float4> colors);

// The line with the least squared error when each colour keeps its place on it, from 0 to 1. Where the places don't
// tell a line, `line` stays.
ColorLine RefitLine(std::span<const Float4> colors, std::span<const float> places, const ColorLine& line);

// Where along the line, from 0 to 1, the colour is nearest.
float PlaceOnLine(const ColorLine& line, Float4 color);

// How colours scatter, as sums that can be added and subtracted, so that many groupings of the same colours are
// compared quickly. Colours near 0 keep it exact.
class Scatter {
public:
    Scatter() = default;
    explicit Scatter(Float4 color);
    Scatter& operator+=(const Scatter& other);
    Scatter operator-(const Scatter& other) const;

    // What is left of the squared distances when every colour moves to its nearest place on the best line.
    float DistanceFromLine() const;
    // The direction of that line, of any length; 0 where all colours are the same.
    Float4 Axis() const;

private:
    struct Covariance;

    Float4 m_Sum{}, m_Products[4]{}; // of each channel with all
    float m_flCount = 0;
};
