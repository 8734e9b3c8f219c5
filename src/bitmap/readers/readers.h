#pragma once
// The image files that float bitmaps are loaded from.
//
// Each function decodes a whole file. It returns false for a file that is damaged, cut short or of a kind that isn't
// read. Rows follow each other without gaps, the top one first. `channels` comes in as all four, as in
// FloatBitMap_t::Init, and goes out without those that the file doesn't have.

#include "bitmap/imagebuffer.h"

#include <string_view>

using ImageReader = bool(std::string_view file, ImageBuffer_t& image, uint32_t& channels);

ImageReader ReadEXR, ReadJPEG, ReadPFM, ReadPNG, ReadPSD, ReadTGA, ReadTIFF;
