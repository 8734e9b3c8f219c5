// JPEG, through libjpeg, with full alpha.

#include "bitmap/readers/readers.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>

namespace {

// libjpeg leaves a function that fails by a jump back to whoever called it.
struct Decoder {
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    jmp_buf failed;
};

void Fail(j_common_ptr jpeg) { std::longjmp(static_cast<Decoder*>(jpeg->client_data)->failed, 1); }

// The library's own function waits for more data where a file ends within what is skipped.
void Skip(j_decompress_ptr jpeg, long count) {
    jpeg_source_mgr& file = *jpeg->src;
    const size_t skipped = std::min(size_t(std::max(count, 0L)), file.bytes_in_buffer);
    file.next_input_byte += skipped;
    file.bytes_in_buffer -= skipped;
}

// Nothing with a destructor may live here, since the jump passes it by.
bool Decode(Decoder& decoder, std::string_view file, ImageBuffer_t& image) {
    jpeg_decompress_struct& jpeg = decoder.jpeg;
    if (setjmp(decoder.failed)) return false;
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(file.data()), static_cast<unsigned long>(file.size()));
    jpeg.src->fill_input_buffer = [](j_decompress_ptr) -> boolean { return FALSE; }; // the file has ended early
    jpeg.src->skip_input_data = Skip;
    if (jpeg_read_header(&jpeg, TRUE) != JPEG_HEADER_OK) return false;
    jpeg.out_color_space = JCS_EXT_RGBA;
    if (!jpeg_start_decompress(&jpeg)) return false;
    if (!image.Init(int(jpeg.output_width), int(jpeg.output_height), IMAGE_FORMAT_RGBA8888)) return false;
    while (jpeg.output_scanline < jpeg.output_height) {
        JSAMPROW row = image.m_pPixels + size_t(jpeg.output_scanline) * image.m_nStride;
        if (jpeg_read_scanlines(&jpeg, &row, 1) != 1) return false;
    }
    return true;
}

} // namespace

bool ReadJPEG(std::string_view file, ImageBuffer_t& image, uint32_t&) {
    if (file.empty()) return false;
    Decoder decoder{};
    decoder.jpeg.err = jpeg_std_error(&decoder.errors);
    decoder.jpeg.client_data = &decoder;
    decoder.errors.error_exit = Fail;
    decoder.errors.output_message = [](j_common_ptr) {};
    const bool isDecoded = Decode(decoder, file, image);
    jpeg_destroy_decompress(&decoder.jpeg);
    return isDecoded;
}
