#pragma once
// Changes what is selected. Everything that belongs together is done within a CUndoScope of the caller's.

#include "mapdoc/mapdoc.h"
#include "mapdoc/selection/mapitem.h"
#include "mapdoc/transformoperation.h"

// Parts of a node that is among the items go with it, and don't move by themselves.
void TransformItems(std::span<const MapItem_t> items, const matrix3x4_t& matrix); // in the world
void TransformItems(std::span<const MapItem_t> items, const TransformOperation_t& operation);
// Nodes and vertices, each by the matrix at its place in the other list.
void TransformEachItem(std::span<const MapItem_t> items, std::span<const matrix3x4_t> matrices);
// Nodes move together, by what brings the first one to the grid, and so does each connected piece of faces. Edges are
// laid along the grid's lines, and vertices move one by one. Vertices of a mesh that come to lie together are joined. A
// mesh of which nothing could be seen any more stays as it is. Returns what is left of the items.
MapItems_t SnapItemsToGrid(std::span<const MapItem_t> items, float gridSize,
                           const matrix3x4_t& gridToWorld = g_MatrixIdentity);

// Meshes of which nothing is left go as well; what is below them goes to their parents.
void DeleteItems(CMapDoc& document, std::span<const MapItem_t> items);
// Below the parent, which may be of another document. Selected faces get meshes of their own, without what is below
// these. The displacement is that of CMapDoc::CloneObjects.
CUtlVector<CMapNode*> CopyItems(CMapDoc& document, std::span<const MapItem_t> items, CMapNode* parent = nullptr,
                                const Vector& displacement = {});

enum class HideReason { ByUser, Quickly }; // the map isn't saved with what is hidden quickly
bool CanHideItem(const MapItem_t& item);   // nodes, faces, and what a tool says
void SetItemsHidden(std::span<const MapItem_t> items, bool hidden, HideReason reason = HideReason::ByUser);
// Shows all that was hidden for the reason in this world.
void ShowAllItems(CMapWorld& world, HideReason reason);

// --- Meshes ---------------------------------------------------------------------------------------------

struct MaterialReplacement_t {
    CUtlString search, replacement; // in any letter case
    enum Match {
        WholeName,
        PartOfName,  // the whole name is replaced
        ReplacePart, // only the part is
    } match = WholeName;
    bool hiddenMeshesToo = false;
};
struct ReplacedMaterials_t {
    int meshes = 0, faces = 0;
};
// Of selected faces, and of all meshes among the nodes and below them.
ReplacedMaterials_t ReplaceMaterials(std::span<const MapItem_t> items, const MaterialReplacement_t& replacement);

// Puts all into the first of them that takes them, also what is below them. Returns those that are left.
std::vector<CMapMesh*> MergeMeshNodes(CMapDoc& document, std::span<CMapMesh* const> meshes);
