#pragma once
// Texts as triangles, in pixels from the top left. Letters that the font lacks are shown as question marks.

#include "toolrender/toolmaterials.h"

#include <string>
#include <vector>

// The text begins at the pixel, and lies below it.
std::vector<ToolVertex_t> MakeLettering(std::string text, const Vector2D& pixel, float size, const Color& color);
