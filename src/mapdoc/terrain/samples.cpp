/*
 * Turns positions over a terrain into samples of a grid and back, and reads values, heights and
 * surface directions from them. Lookups go through FindNearest, which clamps to the grid, so a
 * position beyond an edge reads the edge. Displace moves points by the stored values, and
 * GetSurfaceFrame displaces a point together with its four neighbours to find the slope there.
 */
#include "mapdoc/terrain/samples.h"

Vector2D TerrainSamples_t::GetPosition(int sample) const {
    const int column = sample % width, row = sample / width;
    // The half puts a sample in the middle of its cell: with 4 columns over 1024 units, column 0
    // lies at (0.125 - 0.5) * 1024 = -384. Rows count down from the greatest y.
    return {((float(column) + 0.5f) / float(width) - 0.5f) * terrainSize.x,
            (0.5f - (float(row) + 0.5f) / float(height)) * terrainSize.y};
}

static int FindCell(float part, int count) {
    const float cell = part * float(count);
    // The upper limit is applied before the cast, so that a huge value doesn't overflow the int.
    return cell > 0 ? int(std::min(cell, float(count - 1))) : 0; // also for what is no number
}

int TerrainSamples_t::FindNearest(float x, float y) const {
    if (Count() <= 0) return -1;
    return FindCell(0.5f - y / terrainSize.y, height) * width + FindCell(x / terrainSize.x + 0.5f, width);
}

std::vector<int> TerrainSamples_t::FindInBox(const AABB_t& box) const {
    std::vector<int> found;
    // The greatest y goes with the first row, so the corners are taken crosswise.
    const int first = FindNearest(box.m_vMinBounds.x, box.m_vMaxBounds.y);
    const int last = FindNearest(box.m_vMaxBounds.x, box.m_vMinBounds.y);
    if (first < 0) return found;
    for (int row = first / width; row <= last / width; ++row)
        for (int column = first % width; column <= last % width; ++column) found.push_back(row * width + column);
    return found;
}

void TerrainSamples_t::GetValues(std::span<const Vector2D> positions, int wanted, std::span<float> out) const {
    for (size_t i = 0; i < positions.size(); ++i) {
        const int sample = values.empty() ? -1 : FindNearest(positions[i].x, positions[i].y);
        // With 2 channels and 4 wanted, a sample gives its channels 0, 1, 1, 1.
        for (int k = 0; k < wanted; ++k)
            out[i * wanted + k] = sample < 0 ? 0 : values[size_t(sample) * channels + std::min(k, channels - 1)];
    }
}

float TerrainSamples_t::GetHeight(float x, float y) const {
    const int sample = values.empty() ? -1 : FindNearest(x, y);
    return sample < 0 ? 0 : std::clamp(values[size_t(sample) * channels], -1.0f, 1.0f) * halfHeight;
}

void TerrainSamples_t::Displace(std::span<Vector> points) const {
    if (values.empty()) return;
    for (Vector& point : points) {
        const float* value = &values[size_t(FindNearest(point.x, point.y)) * channels];
        if (channels >= 3) point += Vector(value[2], value[1], 0) * halfHeight;
        point.z += value[0] * halfHeight;
    }
}

matrix3x4_t TerrainSamples_t::GetSurfaceFrame(const Vector& point) const {
    matrix3x4_t frame;
    const int sample = FindNearest(point.x, point.y);
    if (sample < 0) return MatrixInitialize(frame, point, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}), frame;
    const int column = sample % width, row = sample / width;
    const auto at = [&](int x, int y) {
        // At an edge the missing neighbour becomes the sample itself, so the slope is measured
        // from one side.
        const Vector2D position = GetPosition(std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1));
        return Vector(position.x, position.y, 0);
    };
    Vector points[] = {point, at(column - 1, row), at(column + 1, row), at(column, row + 1), at(column, row - 1)};
    Displace(points);
    const auto slope = [&](const Vector& from, const Vector& to, const Vector& level) { // holes have none
        const Vector way = (to.IsValid() ? to : points[0]) - (from.IsValid() ? from : points[0]);
        return way.LengthSqr() > 0 ? VectorNormalized(way) : level;
    };
    const Vector along = slope(points[1], points[2], {1, 0, 0}), across = slope(points[3], points[4], {0, 1, 0});
    MatrixInitialize(frame, points[0], along, across, VectorNormalized(CrossProduct(along, across)));
    return frame;
}
