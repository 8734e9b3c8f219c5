// What the dialogs ask of a handler when references are to change, or may be broken.

#include "common/html.h"
#include "copyrename/elementdocument.h"
#include "copyrename/handler.h"
#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "copyrename/visitor.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"

#include <algorithm>

// For files that can't be written any more.
static bool CheckUnchanged(CCopyRename_Base& handler, const CReferenceVisitor& visit) {
    // One moved file is enough to refuse, and the error names just the first one found, children
    // before additional files. The text goes to the report of the visitor, which CanFixup points
    // at its own buffer.
    CUtlVector<CCopyRename_Base*> files = handler.GetDirectChildren();
    for (CCopyRename_Base* file : handler.GetDirectAdditionalFiles()) files.push_back(file);
    const auto moved = std::ranges::find_if(
        files, [&](const CCopyRename_Base* child) { return visit.FindMovedFile(child->m_sFileName) != nullptr; });
    if (moved == files.end()) return true;
    if (handler.IsObsoleteFormat())
        visit.m_Report.Append(FormatHtml(
            "<font color = red>ERROR: Obsolete model format, cannot be updated. %s<br></font>\n", handler.m_sFileName));
    visit.m_Report.Append(
        FormatHtml("<font color = red>&nbsp;&nbsp;ERROR: References in this %s file can't be rewritten, and "
                   "%s refers to %s.</font><br>\n",
                   handler.m_Kind.name,
                   handler.m_sFileName,
                   (*moved)->m_sFileName));
    return false;
}

// Nobody has the copy open, and it can be rewritten. The original can't be loaded once more.
static bool IsCopyOfOpenFile(const CopyRenameFileEntry_t& file) {
    // Entries that only edit the file or move it are not meant here, so they go through the full
    // check even while the file is open.
    return !file.bEditOnly && !file.bMove && IsElementFileOpen(file.sourcePath);
}

// What the request does with the file. It stays where it is when that isn't said.
static CopyRenameFileEntry_t GetEntry(CCopyRename_Base& handler, const CopyRenameRequest_t& request) {
    // The entry is looked up by handler and not by name. A handler without one gets the same
    // source and destination and is marked as edit only, so IsCopyOfOpenFile is false for it.
    if (const auto own = std::ranges::find(request.entries, &handler, &CopyRenameFileEntry_t::handler);
        own != request.entries.end())
        return *own;
    CopyRenameFileEntry_t file;
    file.sourceName = file.destinationName = handler.m_sFileName;
    file.sourcePath = file.destinationPath = handler.m_sContentPath;
    file.bEditOnly = true;
    return file;
}

// The walk fills `content` through m_pNewContent, which therefore has to be set before
// FixupReferences runs. A missing source or a failed walk gives nothing, and the report lines are
// dropped. A file that can't be rewritten skips the walk and is answered with its present bytes.
std::optional<std::string> CCopyRename_Base::GetNewContent(const CopyRenameRequest_t& request) {
    std::optional<std::string> content;
    const CopyRenameFileEntry_t file = GetEntry(*this, request);
    CBufferString lines;
    CReferenceVisitor visit(*this, request, file, lines, true);
    visit.m_pNewContent = &content;
    if (IsContentFileMissing() || (CanRewrite() && !FixupReferences(visit))) return {};
    CUtlBuffer unchanged; // images and their like are never rewritten
    if (!content && g_pFullFileSystem->ReadFile(file.sourcePath.c_str(), nullptr, unchanged))
        content = unchanged.View();
    return content;
}

// The first two answers match DoFixup, which gets by without a source file and skips the preview
// of a copy whose original is open. Messages are gathered in `lines` and reach `report` only with
// the answer false, so what a successful walk has to say is lost here.
bool CCopyRename_Base::CanFixup(const CopyRenameRequest_t& request, CBufferString& report) {
    if (IsContentFileMissing()) return true;
    const CopyRenameFileEntry_t file = GetEntry(*this, request);
    if (IsCopyOfOpenFile(file)) return true;

    CBufferString lines;
    CReferenceVisitor visit(*this, request, file, lines, true);
    const bool canRewrite = CanRewrite() ? FixupReferences(visit) : CheckUnchanged(*this, visit);
    // What a scene names is for its models to follow.
    if (canRewrite && (!m_bListingFailed || IsDCCFile())) return true;
    // The walk worked now, but the listing before it had failed, so the known children are old
    // ones or guesses from the text. The set of files in the request may be wrong for that reason,
    // and the answer is false although the file can be read.
    if (canRewrite)
        lines.Append(
            FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: %s couldn't be read before. Now it can, so try again.</font>"
                       "<br>\n",
                       m_sFileName));
    report.Append(lines);
    return false;
}

