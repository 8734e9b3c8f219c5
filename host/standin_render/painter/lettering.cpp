/*
 * Turns a text into coloured triangles with the stb font, after replacing what the font can't
 * show, and scales and moves them to their pixel.
 */
#include "standin_render/painter/lettering.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_easy_font.h>
#pragma GCC diagnostic pop

std::vector<ToolVertex_t> MakeLettering(std::string text, const Vector2D& pixel, float size, const Color& color) {
    constexpr float kLineHeight = 12;                               // of the font
    constexpr size_t kLetterBytes = 1600;                           // more than any letter has
    // A two-byte "é" keeps only its first byte, which the next step turns into a single question
    // mark.
    std::erase_if(text, [](char c) { return (c & 0xC0) == 0x80; }); // all but the first byte of each letter
    std::ranges::replace_if(
        text, [](char c) { return c != '\n' && (c < ' ' || c > '~'); }, '?');

    struct Corner {
        float x, y, z;
        Color color;
    };
    std::vector<Corner> corners(text.size() * kLetterBytes / sizeof(Corner));
    const int quads =
        stb_easy_font_print(0, 0, text.data(), nullptr, corners.data(), int(corners.size() * sizeof(Corner)));
    // Size 20 gives 20 / 12, rounded to 2; size 5 would give 0, and is raised to 1.
    const float scale = std::max(1.0f, std::round(size / kLineHeight)); // strokes are whole pixels wide
    std::vector<ToolVertex_t> vertices;
    for (int quad = 0; quad < quads; ++quad)
        for (const int corner : {0, 1, 2, 0, 2, 3}) {
            const auto& [x, y, z, unused] = corners[size_t(quad * 4 + corner)];
            // Whole pixels here and a whole scale keep the strokes' edges sharp.
            vertices.push_back(
                {.position = {std::floor(pixel.x) + x * scale, std::floor(pixel.y) + y * scale, 0}, .color = color});
        }
    return vertices;
}
