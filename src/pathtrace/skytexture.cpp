/*
 * Loads a sky from a material's cube map or from an image and brings it to one form, a lat-long
 * picture twice as wide as high. LoadSkyTexture picks the source, tells the layout from the
 * proportions, blackens the sun, shrinks, converts cubes and applies the exposure, in that order.
 * Cube maps arrive through LoadSkyCubeTexture as a strip of six faces with decoded colours, so
 * they take the same path as a strip read from an image. GetSkyDirection defines which way each
 * texel looks, and ConvertCube fills the picture by it.
 */
#include "pathtrace/skytexture.h"

#include "bitmap/convertimage.h"
#include "common/resourcename.h"
#include "compiledtexture.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/resourcesystem.h"
#include "mathlib/color.h"
#include "morv0/logging.h"
#include "morv0/mathfn.h"
#include "morv0/stringtoken.h"

#include <cfloat>

namespace {

constexpr float kPi = 3.14159265f;

// --- Layouts ---
//
// All but the last one are cubes, whose faces are numbered +X, -X, +Y, -Y, +Z, -Z.

enum class SkyLayout { Unknown, LatLong, HorizontalCross, VerticalCross, VerticalStrip };

// Compares exactly, with no tolerance: 1024x768 is a horizontal cross, as 3 * 1024 = 4 * 768, but
// 1024x767 is unknown.
SkyLayout GetLayout(int width, int height) {
    if (width == 2 * height) return SkyLayout::LatLong;
    if (3 * width == 4 * height) return SkyLayout::HorizontalCross;
    if (4 * width == 3 * height) return SkyLayout::VerticalCross;
    if (height == 6 * width) return SkyLayout::VerticalStrip;
    return SkyLayout::Unknown;
}

// Where a face lies, in faces from the top left corner, and what grows along its rows and columns: an axis of the
// direction, negative when it falls. 0 to 2 are X to Z; ~0 to ~2 fall.
struct FacePlace_t {
    int column, row;
    int alongX, alongY;
};
// Falling axes are written with ~ and not with a minus, since -0 is 0 and couldn't mark a falling
// X. ~0 is -1, so a test for negative finds them all.
constexpr int X = 0, Y = 1, Z = 2;
constexpr FacePlace_t kCross[6] = {
    {2, 1, ~Y, ~Z}, {0, 1, Y, ~Z}, {1, 1, X, ~Z}, {3, 1, ~X, ~Z}, {1, 0, X, Y}, {1, 2, X, ~Y}};
// The vertical cross has its -Y face at the foot of the column, turned by 180 degrees against the
// horizontal one: both axes are reversed. The other five faces lie alike in both.
constexpr FacePlace_t kBackOfVerticalCross = {1, 3, X, Z};
constexpr FacePlace_t kStrip[6] = {
    {0, 0, ~Z, ~Y}, {0, 1, Z, ~Y}, {0, 2, X, Z}, {0, 3, X, ~Z}, {0, 4, X, ~Y}, {0, 5, ~X, ~Y}};

const FacePlace_t& GetFacePlace(SkyLayout layout, int face) {
    if (layout == SkyLayout::VerticalStrip) return kStrip[face];
    return layout == SkyLayout::VerticalCross && face == 3 ? kBackOfVerticalCross : kCross[face];
}

// The largest component chooses the face, and dividing by it gives a place from -1 to 1 on that
// face. For (1, 0.5, 0) in a horizontal cross with faces of 64, the face is +X at column 2, row 1.
// Y falls along its rows, so 0.5 becomes 0.75 and then 0.25, and x is 64 * 2.25 = 144. Z is 0,
// which gives y = 64 * 1.5 = 96.
Vector2D GetPlaceInCube(SkyLayout layout, int faceSize, const Vector& direction) {
    const Vector size{std::abs(direction.x), std::abs(direction.y), std::abs(direction.z)};
    const int axis = size.x >= size.y && size.x >= size.z ? X : size.y >= size.z ? Y : Z;
    const FacePlace_t& place = GetFacePlace(layout, 2 * axis + (direction[axis] > 0 ? 0 : 1));
    // Half a texel away from the edge, so that no other face shines through.
    const float limit = 1 - 1 / float(faceSize);
    auto along = [&](int component) {
        const float value = direction[component < 0 ? ~component : component] / size[axis];
        const float fraction = (std::clamp(value, -limit, limit) + 1) / 2;
        return component < 0 ? 1 - fraction : fraction;
    };
    return {float(faceSize) * (float(place.column) + along(place.alongX)),
            float(faceSize) * (float(place.row) + along(place.alongY))};
}

// Goes through the texels of the result and looks up each one's direction in the cube, so no gaps
// arise. A face is a third of a cross's shorter side: 256x192 has faces of 64 and gives 256x128.
// Alpha is set to 1 because just the three colours are sampled.
FloatBitMap_t ConvertCube(const FloatBitMap_t& cube, SkyLayout layout) {
    const int width = cube.GetColumns(), height = cube.GetRows();
    const int faceSize = layout == SkyLayout::VerticalStrip ? width : std::min(width, height) / 3;
    FloatBitMap_t sky(4 * faceSize, 2 * faceSize, 1, FloatBitMap_t::ALL_CHANNELS);
    sky.FillChannel(3, 1);
    for (int y = 0; y < sky.GetRows(); ++y)
        for (int x = 0; x < sky.GetColumns(); ++x) {
            const Vector2D place =
                GetPlaceInCube(layout, faceSize, GetSkyDirection(x, y, sky.GetColumns(), sky.GetRows()));
            for (int channel = 0; channel < 3; ++channel)
                sky.RowPointer<float>(channel, y)[x] = cube.SampleFloatAttrBilinear(place.x, place.y, channel, true);
        }
    return sky;
}

// --- Pixels ---

// Calls function(red, green, blue, alpha) with references to each texel.
template <class Function> void ForEachTexel(FloatBitMap_t& bitmap, Function function) {
    for (int y = 0; y < bitmap.GetRows(); ++y) {
        float* rows[4];
        for (int channel = 0; channel < 4; ++channel) rows[channel] = bitmap.RowPointer<float>(channel, y);
        for (int x = 0; x < bitmap.GetColumns(); ++x) function(rows[0][x], rows[1][x], rows[2][x], rows[3][x]);
    }
}

void RemoveSun(FloatBitMap_t& bitmap, float threshold) {
    ForEachTexel(bitmap, [&](float& r, float& g, float& b, float&) {
        // One channel over the threshold blackens the whole texel, and strongly negative values
        // count as well. With 32, (40, 3, 1) becomes black, while a channel of exactly 32 stays.
        if (std::max({std::abs(r), std::abs(g), std::abs(b)}) > threshold) r = g = b = 0;
    });
}

// What a sky material says about its texture's colours.
enum SkyTextureFormat {
    SKY_LINEAR = 0,
    SKY_YCOCG = 2,
    SKY_RGBM = 4,
    SKY_RGBM_COMPRESSED = 5,
    SKY_LINEAR_COMPRESSED = 6,
};

void DecodeColors(FloatBitMap_t& bitmap, int format) {
    if (format == SKY_YCOCG)
        ForEachTexel(bitmap, [](float& r, float& g, float& b, float& a) {
            // Red and green hold two colour differences around 0.5019608, blue a divisor for them,
            // and alpha the brightness. With both differences at their middle the result is the
            // grey of alpha. They are computed before red and green are overwritten, and alpha is
            // reset last because all three colours need it.
            const float scale = 1 / (b * 31.875f + 1), co = (r - 0.5019608f) * scale, cg = (g - 0.5019608f) * scale;
            r = SrgbGammaToLinear(a + co - cg);
            g = SrgbGammaToLinear(a + cg);
            b = SrgbGammaToLinear(a - co - cg);
            a = 1;
        });
    // Alpha is the multiplier here and is passed by value, so it stays in the bitmap after
    // decoding. ConvertCube later replaces it by 1.
    if (format == SKY_RGBM || format == SKY_RGBM_COMPRESSED)
        ForEachTexel(bitmap, [](float& r, float& g, float& b, float a) {
            const Vector color = RgbmToLinear({r, g, b, a});
            r = color.x, g = color.y, b = color.z;
        });
}

// --- Sources ---

std::optional<FloatBitMap_t> LoadFromMaterial(const std::string& name, float* exposureBias) {
    CResourceName resourceName;
    if (!resourceName.Set(name) || !resourceName.HasResourceType(ResourceType("kmat"))) return {};
    const ResourceBinding_t* resource =
        g_pResourceSystem ? g_pResourceSystem->FindOrLoadResource(resourceName.Get(), "GetSkyMaterialHandle") : nullptr;
    if (!g_pMaterialSystem2) Warning("This host can't load sky materials\n");
    const IMaterial2* material = resource && g_pMaterialSystem2 ? g_pMaterialSystem2->GetMaterial(resource) : nullptr;
    const ResourceBinding_t* texture = nullptr;
    if (!material || !material->GetTexture(CUtlStringToken("g_tSkyTexture"), &texture)) return {};
    int32_t format = 0;
    // These results aren't checked: bias and format start at 0, which stands for no change and
    // linear colours. F_TEXTURE_FORMAT2 is read second, so it overrides the first format where a
    // material has both.
    material->GetFloat(CUtlStringToken("g_flBrightnessExposureBias"), exposureBias);
    material->GetInt(CUtlStringToken("F_TEXTURE_FORMAT"), &format);
    material->GetInt(CUtlStringToken("F_TEXTURE_FORMAT2"), &format);
    return LoadSkyCubeTexture(texture, format);
}

std::optional<FloatBitMap_t> LoadFromImage(const std::string& name) {
    CBufferString path;
    if (!g_pFullFileSystem->RelativePathToFullPath(name.c_str(), "CONTENT", &path)) {
        Warning("Could not determine full file path for sky texture %s\n", name.c_str());
        return {};
    }
    FloatBitMap_t image;
    if (!image.LoadFromFile(path.Get(), 2)) {
        Warning("Could not load sky texture %s\n", path.Get());
        return {};
    }
    return FloatBitMap_t(&image); // whatever channels the file had
}

} // namespace

