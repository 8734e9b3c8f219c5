/*
 * Checks when an image buffer keeps its memory and when it gives it up.
 */
#include "bitmap/imagebuffer.h"

#include <gtest/gtest.h>

TEST(ImageBuffer, KeepsItsMemoryForAnImageOfTheSameShape) {
    ImageBuffer_t image;
    ASSERT_TRUE(image.Init(4, 2, IMAGE_FORMAT_RGBA8888));
    const uint8_t* const pixels = image.m_pPixels;
    ASSERT_TRUE(image.Init(4, 2, IMAGE_FORMAT_BGRA8888));
    EXPECT_EQ(image.m_pPixels, pixels);
    EXPECT_EQ(image.m_Format, IMAGE_FORMAT_BGRA8888);
    EXPECT_EQ(image.m_nStride, 16u);

    uint8_t callers[6] = {1, 2, 3, 4, 5, 6};
    // With `false` the image does not own the array, so Clear must leave its bytes alone.
    image.SetBuffer(2, 1, IMAGE_FORMAT_RGB888, callers, false);
    image.Clear();
    EXPECT_EQ(callers[5], 6);
    // A refused size also drops the earlier image, so no old pixels remain under a new shape.
    for (const auto& [width, height] : {std::pair{0, 4}, {4, -1}, {65535, 65535}}) {
        ASSERT_TRUE(image.Init(4, 2, IMAGE_FORMAT_I8));
        EXPECT_FALSE(image.Init(width, height, IMAGE_FORMAT_RGBA8888));
        EXPECT_EQ(image.m_pPixels, nullptr);
        EXPECT_EQ(image.m_Format, IMAGE_FORMAT_UNKNOWN);
    }
}
