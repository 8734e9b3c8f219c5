#pragma once
// Work on the rows of an image.

#include "morv0/threads.h"

// Calls `work` for each row, side by side when there is enough to do.
template <class Work> void ForEachRow(int rows, int width, Work work, const char* description) {
    if (int64_t(rows) * width >= 64 * 64) return ParallelFor(rows, work, description);
    for (int row = 0; row < rows; ++row) work(row);
}
