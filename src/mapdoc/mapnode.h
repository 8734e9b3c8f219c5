#pragma once
// The base of everything that a map holds: entities, meshes, groups, instances, paths and so on.
//
// A type of nodes is a class with its members, and a line in a source file:
//
//     class CMapLamp : public CMapNode {
//     public:
//         FIELDS(CMapLamp)
//         FIELD(float, m_flRadius, 100, .key = "radius", .label = "Radius", .group = "Light", .min = 1, .max = 4096)
//         FIELD(CUtlVector<LampStep_t>, m_Steps, {}, .key = "steps")
//         FIELD(CDmMemberVar<int>, m_nStyle, 0, .key = "style")
//         END_FIELDS
//     };
//     CLASS(CMapLamp, CMapNode, .label = "Lamp")
//
// Such nodes are edited, saved, loaded, copied and undone. Members change through Set, and element attributes by
// themselves. What follows from a new value is done where it is heard of, never by who changes it:
//  - The notices, such as OnMemberChanged and OnChildAdded, always come, also while a step is undone. They bring up to
//    date what isn't saved: helpers, indexes, pictures.
//  - OnEdited comes after them, and only for edits. Whoever answers a change with changes of the map does it there.
// README.md tells the rest.

#include "datamodel/element.h"
#include "mapdoc/helper.h"
#include "mathlib/aabb.h"
#include "mathlib/angles.h"
#include "mathlib/color.h"
#include "toolattr/attributetable.h"

class CHitTestQuery;
class CKV3TransferLoadContext;
class CKV3TransferSaveContext;
class CMapChildBoxes;
class CMapDoc;
class CMapInstance;
class CMapRootElement;
class CMapVariableSet;
class CMapWorld;
class CToolRenderContext;
class IMapEditScope;
class IMapProceduralJob;
class IMapResourceReplacementTable;
class KeyValues;
class RayTracingEnvironment;
struct BuilderMeshRecord_t;
struct CFGDVariableType;
struct CUtlStringToken;
struct GlobalMapImages_t;
struct KMatrix;
struct MapAuxiliaryFile_t;
struct MapBuildInfo_t;
struct MapEntityRecord_t;
struct MapEntityRenaming_t;
struct MapModelRecord_t;
struct MapPropertyInfo_t;
struct MapTriangleQuery_t;
struct MapTriangles_t;
struct ParticleSnapshot_t;
struct SeenNode_t;
struct StaticOverlayInstance_t;
struct TerrainGrassTileData_t;

extern const ToolAttrFamily g_MapNodeAttributes;

// Through which instances a node is seen, the outermost first. Empty: directly.
using CMapInstancePath = std::vector<CMapInstance*>;

// What has happened to a node, from itself to its parents and its document.
enum MapNodeChange_t : int {
    MAPNODE_CHANGED = 0,
    MAPNODE_DATA_CHANGED = 1, // nothing that is drawn
    MAPNODE_CHILDREN_CHANGED = 2,
    MAPNODE_TRANSFORMED = 3,
};

// In FieldOptions::flags.
enum MapMemberFlags_t : uint32_t { MAPMEMBER_NOT_DRAWN = 1 }; // nothing that is seen of the node depends on it

// For CopyFrom.
enum MapNodeCopy_t : uint32_t {
    // Only what isn't an element attribute: to or from a state that undo keeps, which has no attributes.
    MAPCOPY_STATE = 1,
};

// For walks over the nodes below one. What is left out is left out with all below it.
enum MapNodeWalk_t : uint32_t {
    MAPWALK_SKIP_WORLDS = 1,
    MAPWALK_SKIP_TILE_WORLDS = 2,      // the content of tile objects
    MAPWALK_SKIP_INSTANCE_TARGETS = 4, // what instances show instead
    MAPWALK_SKIP_INSTANCE_PROXIES = 16,
};

// Proxy instances repeat what a proxy node stands for, and belong to it.
enum class MapInstanceKind { None, Regular, Proxy };
enum MapNodeReferrers_t : int { MAPINSTANCE_REGULAR = 0, MAPINSTANCE_PROXY = 1, MAPINSTANCE_ANY = 3 };
enum class MapPaths { All, Visible };

// What the editor shows of a selected node, a sum; 0: it isn't selected.
enum MapSelectionState_t : int {
    MAPSELECTION_SELECTED = 1,
    MAPSELECTION_SHOWS_WIRES = 2, // of meshes, as the next one
    MAPSELECTION_SHOWS_BOX = 4,
};

