#pragma once
// Saved selections of the parts of meshes.

#include "mapdoc/savedselection.h"
#include "mapdoc/selection/mapitem.h"

// Anything; the set takes the kind of what is stored first. False when nothing changed, or when it holds another kind.
bool StoreItems(CMapSelectionSet& set, std::span<const MapItem_t> items, SelectionOp_t mode);
MapItems_t GetStoredItems(const CMapSelectionSet& set);

class CMeshSelectionSetDataElement : public CSelectionSetDataElement {
public:
    FIELDS(CMeshSelectionSetDataElement)
    FIELD(CDmMemberElementArray<CMapMesh>, m_Meshes, {}, .key = "meshes",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY) // of each part
    END_FIELDS

    virtual MapItemKind GetKind() const = 0;
    MapItems_t GetItems() const;
    void SetItems(std::span<const MapItem_t> items);
    // In files, parts are named by their places in the mesh.
    void PreSaveToFile() override;
    void PostSaveToFile() override;

protected:
    virtual CDmMemberArray<int>& GetParts() = 0;

private:
    MapItems_t GetAllItems() const; // with those that undo may bring back
    MapItems_t m_All;               // while the file is written
};

class CVertexSelectionSetDataElement : public CMeshSelectionSetDataElement {
public:
    FIELDS(CVertexSelectionSetDataElement)
    FIELD(CDmMemberArray<int>, m_Vertices, {}, .key = "vertices")
    END_FIELDS
    MapItemKind GetKind() const override { return MapItemKind::Vertex; }
    CDmMemberArray<int>& GetParts() override { return m_Vertices; }
};
class CEdgeSelectionSetDataElement : public CMeshSelectionSetDataElement {
public:
    FIELDS(CEdgeSelectionSetDataElement)
    FIELD(CDmMemberArray<int>, m_Edges, {}, .key = "edges")
    END_FIELDS
    MapItemKind GetKind() const override { return MapItemKind::Edge; }
    CDmMemberArray<int>& GetParts() override { return m_Edges; }
};
class CFaceSelectionSetDataElement : public CMeshSelectionSetDataElement {
public:
    FIELDS(CFaceSelectionSetDataElement)
    FIELD(CDmMemberArray<int>, m_Faces, {}, .key = "faces")
    END_FIELDS
    MapItemKind GetKind() const override { return MapItemKind::Face; }
    CDmMemberArray<int>& GetParts() override { return m_Faces; }
};
