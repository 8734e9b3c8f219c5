// Nodes in documents.

#include "common/opendocuments.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/extradata.h"
#include "modeldoc/members.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/nodetypes.h"
#include "modeldoc/quietscope.h"
#include "morv0/buffer.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "schemalib/storedform.h"

// Turns model nodes and whole documents into KV3 text and back. Loading parses the text, builds
// the tree from "rootNode" downwards, adds it to the document and then runs PostLoad over it;
// saving walks the tree into an empty table. Loaded nodes and the document keep pointers into the
// parsed file, so that members which the code doesn't know, and comments, are written back on
// saving. Errors gather in the transfer context, whose success flag is checked after the tree is
// done. The names here are those that every node handles itself.
static constexpr CKV3MemberName kBaseMembers[] = {"_class", "name", "note", "dynamic_attributes", "children"};

// Called once the object is pushed, so its own level counts. On failure the callers skip the
// node's members but still pop the object, which keeps the context balanced.
template <class Context> static bool DepthIsAllowed(Context& context) {
    if (context.ObjectDepth() < kMaxObjectDepth) return true;
    context.ReportFormattedError("Stack depth limit hit (%d)", context.ObjectDepth());
    return false;
}

// --- Saving ---------------------------------------------------------------------------------------------

bool CModelDocNode::HasUnknownMembers() const {
    // A node that wasn't loaded from a document has no stored table, so there is nothing unknown
    // to keep.
    if (!m_pStored) return false;
    KeyValues3 unknown(KV3BasicType::Table);
    std::vector<CKV3MemberName> known(std::begin(kBaseMembers), std::end(kBaseMembers));
    known.insert(known.end(), m_TakenMembers.begin(), m_TakenMembers.end());
    // Runs the same step as SaveValue, but into a scratch table: whatever lands there is what a
    // save would carry over.
    KeepStoredMembers(unknown, *m_pStored, GetClassInfo(), known, TOOLATTR_NOT_SAVED);
    return unknown.GetMemberCount() > 0;
}

// Decides whether SaveKV3 writes a singleton. Unknown members count, since leaving the node out
// would lose them; a name alone doesn't.
bool CModelDocNode::HasSaveableContent() const {
    return !m_Children.empty() || !m_Note.empty() || m_DynamicAttributes.GetMemberCount() > 0 ||
           !HasDefaultMembers(*this) || HasUnknownMembers();
}

void CModelDocNode::SaveKV3(CKV3TransferSaveContext& context) const {
    if (!m_Name.empty()) AddSavedMember(context, "name").SetString(m_Name);
    if (!m_Note.empty()) AddSavedMember(context, "note").SetString(m_Note);
    if (m_DynamicAttributes.GetMemberCount() > 0)
        AddSavedMember(context, "dynamic_attributes").CopyFrom(m_DynamicAttributes);

    // Made for the first child that is really written, so a node with only linked children or
    // empty singletons gets no "children" member.
    KeyValues3* children = nullptr;
    for (const CModelDocNode* child : m_Children) {
        if (child->IsLinked() || (child->IsSingleton() && !child->HasSaveableContent())) continue;
        if (!children) {
            children = &AddSavedMember(context, "children");
            children->SetToEmptyArray();
        }
        child->SaveValue(*children->ArrayAddToTail(), context);
    }
    SaveModelNodeMembers(*this, context);
}

void CModelDocNode::SaveValue(KeyValues3& value, CKV3TransferSaveContext& context) const {
    context.PrepareObjectValue(value, KV3ObjectKind::Polymorphic, GetTypeName());
    context.PushObject(&value);
    if (DepthIsAllowed(context)) SaveKV3(context);
    context.PopObject();
    if (!m_pStored) return;
    std::vector<CKV3MemberName> known(std::begin(kBaseMembers), std::end(kBaseMembers));
    known.insert(known.end(), m_TakenMembers.begin(), m_TakenMembers.end());
    // Comes after the node's own members. The base names are passed as known so that a note which
    // was cleared, and so not written above, doesn't return from the stored table.
    KeepStoredMembers(value, *m_pStored, GetClassInfo(), known, TOOLATTR_NOT_SAVED);
    // Comments.
    const auto keepAnnotation = [](KeyValues3* own, const KeyValues3* stored) {
        if (own && stored && stored->GetAnnotation())
            if (KV3Annotation* annotation = own->GetAnnotationForWrite()) *annotation = *stored->GetAnnotation();
    };
    keepAnnotation(&value, m_pStored.get());
    // A member that is missing on either side arrives as null and is skipped. For "children" this
    // covers the array only; the children's own comments are kept by their own SaveValue.
    for (const CKV3MemberName& name : kBaseMembers) keepAnnotation(value.FindMember(name), m_pStored->FindMember(name));
}

