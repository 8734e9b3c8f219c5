#pragma once
// How the pixels of each uncompressed format are read and written, a row at a time.
//
// There are two ways, and they differ on purpose. Float bitmaps use the full range of a format. Conversions between
// formats go through bytes, and there several 16-bit formats hold 12-bit values, and some are read in another way than
// they are written.

#include "bitmap/imageformat.h"

// A row of a float bitmap's channel. The step is 0 where all pixels have the same value; there are four copies of it.
struct ChannelRow {
    const float* values;
    int step;
};

struct PixelFormat {
    ImageFormat format;

    // Into the channels that are not null. Bytes may hold sRGB; colours then become linear.
    void (*load)(const uint8_t* pixels, float* const (&channels)[4], int count, bool isSrgb);
    void (*store)(const ChannelRow (&channels)[4], uint8_t* pixels, int count);

    // To and from red, green, blue and alpha in a byte each.
    void (*unpack)(const uint8_t* pixels, uint8_t* rgba, int count);
    void (*pack)(const uint8_t* rgba, uint8_t* pixels, int count);

    bool isByteFormat = false; // its `load` takes care of sRGB
};

// Functions that a format doesn't have are null, all of them for a format that isn't known here.
const PixelFormat& GetPixelFormat(ImageFormat format);

// A float from 0 to 1 as a byte. What is infinite or no number counts as 0.
uint8_t UnitFloatToByte(float value);
