#pragma once
// Stands in a tile for a tile of another set: one that has the values which the proxy asks for.

#include "mapdoc/proxies/proxy.h"

class CMapTileProxy : public CMapProxy {
public:
    FIELDS(CMapTileProxy)
    FIELD(CDmMemberVar<int>, m_nTargetTileSetNodeID, -1, .key = "targetTileSetNodeID",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(CUtlString, "tileSetName", GetTileSetName, SetTileSetName, .label = "Tile Set", .notStored = true,
         .editor = EDIT_CHOICES, .hooks = &s_TileSetHooks)
    END_FIELDS
    static const ToolAttrHooks s_TileSetHooks;

    CMapTileSet* GetTargetTileSet() const; // null: there is none
    CUtlString GetTileSetName() const;     // "No Tile Set" then
    void SetTileSetName(const CUtlString& name);
    CTilePropertyValues& GetWantedValues() { return m_Wanted; }

    Candidates_t GetCandidates() const override;
    CTilePropertyValues* GetShownTileProperties(int index) override {
        return index == 0 ? &m_Wanted : CMapProxy::GetShownTileProperties(index - 1);
    }
    CUtlString GetDisplayName() const override { return DescribeProxy("Tile Proxy"); }
    bool IsEquivalentTo(const CMapNode& other) const override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void OnConstruction() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnEdited(const MapNodeEdit_t& edit) override;
    void CreateHelpers() override;

private:
    CTilePropertyValues m_Wanted;
};