// Which transforms the user can make in a viewport.
enum MapTransformCapability_t : int {
    MAPTRANSFORM_MOVE = 1,
    MAPTRANSFORM_ROTATE = 2,
    MAPTRANSFORM_SCALE = 4,
    MAPTRANSFORM_SCALE_BY_AXIS = 8,
    MAPTRANSFORM_ALL = 15,
};

// The attributes of its transform that a type doesn't show in editors: CMapNode::GetHiddenFields.
enum MapTransformFields_t : uint32_t {
    MAPFIELD_ORIGIN = 1,
    MAPFIELD_ANGLES = 2,
    MAPFIELD_SCALES = 4,
    MAPFIELD_UNIFORM_SCALE = 8,
    MAPFIELD_SWITCHES = 16, // whether it is locked, hidden or only for editors
    MAPFIELD_ALL = 31,
};

// What somebody has done to a node of a document: CMapNode::OnEdited. One of these is set.
struct MapNodeEdit_t {
    const void* member = nullptr;            // of the node; it has another value. Compare with its address
    const CDmAttribute* attribute = nullptr; // the same of the node's element
    const char* key = nullptr;               // the same of an entity; it may be gone
    CMapNode *addedChild = nullptr, *removedChild = nullptr, *changedChild = nullptr;
    bool hasJoined = false;         // the node has come into its document
    CMapWorld* leftWorld = nullptr; // where it was until now
};

// While one exists, nothing that happens to nodes is an edit: a map comes into a document as it is, or leaves it.
class CNoMapEdits {
public:
    CNoMapEdits() { ++s_nCount; }
    CNoMapEdits(const CNoMapEdits&) = delete;
    ~CNoMapEdits() { --s_nCount; }
    static bool Exist() { return s_nCount > 0; }

private:
    static inline int s_nCount = 0;
};

// What the build takes of a mesh: what is seen, and what one collides with where that is another mesh.
enum class MapMeshPart { Rendered, Collision };

class CMapNode : public CDmElement, public IToolAttrNotifyRoot, public CToolAttrTable {
public:
    CMapNode();
    ~CMapNode() override;

