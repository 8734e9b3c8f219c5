/*
 * Finds a colour for a resource by the tags of its asset, and keeps each answer until other groups
 * are set.
 */
#include "toolrender/tagcolors.h"

#include "iface/globals.h"

#include <ranges>

void CTagVisualization::SetGroups(std::vector<TagVisualizationGroup_t> groups, int current) {
    std::scoped_lock lock(m_Mutex);
    m_Groups = std::move(groups);
    m_nCurrent = current;
    m_Colors.clear();
}

Color CTagVisualization::GetColor(const char* resourceName) {
    std::scoped_lock lock(m_Mutex);
    const auto [known, isNew] = m_Colors.try_emplace(resourceName);
    if (isNew) known->second = FindColor(resourceName);
    return known->second;
}

Color CTagVisualization::FindColor(const char* resourceName) const {
    if (m_nCurrent < 0 || size_t(m_nCurrent) >= m_Groups.size()) return NO_GROUP;
    const TagVisualizationGroup_t& group = m_Groups[size_t(m_nCurrent)];
    if (group.tags.empty()) return NO_GROUP;
    // Searches from the last tag, so the first match decides: with wall before stone, an asset
    // that has both gets stone's colour.
    if (const IAsset* asset = g_pAssetSystem ? g_pAssetSystem->FindAsset(resourceName) : nullptr)
        for (const TagColor_t& tag : std::views::reverse(group.tags))
            if (asset->HasTag(tag.tag)) return tag.color;
    return group.defaultColor;
}
