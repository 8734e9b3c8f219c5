/*
 * Keeps one table of handle kinds for the whole process, where a kind's value is FirstHandle plus
 * its index. Registration appends to it, and lookups turn an item's kind back into that index.
 * GroupHandles uses the lookup to gather items by implementation and node.
 */
#include "mapdoc/selection/selectionhandles.h"

static std::vector<ISelectionHandles*>& GetKinds() { // null: unregistered
    static std::vector<ISelectionHandles*> kinds;
    return kinds;
}

MapItemKind RegisterSelectionHandles(ISelectionHandles& handles) {
    GetKinds().push_back(&handles);
    return MapItemKind(int(MapItemKind::FirstHandle) + int(GetKinds().size()) - 1);
}

// The slot stays and turns null, as removing it would shift the kinds registered later.
void UnregisterSelectionHandles(ISelectionHandles& handles) { std::ranges::replace(GetKinds(), &handles, nullptr); }

ISelectionHandles* GetSelectionHandles(const MapItem_t& item) {
    const int index = int(item.kind) - int(MapItemKind::FirstHandle);
    return index >= 0 && size_t(index) < GetKinds().size() ? GetKinds()[size_t(index)] : nullptr;
}

void ForEachSelectionHandles(const std::function<void(ISelectionHandles&)>& call) {
    // A copy is walked, so that `call` may register or unregister kinds.
    for (ISelectionHandles* handles : std::vector(GetKinds()))
        if (handles) call(*handles);
}

std::vector<HandlesOfNode_t> GroupHandles(std::span<const MapItem_t> items) {
    std::vector<HandlesOfNode_t> groups;
    for (const MapItem_t& item : items) {
        ISelectionHandles* handles = GetSelectionHandles(item);
        if (!handles || !item.Exists()) continue;
        auto group = std::ranges::find_if(groups, [&](const HandlesOfNode_t& other) {
            return other.handles == handles && other.node == item.GetNode();
        });
        if (group == groups.end()) group = groups.insert(group, {handles, item.GetNode(), {}});
        group->numbers.push_back(item.part);
    }
    return groups;
}
