#pragma once
// What the compile of a map's visibility has found: clusters of boxes, and which of them see each other.
//
// Whoever reads the compiled results fills these nodes. They are only shown, and are in no file.

#include "mapdoc/mapnode.h"

class CMapVisCluster : public CMapNode {
public:
    FIELDS(CMapVisCluster)
    END_FIELDS

    int m_nCluster = -1;
    std::vector<AABB_t> m_Boxes;
    std::vector<bool> m_Visible; // by the numbers of the clusters that it sees

    CUtlVector<CMapVisCluster*> GetVisibleClusters() const; // those that are there, by their numbers
    CUtlVector<CMapNode*> GetLinkedNodes() const override;
    bool IsVisibleFromSelectedCluster() const;
    bool SegmentTouches(const Vector& start, const Vector& delta) const;
    Color GetRenderColor() const override; // its own among the clusters

    CUtlString GetDisplayName() const override { return CUtlString::CreateFormatted("Vis Cluster %i", m_nCluster); }
    bool ShouldSaveToFile() const override { return false; }
    void CreateHelpers() override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
};

class CMapVisData : public CMapNode {
public:
    FIELDS(CMapVisData)
    END_FIELDS

    struct Segment_t {
        Vector start, end;
    };
    std::vector<Segment_t> m_Segments; // along which one cluster was found to see another

    CMapVisCluster* GetCluster(int number) const; // null: there is none
    const std::vector<CMapVisCluster*>& GetSelectedClusters() const;
    std::vector<Segment_t> GetShownSegments() const; // when two clusters are selected, those that run through both

    void OnClustersChanged(); // which there are, or which are selected
    void OnChildAdded(CMapNode* /*child*/) override { OnClustersChanged(); }
    void OnChildRemoved(CMapNode* /*child*/) override { OnClustersChanged(); }
    CUtlString GetDisplayName() const override { return "Compiled Vis Data"; }
    void Render(CToolRenderContext& context) override;
    bool ShouldSaveToFile() const override { return false; }
    void CreateHelpers() override;

private:
    mutable std::optional<std::vector<CMapVisCluster*>> m_Selected; // since somebody has asked
};
