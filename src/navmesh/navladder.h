#pragma once
// A ladder of a navigation mesh, and the areas at its two ends.

#include "mathlib/vector.h"

#include <cstdint>
#include <span>

class CNavArea;
class CNavMesh;
class CUtlBuffer;

class CNavLadder {
public:
    static constexpr int SLOT_COUNT = 7, TOP_SLOT_COUNT = 4; // the top ones come first

    explicit CNavLadder(CNavMesh& mesh); // takes the mesh's next id

    void Load(CUtlBuffer& buf, uint32_t fileVersion);
    // A ladder of the generator. The normal points from the wall to the climber.
    void Place(const Vector& top, const Vector& bottom, float width, const Vector& normal,
               std::span<const int32_t, SLOT_COUNT> areas);
    void SetDir(int dir); // 0 to 3 towards -Y, +X, +Y, -X

    // Connects the slots with areas of the mesh's list, by index; -1 leaves a slot as it is. The top then lies as high
    // as the highest area that it leads to, or above it by up to `maxHeightAboveTop`.
    void ConnectFromIndices(float maxHeightAboveTop, std::span<const int32_t, SLOT_COUNT> areas);
    void DisconnectAll();
    CNavArea* GetConnection(int slot) const { return slot >= 0 && slot < SLOT_COUNT ? m_connections[slot] : nullptr; }

    Vector m_top, m_bottom;
    float m_length = 0, m_width = 0;
    CNavArea* m_connections[SLOT_COUNT] = {};
    int32_t m_dir = 0;
    Vector m_normal;
    uint32_t m_id;

private:
    CNavMesh& m_Mesh;
};
