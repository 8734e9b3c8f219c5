#pragma once
// The map that a node shows inside of another one, as prefabs do. It is loaded when the node joins a document, hidden
// while undo may bring the node back, and brought up to date when it was edited elsewhere.

#include "mapdoc/mapfilemanager.h"

// What the node says about it.
class IShowsMap {
public:
    virtual std::string GetWantedMap() const = 0; // "": none now
    virtual const char* GetErrorMap() const {
        return nullptr;
    } // for one that can't be loaded; null: none is shown then
    // Around the moment when the map's nodes join the node's document. Null: the old ones have left it, and none come.
    virtual void OnMapChanging(CMapRootElement* root) = 0;
    virtual void OnMapChanged(CMapRootElement* root) = 0;
    virtual bool IsMapOpen() const = 0;                      // for editing in place: it stays as it is
    virtual bool IsMapEdited() const { return IsMapOpen(); } // by changes of its nodes; else they only show it
    virtual void OnMapWritten() = 0;                         // the wanted one, which couldn't be loaded before
    virtual void OnMapSaving(bool /*begins*/) {}             // or it ends: the map has its own values meanwhile
    // In which the node is. For most, that would never end.
    virtual bool CanShowOwnMap() const { return false; }

protected:
    ~IShowsMap() = default;
};

class CShownMap final : public IMapFileReference {
public:
    CShownMap(CMapNode& node, IShowsMap& owner) : m_Node(node), m_Owner(owner) {}
    CShownMap(const CShownMap&) = delete;

    CMapRootElement* GetRoot() const { return m_pRoot; } // null while nothing is shown
    bool IsErrorMap() const { return m_bIsErrorMap; }    // in place of the wanted one

    bool IsWanted() const; // else the node wants another one by now
    void Reload();         // a moved file stays as it is, with its edits
    void TakeNewest();     // gives it to all who have an older one, as far as they take it
    void TakeNewestForEdit();

    // The node tells what happens to it.
    void OnAddedToMapDoc();
    void OnRemovedFromMapDoc();
    void RefreshAfterLoadOrUndo();
    void OnDestruction();

private:
    void Load();
    void LoadAnew();
    std::string FindWanted() const;
    void SetRootElement(CMapRootElement* root, MapDataReason reason) override;
    CMapDoc* GetHolderDocument() const override;
    CMapNode* GetHolderNode() const override { return &m_Node; }
    bool AcceptsReferenceUpdates() const override;
    bool IsEditOpen() const override { return m_Owner.IsMapEdited(); }
    void PreSave() override { m_Owner.OnMapSaving(true); }
    void PostSave() override { m_Owner.OnMapSaving(false); }

    CMapNode& m_Node;
    IShowsMap& m_Owner;
    CMapRootElement* m_pRoot = nullptr;
    std::string m_LoadedPath; // that was wanted then
    bool m_bIsErrorMap = false;
    bool m_bMayBeOutdated = false; // since the node was out of the document
};