// The half puts the direction at the texel's centre. The angle from the vertical grows with y, and
// the angle around it falls with x, so a row starts near +X and passes -Y, -X and +Y. The result
// has unit length.
Vector GetSkyDirection(int x, int y, int width, int height) {
    float sinTheta, cosTheta, sinPhi, cosPhi;
    K_sincosf(kPi * (float(y) + 0.5f) / float(height), &sinTheta, &cosTheta);
    K_sincosf(2 * kPi * (1 - (float(x) + 0.5f) / float(width)), &sinPhi, &cosPhi);
    return {cosPhi * sinTheta, sinPhi * sinTheta, cosTheta};
}

std::optional<FloatBitMap_t> LoadSkyTexture(TextView textName, float sunThreshold, int sizeLimit) {
    const std::string name(textName);
    if (name.empty()) return {};
    float exposureBias = 0;
    std::optional<FloatBitMap_t> sky;
    // A .kmat name that isn't found in the content goes on to the image loader, which then gives
    // the warning.
    if (EndsWithNoCase(name, ".kmat") && g_pFullFileSystem->FileExists(name.c_str(), "CONTENT")) {
        sky = LoadFromMaterial(name, &exposureBias);
        if (!sky) Warning("Could not load sky material %s\n", name.c_str());
    } else {
        sky = LoadFromImage(name);
    }
    if (!sky) return {};

    // Taken before shrinking, as rounding of the halved sides could spoil the exact proportions.
    const SkyLayout layout = GetLayout(sky->GetColumns(), sky->GetRows());
    if (layout == SkyLayout::Unknown) {
        Warning("Sky texture %s must be a 2:1 lat-long, 4:3 H-cross, 3:4 V-cross, or 1:6 V-strip format!\n",
                name.c_str());
        return {};
    }
    // Before shrinking, too: blended with three neighbours of 1, a sun of 100 would be 25.75, pass
    // a threshold of 32 and light the sky. FLT_MAX turns the removal off. The exposure comes
    // later, so the threshold applies to the values without it.
    if (sunThreshold < FLT_MAX) RemoveSun(*sky, sunThreshold);
    // A strip is six faces long but becomes a picture four faces wide, so the plain limit would
    // cost it detail. With 256, a 256x1536 strip may halve down to 64x384, which gives 256x128;
    // without the doubling it would end at 32x192 and give 128x64.
    if (layout == SkyLayout::VerticalStrip) sizeLimit *= 2;
    while (std::max(sky->GetColumns(), sky->GetRows()) > sizeLimit) {
        FloatBitMap_t half;
        sky->QuarterSize(&half);
        sky = std::move(half);
    }
    if (layout != SkyLayout::LatLong) sky = ConvertCube(*sky, layout);
    // The bias counts in powers of two: 1 doubles the light, and -1 halves it.
    if (exposureBias != 0) sky->ScaleChannels(K_exp2f(exposureBias));
    return sky;
}

