#pragma once
// A map that is open: the tree of its nodes with all that belongs to it.
//
//     CMapDoc document;
//     if (!document.LoadMapFile("maps/forest.kmap")) return; // a warning has said why
//     CUndoScope undo("Add Lamp");
//     auto* lamp = document.CreateNode<CMapLamp>("lamp");
//     …
//     document.SaveMapFile();
//
// A node belongs to the document while it is below the document's world. Nodes come and go with AddChild and
// RemoveChild, and with undo; the document hears of that by itself. Everything happens on one thread.

#include "mapdoc/events.h"
#include "mapdoc/mapfilemanager.h"
#include "mapdoc/rootelement.h"
#include "morv0/containers.h"

class CAutoVisGroupMgr;
class CCordonMgr;
class CEditScopeStack;
class CSelection;
class CTileSetMapMgr;
class IMapParticleFactory;
class IPhysicsWorld;

enum MapDocFlags_t : uint32_t {
    MAPDOC_NOT_INTERACTIVE = 1, // for tools: hides what only editors need
    MAPDOC_NO_PREFABS = 4,      // prefabs don't load their maps
    MAPDOC_PREVIEW = 8,         // shown, but not edited
    MAPDOC_NO_CONVERSIONS = 16, // entities keep the properties of older games
};

// The editor that has the document. Without one, it hears nothing and takes no trees that were edited elsewhere.
class IMapDocHost {
public:
    virtual void OnDocumentModified(CMapDoc& document) = 0; // its own map, or one that is edited in it
    // Whether the document's map and those of its prefabs are replaced now, since they were edited elsewhere.
    virtual bool AcceptsReferenceUpdates(const CMapDoc& document) = 0;

protected:
    ~IMapDocHost() = default;
};

// What has changed is drawn again by whoever shows the map.
class IMapDocView {
public:
    virtual void OnNodeAdded(CMapNode* node) = 0;
    virtual void OnNodeRemoved(CMapNode* node) = 0;
    virtual void OnRenderablesChanged(CMapNode* node) = 0;
    virtual void OnEditScopeChanged(CMapNode* node) { OnRenderablesChanged(node); } // the user can edit it now, or not
    virtual void OnFrameUpdate(float /*elapsed*/) {}                      // at the end of CMapDoc::FrameUpdate
    virtual IMapParticleFactory* GetParticleFactory() { return nullptr; } // null: it shows no particles

protected:
    ~IMapDocView() = default;
};

// Lets things in the map fall: physicspreview/simulation.h.
class IMapDocSimulation {
public:
    virtual void OnNodeChanged(const CMapNode& node) = 0; // it has come, gone, moved, or is something else
    virtual void OnFrameUpdate(float elapsed) = 0;
    // Where a point of the node's body is now, as one sees the node through the instances. "": its first body. Nothing:
    // there is no such body.
    virtual std::optional<Vector> FindBodyPoint(const CMapNode& node, const CMapInstancePath& path, const char* body,
                                                const Vector& point) const = 0;

protected:
    ~IMapDocSimulation() = default;
};

// What a document has for its whole life, though other modules make it: make_types.h.
class IMapDocService {
public:
    virtual ~IMapDocService() = default;
    // Hides nodes by rules of its own. When these change: CMapDoc::QueueVisibilityRefresh.
    virtual bool IsNodeShown(const CMapNode& /*node*/) const { return true; }
    virtual void OnFrameUpdate() {} // at the end of a CMapDoc::FrameUpdate that has found changes
    virtual void OnEditScopeClosing(IMapEditScope& /*scope*/) {}
    virtual void OnDeletingNodes(bool /*begins*/) {} // or it ends: all that goes between counts as one change
    // A world beside the map's, for what is in no file. Null: it has none.
    virtual CMapWorld* GetOwnWorld() const { return nullptr; }
};
enum class MapDocService { Selection, AutoVisGroups, Cordons, TileSetMaps };

// Where something was before a change, and where it is since. One of them isn't valid for what has come or gone.
struct MapBoundsChange_t {
    AABB_t before, after;
};

