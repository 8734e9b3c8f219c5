#pragma once
// Kinds of nodes that the user can hide: entities, tool brushes, prefabs, and what else the game's data names.

#include "mapdoc/mapdoc.h"

class CAutoVisGroupMgr final : public IMapDocService {
public:
    struct Filter {
        enum Kind { NodeClass, EntityTag, ToolsMaterial, AssetTag } kind;
        CUtlString name; // of the class, tag or material; "": any material for tools
        uint16_t assetTag = 0;
    };
    struct Group {
        CUtlString name, parent; // "": it stands alone
        std::vector<Filter> filters, exceptions;
        bool isVisible = true;
    };

    explicit CAutoVisGroupMgr(CMapDoc& document);

    std::span<const Group> GetGroups() const { return m_Groups; } // parents come first
    const Group* FindGroup(TextView name) const;                  // in any letter case; null when there is none
    bool IsGroupVisible(const Group& group) const;                // with its parents
    bool Contains(const Group& group, const CMapNode& node) const;
    // With all below it. False when there is none of that name.
    bool SetGroupVisible(TextView name, bool visible);
    // Other nodes than before may be in the group, a CAutoVisGroupMgr::Group.
    static constexpr ToolEventID kContentsChanged{"EventAutoVisGroupContentsChanged_t"};

private:
    Group& FindOrCreateGroup(const CUtlString& name, const CUtlString& parent);
    void AddGroupsOfGame();
    bool IsNodeShown(const CMapNode& node) const override;
    static void OnTreeChanged(void* self, const void* node);
    void TellGroupsOf(const CMapNode& top) const;
    void OnNodeChanged(const CMapNode& node, std::initializer_list<Filter::Kind> kinds) const;

    CMapDoc& m_Document;
    std::vector<Group> m_Groups;
    bool m_bAnyHidden = false;
    const CToolEventRegistration m_OnAdded, m_OnRemoved, m_OnClass, m_OnAssets;
};