// --- Loading --------------------------------------------------------------------------------------------

const KeyValues3* CModelDocNode::TakeMember(CKV3TransferLoadContext& context, const CKV3MemberName& name) {
    // A taken name counts as known from now on, even when the member is absent, so SaveValue no
    // longer carries the stored one over. Whoever takes a member must also write it.
    m_TakenMembers.push_back(name);
    return context.CurrentObject()->FindMember(name);
}

void CModelDocNode::LoadKV3(CKV3TransferLoadContext& context) {
    const KeyValues3& table = *context.CurrentObject();
    table.GetMemberAsUtlString("name", &m_Name);
    table.GetMemberAsUtlString("note", &m_Note);
    // Cleared before the members are read, because TakeMember fills the list anew during a load.
    m_TakenMembers.clear();

    // A node can be loaded a second time, as CopyValuesFrom does. Former children are destroyed
    // then, while linked ones stay and end up ahead of the newly loaded.
    for (const CUtlVector<CModelDocNode*> former = std::exchange(m_Children, {}); CModelDocNode * child : former) {
        if (child->IsLinked()) { // these are a prefab's to change
            m_Children.push_back(child);
            continue;
        }
        child->m_pParent = nullptr;
        child->DestroyDetached(true);
    }
    const KeyValues3* children = table.FindMember("children");
    context.PushMemberName("children");
    for (int i = 0; children && i < children->GetArrayElementCount(); ++i) {
        // Each push has its pop, also when the child comes out null. Such children leave no gap:
        // from A, null, B the node gets A and B.
        context.PushArrayIndex(i);
        if (CModelDocNode* child = LoadNewNode(*children->GetArrayElement(i), context)) {
            // The child has already loaded everything below it by now, so its own LoadKV3 and
            // OnMembersChanged run without a parent.
            child->m_pParent = this;
            m_Children.push_back(child);
        }
        context.PopMemberPath();
    }
    context.PopMemberPath();

    if (const KeyValues3* dynamic = table.FindMember("dynamic_attributes"))
        m_DynamicAttributes.CopyFrom(*dynamic);
    else
        m_DynamicAttributes.SetToEmptyTable();
    LoadModelNodeMembers(*this, context);
    OnMembersChanged(false);
}

CModelDocNode* CModelDocNode::LoadNewNode(const KeyValues3& value, CKV3TransferLoadContext& context) {
    // A null value is passed over silently, while a table without "_class" makes the load fail.
    if (value.IsNull()) return nullptr;
    const char* className = value.GetMemberString("_class");
    if (!*className) {
        DebugPrintKV3(&value);
        context.ReportFormattedError("Tried to load a polymorphic pointer with no '%s' key", "_class");
        return nullptr;
    }
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(className);
    // A type that is unknown, or abstract and so without nodes, doesn't fail the load. The node
    // gets the unknown type of that name, and its stored table keeps what it had.
    if (!type || type->kind == MODELDOC_ABSTRACT) type = &GetUnknownModelDocNodeType(className);
    CModelDocNode* node = CreateModelDocNode(*type);
    if (const auto* load = static_cast<const ModelDocLoad_t*>(context.FindInterface(ModelDocLoad_t::kID)))
        node->m_pStored = {load->m_pFile, &value};
    context.PushObject(&value);
    if (DepthIsAllowed(context)) node->LoadKV3(context);
    context.PopObject();
    return node;
}

