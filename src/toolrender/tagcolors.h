#pragma once
// Colours models and meshes by the tags of their assets. A view's IToolRenderPass may have one.

#include "iface/assetsystem.h"
#include "mathlib/color.h"

#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

struct TagColor_t {
    AssetTag_t tag = INVALID_ASSET_TAG;
    Color color;
};

struct TagVisualizationGroup_t {
    std::vector<TagColor_t> tags; // of those that an asset has, the last counts
    Color defaultColor;           // of assets without any of them
};

class CTagVisualization {
public:
    static constexpr Color NO_GROUP{255, 0, 255, 255}; // while no group is shown, or one without tags

    void SetGroups(std::vector<TagVisualizationGroup_t> groups, int current); // -1 shows none
    // Each asset is looked at once, until other groups are set. From any thread.
    Color GetColor(const char* resourceName);

    bool isEnabled = false; // who draws asks first

private:
    Color FindColor(const char* resourceName) const;

    std::mutex m_Mutex;
    std::vector<TagVisualizationGroup_t> m_Groups;
    int m_nCurrent = -1;
    std::unordered_map<std::string, Color> m_Colors;
};
