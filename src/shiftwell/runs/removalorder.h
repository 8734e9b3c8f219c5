#pragma once
// The order in which files go when they are moved or deleted. Wherever a run ends, what is left names no file that has
// gone.

#include "copyrename/request.h"

#include <unordered_map>

class RemovalOrder {
public:
    // Of the entries with `bMove`. They must stay.
    explicit RemovalOrder(const CUtlVector<CopyRenameFileEntry_t>& entries);

    // Their rows. Each file comes before those that it refers to, as far as they don't refer to it, too. What belongs
    // to an image comes before the image, by which the next run finds it again.
    std::vector<int> GetRows() const;
    // Whether one of them only goes after a file that it refers to.
    bool HasCircle() const;
    // The rows of those that this one refers to.
    std::vector<int> GetReferences(int row) const;

private:
    const CUtlVector<CopyRenameFileEntry_t>& m_Entries;
    std::unordered_map<std::string, int> m_Rows;        // by their old names
    std::unordered_map<int, std::vector<int>> m_Owners; // the rows of the images that a row belongs to
};