    FIELDS(CMapNode)
    FIELD(CDmMemberVar<int>, m_nNodeID, 0, .key = "nodeID") // in its world; below 2: none yet
    FIELD(CDmMemberVar<uint64_t>, m_nReferenceID, 0, .key = "referenceID")
    FIELD(CDmMemberElementArray<CMapNode>, m_Children, {}, .key = "children",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    // Which of its properties take the values of which variables of the map.
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_VariableTargetKeys, {}, .key = "variableTargetKeys")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_VariableNames, {}, .key = "variableNames")

    FIELD(Vector, m_vecOrigin, {}, .key = "origin", .label = "Origin", .group = "Transform", .set = SETTER(EditOrigin),
          .state = STATE(self.GetTransformFieldState(MAPFIELD_ORIGIN)),
          .metadata = {{"affects_children"}, {"allow_linking"}, {"sort_priority", 100}})
    FIELD(QAngle, m_angAngles, {}, .key = "angles", .label = "Angles", .group = "Transform", .set = SETTER(EditAngles),
          .state = STATE(self.GetTransformFieldState(MAPFIELD_ANGLES)),
          .metadata = {{"affects_children"}, {"allow_linking"}})
    FIELD(Vector, m_vecScales, Vector(1, 1, 1), .key = "scales", .label = "Scale", .group = "Transform",
          .set = SETTER(EditScales), .state = STATE(self.GetTransformFieldState(MAPFIELD_SCALES)),
          .metadata = {{"affects_children"}, {"allow_linking"}})
    PROP(float, "uniformScale", GetUniformScale, EditUniformScale, .label = "Scale", .group = "Transform",
         .notStored = true, .state = STATE(self.GetTransformFieldState(MAPFIELD_UNIFORM_SCALE)),
         .metadata = {{"affects_children"}, {"allow_linking"}, {"serialization_disabled"}})
    FIELD(bool, m_bTransformLocked, false, .key = "transform locked", .label = "Transform Locked", .group = "Transform",
          .flags = MAPMEMBER_NOT_DRAWN, .state = STATE(self.Hides(MAPFIELD_SWITCHES) ? Hidden : Editable),
          .metadata = {{"serialization_name", "transformLocked"}, {"allow_linking"}})
    FIELD(bool, m_bForceHidden, false, .key = "force hidden", .label = "Force Hidden", .group = "Transform",
          .state = STATE(self.Hides(MAPFIELD_SWITCHES) ? Hidden : Editable),
          .metadata = {{"serialization_name", "force_hidden"}, {"allow_linking"}})
    FIELD(bool, m_bEditorOnly, false, .key = "editor only", .label = "Editor Only", .group = "Transform",
          .flags = MAPMEMBER_NOT_DRAWN,
          .state = STATE(self.Hides(MAPFIELD_SWITCHES) || self.IsAlwaysEditorOnly() ? Hidden : Editable),
          .metadata = {{"serialization_name", "editorOnly"}})
    FIELD(CUtlString, m_ParticleSnapshotFile, {}, .key = "particleSnapshotFile", .notStored = true)
    END_FIELDS

    // --- Changes ----------------------------------------------------------------------------------------

    // Changes a declared member that is no element attribute, within its limits.
    template <class Class, class T> void Set(T Class::*member, const std::type_identity_t<T>& value) {
        T wanted = value;
        SetMember(&(static_cast<Class&>(*this).*member), &wanted);
    }
    // Before such a member changes in another way. Within an undo scope, once is enough.
    void MarkModified();

    // A declared member has another value, whoever has changed it: Set, an editor or undo. Compare with its address.
    virtual void OnMemberChanged(const void* member);
    // The answer to an edit: what it changes belongs to the same step. It isn't called while a step is undone or
    // redone, which brings back by itself what was answered then, nor while maps are read, opened or closed. It does
    // come when undo is switched off.
    virtual void OnEdited(const MapNodeEdit_t& /*edit*/) {}
    // Brings up to date what the node derives from several values, of others too. Runs when a map has been read, and
    // for nodes that an undo step has touched.
    virtual void RefreshAfterLoadOrUndo() {}

    // Tells all that depend on the node. Types do what they need after a change, and call the base's.
    virtual void OnNodeChanged(MapNodeChange_t change);
    // While its document is read, nobody is told of changes.
    bool IsLoading() const { return m_bLoading; }

    // --- The tree: tree.cpp -----------------------------------------------------------------------------

    CMapNode* GetParent() const { return m_pParent; }
    bool HasAncestor(const CMapNode* node) const; // or is that node
    // Itself, an ancestor, or something with an instance that shows the node.
    bool IsInside(const CMapNode* other) const;
    CMapWorld* GetParentWorld() const; // the nearest above it; null when there is none
    CMapWorld* GetOwningWorld() const; // itself when it is a world
    CMapDoc* GetMapDoc() const;        // null outside documents
    CMapRootElement* GetRootElement() const;

    // Only those that are map nodes. Other elements keep their places among the children.
    CUtlVector<CMapNode*> GetChildNodes() const;
    template <class Call> void ForEachChildNode(Call&& call) const {
        for (int i = 0; i < m_Children.Count(); ++i)
            if (CMapNode* child = m_Children.GetElement(i); child && child->m_pParent == this) call(*child);
    }
    // Those that may reach into a box of the world, with what their instances show, and such as have no size.
    std::vector<CMapNode*> FindChildNodesInBox(const AABB_t& box) const;
    int GetChildIndex(const CMapNode* child) const; // -1: it is none
    // All below it. Each node comes before its children, or after them.
    CUtlVector<CMapNode*> GetAllChildren(uint32_t walk = 0, bool childrenFirst = false) const;
    template <class Node> CUtlVector<Node*> GetAllChildrenOfType(uint32_t walk = 0) const {
        CUtlVector<Node*> nodes;
        for (CMapNode* child : GetAllChildren(walk))
            if (auto* node = ElementCast<Node>(child)) nodes.push_back(node);
        return nodes;
    }
    template <class Node> Node* FindAncestorOfType() { // or itself
        for (CMapNode* node = this; node; node = node->m_pParent)
            if (auto* found = ElementCast<Node>(node)) return found;
        return nullptr;
    }

    // Takes the child from where it is. False for null, for what is a child already, for what would make a circle, and
    // for a part of another node, such as a handle. Instances give it to what they show.
    virtual bool AddChild(CMapNode* child);
    void RemoveChild(CMapNode* child); // which then stands alone
    void RenameNode(const char* name);

    // --- Transform: transform.cpp -----------------------------------------------------------------------

    const Vector& GetOrigin() const { return m_vecOrigin; } // in the world, as everything here
    const QAngle& GetAngles() const { return m_angAngles; }
    const Vector& GetScales() const { return m_vecScales; }
    virtual void SetOrigin(const Vector& origin);
    virtual void SetAngles(const QAngle& angles);
    virtual void SetScales(const Vector& scales);
    virtual void SetOriginAndAngles(const Vector& origin, const QAngle& angles);
    float GetUniformScale() const { return m_vecScales.x; }
    void SetUniformScale(float scale);

    virtual matrix3x4_t GetTransformMatrix() const; // without the scale
    matrix3x4_t GetInverseTransformMatrix() const;
    matrix3x4_t GetScaledTransformMatrix() const;
    matrix3x4_t GetInverseScaledTransformMatrix() const;
    // Its angles after the turn that is in the matrix, around the world's axes or its own. What scales turns nothing.
    QAngle GetTransformedAngles(const KMatrix& matrix, bool aroundOwnAxes = false) const;

    // Moves the node by the matrix, and its children as well. Types with an orientation turn themselves.
    virtual void DoTransform(const KMatrix& matrix, bool withChildren = true);
    virtual void Mirror(const Vector& planeNormal, float planeDistance); // alone, and upright; of a tree, parents first
    // For types whose children keep their places relative to them: to be called after the node has moved.
    void TransformChildrenByDelta(const Vector& oldOrigin, const QAngle& oldAngles);
    // Around a drag in a viewport. The state is what BeginTransform was given, and 0 between drags.
    static constexpr int MOVED_BY_EDITOR = 3; // not by the user: options for moving don't count
    void BeginTransform(int state);
    void EndTransform();
    int GetTransformState() const { return m_nTransformState; }

    // --- Bounds: bounds.cpp -----------------------------------------------------------------------------

    void InvalidateBounds(bool childrenOnly = false);
    // Brings the boxes up to date. Reading them doesn't.
    void UpdateBounds(bool notify = true);
    const AABB_t& GetSeenBounds() const { return m_SeenBounds; }       // with what its instances show
    AABB_t GetFullBounds() const;                                      // the same, as far as lights in it may reach
    bool ReachesWholeMap() const { return m_bReachesWholeMap; }        // it has lights
    const AABB_t& GetWorldBounds() const { return m_WorldBounds; }     // with its children and helpers
    const AABB_t& GetLocalBounds() const { return m_LocalBounds; }     // the same in its own space
    const AABB_t& GetContentBounds() const { return m_ContentBounds; } // of its children and helpers, if there are any

    // --- Properties by name: properties.cpp -------------------------------------------------------------
    // All attributes of the node with their values as text, in any letter case. False: there is no such property, or it
    // has no text.

    ToolAttrPath GetPath() { return {this, "CMapNode", this}; }
    virtual bool HasProperty(const char* name);
    virtual void GetPropertyNames(CUtlVector<CUtlString>& names);
    virtual bool GetPropertyValue(const char* name, CUtlString& value);
    // What is bound to a variable of the map changes that, and so all that follows it. False also for IsPropertyFixed.
    bool SetPropertyValue(const char* name, const char* value);
    bool SetOwnProperty(const char* name, const char* value); // of this node alone, whatever it is bound to
    virtual bool GetPropertyType(const char* name, CFGDVariableType& type);
    virtual bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info);
    virtual bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices);
    virtual bool ResetPropertyToDefault(const char* name);
    // Other properties depend on it.
    virtual bool IsControllingProperty(const char* /*name*/) { return false; }
    // A variable of the map has changed this property.
    virtual void OnPropertyChangedByVariable(const char* /*name*/, const char* /*oldValue*/, const char* /*newValue*/) {
    }

    // --- Variables of the map: properties.cpp -------------------------------------------------------------

    const char* GetBoundVariable(const char* key) const; // null when there is none
    const char* GetBoundKey(const char* variable) const; // the first one
    std::vector<CUtlSymbolLarge> GetBoundKeys(const char* variable) const;
    bool IsEntityNameKey(const char* key); // by which others find the node
    bool IsVariableBound(const char* variable) const { return GetBoundKey(variable); }
    void BindVariable(const char* key, const char* variable); // which gives it its value now
    void RemoveVariableBinding(const char* variable);
    void ClearVariableBindings();
    // It is bound, and can't be changed here: a prefab gives it its value in place of the map, or shows the map at
    // another place than the variable counts from.
    bool IsPropertyFixed(const char* name);
    void ApplyVariableValue(const char* variable, const char* value, bool withEntityNames = true);

    // --- Identity and instances: instances/instance.cpp ---------------------------------------------------

    int GetEffectiveNodeID() const { return m_nNodeIDOverride >= 0 ? m_nNodeIDOverride : int(m_nNodeID); }
    void SetNodeIDOverride(int id) { m_nNodeIDOverride = id; }
    void SetSourceInstanceID(int id) { m_nSourceInstanceID = id; }
    CUtlVector<int> GetNodeIDPath() const; // through the instances that its ancestors were copied from
    // How many instances show this node as their content, and which.
    int GetInstanceReferenceCount(MapNodeReferrers_t kind = MAPINSTANCE_REGULAR) const;
    bool IsInstanceTarget(MapNodeReferrers_t kind = MAPINSTANCE_REGULAR) const; // whether any does
    CUtlVector<CMapInstance*> GetReferencingInstances(MapNodeReferrers_t kind = MAPINSTANCE_ANY) const;
    bool IsInsideInstanceTarget(MapNodeReferrers_t kind = MAPINSTANCE_REGULAR) const; // it or an ancestor
    // All ways in which the node is seen. What is hidden, or shown by hidden instances alone, has no visible one.
    // With `top`, only those that begin below it, whoever shows that one.
    std::vector<CMapInstancePath> GetInstancePaths(MapPaths which = MapPaths::All, const CMapNode* top = nullptr) const;
    // Everything that is seen below the node, at every place, with what instances show. Nothing for what instances show
    // itself: there it is found through them.
    std::vector<SeenNode_t> GatherDescendantsWithInstancePaths(bool withProxyInstances = true) const;
    virtual IMapEditScope* GetEditScope() { return nullptr; } // instance.h; null: it can't be opened for editing
    // False: where instances show it, it is hidden, unless the user edits it there.
    virtual bool IsSeenThroughInstances() const { return true; }

    // --- State of the editor ------------------------------------------------------------------------------

    bool IsVisible() const { return m_bVisible; }
    virtual void SetVisible(bool visible);
    bool IsInActiveEditScope() const { return m_bInActiveEditScope; }
    void SetInActiveEditScope(bool active);
    bool IsSelected() const { return m_nSelectionState != 0; }
    int GetSelectionState() const { return m_nSelectionState; } // a sum of MapSelectionState_t
    void SetSelectionState(int state);                          // of all below it, too
    CMapNode* GetSelectionTarget(int mode);                     // what a click on it selects; null: nothing
    bool IsTransformLocked() const { return m_bTransformLocked; }
    void SetTransformLocked(bool locked) { Set(&CMapNode::m_bTransformLocked, locked); }
    bool IsForceHidden() const { return m_bForceHidden; }
    void SetForceHidden(bool hidden) { Set(&CMapNode::m_bForceHidden, hidden); }
    bool IsEditorOnly() const { return m_bEditorOnly || IsAlwaysEditorOnly(); }
    void SetEditorOnly(bool editorOnly) { Set(&CMapNode::m_bEditorOnly, editorOnly); }
    // Those that it and all its helpers allow.
    virtual int GetTransformCapabilities() const;
    // What is drawn of it has changed.
    virtual void InvalidateRenderables();
    virtual void OnDisplayOptionsChanged(); // CEditorOptions::GetDisplayState
    // Work for the document's next frame: CreateProceduralUpdateJobs.
    void RequestProceduralUpdate();

    // --- Helpers: mapnode.cpp -----------------------------------------------------------------------------

    std::span<const std::unique_ptr<CBaseHelper>> GetHelpers() const { return m_Helpers; }
    template <class Helper> Helper* FindHelper() const {
        for (const auto& helper : m_Helpers)
            if (auto* found = dynamic_cast<Helper*>(helper.get())) return found;
        return nullptr;
    }
    void AttachHelper(std::unique_ptr<CBaseHelper> helper);
    void DestroyHelpers(bool keepPersistent = false);
    void RebuildHelpers(bool keepPersistent = false);

    // --- Nodes that follow this one -------------------------------------------------------------------------

    void AddDependentNode(CMapNode* node); // not itself, and none of its ancestors
    void RemoveDependentNode(const CMapNode* node);
    virtual void OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change);

    // --- Copies and documents: copying.cpp, nodefile.cpp ------------------------------------------------------

    // Overwrites what this node has in common with the source: members and attributes, with the elements that they own,
    // but not its id and its children. Types override it for what isn't declared, and call the base's first.
    virtual void CopyFrom(const CMapNode& source, uint32_t flags);
    CMapNode* CreateCopy(DmFileId_t file) const; // alone; null when it can't be made

    // Members get into the file as attributes of the element, which are there only while it is written and read. Types
    // that have more to prepare call the base's first.
    virtual void PreSaveToFile();
    virtual void PostSaveToFile();
    virtual void PostLoadFromFile();
    // Members without a label are in the table "nodeData", and so is what types add. The base's comes first.
    virtual void SaveKV3(CKV3TransferSaveContext& context) const;
    virtual void LoadKV3(CKV3TransferLoadContext& context); // with TakeMember: the rest is kept and written again
    // A member of "nodeData" that no class here has; null: there is none.
    const KeyValues3* FindUnknownData(const CKV3MemberName& name) const {
        return m_pUnknownData ? m_pUnknownData->FindMember(name) : nullptr;
    }
    // A null value takes it away. All below the node hear of it as if they depended on the node.
    void SetUnknownData(const CKV3MemberName& name, const KeyValues3& value);
    // Shows the table all names of resources that the node has; those that it changes are stored.
    virtual void ProcessResources(IMapResourceReplacementTable& table);

    // --- What types add ---------------------------------------------------------------------------------------

    virtual CUtlString GetDisplayName() const; // for lists
    virtual bool IsWorld() const { return false; }
    virtual bool IsGroup() const { return false; }
    virtual MapInstanceKind GetInstanceKind() const { return MapInstanceKind::None; }
    bool IsInstance() const { return GetInstanceKind() != MapInstanceKind::None; }
    virtual bool IsContainerNode() const { return false; }
    virtual bool IsNodeValid() const { return true; } // false: nothing is left of it, as of an empty group
    virtual bool IsEquivalentTo(const CMapNode& /*other*/) const { return false; } // it shows the same
    virtual CUtlVector<CMapNode*> GetLinkedNodes() const { return {}; }            // to which a selection of it grows
    virtual CMapNode* GetMeshNode() { return nullptr; }                            // its mesh, or what stands for one
    virtual CMapNode* GetEntityNode() { return nullptr; }                          // that it belongs to

    virtual bool ShouldSaveToFile() const { return true; }
    virtual bool SavesPreview() const { return true; }  // of proxies: the instance that shows what was chosen
    virtual bool CanClone() const { return true; }      // false: it is a part of its parent, which makes it by itself
    virtual bool LoadsIfNested() const { return true; } // is there when its map is a prefab of a prefab
    virtual int GetChildInsertIndex(const CMapNode* /*child*/) const { return -1; } // -1: at the end
    // Before a copy is placed, which the user drags this far.
    virtual void PrePlacementCloneFixup(CMapNode& /*clone*/, const Vector& /*displacement*/) const {}
    // After a copy of it, with copies of its children, was placed. The map leads from each source to its copy.
    using CloneMap = std::unordered_map<const CMapNode*, CMapNode*>;
    virtual void PostCloneFixup(CMapNode& /*clone*/, const CloneMap& /*clones*/) const {}
    // Changes references to nodes that were copied. Without a copy, `dropOthers` takes the reference away.
    virtual void RemapReferences(const CloneMap& /*clones*/, bool /*dropOthers*/) {}
    // Names of entities that the node has are changed: everywhere those of one entity, or of all that are copied out of
    // another map. `inside` are the names that these have: parameters of connections may be such a name.
    virtual void ReplaceTargetName(const MapEntityRenaming_t& renaming);
    virtual void AddNamePrefix(const char* prefix, std::span<const CUtlString> inside = {});

    virtual void OnAddedToWorld(CMapWorld* world);
    virtual void OnRemovedFromWorld(CMapWorld* world);
    virtual void OnAddedToMapDoc(CMapDoc* document);
    virtual void OnRemovedFromMapDoc(CMapDoc* document);
    virtual void OnParentChanged() {}
    virtual void OnChildAdded(CMapNode* /*child*/) {}
    virtual void OnChildRemoved(CMapNode* /*child*/) {}
    virtual void OnChildChanged(CMapNode* /*child*/, MapNodeChange_t /*change*/) {}
    virtual void OnInstancePathsChanged(); // instances show it at other places than before
    virtual void OnInstanceCollapsed() {}  // it was copied out of an instance, and may merge with what is there
    // The source was seen through instances with these numbers: GetInstanceIDs. Where this node is seen now, it looks
    // as the source did there.
    virtual void TakeLookOfView(const CMapNode& /*source*/, const std::vector<int>& /*view*/,
                                const std::vector<int>& /*now*/) {}
    virtual bool AcceptsChild(const CMapNode& /*child*/) const { return true; } // else AddChild refuses it
    virtual void OnFrameUpdate() {} // for those that asked with CMapDoc::AddPerFrameObject
    virtual void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& /*jobs*/) {}
    virtual void CreateHelpers() {} // with AttachHelper

    virtual uint32_t GetHiddenFields() const { return MAPFIELD_UNIFORM_SCALE; } // MapTransformFields_t
    bool Hides(MapTransformFields_t field) const { return GetHiddenFields() & field; }
    virtual bool UsesScale() const { return true; }

    // The pivot is its origin, when that can move without what belongs to it. A baked transform is neutral, and the
    // node looks as before.
    virtual bool CanSetPivot() const { return false; }
    virtual void SetPivotPosition(const Vector& /*position*/) {}
    virtual bool CanBakeTransform() const { return false; }
    virtual void BakeTransform() {}

    // Drawing, when something has changed; rendering/README.md tells more. For each view, what is drawn first gets
    // ready, then it is drawn for each way in which the node is seen, and at last it lets go what isn't needed.
    virtual void PreRender(CToolRenderContext& /*context*/) {}
    virtual void Render(CToolRenderContext& /*context*/) {}
    virtual void PostRender() {}
    virtual uint32_t GetSceneWorlds() const { return CBaseHelper::DRAWN_BY_TOOLS; } // in which it is drawn

    // Grows the boxes by the node's own geometry, in the world and in its own space.
    virtual void ComputeOwnBounds(AABB_t& /*world*/, AABB_t& /*local*/) const {}
    virtual void AddInstanceContentBounds(AABB_t& /*full*/) const {}
    // The tiles that it places, which aren't below it, nor part of the map. Null for most nodes.
    virtual CMapWorld* GetTileWorld() const { return nullptr; }
    virtual void HitTestOwnContent(CHitTestQuery& /*query*/, const matrix3x4_t& /*transform*/) {}
    // Its triangles in its own space, brought up to date, with the materials that one sees through these instances;
    // null: rays pass through it.
    virtual RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath& /*view*/) { return nullptr; }
    virtual void GetTrianglesInBox(const MapTriangleQuery_t& /*query*/, MapTriangles_t& /*triangles*/) const {}
    virtual void GetVertexSnapPoints(CUtlVector<Vector>& /*points*/) const {} // in the world
    virtual bool ExcludedFromHitTest() const { return false; }
    virtual bool NotifiesBoundsListeners() const { return true; } // false: others never depend on what is there
    virtual bool IsShownByDocument(const CMapDoc& /*document*/) const { return true; } // beside the rules for all nodes
    virtual float GetSizeHint() const { return 16; }

    virtual bool IsAlwaysEditorOnly() const { return false; }
    virtual bool SelectsAsUnit(int /*mode*/) const { return false; } // a click on something below it selects it
    virtual bool IsVisOccluder() const { return true; }
    virtual Color GetRenderColor() const { return {255, 255, 255, 255}; }
    virtual std::optional<Color> GetGroupColor() const { return {}; }

    // --- For the map's build: buildanswers.cpp ----------------------------------------------------------------
    // Each type answers for itself. Who asks brings the document up to date first, as CMapNodeProviders does.

    // Makes the nodes that only a built map has. Not in a document that people edit.
    virtual void PrepareForCompile() {}
    // As an entity of the game. False, with nothing written, for what the game never sees as one.
    virtual bool WriteEntityKeyValues(KeyValues& /*keys*/) const { return false; }
    virtual void CollectEntityRecords(std::vector<MapEntityRecord_t>& /*records*/) const {} // itself, or its parts
    // The models that one sees of it through the instances.
    virtual void CollectModels(std::span<CMapInstance* const> path, std::vector<MapModelRecord_t>& models) const;
    virtual MapBuildInfo_t GetBuildInfo() const; // what is quickly said
    virtual CUtlString GetLightingOriginName() const { return {}; }
    virtual CUtlStringToken GetLightGroupToken() const; // 0 for the default group
    virtual std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const;
    virtual std::vector<StaticOverlayInstance_t> GetStaticOverlays(); // of a decal: one for each material
    virtual void CollectGrass(std::vector<TerrainGrassTileData_t>& /*tiles*/) const {}
    virtual std::optional<GlobalMapImages_t> GetGlobalMapImages() const;
    virtual ParticleSnapshot_t GetParticleSnapshot() const; // where particles can begin, in its own space
    // Files that are written beside the map. The particle snapshot is one for nodes that have a name for it.
    virtual void SerializeAuxiliaryDataFiles(std::vector<MapAuxiliaryFile_t>& files) const;

    // --- For the data model and attributes --------------------------------------------------------------------

    void OnConstruction() override;
    void OnDestruction() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) override;
    void OnAttributeArrayElementRemoved(CDmAttribute* attribute, int first, int last) override;
    void OnRemovedToUndo() override;
    void OnRestoredFromUndo() override;
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void GetTableLocalization(const ToolAttrPath& path, CUtlString* tokenSet, CUtlString* key) override;
    void OnPreChange(const ToolAttrPath&, IBaseToolAttr*) override { MarkModified(); }
    void OnChanged(const ToolAttrPath& path, IBaseToolAttr* attribute) override;
    // The attribute of its class; null when there is none.
    virtual IBaseToolAttr* FindAttribute(const char* name);

    void EditOrigin(const Vector& origin);
    void EditAngles(const QAngle& angles);
    void EditScales(const Vector& scales);
    void EditUniformScale(const float& scale);
    FieldState GetTransformFieldState(MapTransformFields_t field) const {
        return Hides(field) ? FieldState::Hidden : m_bTransformLocked ? FieldState::ReadOnly : FieldState::Editable;
    }

