#pragma once
// A node of a model document: the base of all types that nodetype.h declares.
//
// A document makes its nodes, knows them by name and deletes them (modeldoc.h); a node knows its parent and children.
// Whoever changes a node tells it first, so that the change can be undone:
//
//     node->Set(&CModelDocRoot::m_AnimGraphName, "graphs/crate.kanmgrph"); // one member
//     node->MarkModified(), node->m_Remaps.push_back(…);                   // anything else
//
// An editor changes members through their attributes, which do the same.

#include "modeldoc/atom.h"
#include "modeldoc/nodetype.h"
#include "modeldoc/undohistory.h"

class CModelDoc;
class CModelDocErrorList;
class CPolygonMeshData;
class IModelDocMeshFileLoader;
struct CModelDocNameRemapTable;
struct CScaleAndMirrorSettings;
struct ModelDocCompileExpansion;
struct ModelDocPlaces_t;
struct ModelDocWizardStep_t;
struct matrix3x4_t;
enum ModelDocCompileStatus_t : int;

// What has changed about a node, added up. A member's `.dirty` is one of these.
enum ModelDocDirty_t : uint32_t {
    MODELDOC_CHILDREN = 0x2, // which ones, or whether it is disabled or hidden by another name
    MODELDOC_DYNAMIC_ATTRIBUTES = 0x4,
    MODELDOC_CONTENT = 0x8,           // anything; always there after MarkModified
    MODELDOC_PLACE = 0x10,            // among its parent's children
    MODELDOC_SHOWN_ATTRIBUTES = 0x24, // the editor has other attributes to show
    MODELDOC_BONE_NAME = 0x40,
    MODELDOC_TRANSFORM = 0x80,
};

// How members are edited, beside the kinds that all documents have (toolattr/toolattr.h).
enum ModelDocEditKind_t : uint8_t {
    EDIT_FRAME = 9, // of an animation
    EDIT_MEMBER_NODE = 10,
    EDIT_BONE = 12,  // names of bones follow when these are renamed
    EDIT_JOINT = 13, // so do these
    EDIT_ATTACHMENT = 14,
    EDIT_MORPH_CONTROL = 18,
    EDIT_MORPH_SHAPE = 19,
    EDIT_SURFACE_PROPERTY = 22,
    EDIT_COLLISION_PROPERTY = 23,
    EDIT_PHYSICS_BODY = 24,
    EDIT_PARENT_PHYSICS_BODY = 25,
    EDIT_EFFECT = 26,
    EDIT_VERTEX_MAP = 27,
    EDIT_ACTIVITY = 28,
    EDIT_ANIMATION = 29,
    EDIT_WEIGHT_LIST = 30,
    EDIT_POSE_PARAMETER = 31,
    EDIT_IK_CHAIN = 32,
    EDIT_FOOT = 33,
    EDIT_MESH_NODE = 36,
    EDIT_OUTPUT_FILE = 37,
    EDIT_CONFIG = 38,
    EDIT_SOURCE_FILE = 40,
    EDIT_ANIMATION_FILE = 41,
    EDIT_TARGET_FILE = 42,
    EDIT_GEOMETRY_CACHE_FILE = 43,
    EDIT_NODE_OF_LIST = 44,
    EDIT_CLOTH_NODE = 45,
    EDIT_SCALE_SET = 46,
};

// How far GetChildrenOfClass looks below the direct children.
enum class ModelDocDepth { Folders, Direct, All }; // Folders: into these and into prefabs
enum ModelDocFindFlags_t : uint32_t {
    FIND_EXACT_CLASS = 1,
    FIND_APPEND = 2,  // keeps what the output holds
    FIND_ENABLED = 4, // passes over disabled nodes with all that is below them
};

// For CopyFrom.
enum ModelDocCopy_t : uint32_t {
    COPY_NAME = 1,
    COPY_OTHER_DOCUMENT = 4, // the source's: references by name are looked up again
};

