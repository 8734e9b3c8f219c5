// Operations of the float bitmap in which pixels look at their neighbours.

#include "bitmap/floatbitmap.h"
#include "bitmap/rows.h"
#include "mathlib/vector.h"
#include "morv0/logging.h"

#include <algorithm>
#include <optional>

namespace {

struct Texel {
    int x, y, z;
};

// The image while holes are being filled.
struct DilationView {
    // Both members refer to what Dilate goes on changing, so one view shows each pass the state
    // that the pass before left.
    const FloatBitMap_t& image;
    const std::vector<float>& weights; // by pixel: alpha, or little for a hole that has been filled

    float WeightAt(const Texel& at) const {
        // Columns within rows within slices: the order that `texelOf` in Dilate takes apart again,
        // so the two have to change together.
        return weights[(size_t(at.z) * image.GetRows() + at.y) * image.GetColumns() + at.x];
    }
    Vector ColorAt(const Texel& at) const {
        return {image.GetFloat(0, at.x, at.y, at.z),
                image.GetFloat(1, at.x, at.y, at.z),
                image.GetFloat(2, at.x, at.y, at.z)};
    }
};

} // namespace

// `candidate` gives a hole its colour, or none yet.
template <class Candidate> void FloatBitMap_t::Dilate(int passes, Candidate candidate) {
    // A hole is a pixel whose alpha is 0. Each pass asks `candidate` about the holes that are
    // left, so with neighbours one pixel away colour spreads by one pixel a pass. Alpha itself is
    // not written: a filled hole keeps its 0 in the image, and only `weights` knows that it has a
    // colour now.
    const int width = GetColumns(), height = GetRows();
    std::vector<float> weights(size_t(width) * height * GetSlices());
    std::vector<size_t> holes; // as places in `weights`
    const auto texelOf = [&](size_t i) {
        // With 4 columns and 3 rows, place 17 is x = 1, y = 4 % 3 = 1 and z = 4 / 3 = 1.
        return Texel{int(i % width), int(i / width % height), int(i / width / height)};
    };
    for (size_t i = 0; i < weights.size(); ++i) {
        const Texel at = texelOf(i);
        weights[i] = GetFloat(3, at.x, at.y, at.z);
        if (weights[i] == 0) holes.push_back(i);
    }
    // Without a single pixel to take a colour from, no pass could fill anything. An empty image
    // also ends here, as both sizes are 0.
    if (holes.size() == weights.size()) return;

    const DilationView view{*this, weights};
    std::vector<std::optional<Vector>> colors(holes.size());
    for (int pass = 0; pass < passes && !holes.empty(); ++pass) {
        // Colours are only written after the pass, so that the order of the holes makes no difference.
        constexpr size_t kBand = 4096;
        const auto findColors = [&](int band) {
            // 5000 holes make two bands, and the second ends at 5000. Each place in `colors`
            // belongs to one band and is written anew in every pass that still uses it, so results
            // of an earlier pass are not read again.
            const size_t first = band * kBand, last = std::min(first + kBand, holes.size());
            for (size_t i = first; i < last; ++i) colors[i] = candidate(view, texelOf(holes[i]));
        };
        ForEachRow(int((holes.size() + kBand - 1) / kBand), kBand, findColors, "FloatBitMap_t::Dilate");

        // Holes without a colour move to the front. `left` never gets ahead of `i`, so none is
        // overwritten before it has been looked at.
        size_t left = 0;
        for (size_t i = 0; i < holes.size(); ++i) {
            if (!colors[i]) {
                holes[left++] = holes[i];
                continue;
            }
            const Texel at = texelOf(holes[i]);
            for (int c = 0; c < 3; ++c)
                if (IsSeparate(c)) RowPointer<float>(c, at.y, at.z)[at.x] = (*colors[i])[c];
            // Not 0, so that the next pass can draw on this pixel, but so little that beside one
            // pixel of alpha 1 it makes up only 0.01 / 1.01 of an average, about 1%.
            weights[holes[i]] = 0.01f;
        }
        // Both candidates depend on nothing but the view, and that is unchanged after a pass that
        // filled nothing, so further passes would fill nothing either.
        if (left == holes.size()) return;
        holes.resize(left);
    }
}

// Takes the weighted mean of the 3 x 3 x 3 pixels around a hole, cut off at the edges of the
// image. The hole itself and its unfilled neighbours drop out by their weight of 0.
void FloatBitMap_t::DilateByAverage(int passes) {
    Dilate(passes, [](const DilationView& view, const Texel& at) -> std::optional<Vector> {
        const auto from = [](int center) { return std::max(center - 1, 0); };
        const auto to = [](int center, int size) { return std::min(center + 1, size - 1); };
        float weightSum = 0;
        Vector sum;
        for (int z = from(at.z); z <= to(at.z, view.image.GetSlices()); ++z)
            for (int y = from(at.y); y <= to(at.y, view.image.GetRows()); ++y)
                for (int x = from(at.x); x <= to(at.x, view.image.GetColumns()); ++x) {
                    const float weight = view.WeightAt({x, y, z});
                    if (!(weight > 0)) continue;
                    weightSum += weight;
                    sum += weight * view.ColorAt({x, y, z});
                }
        if (!(weightSum > 0)) return std::nullopt;
        return 1 / weightSum * sum;
    });
}