// Watches regions of the map, to hear when something has come, gone or moved there.
class IBoundingBoxChangeListener {
public:
    virtual void OnBoundsChanged(std::span<const MapBoundsChange_t> /*changes*/) {} // anywhere, since the last frame
    virtual void GetRegionsOfInterest(std::vector<AABB_t>& regions) = 0;
    virtual void OnRegionTouched(size_t index) = 0; // of the regions that it has just said; once a frame

protected:
    ~IBoundingBoxChangeListener() = default;
};

// Computes what a node generates, as terrain or smart props do. Prepare and Finish run on the document's thread,
// Execute on any.
class IMapProceduralJob {
public:
    virtual ~IMapProceduralJob() = default;
    virtual void Prepare() {}
    virtual void Execute() = 0;
    virtual void Finish() {}
};

class CMapDoc final : public IMapFileReference {
public:
    explicit CMapDoc(uint32_t flags = 0, IMapDocHost* host = nullptr); // which must live longer
    ~CMapDoc();
    CMapDoc(const CMapDoc&) = delete;
    CMapDoc& operator=(const CMapDoc&) = delete;

    bool HasFlag(MapDocFlags_t flag) const { return m_nFlags & flag; }
    bool IsFullEditorDocument() const {
        return !(m_nFlags & (MAPDOC_NOT_INTERACTIVE | MAPDOC_PREVIEW | MAPDOC_NO_CONVERSIONS));
    }

    // --- Files: mapdoc.cpp ------------------------------------------------------------------------------

    bool NewMap(const char* path);      // an empty one; nothing is written
    bool LoadMapFile(const char* path); // false, after a warning: what was open stays as it was
    // Under another name when another path is given, which doesn't change the document's. Else with the maps of prefabs
    // that were edited here. False, after a warning: something wasn't written.
    bool SaveMapFile(const char* path = nullptr, MapEncoding encoding = MapEncoding::Binary);
    void ReleaseMapFile();
    // Of its own map, or of prefabs' maps that were edited here: SaveMapFile saves them all.
    bool HasUnsavedChanges() const {
        return g_pMapFileManager->HasUnsavedChanges(*this) || g_pMapFileManager->HasEditedMaps(*this);
    }
    bool IsLoading() const { return m_bLoading; }
    const char* GetFileName() const { return m_FileName.Get(); } // the full path

    CMapRootElement* GetRootElement() const { return m_pRoot; }
    CMapWorld* GetWorld() const;                  // null while no map is open
    std::vector<CMapWorld*> GetAllWorlds() const; // with those of prefabs, also nested ones, and of services
    std::vector<CMapWorld*> GetServiceWorlds() const;

    // Whether newer trees of its map and its prefabs' are welcome now: the host knows.
    bool AcceptsReferenceUpdates() const override { return m_pHost && m_pHost->AcceptsReferenceUpdates(*this); }
    void OnMapModified(); // for CMapRootElement::MarkDocumentModified

    // --- Nodes: documentnodes.cpp -----------------------------------------------------------------------

    // Below the world, or another parent.
    template <class Node> Node* CreateNode(const char* name, CMapNode* parent = nullptr) {
        return static_cast<Node*>(CreateNodeOfType(Node::s_classInfo.Name(), name, parent));
    }
    CMapNode* CreateNodeOfType(const char* type, const char* name, CMapNode* parent = nullptr);
    bool AddNode(CMapNode* node, CMapNode* parent = nullptr);
    // With all below it. With `prune`, groups that are left empty go as well.
    void DeleteNode(CMapNode* node, bool prune = true);
    void DeleteNodes(std::span<CMapNode* const> nodes, bool prune = true);

