// PNG, through libspng: always as eight bits a channel, with the transparency of a palette as alpha.

#include "bitmap/readers/readers.h"

#include <memory>
#include <spng.h>

bool ReadPNG(std::string_view file, ImageBuffer_t& image, uint32_t&) {
    constexpr size_t kMaxBytes = 8192 * 8192 * 4;
    const std::unique_ptr<spng_ctx, decltype(&spng_ctx_free)> png(spng_ctx_new(0), spng_ctx_free);
    spng_ihdr header;
    size_t bytes = 0;
    return png && spng_set_png_buffer(png.get(), file.data(), file.size()) == 0 &&
           spng_get_ihdr(png.get(), &header) == 0 && spng_decoded_image_size(png.get(), SPNG_FMT_RGBA8, &bytes) == 0 &&
           bytes <= kMaxBytes && image.Init(int(header.width), int(header.height), IMAGE_FORMAT_RGBA8888) &&
           spng_decode_image(png.get(), image.m_pPixels, bytes, SPNG_FMT_RGBA8, SPNG_DECODE_TRNS) == 0;
}
