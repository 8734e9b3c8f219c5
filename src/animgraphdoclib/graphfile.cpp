/*
 * Turns KeyValues3 text into documents and back, and registers where an open document's file is.
 * Loading parses the text, gives copied nodes keys of their own in the tree, and only then makes
 * the objects. Saving writes the objects into a tree and then restores what they remember of their
 * stored form. Errors of loading are added to a list and can come along with a usable document,
 * while saving returns false and fills one optional text.
 */
#include "animgraphdoclib/graphfile.h"

#include "common/opendocuments.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "loadcontext.h"
#include "morv0/buffer.h"

std::unique_ptr<CAnimGraphDoc_Graph> CreateAnimGraphDoc() { return std::make_unique<CAnimGraphDoc_Graph>(); }

template <class... Arguments> static bool Fail(CUtlString* error, const char* format, Arguments... arguments) {
    // Callers may pass null when they don't want the text. Returning false lets them fail in one
    // statement.
    if (error) *error = CUtlString::CreateFormatted(format, arguments...);
    return false;
}

// --- Loading --------------------------------------------------------------------------------------------

// Somebody may have copied a node in the file's text, and left its key alone.
static void GiveOwnKeys(KeyValues3& nodes, CKV3TransferLoadContext& context) {
    const int count = nodes.GetArrayElementCount();
    // Has its full size from the start, since `ids` points into it and growing would move the
    // keys.
    std::vector<AnimNodeID> keys(count);
    std::vector<std::pair<AnimID*, CUtlString>> ids;
    for (int i = 0; i < count; ++i) {
        const KeyValues3 *key = nodes.GetArrayElement(i)->FindMember("key"),
                         *node = nodes.GetArrayElement(i)->FindMember("value");
        if (key) LoadObjectValue(keys[i], *key, context);
        if (node && node->IsTable()) ids.emplace_back(&keys[i], node->GetMemberString("m_sName"));
    }
    const std::vector<AnimNodeID> former = keys;
    GiveOwnIDs(ids, context);
    for (int i = 0; i < count; ++i) {
        // Only changed keys are written. If two nodes have key 7 and one is given 12, just that
        // one's key becomes a table with m_id 12.
        if (keys[i] == former[i]) continue;
        KeyValues3& key = *nodes.GetArrayElement(i)->FindOrCreateMember("key");
        key.SetToEmptyTable();
        key.AddMember("m_id")->SetUInt(keys[i].m_id);
    }
}
static void GiveNodesOwnKeys(KeyValues3& value, CKV3TransferLoadContext& context) {
    for (int i = 0; i < value.GetMemberCount(); ++i) {
        if (value.GetMemberName(i) == std::string_view("m_nodes")) GiveOwnKeys(*value.GetMember(i), context);
        // Goes on inside of m_nodes too, since nodes can hold further nodes.
        GiveNodesOwnKeys(*value.GetMember(i), context);
    }
    KeyValues3 scratch;
    // Ends at the first element that is no table, so a long array of numbers costs a single look.
    for (int i = 0; i < value.GetArrayElementCount() && value.ReadArrayElement(i, scratch).IsTable(); ++i)
        GiveNodesOwnKeys(*value.GetArrayElement(i), context);
}

std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphFromKV3(std::string_view text, bool resolveSubGraphs,
                                                             CUtlVector<CUtlString>& errors) {
    auto file = std::make_shared<CKeyValues3Context>();
    file->EnableAnnotations();
    CUtlString error;
    if (!LoadKV3(file.get(), &error, text, g_KV3Format_AnimGraph)) {
        errors.push_back(error);
        return nullptr;
    }
    AnimGraphDocReader reader(file);
    // Must come before the objects are made, as they are read from this changed tree.
    GiveNodesOwnKeys(*file->Root(), reader.m_Context);
    auto document = LoadNewObject<CAnimGraphDoc_SubGraph>(*file->Root(), reader.m_Context);
    // Not a reason to give up: the document may exist all the same, so callers have to test the
    // pointer, not the list.
    if (!reader.m_Context.m_ErrorText.empty())
        errors.push_back(CUtlString(std::string_view(reader.m_Context.m_ErrorText)));
    if (!document) return nullptr;
    if (resolveSubGraphs) document->ResolveSubGraphs(errors);
    return document;
}

// A sub-graph that is edited by itself. Whole graphs are open anyway, with the sub-graphs inside.
struct OpenSubGraph final : CAnimGraphDoc_SubGraph {
    explicit OpenSubGraph(const CAnimGraphDoc_SubGraph& file) : CAnimGraphDoc_SubGraph(file) {
        // Registered under the address of this copy, not of the loaded object, which is dropped
        // afterwards.
        AddOpenDocument(this, [this](KeyValues3& root) { SaveAnimGraphToKV3(*this, root); });
    }
    ~OpenSubGraph() override { RemoveOpenDocument(this); }
};

std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphByName(const CUtlString& fileName, bool resolveSubGraphs,
                                                            CUtlVector<CUtlString>& errors) {
    CUtlBuffer buffer;
    if (!g_pFullFileSystem->ReadFile(fileName.Get(), nullptr, buffer)) {
        errors.push_back(CUtlString::CreateFormatted("Missing file '%s'", fileName.Get()));
        return nullptr;
    }
    std::unique_ptr<CAnimGraphDoc_SubGraph> document = LoadAnimGraphFromKV3(buffer.View(), resolveSubGraphs, errors);
    // A whole graph has registered itself in its constructor; wrapping it would also cut it down
    // to its sub-graph part.
    if (document && !dynamic_cast<CAnimGraphDoc_Graph*>(document.get()))
        document = std::make_unique<OpenSubGraph>(*document);
    // Comes after the wrapping, because the path belongs to the final address. ReadSavedIDs later
    // finds a graph's file by it.
    if (document) SetOpenDocumentPath(document.get(), fileName);
    return document;
}

// --- Saving ---------------------------------------------------------------------------------------------

bool SaveAnimGraphToKV3(const CAnimGraphDoc_SubGraph& document, KeyValues3& root, CUtlString* error) {
    StoredForms forms;
    CKV3TransferSaveContext context;
    context.AddInterface(StoredForms::kID, &forms);
    SaveObjectValue(document, true, root, context);
    if (!context.m_bSuccess) {
        // Leaves no half-written tree behind for a caller that ignores the result.
        root.SetToNull();
        return Fail(error, "KV3 save transfer failed: %s", context.m_ErrorText.Get());
    }
    AnimGraphDocReader reader;
    // Only after a complete save, since it works on the places that were noted while the objects
    // were written.
    forms.Restore(reader.m_Context);
    return true;
}

bool SaveAnimGraphFile(const CAnimGraphDoc_SubGraph* document, const CUtlString& fileName, CUtlString* error) {
    if (!document) return Fail(error, "Graph Object is null");
    CKeyValues3Context file;
    file.EnableAnnotations();
    CUtlBuffer buffer;
    CUtlString reason;
    // The document is const, so its local lists go out as they are; refreshing them is up to the
    // caller. Nothing touches the file until both conversions have succeeded.
    if (!SaveAnimGraphToKV3(*document, *file.Root(), error)) return false;
    if (!SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, *file.Root(), &reason, &buffer))
        return Fail(error, "%s", reason.Get());
    if (!g_pFullFileSystem->WriteFile(fileName.Get(), nullptr, buffer))
        return Fail(error, "Unable to write file '%s'", fileName.Get());
    // Only after the write, so a failed save leaves the former path in place.
    SetOpenDocumentPath(document, fileName);
    return true;
}