    enum CloneFlags_t : uint32_t {
        CLONE_SKIP_HIDDEN = 2,
        CLONE_SKIP_UNSEEN = 4,   // what instances don't show: CMapNode::IsSeenThroughInstances
        CLONE_SKIP_UNLOADED = 8, // what isn't there in a prefab: CMapNode::LoadsIfNested
        // References to what wasn't copied stay also in another map, where they lead to nothing or to other nodes.
        CLONE_KEEP_REFERENCES = 16,
        // What is bound to variables keeps its value in another map, which may have others of the same names.
        CLONE_KEEP_VALUES = 32,
        CLONE_SKIP_TARGETS = 64, // what is below the sources, but seen through instances elsewhere
    };
    // Copies with all below them, next to their sources or below another parent. References between the sources become
    // references between the copies. Types may refuse: then there is one copy less.
    // `made` gets every copy, also of what is below the sources; what it has already counts as copied. The displacement
    // is how far the user drags the copies: it decides on which side of its source a path has one. The copies
    // themselves aren't moved.
    CUtlVector<CMapNode*> CloneObjects(std::span<CMapNode* const> sources, CMapNode* parent = nullptr,
                                       uint32_t flags = 0, CMapNode::CloneMap* made = nullptr,
                                       const Vector& displacement = {});

    // --- What belongs to it ---------------------------------------------------------------------------------

    CSelection& GetSelection() const;           // selection/selection.h
    CAutoVisGroupMgr* GetAutoVisGroups() const; // selection/visibilitygroups.h; null where nobody edits the map
    CCordonMgr& GetCordons() const;             // selection/cordoning.h
    CTileSetMapMgr& GetTileSetMaps() const;     // tilesetmaps/tilesetmaps.h
    CEditScopeStack& GetEditScopes() const { return *m_pEditScopes; } // editscopes.h
    // Of the innermost open prefab, or its own. New nodes go into what is open.
    CMapRootElement* GetActiveRootElement() const;
    CMapWorld* GetActiveWorld() const; // null while no map is open

    // --- Undo: history.cpp ----------------------------------------------------------------------------------

    // The user works in this document now, and goes on with what was edited elsewhere. Undo takes back what was done
    // here, and nothing of other documents.
    void Activate();

    // --- Events -------------------------------------------------------------------------------------------

    CToolEventDispatcher& GetEventDispatcher() { return m_Events; }
    void FireEvent(const ToolEventID& event, const void* data = nullptr) const;
    void SetView(IMapDocView* view) { m_pView = view; } // null: nobody shows the map
    IMapDocView* GetView() const { return m_pView; }
    void SetSimulation(IMapDocSimulation* simulation) { m_pSimulation = simulation; } // null: nothing moves by itself
    IMapDocSimulation* GetSimulation() const { return m_pSimulation; }

    // --- Frames: frameupdate.cpp ----------------------------------------------------------------------------

    // Does what has been put off: visibility, bounds, generated content. Seconds since the last time, for what moves.
    void FrameUpdate(float elapsed = 0);
    void AddPerFrameObject(CMapNode* node); // its OnFrameUpdate is called
    // Where the host's physics library finds the cloth of all models in the map. Null: the host has no such library.
    std::shared_ptr<IPhysicsWorld> GetClothWorld();
    void AddBoundsListener(IBoundingBoxChangeListener* listener) { m_BoundsListeners.push_back(listener); }
    void RemoveBoundsListener(IBoundingBoxChangeListener* listener) { std::erase(m_BoundsListeners, listener); }
    void AddDirtyBox(const AABB_t& region) { AddBoundsChange({{}, region}); } // something has changed there
    void AddBoundsChange(const MapBoundsChange_t& change);
    void UpdateDirtyProceduralObjects();
    void QueueStoredLight() { m_bShowStoredLight = true; } // nodes are seen at new places, which may have baked light
    void SetProceduralUpdatesEnabled(bool enabled) { m_bProceduralUpdates = enabled; }
    bool AreProceduralUpdatesEnabled() const { return m_bProceduralUpdates; }

    // --- Visibility: visibility/visibility.cpp --------------------------------------------------------------