class CModelDocNode : public CModelDocAtom, public IUndoable {
public:
    CModelDocNode();
    ~CModelDocNode() override;

    FIELDS(CModelDocNode)
    PROP(CUtlString, "node_name", GetNameText, SetNameThroughDocument, .label = "Node Name", .notStored = true,
         .flags = TOOLATTR_INVISIBLE | TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED,
         .accept = ACCEPT(value = self.LimitName(value)))
    FIELD(bool, m_bDisabled, false, .key = "disabled", .label = "Disabled",
          .flags = TOOLATTR_INVISIBLE | TOOLATTR_SAVED_WHEN_CHANGED, .dirty = MODELDOC_CHILDREN)
    END_FIELDS

    // --- What it is -------------------------------------------------------------------------------------

    const ModelDocNodeTypeInfo_t& GetTypeDescriptor() const;
    ToolClassID GetClassID() const { return GetTypeDescriptor().GetClassID(); }
    bool IsA(const ModelDocClassID& type) const { return GetTypeDescriptor().IsA(type.m_Token); }
    bool IsExactClass(const ModelDocClassID& type) const { return GetTypeDescriptor().token == type.m_Token; }
    bool IsSingleton() const { return GetTypeDescriptor().kind == MODELDOC_SINGLETON; }
    ModelDocNames_t GetNameNamespace() const { return GetTypeDescriptor().names; }
    virtual bool IsFolder() const { return false; }
    virtual bool IsPrefab() const { return false; }

    CModelDocNode* GetNode() override { return this; }
    const char* GetName() const override { return m_Name.Get(); }
    const char* GetTypeName() const override { return GetTypeDescriptor().name; }
    CUtlString GetNameWithNamespace() const; // "Bone:pelvis", and just the name where that is enough
    const char* GetNote() const { return m_Note.Get(); }
    // Its name when members of other nodes name it as that kind of thing; else null.
    virtual const char* GetReferenceName(int kind) const;
    bool IsDisabledInHierarchy() const; // it or a node above it

    // --- Changes ----------------------------------------------------------------------------------------

    // Before any change. Nothing happens outside a document.
    void MarkModified();
    void MarkDirty(uint32_t flags); // after one
    using IUndoable::MarkModified;

    template <class Class, class T> void Set(T Class::*member, const std::type_identity_t<T>& value) {
        auto& self = static_cast<Class&>(*this);
        T wanted = value;
        SetMember(Class::s_classInfo, &self, &(self.*member), &wanted);
    }
    // Only the text: CModelDoc::RenameNode is what keeps names unique.
    void SetName(const char* name);
    void SetNameThroughDocument(const CUtlString& name);
    void SetNote(const char* note);
    void SetDisabled(bool disabled) { Set(&CModelDocNode::m_bDisabled, disabled); }

    // --- The tree ---------------------------------------------------------------------------------------

    CModelDoc* GetDocument() const { return m_pDocument; }
    CModelDocNode* GetParent() const { return m_pParent; }
    int GetChildCount() const { return m_Children.Count(); }
    CModelDocNode* GetChild(int index) const { return m_Children.IsValidIndex(index) ? m_Children[index] : nullptr; }
    const CUtlVector<CModelDocNode*>& GetChildren() const { return m_Children; }
    int FindChildIndex(const CModelDocNode* child) const { return m_Children.Find(child); } // -1: it is none
    // In any letter case. With `recursive`, direct children come first, then what is below each.
    CModelDocNode* FindChildByName(const char* name, bool recursive) const;
    CModelDocNode* FindAncestorOfClass(const ModelDocClassID& type) const; // the nearest; null when there is none
    bool HasAncestor(const CModelDocNode* node) const;                     // or is that node
    void GetChildrenOfClass(const ModelDocClassID& type, ModelDocDepth depth, uint32_t flags,
                            CUtlVector<CModelDocNode*>& out) const;
    // The same for types with a class.
    template <class Node> CUtlVector<Node*> GetChildrenOfType(ModelDocDepth depth, uint32_t flags = 0) const {
        CUtlVector<CModelDocNode*> nodes;
        GetChildrenOfClass(Node::s_classInfo.Name(), depth, flags, nodes);
        CUtlVector<Node*> typed;
        for (CModelDocNode* node : nodes)
            if (auto* child = dynamic_cast<Node*>(node)) typed.push_back(child);
        return typed;
    }

