/*
 * Picks the lights to mark in two passes, first noting the selected ones and those they overlap,
 * then giving each chosen light its colours; the results point into the caller's list, which must
 * outlive them.
 */
#include "mapdoc/selection/lightoverlaps.h"

static constexpr Color kWithoutSlot{255, 0, 0, 255}, kBox{138, 43, 226, 255}, kNeighbourBox{69, 21, 113, 255};
static constexpr Color kSlotColors[kShadowSlots]{
    {0, 255, 255, 255}, {152, 251, 152, 255}, {128, 0, 128, 255}, {255, 192, 203, 255}};

std::vector<LightMark_t> MarkLights(std::span<const ShadowLight_t> lights, std::span<CMapNode* const> selected) {
    enum Mark : uint8_t { None, Neighbour, Selected };
    std::vector<Mark> marks(lights.size(), None);
    bool isAnySelected = false;
    for (size_t i = 0; i < lights.size(); ++i) {
        if (!std::ranges::count(selected, lights[i].light.entity)) continue;
        isAnySelected = true;
        marks[i] = Selected;
        // Only unmarked lights become neighbours, and a selected one overwrites that mark above,
        // so the order of the lights doesn't matter.
        for (const int other : lights[i].overlaps)
            if (marks[size_t(other)] == None) marks[size_t(other)] = Neighbour;
    }
    std::vector<LightMark_t> marked;
    for (size_t i = 0; i < lights.size(); ++i) {
        const int slot = lights[i].slot;
        const bool hasSlot = slot >= 0 && slot < kShadowSlots;
        // With a selection, unmarked lights are skipped; without one, those that have a slot.
        if (isAnySelected ? marks[i] == None : hasSlot) continue;
        marked.push_back({&lights[i],
                          hasSlot ? kSlotColors[slot] : kWithoutSlot,
                          marks[i] == Neighbour ? kNeighbourBox : kBox,
                          isAnySelected});
    }
    return marked;
}
