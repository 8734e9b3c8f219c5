#pragma once
// Things of an editing tool's own that users select beside nodes and parts of meshes, in the mixed mode: the points of
// a curve, say. The tool gives each of a node's things a number, and says here what can be done with them.
//
//     static CCurvePoints points;                                    // implements ISelectionHandles
//     static const MapItemKind kind = RegisterSelectionHandles(points);
//     selection.Select(MapItem_t(curve, kind, 3), SELECT_ADD);
//
// Their changes belong to a CUndoScope of the caller's, as all of a node's do.

#include "mapdoc/selection/itemedits.h"

#include <functional>

class ISelectionHandles {
public:
    using Numbers = std::span<const uint32_t>; // of one node's things

    virtual bool Exists(const CMapNode& node, uint32_t number) const = 0; // else it leaves the selection
    virtual bool IsVisible(const CMapNode& /*node*/, uint32_t /*number*/) const { return true; }
    virtual AABB_t GetBounds(const CMapNode& node, uint32_t number, const matrix3x4_t& space) const = 0;
    virtual void SetSelected(CMapNode& /*node*/, uint32_t /*number*/, bool /*selected*/) {}

    virtual MapItems_t GetAll(const MapItem_t& item) const { return {item}; } // with which "select all" selects it
    virtual MapItems_t GetAdjacent(const MapItem_t& /*item*/) const { return {}; }
    virtual std::optional<MapItem_t> GetLinked(const MapItem_t& /*item*/) const { return {}; } // to which it leads

    virtual bool CanHide() const { return false; }
    virtual void SetHidden(CMapNode& /*node*/, Numbers, bool /*hidden*/, HideReason) {}
    virtual void ShowAll(CMapWorld& /*world*/, HideReason) {}
    // In the world. Not called when the node itself is moved: they go with it.
    virtual void Transform(CMapNode& node, Numbers, const matrix3x4_t& matrix) = 0;
    virtual bool Delete(CMapNode& node, Numbers) = 0; // true: nothing is left of the node, which goes as well
    virtual CMapNode* Copy(CMapDoc& /*document*/, const CMapNode& /*node*/, Numbers, CMapNode* /*parent*/) {
        return nullptr; // they can't be copied
    }

protected:
    ~ISelectionHandles() = default;
};

MapItemKind RegisterSelectionHandles(ISelectionHandles& handles);
void UnregisterSelectionHandles(ISelectionHandles& handles);   // they are gone then
ISelectionHandles* GetSelectionHandles(const MapItem_t& item); // null for all that isn't one
void ForEachSelectionHandles(const std::function<void(ISelectionHandles&)>& call);

struct HandlesOfNode_t {
    ISelectionHandles* handles;
    CMapNode* node;
    std::vector<uint32_t> numbers;
};
// In the order in which they first appear.
std::vector<HandlesOfNode_t> GroupHandles(std::span<const MapItem_t> items);