    // Whether a child may stand here. Folders leave that to the node that they are in.
    virtual bool CanAddChild(const CModelDocNode* child, CUtlString* reason = nullptr) const;

    // All return false, and change nothing, for what can't be: a node of another document, a node below itself, a child
    // that isn't one. A node that is a child already changes its place.
    bool InsertChild(CModelDocNode* child, int index, bool notify = true);
    bool AddChild(CModelDocNode* child); // at the end; not for links, and not where links are
    bool AddLinkedChild(CModelDocNode* child);
    bool ReorderChild(CModelDocNode* child, int referenceIndex, bool before); // next to the child that is there now
    bool MoveChildAfter(CModelDocNode* child, CModelDocNode* sibling);
    bool MoveLinkedChildBefore(CModelDocNode* child, CModelDocNode* sibling);
    void TakeChildrenFrom(CModelDocNode& other); // except links
    // Detaches it so that undo brings it and everything below it back. Who deletes it: CModelDoc::DeleteNode.
    void DestroyChild(CModelDocNode* child);
    // Deletes the node when it is in no document.
    void DestroyDetached(bool recursive);
    void NotifyChildListChanged(int firstIndex = 0); // of the children whose place may have changed

    // The nodes that aren't below others of them, each once and none null.
    static CUtlVector<CModelDocNode*> GetTopmostNodes(std::span<CModelDocNode* const> nodes);

    // --- Documents and copies ---------------------------------------------------------------------------

    // Types override these for what can't be declared as members, and call the base's first. What a document says
    // beyond the known members is kept and saved again.
    virtual void SaveKV3(CKV3TransferSaveContext& context) const;
    virtual void LoadKV3(CKV3TransferLoadContext& context);
    // After the whole document was loaded.
    virtual void PostLoad(int /*childIndex*/) {}

    // Overwrites this node; flags: ModelDocCopy_t. Types override it for what isn't declared, and call the base's.
    virtual void CopyFrom(const CModelDocNode& source, uint32_t flags);
    void CopyValuesFrom(const CModelDocNode& source); // as if saved and loaded; keeps the name, drops the children
    void CopySubtreeFrom(const CModelDocNode& source);

    // Singletons are only saved when this is true: it has children, or anything else than a new one.
    virtual bool HasSaveableContent() const;

    // --- Links: a node of a prefab's document, shown here -------------------------------------------------

    bool LinkTo(CModelDocNode* source);
    bool IsLinked() const { return m_pLinkSource; }
    CModelDocNode* GetLinkSource() const { return m_pLinkSource; }
    // Where children of this node really are, when that is another document.
    virtual CModelDoc* GetLinkSourceDocument() const;
    CModelDocNode* FindLinkedNodeUnder(const CModelDocNode* root) const; // the copy of this source there
    void MarkLinkGroupModified();
    void PropagateToLinkGroup(); // the last one modified wins
    void MatchChildOrderToLinkSources(const CUtlVector<CModelDocNode*>& sourceOrder);
    void SetNameShadowed(bool shadowed);
    bool IsNameShadowed() const { return IsLinked() && m_bNameShadowed; }

    void SetSourceNode(const CModelDocNode* source) {
        m_hSourceNode = source ? source->GetHandle() : CModelDocAtomHandle();
    }
    CModelDocNode* GetSourceNode() const;    // null when it is gone, too
    CModelDocNode* GetEffectiveSourceNode(); // itself, except in documents that track sources

    // --- What types add ---------------------------------------------------------------------------------

