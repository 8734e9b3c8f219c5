/*
 * Keeps each attribute of a grid in an array of 16-byte Quads, and fills, halves, copies and
 * samples the float ones. SetAttributeType records a type and a mask bit, and Allocate derives the
 * length of the array from them. RowPointer finds rows by the same mask and sizes, so these have
 * to change together with the data. Large fills and halvings go through ForRowBands, whose bands
 * write separate rows and so need no lock.
 */
#include "bitmap/soacontainer.h"

#include "morv0/logging.h"
#include "morv0/threads.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <immintrin.h>

// The table is indexed by the type plus one, because Undefined is -1: Type1 lands on index 2 and
// takes 12 bytes.
static size_t ElementSize(EAttributeDataType type) {
    static constexpr uint8_t kSizes[] = {4, 4, 12, 4, 8, 8}; // an undefined attribute reads as 0
    return kSizes[int(type) + 1];
}

// --- Memory ---

// The bytes of an attribute are four times the element size for each quad of elements: always whole Quads.
void CSOAContainer::Allocate(int attribute) {
    // 5 columns and 3 rows of separate floats pad to 2 quads per row, so 6 Quads; a constant float
    // takes one Quad, a constant Type1 three.
    const size_t quads = IsSeparate(attribute) ? size_t(m_nSlices) * m_nRows * GetQuadsPerRow() : 1;
    m_Attributes[attribute].data.assign(quads * ElementSize(m_Attributes[attribute].type) / 4, {});
}

void CSOAContainer::SetAttributeType(int attribute, EAttributeDataType type, bool separate) {
    const EAttributeDataType old = m_Attributes[attribute].type;
    // A separate attribute that is allocated stays as it is, even when the call asks for a
    // constant one; the warning comes just for a different type.
    if (m_bAllocated && IsSeparate(attribute)) {
        if (type != old)
            Warning(
                "CSOAContainer::SetAttributeType - ERROR, trying to change type of previously-defined attribute %d!\n",
                attribute);
        return;
    }
    m_Attributes[attribute].type = type;
    const uint32_t bit = 1u << attribute;
    m_nSeparateMask =
        separate && type != EAttributeDataType::Undefined ? m_nSeparateMask | bit : m_nSeparateMask & ~bit;
    // Makes this one array anew, so a constant that is set again loses its value and reads as
    // zeros.
    if (m_bAllocated) Allocate(attribute);
}

// An empty mask needs its own case, since countr_zero would give 32 for it.
int CSOAContainer::FirstSeparateAttribute() const { return m_nSeparateMask ? std::countr_zero(m_nSeparateMask) : -1; }

void CSOAContainer::AllocateData(int columns, int rows, int slices) {
    m_nColumns = columns, m_nRows = rows, m_nSlices = slices;
    m_bAllocated = true;
    // Undefined attributes get a zeroed Quad too, so reading one gives 0 instead of following a
    // null pointer. A second call wipes what was stored.
    for (int i = 0; i < MAX_ATTRIBUTES; ++i) Allocate(i);
}

void CSOAContainer::FreeData() {
    m_bAllocated = false;
    // Swapping with an empty vector gives the memory back, which clear() would not do.
    for (Attribute& attribute : m_Attributes) std::vector<Quad>().swap(attribute.data);
}

void CSOAContainer::Purge() { *this = CSOAContainer(); }

size_t CSOAContainer::MemorySize(bool separate) const {
    size_t size = 0;
    for (int i = 0; i < MAX_ATTRIBUTES; ++i)
        if (IsSeparate(i) == separate && m_Attributes[i].type != EAttributeDataType::Undefined)
            size += m_Attributes[i].data.size() * sizeof(Quad);
    return size;
}

void CSOAContainer::CopyAttrFrom(const CSOAContainer& source, int attribute, int sourceAttribute) {
    const std::vector<Quad>& from = source.m_Attributes[sourceAttribute < 0 ? attribute : sourceAttribute].data;
    std::vector<Quad>& to = m_Attributes[attribute].data;
    // Copies raw Quads, padding included, and stops at the end of the shorter array.
    std::copy_n(from.begin(), std::min(from.size(), to.size()), to.begin());
}

void CSOAContainer::CopyAttrToAttr(int sourceAttribute, int attribute) {
    if (sourceAttribute != attribute) CopyAttrFrom(*this, attribute, sourceAttribute);
}

// --- Work on float attributes ---

// Calls `work` with bands of rows, side by side when the container is large.
template <class Work>
static void ForRowBands(const CSOAContainer& container, const char* description, CCallQueue* callersQueue, Work work) {
    const int rows = container.GetRows();
    if (!container.IsThreaded()) return work(0, rows);
    CCallQueue ownQueue;
    CCallQueue& queue = callersQueue ? *callersQueue : ownQueue;
    // 100 rows make bands of 3 rows, 34 in all, the last with a single row; below 64 rows each
    // band is one row.
    const int bandRows = std::max(rows / 32, 1);
    // The call holds copies of `work` and the bounds, because with a caller's queue it runs after
    // this function has returned. What `work` refers to, such as the containers, has to live until
    // then.
    for (int first = 0; first < rows; first += bandRows)
        queue.QueueCall([=] { work(first, std::min(bandRows, rows - first)); });
    if (!callersQueue) queue.ParallelCallQueued(description);
}

