#pragma once
// Places that areas can belong to, such as "Market". A place is the number of its name in the game's list, from 1 on;
// 0 is no place.

#include "morv0/strings.h"
#include "morv0/vector.h"

#include <cstdint>

class CUtlBuffer;

// The names in the game's scripts: "scripts/population.txt", or else "navplace.db".
CUtlVector<CUtlString> LoadNavPlaceNames();

// The places of one navigation file, whose areas name them by their number in it.
class CNavPlaceDirectory {
public:
    void Reset() { *this = {}; }
    // Warns of names that the game doesn't have; their areas belong to no place.
    void Load(const CUtlVector<CUtlString>& names, CUtlBuffer& buf, uint32_t fileVersion);

    uint32_t IndexToPlace(uint16_t index) const {
        return index > 0 && index <= m_Places.Count() ? m_Places[index - 1] : 0;
    }
    bool HasUnnamedAreas() const { return m_bHasUnnamedAreas; }

private:
    CUtlVector<uint32_t> m_Places;
    bool m_bHasUnnamedAreas = false;
};