    virtual void OnAddedToDocument(uint32_t /*flags*/) {}
    // After members have changed, in a document or outside: brings up to date what follows from them.
    virtual void OnMembersChanged(bool /*byUndo*/) {}
    virtual void OnRemovedFromDocument(CModelDoc* /*document*/) {}
    virtual bool ShouldMarkDirty(uint32_t /*flags*/) const { return true; }
    virtual void Validate(CModelDocErrorList& /*errors*/, int /*pass*/) const {}
    // Its places, angles and sizes (placement.h), which is all that most types need to move with the model.
    virtual ModelDocPlaces_t GetPlaces();
    virtual void Translate(const Vector& delta);
    virtual void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings);
    virtual bool RemapReferences(const CModelDocNameRemapTable& table); // to other nodes; whether any changed
    virtual const char* GetTargetName() const { return nullptr; }
    virtual void SetTargetName(const char* /*name*/) {}
    virtual bool IsModelModifier() const { return false; }
    virtual void GetTransform(matrix3x4_t* out) const;
    virtual const CPolygonMeshData* GetMeshData() const { return nullptr; }
    virtual CPolygonMeshData* GetMeshDataForModify() { return nullptr; }
    virtual int GetMeshList(CUtlVector<CPolygonMeshData*>& /*meshes*/) { return 0; } // how many were appended
    virtual void WriteModelKeyValues(KeyValues3& /*keyValues*/) const {}
    // What an outliner shows in a column; false: the name.
    virtual bool GetDisplayText(CUtlString* /*text*/, int /*column*/) const { return false; }
    virtual bool GetPreviewTitle(CUtlString* /*title*/) const { return false; }
    virtual CUtlString GetSuggestedName() const { return {}; }
    virtual void ApplyAutomaticName() {}
    // What a user is asked before such a node is made: appends the questions in their order (editorsupport.h).
    virtual void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& /*steps*/) const {}
    struct Button_t {
        CUtlString label, tooltip, icon;
        int id;
    };
    virtual void GetCustomButtons(CUtlVector<Button_t>& /*buttons*/) const {}
    virtual bool ExecuteCustomButton(int /*id*/) { return false; }
    virtual bool IsAttributeHiddenByNode(IBaseToolAttr& /*attribute*/) const { return false; }
    // Tags that users can add to it as dynamic attributes.
    virtual void GetTagOptions(CUtlVector<CUtlString>& /*tags*/) const {}
    virtual void OnCreatedByUser() {}
    // Its members are now those of another type's node: takes over what only the other one has.
    virtual void OnConvertedFrom(const CModelDocNode& /*source*/) {}

    // When the host compiles the model: see compile.h. First all nodes are expanded, then they make their data.
    virtual ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out);
    virtual ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out);
    // The stages in which the host calls them, the small ones first. 0: never. Some name a file that it has to watch.
    virtual int GetSourceReference(CUtlString* /*file*/) const { return 0; }
    virtual int GetApplyPhase(CUtlString* /*file*/) const { return 0; }

    // --- Attributes that users add: an editor sees them with a "$" before their name ------------------------

    const KeyValues3& GetDynamicAttributes() const { return m_DynamicAttributes; }
    bool HasDynamicAttribute(const char* name) const { return m_DynamicAttributes.FindMember(name); }
    IBaseToolAttr* AddDynamicAttribute(const char* name, int type); // null for types that have none
    virtual bool RemoveDynamicAttribute(IBaseToolAttr* attribute);
    CUtlString GetDynamicAttributeAsString(const char* name, int type) const;
    void SetDynamicAttributeFromString(const char* name, const char* text, int type);
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void GetTableLocalization(const ToolAttrPath& path, CUtlString* tokenSet, CUtlString* key) override;
    bool GetTableNameAndHelp(const ToolAttrPath& path, CUtlString* name, CUtlString* help) override;

    // --- Selection: in the document's primary selection set -------------------------------------------------

    bool IsSelected() const;
    bool HasSelectedParts() const;
    bool IsParentSelected() const { return m_pParent && m_pParent->IsSelected(); }
    bool IsAncestorSelected() const;
    bool IsInFlaggedDocument() const;

