// Filters that smooth the values of keys. Types that aren't blended keep theirs.

#include "keyedits.h"

// Calls `use` with the typed layer only if the edit could be prepared and values of that type can
// be blended.
template <class Use> static void WithBlendedLayer(CDmeLogLayer& layer, Use&& use) {
    if (!layer.PrepareForEdit()) return;
    WithLayer(layer, [&]<class T>(CDmeTypedLogLayer<T>& typed) {
        if constexpr (kIsBlended<T>) use(typed);
    });
}

void CDmeLogLayer::FilterByKeyWindow(int halfWidth) {
    WithBlendedLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        const int count = GetKeyCount();
        EditValues(layer, 0, count, [&](int key, const T& value) {
            // Near the ends the window shrinks on both sides: with a half width of 3, key 1
            // becomes the mean of keys 0 to 2, and the first and last key keep their values.
            const int reach = std::min({halfWidth, key, count - 1 - key}); // the same to both sides
            return reach > 0 ? MeanValue<T>({&layer.m_Values[key - reach], size_t(2 * reach + 1)}) : value;
        });
    });
}

// Each key becomes the mean of three values of the curve: at its time and the distance before and
// after it. The first and last key stay.
void CDmeLogLayer::FilterByTimeWindow(DmeTime_t distance) {
    WithBlendedLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        EditValues(layer, 0, GetKeyCount(), [&](int key, const T& value) {
            if (key == 0 || key == GetKeyCount() - 1) return value;
            const DmeTime_t time = m_Times[key], before = time - distance;
            // Before the first key the curve may head for an edge value instead of holding the
            // key's, so the key's value is taken directly.
            const T values[]{before < m_Times[0] ? layer.m_Values[0] : layer.GetValue(before),
                             layer.GetValue(time),
                             layer.GetValue(time + distance)};
            return MeanValue<T>(values);
        });
    });
}

// The chances of 0 to 2 * halfWidth heads in as many throws: a bell that adds up to 1.
static std::vector<float> BuildBinomialKernel(int halfWidth) {
    std::vector<double> row(2 * halfWidth + 1);
    row[0] = 1;
    for (int i = 1; i <= 2 * halfWidth; ++i) {
        // Going down, row[k - 1] is still the value of the throw before. A half width of 1 goes
        // from 1 to 1/2, 1/2 and then to 1/4, 1/2, 1/4.
        for (int k = i; k > 0; --k) row[k] = (row[k - 1] + row[k]) / 2;
        row[0] /= 2;
    }
    return {row.begin(), row.end()};
}

void CDmeLogLayer::FilterByBinomialKernel(int first, int last, int halfWidth, const DmeTimeSelectionWindow_t& window,
                                          float strength) {
    static constexpr int kWidestKernel = 1000;
    if (halfWidth <= 0) return;
    halfWidth = std::min(halfWidth, kWidestKernel);
    const std::vector<float> kernel = BuildBinomialKernel(halfWidth);
    WithBlendedLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        first = std::max(first, 0);
        last = std::min(last, GetKeyCount() - 1);
        std::vector<float> weights;
        EditValues(layer, first, last + 1, [&](int key, const T& value) {
            // Keys outside the window don't change but still count in the means of keys inside.
            if (!window.Contains(m_Times[key])) return value;
            // The ends of the run stand for what would be beyond them.
            const int begin = std::max(first, key - halfWidth), end = std::min(last, key + halfWidth);
            weights.assign(end - begin + 1, 0);
            // Adding up the clamped places keeps the sum at 1: for the first key of a longer run
            // and a half width of 1, it weighs 1/4 + 1/2 and the next key 1/4.
            for (int i = 0; i < int(kernel.size()); ++i)
                weights[std::clamp(key - halfWidth + i, begin, end) - begin] += kernel[i];
            const T mean = MeanValue<T>({&layer.m_Values[begin], weights.size()}, weights);
            return BlendValues(value, mean, strength * GetTimeSelectionRamp(window, m_Times[key]));
        });
    });
}
