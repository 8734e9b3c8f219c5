/*
 * Draws pictures in memory and returns them as PNG bytes. Icons come from a small path language
 * that QPainter renders. Surfaces come from Height, a formula for each relief built on repeatable
 * noise: DrawSurface uses it as brightness and DrawNormals takes slopes from it, so the two
 * pictures of a relief match pixel by pixel. DrawPuff uses the same noise to roughen the edge of a
 * spot.
 */
#include "content/pictures.h"

#include <algorithm>
#include <cmath>
#include <QBuffer>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <sstream>

namespace {

constexpr int kSurfaceSize = 64;

std::string Png(const QImage& image) {
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "PNG");
    return bytes.toStdString();
}

// A value from 0 to 1 that looks random and repeats on every machine.
float Noise(int x, int y) {
    uint32_t h = uint32_t(x) * 0x9E3779B1u ^ uint32_t(y) * 0x85EBCA77u;
    h = (h ^ h >> 15) * 0xC2B2AE3Du;
    // Sixteen bits from the middle of the hash; dividing by 65535 lets both 0 and 1 occur.
    return float(h >> 8 & 0xffff) / 65535.0f;
}

// The same, varying over `cell` pixels and without a seam where the picture repeats.
float SmoothNoise(int x, int y, int cell) {
    // `cell` has to divide 64, so that whole cells fill the picture.
    const int cells = kSurfaceSize / cell;
    const int left = x / cell, top = y / cell;
    const float u = float(x % cell) / float(cell), v = float(y % cell) / float(cell);
    // The remainder blends the last cell into the first: with a cell of 4 there are 16 cells, and
    // column 16 reads column 0. Noise(0, 0) is 0 by its formula, and the offsets keep away from
    // it.
    auto at = [&](int i, int j) { return Noise(i % cells + 17, j % cells + 31); };
    return std::lerp(
        std::lerp(at(left, top), at(left + 1, top), u), std::lerp(at(left, top + 1), at(left + 1, top + 1), u), v);
}

// Rows of blocks with joints between them, every other row moved by half a block.
float Blocks(int x, int y, int width, int height) {
    const int row = y / height;
    // An odd row of 16 wide blocks moves by 8, so x = 60 lands at 68 % 64 = 4, in block 0. The
    // block that crosses the edge thus keeps one shade on both sides.
    const int column = (x + row % 2 * width / 2) % kSurfaceSize;
    if (y % height == 0 || column % width == 0) return 0.25f;
    return 0.7f + 0.3f * Noise(column / width, row);
}

// From 0, deep, to 1.
float Height(Relief relief, int x, int y) {
    const float grain = 0.2f * SmoothNoise(x, y, 4);
    switch (relief) {
    case Relief::Planks:
        return (x % 16 == 0 ? 0.3f : 0.7f + 0.15f * Noise(x / 16, 7)) + 0.15f * SmoothNoise(x, y / 8, 2);
    // Joints are 0.25 and the grain takes at most 0.2, so the result stays above 0.
    case Relief::Bricks: return Blocks(x, y, 16, 8) - grain;
    // Within a row the factor rises from 0.6 to 0.95, then falls back at the next joint, which
    // makes the rows seem to overlap.
    case Relief::Shingles: return Blocks(x, y, 8, 8) * (0.6f + 0.4f * float(y % 8) / 8.0f);
    case Relief::Plaster: return 0.85f + grain - 0.1f * SmoothNoise(x, y, 16);
    case Relief::Grass: return 0.5f + 0.5f * Noise(x, y / 2) * SmoothNoise(x, y, 8);
    case Relief::Weave: return (x / 2 + y / 2) % 2 ? 0.75f : 1.0f;
    }
    return 1;
}

// Clamping is needed: plaster may pass 1, and the density of a puff falls below 0.
int Byte(float value) { return int(std::lround(std::clamp(value, 0.0f, 1.0f) * 255.0f)); }

} // namespace

std::string DrawIcon(const char* shape, uint32_t color, int size) {
    QImage image(size, size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // Shapes use a grid of 16, so at size 32 everything doubles, the pen's width of 1.6 included.
    painter.scale(size / 16.0, size / 16.0);
    painter.setPen(QPen(QColor(QRgb(color)), 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));

    QPainterPath lines, areas;
    QPainterPath* path = &lines;
    std::istringstream words(shape);
    for (std::string word; words >> word;) {
        double x = 0, y = 0, radius = 0;
        if (word == "#") path = &areas;
        // The word is tested before anything is read, so numbers are taken only by the command
        // that they follow.
        if (word == "m" && words >> x >> y) path->moveTo(x, y);
        if (word == "l" && words >> x >> y) path->lineTo(x, y);
        if (word == "o" && words >> x >> y >> radius) path->addEllipse(QPointF(x, y), radius, radius);
        if (word == "z") path->closeSubpath();
    }
    painter.drawPath(lines);
    painter.fillPath(areas, QColor(QRgb(color)));
    painter.end();
    return Png(image);
}

std::string DrawSurface(Relief relief, uint32_t color) {
    QImage image(kSurfaceSize, kSurfaceSize, QImage::Format_RGB32);
    const QColor base{QRgb(color)};
    for (int y = 0; y < kSurfaceSize; ++y)
        for (int x = 0; x < kSurfaceSize; ++x) {
            const float light = Height(relief, x, y);
            image.setPixel(x,
                           y,
                           qRgb(Byte(float(base.redF()) * light),
                                Byte(float(base.greenF()) * light),
                                Byte(float(base.blueF()) * light)));
        }
    return Png(image);
}

std::string DrawNormals(Relief relief) {
    QImage image(kSurfaceSize, kSurfaceSize, QImage::Format_RGB32);
    for (int y = 0; y < kSurfaceSize; ++y)
        for (int x = 0; x < kSurfaceSize; ++x) {
            const float here = Height(relief, x, y);
            // The neighbour of the last column is the first, as when the picture repeats. Height
            // that drops towards greater x gives a positive slope and more red; a flat spot gives
            // 128, 128, 255.
            const float slopeX = here - Height(relief, (x + 1) % kSurfaceSize, y);
            const float slopeY = here - Height(relief, x, (y + 1) % kSurfaceSize);
            const float length = std::sqrt(slopeX * slopeX + slopeY * slopeY + 1);
            image.setPixel(x,
                           y,
                           qRgb(Byte(0.5f + 0.5f * slopeX / length),
                                Byte(0.5f + 0.5f * slopeY / length),
                                Byte(0.5f + 0.5f / length)));
        }
    return Png(image);
}

std::string DrawPuff(uint32_t color, float roughness) {
    QImage image(kSurfaceSize, kSurfaceSize, QImage::Format_ARGB32);
    for (int y = 0; y < kSurfaceSize; ++y)
        for (int x = 0; x < kSurfaceSize; ++x) {
            const float half = kSurfaceSize / 2;
            // The half moves to the middle of the pixel: columns 31 and 32 lie at -0.5 and 0.5, so
            // the spot is centred.
            const float distance = std::hypot(float(x) - half + 0.5f, float(y) - half + 0.5f) / half;
            // Without roughness this reaches 0 at 32 pixels from the centre, and noise brings that
            // point nearer. Beyond it the value is negative, which Byte turns into full
            // transparency.
            const float density = 1 - distance - roughness * SmoothNoise(x, y, 8);
            image.setPixel(x, y, (color & 0xffffff) | uint32_t(Byte(density)) << 24);
        }
    return Png(image);
}