// Continues the line through the two nearest pixels on each of four sides, within the slice, and
// takes the mean of the sides where both have a weight: near 0.6 and far 0.5 give 0.7.
void FloatBitMap_t::DilateByExtrapolation(int passes) {
    Dilate(passes, [](const DilationView& view, const Texel& at) -> std::optional<Vector> {
        static constexpr int kDirections[4][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};
        int count = 0;
        Vector sum;
        for (const auto& [dx, dy] : kDirections) {
            const auto neighbour = [&](int steps) {
                return Texel{std::clamp(at.x + dx * steps, 0, view.image.GetColumns() - 1),
                             std::clamp(at.y + dy * steps, 0, view.image.GetRows() - 1),
                             at.z};
            };
            const Texel near = neighbour(1), far = neighbour(2);
            // For a hole at the edge, `near` is clamped to the hole itself, whose weight of 0
            // rules that side out. One pixel further in, both are clamped to the same edge pixel,
            // and its colour is taken unchanged.
            if (view.WeightAt(near) == 0 || view.WeightAt(far) == 0) continue;
            const Vector color = view.ColorAt(near);
            sum += color - view.ColorAt(far) + color;
            ++count;
        }
        if (count == 0) return std::nullopt;
        return 1.0f / float(count) * sum;
    });
}

void FloatBitMap_t::Resize(int width, int height, bool clamp) {
    if (width == GetColumns() && height == GetRows()) return;
    if (width < 0 || height < 0) return Warning("FloatBitMap_t::Resize: no image has %d x %d pixels\n", width, height);
    FloatBitMap_t old;
    // The pixels have to move out before Init sets up the new size, because every new pixel is
    // sampled from them.
    std::swap(old, *this);
    Init(width, height, 1, old.GetChannelMask());
    if (old.GetColumns() == 0 || old.GetRows() == 0) return;
    // Samples lie at pixel centres: from 4 columns to 2 the step is 2, and x = 0 reads at 0.5 * 2
    // = 1, the border between the two old columns it covers.
    const float stepX = float(old.GetColumns()) / float(width), stepY = float(old.GetRows()) / float(height);
    ForEachRow(
        height,
        width,
        [&](int y) {
            for (int c = 0; c < 4; ++c) {
                if (!IsSeparate(c)) continue;
                float* row = RowPointer<float>(c, y);
                for (int x = 0; x < width; ++x)
                    row[x] = old.SampleFloatAttrBilinear((x + 0.5f) * stepX, (y + 0.5f) * stepY, c, clamp);
            }
        },
        "FloatBitMap_t::Resize");
}

// --- Halving ---

// What a row or column takes from the three that begin at twice its number. Two of an even size; of an odd size all
// three, so that every one of them counts the same in the whole.
static std::array<float, 3> HalvingWeights(int i, int size) {
    if (size % 2 == 0) return {0.5f, 0.5f, 0};
    const int half = size / 2;
    // For size 5, i = 0 gives 2/5, 2/5, 1/5 and i = 1 gives 1/5, 2/5, 2/5. The middle one is
    // shared and gets 1/5 from each, so all five add up to 2/5.
    return {float(half - i) / float(size), float(half) / float(size), float(i + 1) / float(size)};
}

void FloatBitMap_t::QuarterSize(FloatBitMap_t* destination) const {
    const int width = GetColumns(), height = GetRows();
    if (width == 0 || height == 0) return destination->Init(0, 0, 0, GetChannelMask());
    destination->InitLike(std::max(1, width / 2), std::max(1, height / 2), std::max(1, GetSlices() / 2), *this);
    // With two even sizes every weight is 0.5 * 0.5, which is a plain mean of four. Sizes of 1 go
    // the same way, so HalvingWeights is not asked about them.
    const bool isPlainMean = GetSlices() > 1 || width == 1 || height == 1 || (width % 2 == 0 && height % 2 == 0);
    for (int c = 0; c < 4; ++c) {
        if (!IsSeparate(c)) continue;
        if (isPlainMean) {
            destination->QuarterSizeAttrWithBoxFilter(*this, c, c);
            continue;
        }
        const auto halveRow = [&](int y) {
            const std::array<float, 3> rowWeights = HalvingWeights(y, height);
            const float* rows[3];
            // When only the width is odd, the third row for the last `y` would be `height`, past
            // the end. Its weight is 0, but it is still read, hence the limit.
            for (int i = 0; i < 3; ++i) rows[i] = RowPointer<float>(c, std::min(2 * y + i, height - 1));
            float* out = destination->RowPointer<float>(c, y);
            for (int x = 0; x < destination->GetColumns(); ++x) {
                const std::array<float, 3> weights = HalvingWeights(x, width);
                float sum = 0;
                for (int i = 0; i < 3; ++i)
                    for (int k = 0; k < 3; ++k)
                        sum += rowWeights[i] * weights[k] * rows[i][std::min(2 * x + k, width - 1)];
                out[x] = sum;
            }
        };
        ForEachRow(destination->GetRows(), width, halveRow, "FloatBitMap_t::QuarterSize");
    }
}
