// Animation graphs and sub-graphs. All their texts that name files of known kinds are references.

#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/kv3walk.h"
#include "copyrename/names.h"

namespace {

constexpr FixupTexts_t kGraphTexts{
    .readFailed = "<font color=red>ERROR: Failed to load file {path}.</font><br>\n",
    .loadFailed = "<font color=red>ERROR: Failed to load file {path}.</font><br>\n{reason}<br>\n",
    .convertFailed = "<font color=red>ERROR: Failed to write Animgraph File {path}</font><br>\n{reason}<br>\n",
    .preview = "<font color = orange>PREVIEW: Animgraph File saved: {path} <br></font>\n",
    .saved = "Animgraph File saved: {path}<br>\n",
    .writeFailed = "<font color=red>ERROR: Failed to write Animgraph File {path}</font><br>\n",
};
constexpr FixupTexts_t kSubGraphTexts{
    .readFailed = "<font color=red>ERROR: Failed to load file {name}.</font><br>\n",
    .loadFailed = "<font color=red>ERROR: Failed to load file {name}.</font><br>\n{reason}<br>\n",
    .convertFailed = "<font color=red>ERROR: Failed to write Sub Graph  File {path}</font><br>\n{reason}<br>\n",
    .preview = "<font color = orange>PREVIEW: Sub Graph File saved: {path} <br></font>\n",
    .saved = "Sub Graph File saved: {path}<br>\n",
    .writeFailed = "<font color=red>ERROR: Failed to write Sub Graph  File {path}</font><br>\n",
};

// Goes by the extension of the file's name, not by the class of the handler. Several extensions
// are separated by spaces.
bool IsKind(const CCopyRename_Base& file, std::string_view extensions) {
    return HasExtension(extensions, GetFileExtension(file.m_sFileName));
}

// Serves both graphs and sub-graphs, which differ here in their messages and in how a parent
// collects them.
class CCopyRename_Animgraph final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override;
    void CollectChildren(HandlerList& out, HandlerVisitSet& visited) override;
};

bool CCopyRename_Animgraph::FixupReferences(CReferenceVisitor& visit) {
    const FixupTexts_t& texts = IsKind(*this, "ksubgrph") ? kSubGraphTexts : kGraphTexts;
    // The same walk serves both passes, so what is listed and what is renamed are chosen by one
    // rule: the normalized text must end in a handled extension.
    return FixupKV3File(visit, texts, g_KV3Format_AnimGraph, [&](KeyValues3& root) {
        VisitKV3Strings(root, [&](KeyValues3& text, const char*) {
            const std::string name = NormalizeFileName(text.GetString());
            if (!IsHandledExtension(GetFileExtension(name))) return;
            if (visit.IsListing())
                AddChildReference(name); // whether it is optional is for others to say
            else if (const std::optional<CUtlString> newName = visit(name))
                text.SetString(*newName, text.GetSpecificType());
        });
    });
}

// Models come with the models that they consist of, and sub-graphs with all that they refer to.
void CollectModels(CCopyRename_Base& model, HandlerList& out, HandlerVisitSet& visited) {
    // Each model is walked once, which also ends the recursion when models refer to each other in
    // a circle.
    if (!visited.insert(&model).second) return;
    // A prefab isn't added itself, but its children are still searched, so a model behind a prefab
    // is found.
    if (IsKind(model, "kmdl")) out.Add(&model);
    for (CCopyRename_Base* child : model.GetDirectChildren())
        if (IsKind(*child, "kmdl kmdl_prefab")) CollectModels(*child, out, visited);
}

void CCopyRename_Animgraph::CollectChildren(HandlerList& out, HandlerVisitSet& visited) {
    // Sub-graphs may refer to each other in a circle, or be used by several graphs. The second
    // visit ends here.
    if (!visited.insert(this).second) return;
    for (CCopyRename_Base* child : GetDirectChildren()) {
        // What a sub-graph refers to is collected before the sub-graph itself is added: for a
        // graph that names sub-graph S, which names model M, M comes into the list ahead of S. The
        // graph on which the call began isn't added by it.
        if (IsKind(*child, "ksubgrph")) child->CollectChildren(out, visited);
        if (IsKind(*child, "kmdl")) CollectModels(*child, out, visited);
        // Children of other kinds are added without a look at what they refer to.
        out.Add(child);
    }
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateAnimGraphHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Animgraph>(origin);
}
