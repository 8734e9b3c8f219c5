#pragma once
// Groups with a meaning for the game.

#include "mapdoc/groups/group.h"

// One of several groups of which one is shown at a time.
class CMapWeightedGroup : public CMapGroup {
public:
    FIELDS(CMapWeightedGroup)
    FIELD(CDmMemberVar<float>, m_flProbability, 1, .key = "probability")
    PROP(int, "Selection Weight", GetSelectionWeight, SetSelectionWeight, .label = "Selection Weight",
         .notStored = true)
    END_FIELDS

    int GetSelectionWeight() const { return int(m_flProbability); }
    void SetSelectionWeight(const int& weight) { m_flProbability = float(std::max(weight, 0)); }
    CUtlString GetDisplayName() const override { return "Weighted Group"; }
    void OnElementUnserialized() override;
};

// Its nodes are on a layer of their own in the built map, which the game loads when it needs them.
class CMapSpawnGroup : public CMapGroup {
public:
    FIELDS(CMapSpawnGroup)
    END_FIELDS

    MapBuildInfo_t GetBuildInfo() const override;
    CUtlString GetDisplayName() const override;
};

// A layer that the game switches by its name. Editors leave it out unless an entity of the layer shows it.
class CMapWorldLayer : public CMapSpawnGroup {
public:
    FIELDS(CMapWorldLayer)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_WorldLayerName, {}, .key = "worldLayerName",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(CUtlString, "Layer Name", GetOwnLayerName, SetOwnLayerName, .label = "Layer Name", .notStored = true)
    END_FIELDS

    CUtlString GetOwnLayerName() const { return m_WorldLayerName->String(); }
    void SetOwnLayerName(const CUtlString& name);
    MapBuildInfo_t GetBuildInfo() const override;
    CUtlString GetDisplayName() const override;
    bool ExcludedFromHitTest() const override { return m_bLeftOut; }
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void TakeLookOfView(const CMapNode& source, const std::vector<int>& view, const std::vector<int>& now) override;

private:
    bool m_bLeftOut = false; // since it joined its document
};
