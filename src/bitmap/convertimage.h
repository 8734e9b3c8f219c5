#pragma once
// Images from one format to another.

#include "bitmap/imageformat.h"

namespace ImageLoader {

// Converts one level of one slice. Rows follow each other without gaps where a stride is 0; otherwise it tells the
// bytes from one row to the next. False when there is no way between the two formats, or the strides don't suit them;
// nothing is written then.
//
// There are ways between all uncompressed formats that can be read and written; from RGBA8888, RGB888, BGRA8888 and
// BGRX8888 to the DXT formats, and from ARGB8888 to ATI1N and ATI2N; from nearly everything to the ETC2 and EAC
// formats; and from compressed formats to a few others each.
bool ConvertImage(const uint8_t* source, ImageFormat sourceFormat, uint8_t* destination, ImageFormat destinationFormat,
                  int width, int height, int sourceStride = 0, int destinationStride = 0);

} // namespace ImageLoader
