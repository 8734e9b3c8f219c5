#pragma once
// Brings another map with tile sets into this one. Tile grids and tile meshes place tiles out of it; by itself it shows
// nothing that could be clicked or moved.

#include "mapdoc/instances/prefab.h"

class CMapTileSet;

class CMapTileObject : public CMapPrefab {
public:
    FIELDS(CMapTileObject)
    FIELD(CDmMemberVar<int>, m_nTileSetMapIndex, -1, .key = "tileSetMapIndex") // of the grid that uses it; -1: of none
    FIELD(CDmMemberVar<bool>, m_bManaged, false, .key = "managed") // the document made it, and will make it again
    END_FIELDS

    // In any letter case; null when the map has none, or isn't loaded.
    CMapTileSet* FindTileSet(const char* name) const;

    void SetOrigin(const Vector&) override { CMapPrefab::SetOrigin({}); }
    void SetAngles(const QAngle&) override { CMapPrefab::SetAngles({}); }
    void SetOriginAndAngles(const Vector&, const QAngle&) override { CMapPrefab::SetOriginAndAngles({}, {}); }
    void DoTransform(const KMatrix&, bool) override {}
    bool CanSetPivot() const override { return false; }
    bool IsNodeValid() const override { return m_bManaged || m_nTileSetMapIndex >= 0; }
    bool ShouldSaveToFile() const override { return !m_bManaged; }
    bool LoadsIfNested() const override { return !m_bManaged && CMapPrefab::LoadsIfNested(); }
    bool ShowsContent() const override { return false; }                    // others show single tiles of it
    bool IsShownByDocument(const CMapDoc&) const override { return false; } // so that nobody selects or deletes it
    void HitTestOwnContent(CHitTestQuery&, const matrix3x4_t&) override {}
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;

private:
    bool IsMapEdited() const override { return IsOpen(); } // who uses its tiles prepares them
    // A mesh beside the tiles may use them, too.
    bool CanShowOwnMap() const override { return m_bManaged; }
};
