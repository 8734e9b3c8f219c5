// Animation graphs and sub-graphs. Their texts tell what they refer to; rewriting needs their own library.

#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/kv3walk.h"
#include "copyrename/names.h"
#include "morv0/kv3text.h"

namespace {

constexpr FixupTexts_t kGraphTexts{
    .readFailed = "<font color=red>ERROR: Failed to load file {path}.</font><br>\n",
    .preview = "<font color = orange>PREVIEW: Animgraph File saved: {path} <br></font>\n",
    .saved = "Animgraph File saved: {path}<br>\n",
    .writeFailed = "<font color=red>ERROR: Failed to write Animgraph File {path}</font><br>\n",
};
constexpr FixupTexts_t kSubGraphTexts{
    .readFailed = "<font color=red>ERROR: Failed to load file {name}.</font><br>\n",
    .preview = "<font color = orange>PREVIEW: Sub Graph File saved: {path} <br></font>\n",
    .saved = "Sub Graph File saved: {path}<br>\n",
    .writeFailed = "<font color=red>ERROR: Failed to write Sub Graph  File {path}</font><br>\n",
};

bool IsKind(const CCopyRename_Base& file, std::string_view extensions) {
    return HasExtension(extensions, GetFileExtension(file.m_sFileName));
}

class CCopyRename_Animgraph final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool CanRewrite() const override { return g_pNewAnimGraphDocument; }
    bool FixupReferences(CReferenceVisitor& visit) override;
    void CollectChildren(HandlerList& out, HandlerVisitSet& visited) override;

private:
    bool ListTexts(std::string_view content);
};

bool CCopyRename_Animgraph::FixupReferences(CReferenceVisitor& visit) {
    const FixupTexts_t& texts = IsKind(*this, "ksubgrph") ? kSubGraphTexts : kGraphTexts;
    if (!visit.IsListing()) return FixupDocument(visit, texts, g_pNewAnimGraphDocument);
    return FixupFile(visit, texts, [&](std::string& content, CBufferString&) { return ListTexts(content); });
}

bool CCopyRename_Animgraph::ListTexts(std::string_view content) {
    CKeyValues3Context document;
    if (!LoadKV3(&document, nullptr, content, g_KV3Format_AnimGraph, m_sContentPath)) return false;
    VisitKV3Strings(*document.Root(), [&](const KeyValues3& text, const char*) {
        const std::string name = NormalizeFileName(text.GetString());
        if (IsHandledExtension(GetFileExtension(name))) AddChildReference(name);
    });
    return true;
}

// Models come with the models that they consist of, and sub-graphs with all that they refer to.
void CollectModels(CCopyRename_Base& model, HandlerList& out, HandlerVisitSet& visited) {
    if (!visited.insert(&model).second) return;
    if (IsKind(model, "kmdl")) out.Add(&model);
    for (CCopyRename_Base* child : model.GetDirectChildren())
        if (IsKind(*child, "kmdl kmdl_prefab")) CollectModels(*child, out, visited);
}

void CCopyRename_Animgraph::CollectChildren(HandlerList& out, HandlerVisitSet& visited) {
    if (!visited.insert(this).second) return;
    for (CCopyRename_Base* child : GetDirectChildren()) {
        if (IsKind(*child, "ksubgrph")) child->CollectChildren(out, visited);
        if (IsKind(*child, "kmdl")) CollectModels(*child, out, visited);
        out.Add(child);
    }
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateAnimGraphHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Animgraph>(origin);
}
