#pragma once
// Nodes that stand for one of several others. Editors show the chosen one in their place.

#include "mapdoc/proxies/proxyinstance.h"
#include "mapdoc/tiles/propertyvalues.h"
#include "mapdoc/tiles/tileset.h"

class CMapProxy : public TilePropertyNode<CMapNode> {
public:
    FIELDS(CMapProxy)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ProxyName, {}, .key = "proxyName", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<float>, m_flProbability, 1, .key = "probability")
    FIELD(CDmMemberVar<bool>, m_bShowPreview, true, .key = "showPreview")
    FIELD(CDmMemberVar<bool>, m_bContentsDeform, true, .key = "contentsDeform")
    FIELD(CDmMemberVar<bool>, m_bAlwaysOrientUp, false, .key = "alwaysOrientUp")
    FIELD(CDmMemberVar<bool>, m_bConditional, false, .key = "conditional",
          .elementFlags = DMATTRIBUTE_NOTIFY)                         // on what is around its tile
    FIELD(CDmMemberVar<bool>, m_bRemovable, true, .key = "removable") // it may show nothing
    PROP(CUtlString, "Proxy Name", GetProxyName, SetProxyName, .label = "Proxy Name", .notStored = true)
    PROP(bool, "Show Preview", GetShowPreview, SetShowPreview, .label = "Show Preview", .notStored = true)
    PROP(float, "Probability", GetProbability, SetProbability, .label = "Probability", .notStored = true)
    PROP(bool, "Allow Deformation", GetContentsDeform, SetContentsDeform, .label = "Allow Deformation",
         .notStored = true)
    PROP(bool, "Always Orient Up", GetAlwaysOrientUp, SetAlwaysOrientUp, .label = "Always Orient Up", .notStored = true)
    PROP(bool, "Conditional", GetConditional, SetConditional, .label = "Conditional", .notStored = true)
    PROP(bool, "Removable", GetRemovable, SetRemovable, .label = "Removable", .notStored = true)
    END_FIELDS

    CUtlString GetProxyName() const { return m_ProxyName->String(); }
    void SetProxyName(const CUtlString& name) { m_ProxyName.Set(name.Get()); }
    bool GetShowPreview() const { return m_bShowPreview; }
    void SetShowPreview(const bool& show);
    float GetProbability() const { return m_bRemovable ? float(m_flProbability) : 1; }
    void SetProbability(const float& probability);
    bool GetContentsDeform() const { return m_bContentsDeform; }
    void SetContentsDeform(const bool& deform) { m_bContentsDeform = deform; }
    bool GetAlwaysOrientUp() const { return m_bAlwaysOrientUp; }
    void SetAlwaysOrientUp(const bool& up) { m_bAlwaysOrientUp = up; }
    bool GetConditional() const { return m_bConditional; }
    void SetConditional(const bool& conditional) { m_bConditional = conditional; }
    bool GetRemovable() const { return m_bRemovable; }
    void SetRemovable(const bool& removable) { m_bRemovable = removable; }

    // Whether there is room for it: what a conditional proxy asks of the place of its tile.
    bool AreRequirementsMet(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool mirrored) const;

    struct Candidates_t {
        CUtlVector<CMapNode*> nodes;
        std::vector<float> weights; // one for each
    };
    virtual Candidates_t GetCandidates() const { return {}; }
    // Null: it shows nothing. `mayBeEmpty` lets the probability decide about that.
    CMapNode* ChooseTarget(TilePick how, const CMapNode* current = nullptr, bool mayBeEmpty = false) const;

    // Beside the preview, those of the proxies inside of what it shows.
    CMapProxyInstance* GetPreview() const; // null: there is none
    // Makes it or takes it away, as the user wants. With nothing to show, it is switched off.
    void UpdatePreview();
    void RemovePreview();

    CTilePropertyValues* GetShownTileProperties(int index) override {
        return index == 0 && m_bConditional ? &m_Requirements : nullptr;
    }
    void OnConstruction() override;
    bool SavesPreview() const override { return false; }
    bool IsSeenThroughInstances() const override { return false; } // previews have previews of what is inside
    CUtlString GetDisplayName() const override { return DescribeProxy("Proxy"); }
    void SetOrigin(const Vector& origin) override; // with its preview, as all that moves it
    void SetAngles(const QAngle& angles) override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void CreateHelpers() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override;

protected:
    CUtlString DescribeProxy(const char* kind) const;

    CTilePropertyValues m_Requirements;

private:
    void RestorePreview(); // in a loaded or copied proxy, which stays switched on as it was
};

// Shows one of the nodes of a group.
class CMapGroupProxy : public CMapProxy {
public:
    FIELDS(CMapGroupProxy)
    FIELD(CDmMemberVar<uint64_t>, m_nTargetGroup, 0, .key = "targetGroupReferenceID")
    PROP(int, "TargetGroup", GetTargetGroupID, SetTargetGroupID, .label = "TargetGroup", .notStored = true,
         .metadata = {{"fgd_type", int(FGD_NODE_ID)}})
    END_FIELDS

    CMapGroup* GetTargetGroup() const; // null: there is none
    void SetTargetGroup(const CMapGroup* group);
    int GetTargetGroupID() const;             // of the node; -1: none
    void SetTargetGroupID(const int& nodeID); // of no group: nothing changes

    Candidates_t GetCandidates() const override; // none that the proxy is a part of
    bool SavesPreview() const override { return true; }
    CUtlString GetDisplayName() const override { return DescribeProxy("Group Proxy"); }
    bool IsEquivalentTo(const CMapNode& other) const override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
};