// Goes through the saved form rather than from member to member, so the two nodes may differ in
// type: members match by their names there.
void CModelDocNode::CopyValuesFrom(const CModelDocNode& source) {
    CKeyValues3Context document;
    CKV3TransferSaveContext save;
    source.SaveValue(*document.Root(), save);
    // The source's name is replaced by this node's own, and its children are dropped, so that
    // loading the table changes neither name nor adds nodes.
    document.Root()->SetMemberString("name", m_Name);
    document.Root()->RemoveMember("children");

    MarkModified();
    CUtlVector<CModelDocNode*> children = m_Children;
    // Linked children are kept, as in LoadKV3. The others are deleted through the document first,
    // so LoadKV3 finds none left to destroy; without a document it destroys them itself.
    std::erase_if(children, [](const CModelDocNode* child) { return child->IsLinked(); });
    if (m_pDocument) m_pDocument->DeleteNodes(children);
    CKV3TransferLoadContext load;
    load.PushObject(document.Root());
    LoadKV3(load);
    OnConvertedFrom(source);
    MarkDirty(MODELDOC_CONTENT | MODELDOC_DYNAMIC_ATTRIBUTES);
}

// --- Documents ------------------------------------------------------------------------------------------

namespace {

class CModelDocExtraDataSave final : public IModelDocExtraDataSave {
public:
    KeyValues3* AddExtraData(int* index) override {
        if (!m_Data.IsArray()) m_Data.SetToEmptyArray();
        *index = m_Data.GetArrayElementCount();
        return m_Data.ArrayAddToTail();
    }
    // Stays null until an entry is asked for, and Serialize then writes no "extra_data".
    KeyValues3 m_Data;
};

class CModelDocExtraDataLoad final : public IModelDocExtraDataLoad {
public:
    explicit CModelDocExtraDataLoad(const KeyValues3* data) : m_pData(data) {}
    // A document without "extra_data" gives null for every index.
    const KeyValues3* GetExtraData(int index) override { return m_pData ? m_pData->GetArrayElement(index) : nullptr; }

private:
    const KeyValues3* m_pData;
};

// The result is false in every case, so callers can report and return in one statement. A null
// error means that nobody wants the text.
template <class... Arguments> bool Fail(CUtlString* error, const char* format, Arguments... arguments) {
    if (error) *error = CUtlString::CreateFormatted(format, arguments...);
    return false;
}

} // namespace

bool CModelDoc::LoadFromFile(const char* path, CUtlString* error) {
    CUtlBuffer buffer;
    if (!g_pFullFileSystem->ReadFile(path, nullptr, buffer)) return Fail(error, "Failed to read file: %s\n", path);
    // Read before the parsing, so that a change to the file in the meantime doesn't pass for what
    // was loaded. It is stored only once the load has succeeded.
    const int64_t time = g_pFullFileSystem->GetFileTime(path);
    if (!LoadFromText(buffer.View(), error)) return false;
    WarnOfUnknownTypes(path);
    m_nFileTime = time;
    SetOpenDocumentPath(this, path);
    return true;
}

void CModelDoc::WarnOfUnknownTypes(const char* path) const {
    for (const CUtlString& type : GetUnknownTypes())
        Warning("%s: this game has no nodes of the type '%s'; the model is compiled without them\n", path, type.Get());
}