protected:
    virtual bool StoreProperty(const char* name, const char* value); // for SetOwnProperty
    void DescribeBinding(const char* name, MapPropertyInfo_t& info);
    bool IsMovingInWorld() const { return m_bMoving; } // to another parent; it doesn't leave the document meanwhile
    const KeyValues3* TakeMember(CKV3TransferLoadContext& context, const CKV3MemberName& name); // null: there is none
    // A property has this value now: helpers and views of the node's properties hear of it.
    void TellProperty(const char* name, const char* value, bool othersDependOnIt);
    void TellEdit(const MapNodeEdit_t& edit); // if it is one
    // True while a step is undone: then RefreshAfterLoadOrUndo follows at its end. The node's map counts as edited, if
    // the step is another one's.
    bool RefreshAfterUndo();
    void MarkChangedByOthers() const; // the map, if the step that is undone is another one's

private:
    friend class CMapDoc;
    friend class CMapWorld;
    friend class CUndoMapNode;

    CMapVariableSet* FindVariablesOf(const char* key) const; // to one of which it is bound; null: to none
    void Attach(CMapNode* child);
    void Detach(CMapNode* child);
    void SetParent(CMapNode* parent);
    void LinkRead(CMapNode* child);
    void WriteNodeData();
    void SetWrittenChildren(std::span<const DmElementHandle_t> children);
    void SetMember(const void* member, void* value);
    void TellUnknownData();
    void TellMember(const FieldInfo& field, const void* member);
    void ReturnToState(const CMapNode& state, const CMapNode& present);
    template <class Setter, class Value> void EditTransform(Setter setter, const Value& value);
    template <class Member, class Value> void SetTransformMember(Member CMapNode::*member, const Value& value);

    CMapNode* m_pParent = nullptr;
    CMapWorld* m_pWorld = nullptr;     // the nearest above it
    DmElementHandle_t m_hParentInUndo; // where it was when undo or the user took it away
    std::vector<std::unique_ptr<CBaseHelper>> m_Helpers;
    std::vector<DmElementHandle_t> m_DependentNodes;
    std::vector<DmElementHandle_t> m_AllChildren;           // while the file is written without some; else empty
    std::shared_ptr<const KeyValues3> m_pUnknownData;       // of "nodeData"; null: there is nothing
    std::vector<CKV3MemberName>* m_pTakenMembers = nullptr; // while that is read
    AABB_t m_SeenBounds, m_WorldBounds, m_LocalBounds, m_ContentBounds;
    bool m_bReachesWholeMap = false;
    uint64_t m_nModifiedInStep = 0; // of undo
    int m_nNodeIDOverride = -1, m_nSourceInstanceID = -1;
    int m_nSelectionState = 0;
    int m_nTransformState = 0;
    // Child: some that say so themselves. Children: others have come, gone, or count otherwise.
    enum class Dirty : uint8_t { None, Child, Children, All } m_Bounds = Dirty::None;
    void InvalidateBounds(Dirty what);
    void UpdateChildBoxes(bool notify);
    void ComputeBounds(bool sameChildren, bool isHeard);
    std::shared_ptr<CMapChildBoxes> m_pChildBoxes; // null while there are few children
    int m_nChildBox = -1;                          // its own among its parent's
    bool m_bLoading = false;
    bool m_bSetsOwnProperty = false;
    bool m_bVisible = true;
    bool m_bInActiveEditScope = true;
    bool m_bProceduralUpdateQueued = false;
    bool m_bMoving = false;
};
