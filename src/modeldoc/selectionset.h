#pragma once
// Lists of nodes, or of parts of them: what is selected, and sets that users keep by name.
//
// A file names the members. While some nodes can't be there, since a prefab has no file or the game doesn't know a
// type, a set keeps the names of those that it misses for the next file. So do copies for the next copy.

#include "modeldoc/node.h"
#include "morv0/containers.h"

enum SelectionSetMode_t : int32_t {
    SELECTION_SET_REPLACE = 1,
    SELECTION_SET_ADD = 2,
    SELECTION_SET_REMOVE = 3,
    SELECTION_SET_TOGGLE = 4,
    SELECTION_SET_REPLACE_UNLESS_CONTAINED = 5, // nothing when all are members already
};

class CModelDocSelectionSet : public CModelDocNode {
public:
    FIELDS(CModelDocSelectionSet)
    END_FIELDS
    using References = CUtlOrderedSet<CModelDocAtomReference>;

    // Both return whether anything changed. Nodes and atoms that are gone don't count.
    bool SetNodes(std::span<CModelDocNode* const> nodes, SelectionSetMode_t mode);
    bool SetReferences(std::span<const CModelDocAtomReference> references, SelectionSetMode_t mode);
    void Clear();
    void RemoveReferencesTo(std::span<CModelDocNode* const> nodes); // no event tells of it

    const References& GetMembers() const { return m_Members; }
    void GetNodes(CUtlVector<CModelDocNode*>& nodes) const;
    bool Contains(const CModelDocAtomReference& reference) const { return m_Members.HasElement(reference); }
    void FindMissingNodes();                          // those that it only has the names of
    void FollowCopies(const CModelDocNode& original); // which will take its place, and that of all below it
    bool HasPartReferenceTo(const CModelDocAtom* atom) const;
    virtual bool IsPrimarySelectionSet() const { return false; }

    // Changes in between are announced together.
    void BeginUpdate(bool captureUndo);
    void EndUpdate();

    void SaveKV3(CKV3TransferSaveContext& context) const override;
    void LoadKV3(CKV3TransferLoadContext& context) override;
    void PostLoad(int childIndex) override;
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

private:
    class UpdateScope;
    void SendChanges();
    CUtlVector<CUtlString> GetNames() const;
    const CModelDocNode& GetPrefab() const; // that shows it; itself when none does
    CModelDocNode* FindCounterpart(CModelDocNode& member, const CModelDocNode& top) const; // `top` shows the member

    References m_Members;
    References m_Added, m_Removed; // since the last announcement
    int m_nUpdateDepth = 0;
    CUtlVector<CUtlString> m_MissingNames; // of members without a node here
};

// What is selected in the document. It isn't saved, and changing it doesn't modify the document.
class CModelDocPrimarySelectionSet final : public CModelDocSelectionSet {
public:
    FIELDS(CModelDocPrimarySelectionSet)
    END_FIELDS
    bool IsPrimarySelectionSet() const override { return true; }
    bool ShouldMarkDirty(uint32_t) const override { return false; }
};