std::optional<FloatBitMap_t> LoadSkyCubeTexture(const ResourceBinding_t* texture, int textureFormat) {
    const auto source = ReadCompiledTexture(texture);
    if (!source || !source->isCubeMap || source->depth > 1) return {};

    const bool isLinear = textureFormat == SKY_LINEAR || textureFormat == SKY_LINEAR_COMPRESSED;
    // Numbers outside the enum, such as 1, count as plain colours too, and DecodeColors leaves
    // them alone.
    const bool isPlainColor = !isLinear && textureFormat != SKY_YCOCG && textureFormat != SKY_RGBM &&
                              textureFormat != SKY_RGBM_COMPRESSED; // the others are decoded as they are
    ImageFormat format = source->format;
    std::vector<uint8_t> faces;
    // Faces are appended in the order +X to -Z. Since the strip is one face wide, their rows
    // simply follow each other in memory. All six share the source's format, so they take the same
    // branch and `format` holds for the whole buffer.
    for (int face = 0; face < 6; ++face) {
        const std::span<const uint8_t> pixels = source->GetFace(0, face);
        if (!ImageLoader::GetImageFormatInfo(source->format).IsCompressed()) {
            faces.insert(faces.end(), pixels.begin(), pixels.end());
            continue;
        }
        // Linear colours are unpacked to floats, because bytes would cut off what is brighter than
        // 1.
        format = isLinear ? IMAGE_FORMAT_RGBA32323232F : IMAGE_FORMAT_RGBA8888;
        // Kept as an offset, since resize can move the buffer and would leave a pointer into it
        // dangling.
        const size_t begin = faces.size();
        faces.resize(begin + size_t(ImageLoader::GetMemRequired(source->width, source->height, 1, 1, format)));
        if (!ImageLoader::ConvertImage(
                pixels.data(), source->format, faces.data() + begin, format, source->width, source->height)) {
            Warning("Failed to convert compressed sky texture: %s\n", GetCompiledFileName(texture).c_str());
            return {};
        }
    }
    FloatBitMap_t strip(source->width, 6 * source->height, 1, FloatBitMap_t::ALL_CHANNELS);
    if (!strip.LoadFromBuffer(faces.data(), faces.size(), format, isPlainColor ? 2 : 1)) return {};
    DecodeColors(strip, textureFormat);
    return strip;
}