protected:
    bool IsUndoSnapshot() const { return m_bIsUndoSnapshot; } // a copy that only the history has
    // For LoadKV3 of types: the member, or null. What was read in another way, and isn't written again, counts as
    // unknown and comes back.
    const KeyValues3* TakeMember(CKV3TransferLoadContext& context, const CKV3MemberName& name);

private:
    friend class CModelDoc;
    friend CModelDocNode* CreateModelDocNode(const ModelDocNodeTypeInfo_t& type);

    void OnPreChange(const ToolAttrPath&, IBaseToolAttr*) override { MarkModified(); }
    void OnChanged(const ToolAttrPath&, IBaseToolAttr*) override { OnMembersChanged(false); }
    void SetMember(const ClassInfo& info, void* object, const void* member, void* value);
    CUtlString GetNameText() const { return m_Name; }
    CUtlString LimitName(const CUtlString& wanted) const; // the name that it gets when a user types this one
    // As a value of a document, with the class.
    void SaveValue(KeyValues3& value, CKV3TransferSaveContext& context) const;
    static CModelDocNode* LoadNewNode(const KeyValues3& value, CKV3TransferLoadContext& context); // null after errors
    bool HasUnknownMembers() const;
    void LeaveLinkGroup();
    static void HoldSubtreeForUndo(CUndoHistory& history, CModelDocNode* node);

    // IUndoable
    IUndoable* CreateUndoState() override;
    void RestoreUndoState(IUndoable* state) override;
    void DestroyUndoable(bool wasHeld) override;
    void AddUndoRef() override { ++m_nUndoRefs; }
    void ReleaseUndoRef() override;
    void SetHeldByUndo(bool isHeld) override {
        m_bHeldByUndo = isHeld;
        if (isHeld) m_bDeleteWhenReleased = false; // it is deleted with the group that holds it
    }
    void OnUndoRedoApplied() override;

    const ModelDocNodeTypeInfo_t* m_pType = nullptr; // null: that of its class
    CModelDoc* m_pDocument = nullptr;
    CModelDocNode* m_pParent = nullptr;
    CModelDocNode* m_pLinkSource = nullptr; // a group of links is a list that begins with the source
    CModelDocNode *m_pNextLinked = nullptr, *m_pPreviousLinked = nullptr;
    CModelDocAtomHandle m_hSourceNode;
    CUtlVector<CModelDocNode*> m_Children;
    KeyValues3 m_DynamicAttributes{KV3BasicType::Table};
    std::shared_ptr<const KeyValues3> m_pStored; // what its file said; null for new nodes
    CUtlVector<CKV3MemberName> m_TakenMembers;   // of that, by LoadKV3 of its type
    CUtlString m_Name, m_Note;
    int m_nUndoRefs = 0;
    int m_nDocumentIndex = -1; // among the document's nodes
    bool m_bNameShadowed = false;
    bool m_bLinkModified = false;
    bool m_bIsUndoSnapshot = false; // then the children aren't its own
    bool m_bHeldByUndo = false;     // it lives only in the history
    bool m_bDeleteWhenReleased = false;
};

// "Bone:pelvis" or "crate" in two parts; nothing when the text is no such name.
struct ModelDocQualifiedName {
    ModelDocNames_t names;
    std::string_view name;
};
// `anyName` also takes names that nobody could type, which files may hold.
std::optional<ModelDocQualifiedName> ParseNameWithNamespace(const char* text, bool anyName = false);
const char* GetNameNamespaceName(int names); // "Bone"; "INVALID" when there is no such kind
// Names consist of letters, digits, "_" and "@". The empty one is valid.
bool IsValidModelDocName(std::string_view name);
CUtlString MakeValidModelDocName(std::string_view text); // with "_" for all others