    enum DisplaySwitch_t : uint32_t {
        SHOW_PREFABS = 1,
        SHOW_WORLD_LAYERS = 2, // those that are left out of hit tests
        IGNORE_VISIBILITY_GROUPS = 4,
        SHOW_NAV_MARKUP = 8, // entities that say where characters can walk
        ISOLATE_SCOPE = 16,  // while something is open for editing, nothing else is drawn
        HIDE_POINT_ENTITIES = 32,
    };
    bool IsDisplayed(DisplaySwitch_t what) const { return m_nDisplay & what; }
    void SetDisplayed(DisplaySwitch_t what, bool on);
    bool IsNodeVisible(const CMapNode* node) const; // by the rules, with its ancestors
    // Whether it is visible, and whether it can be edited now; and of all below it.
    void RefreshNodeVisibilityTree(CMapNode* node);
    void QueueVisibilityRefresh(CMapNode* node); // null: of all
    // Hides or shows them for the user, as one change.
    void SetNodesHidden(std::span<CMapNode* const> nodes, bool hidden);
    // Of the entities that the game's data puts into such a group ("global(fog)"), the one that counts: it is visible,
    // enabled and nearest to the world. Null when there is none.
    CMapGameDataNode* FindActiveEntity(const char* globalGroup) const;

private:
    friend class CEditScopeStack;
    friend class CMapNode;
    friend class CMapWorld;

    void SetRootElement(CMapRootElement* root, MapDataReason reason) override;
    void SetFileName(const char* fullPath) override;
    CMapDoc* GetHolderDocument() const override { return const_cast<CMapDoc*>(this); }
    bool IsEditOpen() const override { return true; }

    template <class Service> Service* GetService(MapDocService which) const {
        return size_t(which) < m_Services.size() ? static_cast<Service*>(m_Services[size_t(which)].get()) : nullptr;
    }
    void ActivateNodeTree(CMapNode* node);
    void DeactivateNodeTree(CMapNode* node);
    bool AddProceduralNode(CMapNode* node); // false: there are no such updates
    void AddToNotifyList(CMapNode* node, MapNodeChange_t change);
    void ProcessNotifyList();
    bool IsVisibleByItself(const CMapNode& node) const;    // whatever its parents are
    bool IsBelowActiveScope(const CMapNode* parent) const; // what is below it can be edited
    void UpdateAllVisibility();
    void FollowOptions();
    void FlushVisibilityChanges();
    void DispatchDirtyRegions();
    void ShowStoredLight(); // when it is wanted
    void RemoveInvalidNodes();
    void TranslateMaterials();
    void ConvertModelStates();

    const uint32_t m_nFlags;
    IMapDocHost* const m_pHost;
    uint32_t m_nDisplay;
    uint32_t m_nDisplayOptions; // as they were in the last frame
    CMapRootElement* m_pRoot = nullptr;
    CUtlString m_FileName;
    mutable CToolEventDispatcher m_Events;
    IMapDocView* m_pView = nullptr;
    IMapDocSimulation* m_pSimulation = nullptr;
    std::unique_ptr<CEditScopeStack> m_pEditScopes;
    std::vector<std::unique_ptr<IMapDocService>> m_Services; // in the order of MapDocService; some may be null
    CUtlOrderedSet<DmElementHandle_t> m_PerFrameObjects;
    std::vector<DmElementHandle_t> m_ProceduralNodes, m_VisibilityQueue;
    struct NodeChange {
        DmElementHandle_t node;
        MapNodeChange_t change;
        bool operator==(const NodeChange&) const = default;
    };
    struct NodeChangeHash {
        size_t operator()(const NodeChange& entry) const {
            return std::hash<DmElementHandle_t>()(entry.node) + entry.change;
        }
    };
    CUtlOrderedSet<NodeChange, NodeChangeHash> m_NotifyList;
    std::shared_ptr<IPhysicsWorld> m_pClothWorld; // null until somebody asks
    std::vector<IBoundingBoxChangeListener*> m_BoundsListeners;
    std::vector<MapBoundsChange_t> m_BoundsChanges;          // since the last frame
    std::unordered_map<CMapNode*, bool> m_VisibilityChanges; // since the last event
    void UpdateActiveHistory() const;
    static inline const CMapDoc* s_pActive = nullptr;
    bool m_bLoading = false;
    bool m_bProceduralUpdates = true;
    bool m_bRefreshAllVisibility = false;
    bool m_bShowStoredLight = false;
};
