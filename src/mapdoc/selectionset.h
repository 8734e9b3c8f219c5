#pragma once
// A list of selected things, in the order in which they were selected.
//
//     CSelectionSet<CMapNode*> selected;
//     selected.Select(nodes, SELECT_TOGGLE);
//
// Changes inside a CSelectionChange scope are reported as one.

#include "mathlib/aabb.h"

#include <algorithm>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

enum SelectionOp_t {
    SELECT_REPLACE = 1,
    SELECT_ADD = 2,
    SELECT_REMOVE = 3,
    SELECT_TOGGLE = 4,
    SELECT_REPLACE_UNLESS_ALL_SELECTED = 5, // then nothing happens
};

template <class Item> class CSelectionSet {
public:
    CSelectionSet() = default;
    CSelectionSet(const CSelectionSet&) = delete;
    virtual ~CSelectionSet() = default;

    const std::vector<Item>& GetItems() const { return m_Items; }
    bool IsSelected(const Item& item) const { return m_Selected.contains(item); }
    int CountCommonItems(const CSelectionSet& other) const {
        return int(std::ranges::count_if(m_Items, [&](const Item& item) { return other.IsSelected(item); }));
    }

    // Whether that changed anything. Items that can't be selected are left out.
    bool Select(std::span<const Item> items, SelectionOp_t mode);
    bool Select(const Item& item, SelectionOp_t mode) { return Select(std::span(&item, 1), mode); }
    template <class Predicate> bool RemoveIf(Predicate&& predicate);
    bool RemoveUnselectableItems() {
        return RemoveIf([this](const Item& item) { return !CanSelectItem(item); });
    }
    void Clear() {
        RemoveIf([](const Item&) { return true; });
    }
    void RemoveFirstItem() { // the oldest
        if (!m_Items.empty()) Select(Item(m_Items.front()), SELECT_REMOVE);
    }
    void RemoveLastItem() {
        if (!m_Items.empty()) Select(Item(m_Items.back()), SELECT_REMOVE);
    }
    // Selects another one in the place of a selected one. False, and nothing happens, when that isn't selected.
    bool ReplaceItem(const Item& old, const Item& item);

    void BeginChange() { ++m_nChangeDepth; }
    void EndChange() {
        if (m_nChangeDepth > 0 && --m_nChangeDepth == 0) Commit();
    }

    const AABB_t& GetBounds() const { return m_Bounds; }
    void RecomputeBounds(); // after items have moved
    // What transforms turn around: where the first item is, until it is set.
    const Vector& GetPivot() const { return m_vecPivot; }
    bool IsPivotSet() const { return m_bPivotSet; }
    virtual void SetPivot(const Vector& pivot) { RestorePivot(pivot, true); } // for the user
    void FollowPivot(const Vector& pivot) {                                   // the items have moved with it, or back
        if (std::exchange(m_vecPivot, pivot) != pivot) OnPivotChanged();
    }
    void RestorePivot(const Vector& pivot, bool isSet) {
        m_bPivotSet = isSet;
        FollowPivot(pivot);
    }
    void ResetPivot() { RestorePivot(m_Items.empty() ? Vector() : GetItemPosition(m_Items[0]), false); }

protected:
    virtual bool CanSelectItem(const Item&) const { return true; }
    virtual Vector GetItemPosition(const Item&) const { return {}; }
    virtual AABB_t ComputeBounds() const { return {}; }
    virtual void OnItemsChanged(std::span<const Item> /*added*/, std::span<const Item> /*removed*/) {}
    virtual void OnBoundsChanged() {}
    virtual void OnPivotChanged() {}

private:
    void Commit();

    std::vector<Item> m_Items;
    std::unordered_set<Item> m_Selected; // the same
    std::vector<Item> m_Reported;        // what they were when a change was last reported
    AABB_t m_Bounds;
    Vector m_vecPivot;
    int m_nChangeDepth = 0;
    bool m_bItemsChanged = false, m_bPivotSet = false;
};

template <class Item> class CSelectionChange {
public:
    explicit CSelectionChange(CSelectionSet<Item>& set) : m_Set(set) { m_Set.BeginChange(); }
    CSelectionChange(const CSelectionChange&) = delete;
    ~CSelectionChange() { m_Set.EndChange(); }

private:
    CSelectionSet<Item>& m_Set;
};

// --- How it works ---------------------------------------------------------------------------------------

template <class Item> template <class Predicate> bool CSelectionSet<Item>::RemoveIf(Predicate&& predicate) {
    CSelectionChange change(*this);
    const auto removed = std::erase_if(m_Items, [&](const Item& item) {
        const bool isRemoved = predicate(item);
        if (isRemoved) m_Selected.erase(item);
        return isRemoved;
    });
    m_bItemsChanged |= removed > 0;
    return removed > 0;
}

template <class Item> bool CSelectionSet<Item>::Select(std::span<const Item> items, SelectionOp_t mode) {
    CSelectionChange change(*this);
    const std::unordered_set<Item> given(items.begin(), items.end());
    const auto isGiven = [&](const Item& item) { return given.contains(item); };
    std::unordered_set<Item> toggledOff;
    bool changed = false;
    switch (mode) {
    case SELECT_ADD: break;
    case SELECT_REMOVE: return RemoveIf(isGiven);
    case SELECT_TOGGLE:
        for (const Item& item : items)
            if (IsSelected(item)) toggledOff.insert(item);
        changed = RemoveIf(isGiven);
        break;
    case SELECT_REPLACE_UNLESS_ALL_SELECTED:
        if (std::ranges::all_of(items, [this](const Item& item) { return IsSelected(item); })) return false;
        [[fallthrough]];
    case SELECT_REPLACE: changed = RemoveIf([](const Item&) { return true; }); break;
    }
    for (const Item& item : items) {
        if (IsSelected(item) || toggledOff.contains(item) || !CanSelectItem(item)) continue;
        m_Selected.insert(item);
        m_Items.push_back(item);
        changed = m_bItemsChanged = true;
    }
    return changed;
}

template <class Item> bool CSelectionSet<Item>::ReplaceItem(const Item& old, const Item& item) {
    const Item added = item; // it may be one of ours
    CSelectionChange change(*this);
    return Select(Item(old), SELECT_REMOVE) && (Select(added, SELECT_ADD), true);
}

template <class Item> void CSelectionSet<Item>::RecomputeBounds() {
    const AABB_t bounds = ComputeBounds();
    const bool moved = !bounds.IsEqualWithinTolerance(m_Bounds, 0.01f);
    m_Bounds = bounds;
    if (moved) OnBoundsChanged();
}

template <class Item> void CSelectionSet<Item>::Commit() {
    if (!std::exchange(m_bItemsChanged, false)) return;
    std::vector<Item> added, removed;
    const std::unordered_set<Item> before(m_Reported.begin(), m_Reported.end());
    std::erase_if(m_Items, [&](const Item& item) { // it may have gone since, or go with another one now
        return !CanSelectItem(item) && m_Selected.erase(item);
    });
    std::ranges::copy_if(m_Items, std::back_inserter(added), [&](const Item& item) { return !before.contains(item); });
    std::ranges::copy_if(m_Reported, std::back_inserter(removed), [&](const Item& item) { return !IsSelected(item); });
    m_Reported = m_Items;
    if (!added.empty() || !removed.empty()) OnItemsChanged(added, removed);
    RecomputeBounds();
    ResetPivot();
}
