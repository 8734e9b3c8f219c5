#pragma once
// Which nodes of a map file the user has hidden. It is saved with the map.

#include "mapdoc/mapnode.h"

class CVisibilityMgr : public CMapNode {
public:
    FIELDS(CVisibilityMgr)
    FIELD(CDmMemberElementArray<CMapNode>, m_Nodes, {}, .key = "nodes",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<int>, m_HiddenFlags, {}, .key = "hiddenFlags", .elementFlags = DMATTRIBUTE_NOTIFY) // of each
    END_FIELDS

    // Each low bit is a reason to be hidden. 4 isn't kept in files.
    static constexpr int HIDDEN_BY_USER = 1, HIDDEN_AUTOMATICALLY = 2, ANY_REASON = 15;

    int GetHiddenFlags(const CMapNode* node) const; // 0 for nodes that aren't listed
    bool IsNodeShown(const CMapNode* node, int reasons = ANY_REASON) const { return !(GetHiddenFlags(node) & reasons); }
    // Nothing happens for nodes of another file.
    void SetHiddenFlags(CMapNode* node, int flags);

    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void RefreshAfterLoadOrUndo() override;

private:
    int FindNodeIndex(const CMapNode* node) const;
    template <class Keep> void Filter(Keep&& keep);
    void RefreshChangedNodes();

    mutable std::unordered_map<DmElementHandle_t, int> m_Indexes; // of the nodes; empty: not known
    std::vector<DmElementHandle_t> m_Changed;                     // nodes that may be shown or hidden now
    std::vector<std::pair<DmElementHandle_t, int>> m_Saved;       // the whole list, while only a part is written
    bool m_bFiltering = false;                                    // nodes are shown as before
};