void CSOAContainer::FillAttr(int attribute, float value) {
    if (!IsSeparate(attribute)) {
        if (!m_Attributes[attribute].data.empty()) std::fill_n(RowPointer<float>(attribute, 0), 4, value);
        return;
    }
    ForRowBands(*this, "FillAttr", nullptr, [=, this](int first, int count) {
        for (int slice = 0; slice < m_nSlices; ++slice)
            std::fill_n(RowPointer<float>(attribute, first, slice), size_t(count) * GetPaddedColumns(), value);
    });
}

// One row of the halved grid: the means of pairs of columns, over the rows of the source that fall on it.
template <size_t RowCount>
static void HalveRow(const std::array<const float*, RowCount>& rows, int sourceColumns, float* out, int columns) {
    constexpr float kWeight = 0.5f / RowCount;
    int x = 0;
    // Each step reads eight source floats, hence the second condition. Halving 10 columns to 5
    // takes one step here and leaves x = 4 to the loop below, which reads columns 8 and 9.
    for (; x + 4 <= columns && 2 * x + 8 <= sourceColumns; x += 4) {
        __m128 low = _mm_loadu_ps(rows[0] + 2 * x), high = _mm_loadu_ps(rows[0] + 2 * x + 4);
        for (size_t i = 1; i < RowCount; ++i) {
            low = _mm_add_ps(low, _mm_loadu_ps(rows[i] + 2 * x));
            high = _mm_add_ps(high, _mm_loadu_ps(rows[i] + 2 * x + 4));
        }
        _mm_storeu_ps(out + x, _mm_mul_ps(_mm_hadd_ps(low, high), _mm_set1_ps(kWeight)));
    }
    // The clamped indices let a source with a single column stand for both halves of the pair.
    for (; x < columns; ++x) { // adds in the same order
        const int left = std::min(2 * x, sourceColumns - 1), right = std::min(2 * x + 1, sourceColumns - 1);
        float leftSum = rows[0][left], rightSum = rows[0][right];
        for (size_t i = 1; i < RowCount; ++i) leftSum += rows[i][left], rightSum += rows[i][right];
        out[x] = (leftSum + rightSum) * kWeight;
    }
}

void CSOAContainer::QuarterSizeAttrWithBoxFilter(const CSOAContainer& source, int sourceAttribute, int attribute,
                                                 CCallQueue* queue) {
    if (!source.IsSeparate(sourceAttribute)) return FillAttr(attribute, source.GetFloat(sourceAttribute, 0, 0));
    // A constant target has no room for separate means, so it keeps its value.
    if (!IsSeparate(attribute)) return;
    ForRowBands(*this, "QuarterSizeAttrWithBoxFilter", queue, [=, this, &source](int first, int count) {
        // Repeats the last row or slice where the source runs out, as when a grid one row high is
        // halved to one row.
        const auto sourceRow = [&](int y, int z) {
            return source.RowPointer<float>(
                sourceAttribute, std::min(y, source.m_nRows - 1), std::min(z, source.m_nSlices - 1));
        };
        const bool isFlat = source.m_nSlices < 2;
        for (int z = 0; z < (isFlat ? 1 : m_nSlices); ++z)
            for (int y = first; y < first + count; ++y) {
                float* out = RowPointer<float>(attribute, y, z);
                const float *a = sourceRow(2 * y, 2 * z), *b = sourceRow(2 * y + 1, 2 * z);
                if (isFlat)
                    HalveRow<2>({a, b}, source.m_nColumns, out, m_nColumns);
                else
                    HalveRow<4>({a, b, sourceRow(2 * y, 2 * z + 1), sourceRow(2 * y + 1, 2 * z + 1)},
                                source.m_nColumns,
                                out,
                                m_nColumns);
            }
    });
}

namespace {
// Two neighbours on one axis, and how far the sample lies from the first to the second.
struct Neighbours {
    int first, second;
    float fraction;

    Neighbours(float position, int count, bool clamp) {
        position -= 0.5f;
        if (!clamp) position -= std::floor(position / count) * count;
        // The order of arguments in std::max turns a NaN into 0. When wrapping, a tiny negative
        // position can round up to `count` itself, and nextafter keeps `first` inside the grid.
        // For example, 0.25 of 4 becomes -0.25, wraps to 3.75, and gives elements 3 and 0 with
        // fraction 0.75.
        position = std::min(std::max(0.0f, position), clamp ? float(count - 1) : std::nextafter(float(count), 0.0f));
        first = int(position);
        second = first + 1 < count ? first + 1 : clamp ? first : 0;
        fraction = position - first;
    }
};
} // namespace

float CSOAContainer::SampleFloatAttrBilinear(float x, float y, int attribute, bool clamp) const {
    if (m_Attributes[attribute].data.empty()) return 0;
    const Neighbours column(x, m_nColumns, clamp), row(y, m_nRows, clamp);
    const auto alongRow = [&](int r) {
        const float left = GetFloat(attribute, column.first, r), right = GetFloat(attribute, column.second, r);
        return left + (right - left) * column.fraction;
    };
    const float top = alongRow(row.first), bottom = alongRow(row.second);
    return top + (bottom - top) * row.fraction;
}
