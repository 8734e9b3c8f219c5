#pragma once
// Draws the small pictures of the generated content, as PNG files.

#include <cstdint>
#include <string>

// A symbol drawn with a round pen on a grid of 16 by 16: "m 3 8 l 13 8" is a line, "o 8 8 5" a circle (centre, radius),
// "z" closes the line. A '#' in front fills what follows. Colours are 0xRRGGBB.
std::string DrawIcon(const char* shape, uint32_t color, int size);

// Surfaces that a village is built of. Each is a relief; colour and normal picture follow from it.
enum class Relief { Planks, Bricks, Shingles, Plaster, Grass, Weave };

std::string DrawSurface(Relief relief, uint32_t color);
std::string DrawNormals(Relief relief);

// A soft round spot that fades to nothing, for particles.
std::string DrawPuff(uint32_t color, float roughness);