// The returns before the walk leave `hasChanged` untouched, so a caller must give it a value
// first. After the walk it is set even when the result is false.
bool CCopyRename_Base::DoFixup(const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& file,
                               CBufferString& report, bool* hasChanged) {
    if (IsContentFileMissing()) {
        report.Append(
            FormatHtml("<font color = yellow>&nbsp;&nbsp; WARNING: Asset content file does not exist %s<br></font>\n",
                       m_sFileName));
        return true;
    }
    // Such a file is never walked. CanFixup compares its children with the moved files instead and
    // reports only a conflict.
    if (!CanRewrite()) return CanFixup(request, report);
    if (!request.bExecute && IsCopyOfOpenFile(file)) return true;
    CReferenceVisitor visit(*this, request, file, report);
    const bool isDone = FixupReferences(visit);
    if (hasChanged) *hasChanged = visit.HasChanges();
    return isDone;
}

// The list is empty until a model has listed the materials, whoever the parents are. It relies on
// m_Parents, so UpdateParentLinks has to run first.
CUtlVector<CCopyRename_Base*> CCopyRename_Base::GetViewersOfMaterials() const {
    CUtlVector<CCopyRename_Base*> viewers;
    if (m_bMaterialsListed)
        for (CCopyRename_Base* parent : m_Parents)
            if (parent->m_Kind.isMaterialOrModel || parent->m_Kind.isModelPrefab) viewers.push_back(parent);
    return viewers;
}

// Keeps those direct children whose originals are in the request and are to be moved. Kept
// children lose their own children, so a walk from here ends after one step.
void CCopyRename_Base::PruneToMovedChildren(const HandlerVisitSet& requestHandlers) {
    m_nFileAction = FileOp::RemapReferences;
    // The request may come from another handler map than this file, and the set holds pointers.
    // Children of a different map are therefore translated by name into the map of the request.
    // With an empty set nothing is contained, and all children go.
    const CCopyRename_HandlerMap& originals =
        requestHandlers.empty() ? m_Handlers : (*requestHandlers.begin())->m_Handlers;
    HandlerList moved;
    for (CCopyRename_Base* child : GetDirectChildren()) {
        const CCopyRename_Base* original =
            &child->m_Handlers == &originals ? child : originals.FindHandler(child->m_sFileName);
        // FindHandler may have answered null. The set doesn't contain that, so the test stops
        // before `original` is used.
        if (!requestHandlers.contains(original) || original->GetFileAction() != FileOp::Move) continue;
        child->m_nFileAction = FileOp::RemapReferences;
        std::lock_guard lock(child->m_Mutex);
        child->m_Children.RemoveAll();
        moved.Add(child);
    }
    // The lock of each child ended with its turn of the loop, which keeps the rule that two
    // handlers are never locked together.
    std::lock_guard lock(m_Mutex);
    m_Children = std::move(moved);
}

// --- Broken references ---

namespace {

// Textures and materials that some files name on purpose although nobody has them.
constexpr std::string_view kIgnoredReferences[] = {"materials/dev/fow_drifts_00.ktex",
                                                   "materials/dev/fow_clouds_00.ktex",
                                                   "materials/tools/tools",
                                                   "/sky_trel_000.kmat"};
// Both parts must occur: "materials/paint_wear.psd" is ignored in "a.kmat" but not in "a.kmdl".
// The pair with "/" covers every reference with a folder in files below maps/personal.
constexpr struct {
    std::string_view reference, file; // parts of the names
} kIgnoredPairs[] = {{"/", "maps/personal"},
                     {"paint_wear.psd", ".kmat"},
                     {"gun_grunge.psd", ".kmat"},
                     {"dev/reflectivity_30.kmat", ".kmap"}};

bool Contains(TextView text, TextView part) { return K_stristr_fast(text, part) != std::string::npos; }

// One game keeps copies of materials below its models.
bool TrelSpecialException(const std::string& reference, const CUtlVector<CCopyRename_Base*>& handlers) {
    // Only the last part of the name counts: "materials/a/x.kmat" is accepted when a handler of
    // the mod "trel" is called "models/materials/b/x.kmat".
    const std::string name = K_UnqualifiedFileName(reference);
    for (const CCopyRename_Base* handler : handlers) {
        if (K_stricmp_fast(handler->m_sModName, "trel") != 0 || !Contains(handler->m_sFileName, "models/materials") ||
            K_stricmp_fast(K_UnqualifiedFileName(handler->m_sFileName), name) != 0)
            continue;
        Msg("ZURE TrelSpecialException %s in %s\n", handler->m_sFileName.c_str(), reference.c_str());
        return true;
    }
    return false;
}

} // namespace

