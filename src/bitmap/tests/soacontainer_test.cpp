/*
 * Checks a container that keeps each attribute of a grid either in memory of its own or as one
 * constant: its sizes, filling, halving and sampling. MakeRamp builds grids in which a value tells
 * its own column, row and slice, so a value taken from the wrong place shows at once.
 */
#include "bitmap/soacontainer.h"

#include "common/tests/logcapture.h"
#include "morv0/threads.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

constexpr auto kFloat = EAttributeDataType::Float;

// Attribute 0 holds a number for each element: column + 100 * row + 10000 * slice.
CSOAContainer MakeRamp(int columns, int rows, int slices) {
    CSOAContainer grid;
    grid.SetAttributeType(0, kFloat);
    grid.AllocateData(columns, rows, slices);
    for (int z = 0; z < slices; ++z)
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) grid.RowPointer<float>(0, y, z)[x] = float(x + 100 * y + 10000 * z);
    return grid;
}

TEST(SOAContainer, KeepsAttributesApart) {
    CSOAContainer grid;
    grid.SetAttributeType(3, kFloat);
    grid.SetAttributeType(4, kFloat, false);
    grid.AllocateData(5, 3, 2);
    // Rows are padded from 5 to 8 columns, and memory is counted with the padding. Attribute 4,
    // declared with `false`, is a constant and adds no more than its 16 bytes.
    EXPECT_EQ(grid.GetPaddedColumns(), 8);
    EXPECT_EQ(grid.FirstSeparateAttribute(), 3);
    EXPECT_EQ(grid.SeparateMemorySize(), 8 * 3 * 2 * 4);
    EXPECT_EQ(grid.ConstantMemorySize(), 16);

    grid.FillAttr(3, 1);
    grid.FillAttr(4, 2);
    EXPECT_EQ(grid.GetFloat(3, 4, 2, 1), 1);
    EXPECT_EQ(grid.GetFloat(4, 4, 2, 1), 2);
    EXPECT_EQ(grid.GetFloat(9, 4, 2, 1), 0) << "undefined";

    LogCapture log;
    grid.SetAttributeType(4, EAttributeDataType::Type1); // a constant one may change
    grid.SetAttributeType(3, kFloat);
    EXPECT_EQ(grid.SeparateMemorySize(), 8 * 3 * 2 * (4 + 12));
    EXPECT_EQ(log.text, "");
    // Attribute 3 has memory of its own, so another type is refused with a message. Naming the
    // same type again, as above, is silent.
    grid.SetAttributeType(3, EAttributeDataType::Type1);
    EXPECT_EQ(grid.GetAttributeType(3), kFloat);
    EXPECT_NE(log.text.find("previously-defined attribute 3!"), std::string::npos);

    grid.Purge();
    EXPECT_EQ(grid.FirstSeparateAttribute(), -1);
    EXPECT_EQ(grid.GetPaddedColumns(), 0);
}

TEST(SOAContainer, FillsLargeGridsCompletely) {
    // 16 rows are the most that are handled without threads. 16 columns need no padding, so the
    // count below can run over rows and slices as one block.
    for (const int rows : {16, 17, 1000}) {
        CSOAContainer grid;
        grid.SetAttributeType(0, kFloat);
        grid.AllocateData(16, rows, 2);
        EXPECT_EQ(grid.IsThreaded(), rows > 16);
        grid.FillAttr(0, 3);
        const float* first = grid.RowPointer<float>(0, 0);
        EXPECT_EQ(std::count(first, first + 16 * rows * 2, 3.0f), 16 * rows * 2);
    }
}

// Against the plain definition, on grids with and without whole groups of columns, odd sizes and several slices.
TEST(SOAContainer, HalvesByAveraging) {
    const int sizes[][3] = {{5, 5, 1}, {16, 16, 1}, {64, 40, 1}, {67, 41, 1}, {18, 6, 4}, {9, 3, 3}};
    for (const auto& [columns, rows, slices] : sizes) {
        const CSOAContainer source = MakeRamp(columns, rows, slices);
        CSOAContainer half;
        half.SetAttributeType(1, kFloat);
        // Sizes round up, so an odd last column, row or slice has a result of its own.
        half.AllocateData((columns + 1) / 2, (rows + 1) / 2, (slices + 1) / 2);
        CCallQueue queue;
        half.QuarterSizeAttrWithBoxFilter(source, 0, 1, columns == 67 ? &queue : nullptr);
        // The grid with 67 columns has its work put into the queue, so its result is not there
        // before this call.
        queue.ParallelCallQueued("test");

        // Gives the mean of a pair, with the index held at the last element: of 5 columns, result
        // 0 is 0.5 and result 2 is 4. The ramp is linear, so the means of the three axes can
        // simply be added.
        const auto mean = [](int i, int size) {
            return (std::min(2 * i, size - 1) + std::min(2 * i + 1, size - 1)) / 2.0;
        };
        for (int z = 0; z < half.GetSlices(); ++z)
            for (int y = 0; y < half.GetRows(); ++y)
                for (int x = 0; x < half.GetColumns(); ++x)
                    ASSERT_FLOAT_EQ(half.GetFloat(1, x, y, z),
                                    float(mean(x, columns) + 100 * mean(y, rows) + 10000 * mean(z, slices)))
                        << columns << ": " << x << ' ' << y << ' ' << z;
    }
}

TEST(SOAContainer, SamplesBetweenElements) {
    const CSOAContainer grid = MakeRamp(4, 3, 1);
    // Centres lie at halves, so (1, 1) is the middle of 0, 1, 100 and 101, which is 50.5. Without
    // the clamp, x = 0 lies between columns 3 and 0 and gives 1.5, and x = 8.5 wraps to column 0.
    const struct {
        float x, y;
        bool clamp;
        float value;
    } cases[] = {
        {0.5f, 0.5f, true, 0},
        {1, 1, true, 50.5f},
        {-7, 99, true, 200},
        {0, 0.5f, false, 1.5f}, // the last and the first column
        {4, 0.5f, false, 1.5f},
        {8.5f, 3.5f, false, 0},
        {NAN, 0.5f, true, 0},
    };
    for (const auto& [x, y, clamp, value] : cases) EXPECT_EQ(grid.SampleFloatAttrBilinear(x, y, 0, clamp), value) << x;
}

} // namespace