bool CModelDoc::LoadFromText(std::string_view text, CUtlString* error) {
    // Shared, because the nodes and the document keep pointers into it after this function
    // returns.
    auto file = std::make_shared<CKeyValues3Context>();
    file->EnableAnnotations();
    CUtlString reason;
    // Text that doesn't parse is refused before Clear, so the document keeps its content. Any
    // later failure leaves it reset.
    if (!LoadKV3(file.get(), &reason, text, g_KV3Format_ModelDoc))
        return Fail(error, "Failed to load document kv3 data: %s", reason.Get());

    QuietScope quiet(*this);
    Clear();
    const KeyValues3& root = *file->Root();
    CModelDocExtraDataLoad extraData(root.FindMember("extra_data"));
    ModelDocLoad_t load{this, file};
    CKV3TransferLoadContext context;
    context.AddInterface(ModelDocLoad_t::kID, &load);
    context.AddInterface(IModelDocExtraDataLoad::kID, static_cast<IModelDocExtraDataLoad*>(&extraData));
    context.PushObject(&root);

    const KeyValues3* rootValue = root.FindMember("rootNode");
    context.PushMemberName("rootNode");
    CModelDocNode* node = rootValue ? CModelDocNode::LoadNewNode(*rootValue, context) : nullptr;
    context.PopMemberPath();
    CUtlString refusal;
    // After an error in the tree, AddNode isn't even tried. A refusal by AddNode is reported to
    // the context too, so that all failures meet in the block below.
    if (!node)
        context.ReportFormattedError("No root node - malformed document?");
    else if (context.m_bSuccess && !AddNode(node, &refusal, false, ADD_LOADED))
        context.ReportFormattedError("%s", refusal.Get());

    if (!context.m_bSuccess) {
        // On this path the node never became part of the document, so Reset wouldn't reach it and
        // it has to be destroyed here.
        if (node) node->DestroyDetached(true);
        Reset();
        return Fail(error, "Failed to unserialize document data from kv3 data:\n%s", context.m_ErrorText.Get());
    }
    m_pStored = {file, &root};
    EnsureRootAndSingletons();
    // The lambda gets itself as an argument in order to recurse. Parents come before their
    // children, and the index is the place among siblings, 0 for the root.
    const auto postLoad = [](auto& self, CModelDocNode& loaded, int index) -> void {
        loaded.PostLoad(index);
        for (int i = 0; i < loaded.GetChildCount(); ++i) self(self, *loaded.GetChild(i), i);
    };
    postLoad(postLoad, *m_pRoot, 0);
    CreateUndoHistories();
    return true;
}

bool CModelDoc::Serialize(KeyValues3& root, CUtlString* error) const {
    CModelDocExtraDataSave extraData;
    CKV3TransferSaveContext context;
    context.AddInterface(IModelDocExtraDataSave::kID, static_cast<IModelDocExtraDataSave*>(&extraData));
    root.SetToEmptyTable();
    context.PushObject(&root);
    KeyValues3& rootNode = *root.AddMember("rootNode");
    if (m_pRoot) m_pRoot->SaveValue(rootNode, context);
    if (!context.m_bSuccess) {
        // Leaves no half-written tree to a caller.
        root.SetToNull();
        return Fail(error, "%s", context.m_ErrorText.Get());
    }
    // Has to follow the tree, as nodes add their entries while they are saved.
    if (!extraData.m_Data.IsNull()) root.AddMember("extra_data")->CopyFrom(extraData.m_Data);
    if (!m_pStored) return true;
    for (int i = 0; i < m_pStored->GetMemberCount(); ++i) {
        const CKV3MemberName name = m_pStored->GetMemberNameWithHash(i);
        // Only members that aren't there yet are taken from the loaded file, so the "rootNode"
        // just written is never replaced by the old one.
        if (!root.FindMember(name)) root.AddMember(name)->CopyFrom(*m_pStored->GetMember(i));
    }
    if (const KV3Annotation* comments = m_pStored->GetAnnotation())
        if (KV3Annotation* own = root.GetAnnotationForWrite()) *own = *comments;
    return true;
}

bool CModelDoc::SaveToText(std::string* text, CUtlString* error) const {
    CKeyValues3Context document;
    // Needed before Serialize, which copies the stored comments into this document.
    document.EnableAnnotations();
    CUtlString reason;
    if (!Serialize(*document.Root(), &reason))
        return Fail(error, "Failed to serialize document state to kv3 data.\n%s", reason.Get());
    if (!SaveKV3(g_KV3Encoding_Text, g_KV3Format_ModelDoc, *document.Root(), &reason, text))
        return Fail(error, "Failed to save document kv3 data: %s\n", reason.Get());
    return true;
}

bool CModelDoc::SaveToFile(const char* path, CUtlString* error) {
    GetTopDocument()->FlushPendingChanges(); // links there may have changed what is here
    std::string text;
    // The text is complete before the file is touched, so a failed serialization leaves the file
    // as it was.
    if (!SaveToText(&text, error)) return false;
    CUtlBuffer buffer;
    buffer.Put(text.data(), int64_t(text.size()));
    if (!g_pFullFileSystem->WriteFile(path, nullptr, buffer)) return Fail(error, "Failed to write file: %s\n", path);
    m_nFileTime = g_pFullFileSystem->GetFileTime(path);
    SetOpenDocumentPath(this, path);
    return true;
}