bool CCopyRename_Base::IsIgnoredReference(TextView reference) const {
    return std::ranges::any_of(kIgnoredReferences, [&](auto part) { return Contains(reference, part); }) ||
           std::ranges::any_of(kIgnoredPairs, [&](auto& pair) {
               return Contains(reference, pair.reference) && Contains(m_sFileName, pair.file);
           });
}

// Optional children don't count, and neither do those whose kind is still unset. The first match
// ends the search.
CCopyRename_Base* CCopyRename_Base::FindBrokenPrefabChild() const {
    for (CCopyRename_Base* child : GetDirectChildren())
        if (HasExtension("kmdl_prefab ksubgrph kmat_prefab kmap", GetFileExtension(child->m_sFileName)) &&
            child->m_nReferenceKind == EReferenceKind::Required && child->IsContentFileMissing())
            return child;
    return nullptr;
}

// Compares what the asset system knows with what the handlers found. The length is tested only on
// entry, so text of 511 characters still gets one whole block more. An obsolete format or a broken
// prefab is reported alone, because the comparison would add little to it.
void CCopyRename_Base::AppendBrokenReferences(CUtlString& out) {
    constexpr size_t kLongEnough = 512;
    constexpr int kListed = 5;
    if (out.size() >= kLongEnough) return;
    if (IsObsoleteFormat()) {
        out += m_sFileName + " IS NOT SUPPORTED - OBSOLETE MODEL FORMAT\n\n";
        return;
    }
    if (const CCopyRename_Base* prefab = FindBrokenPrefabChild()) {
        out += m_sFileName + " HAS BROKEN PREFAB REFERENCES: " + prefab->m_sFileName + "\n\n";
        return;
    }
    const IAsset* asset = g_pAssetSystem->FindAsset(m_sFileName.c_str());
    if (!asset || IsContentFileMissing()) return;

    const HandlerList children = GetChildren();
    const CUtlVector<CCopyRename_Base*> handlers(children.begin(), children.end());
    // Holds the names of everything GetChildren collects, not just direct children, so a reference
    // that is reached through another file counts as found.
    std::unordered_set<std::string> found;
    for (const CCopyRename_Base* child : handlers) found.insert(child->m_sFileName);
    if (const CUtlVector<SceneMaterial_t>* materials = GetMaterialList()) // the models that use the scene follow these
        for (const SceneMaterial_t& material : *materials) found.insert(material.name);

    int missing = 0;
    std::string details;
    // A null reference gets a name that no file has, so it is reported as well. With seven
    // missing, five are listed and the closing line stands for the other two.
    const auto check = [&](const IAsset* reference, bool mayBeCopy) {
        const std::string name = reference ? reference->GetName() : "<NULL ASSET>.null";
        if (name.empty() || found.contains(name) || IsIgnoredReference(name)) return;
        if (mayBeCopy && TrelSpecialException(name, handlers)) return;
        if (++missing <= kListed) details += "REF NOT FOUND: " + name + "\n";
    };
    CUtlVector<IAsset*> references, sources, weak;
    asset->GetReferences(&references);
    for (const IAsset* reference : references) check(reference, false);
    // A map that names files without loading them is made from more than its document says.
    if (Contains(m_sFileName, ".kmap")) asset->GetWeakReferences(&weak);
    // Extra references are checked only when there are no weak ones. `weak` stays empty for
    // anything but a map, and its entries are not checked themselves. Only here may a copy below
    // the models stand in for a reference.
    asset->GetExtraReferences(&sources);
    if (weak.empty())
        for (const IAsset* source : sources) check(source, true);

    if (missing == 0) return;
    out += m_sFileName + "\n" + details;
    if (missing > kListed) out += "PLUS ADDITIONAL REFERENCES NOT LISTED HERE\n";
    out += "\n";
}
