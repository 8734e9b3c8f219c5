#pragma once
// Shows a single node of the map of a prefab.

#include "mapdoc/instances/prefab.h"
#include "mathlib/tiledeform.h"

class CMapPrefabSubInstance : public CMapInstance {
public:
    FIELDS(CMapPrefabSubInstance)
    FIELD(CDmMemberElement<CMapPrefab>, m_TargetPrefab, {}, .key = "targetPrefab",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<int>, m_nTargetNodeID, -1, .key = "targetNodeID", .elementFlags = DMATTRIBUTE_NOTIFY)
    END_FIELDS

    // Again, when the prefab's map has been loaded. It happens by itself when one of these two changes.
    void ResolveTarget();
    // Bends what it shows, in the target's world; null: not at all.
    void SetDeformation(std::shared_ptr<const TileDeformation_t> deformation);
    const TileDeformation_t* GetDeformation() const override { return m_pDeformation.get(); }
    // Owners make it anew whenever they want, and then it has another number. So their number and these two name it,
    // and what belongs to it looks the same wherever the owner is seen.
    void SetOwner(DmElementHandle_t owner, int set, int item);

    // Nothing is seen where a proxy has chosen nothing.
    void Render(CToolRenderContext&) override {}
    void HitTestOwnContent(CHitTestQuery&, const matrix3x4_t&) override {}
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override {
        if (GetTarget()) CMapInstance::ComputeOwnBounds(world, local);
    }
    void AddInstanceContentBounds(AABB_t& full) const override;
    CMapNode* GetSeenParent() const override;
    void TakeHit(HitTestResult_t& hit) override;
    void AppendIDs(std::vector<int>& ids) const override;
    std::vector<int> GetFullIDs() const override;
    bool IsNodeValid() const override { return true; } // the prefab may not be loaded

    void OnConstruction() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) override;

private:
    std::shared_ptr<const TileDeformation_t> m_pDeformation;
    DmElementHandle_t m_hOwner;
    int m_nSet = -1, m_nItem = -1;
};
