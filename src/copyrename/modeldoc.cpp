// Models. Their texts tell at once which files they name. What materials come with their meshes is known when the scene
// files are loaded.

#include "copyrename/assetscache.h"
#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/handlermap.h"
#include "copyrename/kv3walk.h"
#include "copyrename/movedmaterials.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .readFailed = "<font color = red>ERROR: Cannot read Modeldoc file {source}<br></font>\n",
    .loadFailed = "{reason}<br>\n<font color = red>ERROR: Invalid Modeldoc data {source}<br></font>\n",
    .convertFailed = "<font color = red>&nbsp;&nbsp;ERROR: Failed to save KMDL file {path}<br></font>\n{reason}<br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: KMDL File saved: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;KMDL File saved: {path}<br>\n",
    .writeFailed = "<font color = red>&nbsp;&nbsp;ERROR: Failed to save KMDL file {path}<br></font>\n",
};

// Ignores case, as the comparisons of keys below do.
bool IsClass(const KeyValues3& table, TextView name) {
    return K_stricmp_fast(table.GetMemberString("_class"), name) == 0;
}

// For people, and may end in a name.
bool IsNote(const char* key) { return K_stricmp_fast(key, "note") == 0; }

// Valid only during the visit: `text` refers to the node in the document, so that a rewriting
// caller can set it in place. `name` is the normalised form and may have an extension that the
// text lacks.
struct Reference {
    KeyValues3& text;
    std::string name; // of the file
    bool isOptional;  // the model can do without it
    bool isKnownKind; // else the text means a file only when there is one of that name
};
using VisitReferenceFn = std::function<void(const Reference& reference)>;

// Events name particle effects, often without their extension.
void VisitEventKeys(KeyValues3& keys, bool isOptional, const VisitReferenceFn& visit) {
    VisitKV3Strings(keys, [&](KeyValues3& text, const char* key) {
        const auto contains = [&](TextView part) { return K_stristr_fast(key, part) != std::string::npos; };
        std::string name = NormalizeFileName(text.GetString());
        // Only keys with "name" in them count, and those with "FeEffectName" are left out although
        // they have it too.
        if (name.empty() || !contains("name") || contains("FeEffectName")) return;
        // "particles/smoke" is looked up as "particles/smoke.kpcf". A name that has another
        // extension keeps it, and is passed on only if that is a handled one.
        if (GetFileExtension(name).empty()) name = SetExtension(name, "kpcf");
        if (IsHandledExtension(GetFileExtension(name))) visit({text, name, isOptional, true});
    });
}

// The other names in texture generators are those of files that they write.
void VisitGeneratorInputs(KeyValues3& generators, bool isOptional, const VisitReferenceFn& visit) {
    VisitKV3Strings(generators, [&](KeyValues3& text, const char* key) {
        const std::string name = NormalizeFileName(text.GetString());
        if (!name.empty() && (!K_stricmp_fast(key, "ao_map") || !K_stricmp_fast(key, "normal_map")))
            visit({text, name, isOptional, true});
    });
}

// Walks the tree and hands each text that may name a file to `visit`. `isOptional` holds for the
// whole walk, so a table that changes it, or that needs its members treated differently, is walked
// here by recursion and answers false to keep the outer walk out of it.
void VisitReferences(KeyValues3& value, bool isOptional, const MaterialRemapSet& defaultRemaps,
                     const VisitReferenceFn& visit) {
    const auto visitText = [&](KeyValues3& text, const char* key) {
        if (IsNote(key)) return;
        const std::string name = NormalizeFileName(text.GetString());
        const KV3SpecificType type = text.GetSpecificType();
        // Texts marked as resources count even without an extension. Unmarked ones need one, and
        // if its kind isn't handled, isKnownKind is false and ListTexts first looks for the file.
        const bool isMarked = type == KV3SpecificType::Resource || type == KV3SpecificType::ResourceName;
        const std::string extension = GetFileExtension(name);
        if (!name.empty() && (isMarked || !extension.empty()))
            visit({text, name, isOptional, isMarked || IsHandledExtension(extension)});
    };
    VisitKV3Strings(value, visitText, [&](KeyValues3& table) {
        // Nothing below such a table is taken for a reference.
        if (IsClass(table, "AnimOrder")) return false;
        if (IsClass(table, "TextureGeneratorList")) return VisitGeneratorInputs(table, isOptional, visit), false;
        // Being disabled is inherited: whatever lies in a disabled table is optional, even if an
        // inner table isn't disabled itself.
        const bool isDisabled = isOptional || table.GetMemberBool("disabled");
        if (IsClass(table, "AnimEvent")) {
            if (KeyValues3* keys = table.FindMember("event_keys")) VisitEventKeys(*keys, isDisabled, visit);
            return false;
        }
        // What these replace are names in meshes, which stay. Skins replace what the model shows by default, too.
        const bool isSkin = IsClass(table, "MaterialGroup");
        const bool replacesNames =
            isSkin || IsClass(table, "ReplaceMeshMaterials") || IsClass(table, "DefaultMaterialGroup");
        // An ordinary table with the same state as its surroundings needs no walk of its own.
        if (isDisabled == isOptional && !replacesNames) return true;
        for (int i = 0; i < table.GetMemberCount(); ++i) {
            KeyValues3& member = *table.GetMember(i);
            if (IsNote(table.GetMemberName(i))) continue;
            if (!replacesNames || K_stricmp_fast(table.GetMemberName(i), "remaps") != 0)
                VisitReferences(member, isDisabled, defaultRemaps, visit);
            else
                for (int row = 0; row < member.GetArrayElementCount(); ++row) {
                    KeyValues3& remap = *member.GetArrayElement(row);
                    KeyValues3 *from = remap.FindMember("from"), *to = remap.FindMember("to");
                    // The "from" of a skin counts as a file only where the default remaps don't
                    // replace that name; where they do, it is a name in a mesh. In the other two
                    // classes "from" is never visited, while "to" is in all three.
                    if (isSkin && from && !defaultRemaps.IsReplaced(NormalizeFileName(from->GetString())))
                        VisitReferences(*from, isDisabled, defaultRemaps, visit);
                    if (to) VisitReferences(*to, isDisabled, defaultRemaps, visit);
                }
        }
        return false;
    });
}

// Listing takes up to two passes. The first parses the text and keeps the document if scenes or
// prefabs can add materials; the second runs on the kept document once those are listed, and drops
// it. Rewriting comes later and relies on the materials gathered there.
class CCopyRename_Modeldoc final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;

    // Such a file loads only as generic KV3. Its references are still listed, but it can't be
    // rewritten.
    bool IsObsoleteFormat() const override { return m_bObsoleteFormat; }
    bool CanRewrite() const override { return !m_bObsoleteFormat; }

    bool Load() override {
        if (!CCopyRename_Base::Load()) return false;
        // No document was kept, so the first pass has found everything and there is nothing to
        // wait for.
        if (!m_pDocument) return true;
        m_bMainThreadLoadPending = true;
        m_Handlers.WaitForMainThread(this);
        return true;
    }

    // Not all children: models may name each other, and so may prefabs.
    bool IsReadyForMainThreadLoad() const override {
        // A scene that failed doesn't matter here, only the state that it has reached;
        // ListLostMaterials looks at failures afterwards.
        bool isReady = std::ranges::all_of(GetDirectChildren(), [](const CCopyRename_Base* child) {
            return !child->IsDCCFile() || child->m_nState >= ECopyRenameState::Listed;
        });
        if (isReady && IsMaterialOrModel())
            VisitPrefabs(m_Handlers, m_Materials.prefabs, [&](const CCopyRename_Base& prefab, bool) {
                // A prefab that is a model answers null until its own second pass is over, so this
                // model waits for it. Prefabs of other kinds have no such materials and hold
                // nothing up.
                isReady &= prefab.GetModelMaterials() || !IsModel(prefab);
            });
        return isReady;
    }

    // The document is there from before its state tells that it is read until the scenes are listed, too.
    const ModelMaterials_t* GetModelMaterials() const override {
        return m_nState >= ECopyRenameState::Listed && !m_pDocument ? &m_Materials : nullptr;
    }

    bool FixupReferences(CReferenceVisitor& visit) override {
        // The check for lost materials comes first, so that a model which can't be renamed
        // correctly is not written at all.
        if (!visit.IsListing())
            return CheckLostMaterials(visit) &&
                   FixupKV3File(visit, kTexts, g_KV3Format_ModelDoc, [&](KeyValues3& root) {
                       // Taken from the document before the steps below change it, since they and
                       // the final walk need to know which names were replaced by default.
                       MaterialRemapSet defaultRemaps = ListDefaultRemaps(root);
                       defaultRemaps.Add(m_Materials.defaultRemap); // with those of prefabs
                       NameFilesInSkins(visit, root, defaultRemaps, m_Materials.materials);
                       ReplaceRenamedMaterials(visit, root, defaultRemaps);
                       if (IsMaterialOrModel()) NameFileMeshMaterials(visit, root, m_Materials.materials);
                       VisitReferences(root, false, defaultRemaps, [&](const Reference& reference) {
                           // The text keeps its specific type, for a resource set as a plain
                           // string would lose its mark.
                           if (const std::optional<CUtlString> newName = visit(reference.name))
                               reference.text.SetString(*newName, reference.text.GetSpecificType());
                       });
                   });
        if (!m_pDocument)
            return FixupFile(
                visit, kTexts, [&](std::string& content, CBufferString&) { return ReadDocument(content); });
        // The second pass. The order matters: the materials of the meshes must be children before
        // ListLostMaterials asks which ones nobody names, and GetModelMaterials answers null until
        // the document is gone.
        ListTexts(*m_pDocument->Root());
        ListFileMeshMaterials(*this, *m_pDocument->Root(), m_Materials);
        m_pDocument.reset();
        ListLostMaterials();
        return true;
    }

    // The document is not copied; it serves only the listing of the handler that read it.
    void CopySettingsFrom(const CCopyRename_Base& other) override {
        CCopyRename_Base::CopySettingsFrom(other);
        if (const auto* model = dynamic_cast<const CCopyRename_Modeldoc*>(&other)) {
            m_bObsoleteFormat = model->m_bObsoleteFormat;
            m_Materials = model->m_Materials;
            m_LostMaterials = model->m_LostMaterials;
        }
    }

    // With the source files of its scenes.
    void CollectAdditionalFiles(HandlerList& out, HandlerVisitSet& visited) override {
        // Models may name each other, and `visited` ends the recursion when it comes back to one.
        if (visited.contains(this)) return;
        CCopyRename_Base::CollectAdditionalFiles(out, visited);
        for (CCopyRename_Base* child : GetDirectChildren())
            if (child->IsDCCFile() || IsModel(*child)) child->CollectAdditionalFiles(out, visited);
    }

private:
    static bool IsModel(const CCopyRename_Base& file) {
        return HasExtension("kmdl kmdl_prefab", GetFileExtension(file.m_sFileName));
    }

    // Keeps the document when there will be more to list.
    bool ReadDocument(std::string_view content) {
        auto document = std::make_unique<CKeyValues3Context>();
        // The model format is tried first, then the generic one. If both fail, the return clears
        // the flag as well, so that a broken file doesn't pass for an obsolete one.
        m_bObsoleteFormat = !LoadKV3(document.get(), nullptr, content, g_KV3Format_ModelDoc, m_sContentPath);
        if (m_bObsoleteFormat && !LoadKV3(document.get(), nullptr, content, g_KV3Format_Generic, m_sContentPath))
            return m_bObsoleteFormat = false;
        ListTexts(*document->Root());
        m_Materials = {};
        m_Materials.prefabs = ListPrefabs(*document->Root());
        // Right only after ListTexts, which adds the scenes as children.
        const bool hasScenes = std::ranges::any_of(GetDirectChildren(), &CCopyRename_Base::IsDCCFile);
        // Prefabs keep the document even without scenes of their own. An obsolete file never does,
        // and so gets no second pass.
        if (!m_bObsoleteFormat && (hasScenes || !m_Materials.prefabs.empty() || !IsMaterialOrModel()))
            m_pDocument = std::move(document);
        return true;
    }

    void ListTexts(KeyValues3& root) {
        VisitReferences(root, false, ListDefaultRemaps(root), [&](const Reference& reference) {
            // Files of known kinds become children whether they exist or not. Other texts with a
            // dot, such as "v1.5", do so only if there is such a file.
            if (reference.isKnownKind || FindContentFile(reference.name))
                AddChildReference(reference.name,
                                  reference.isOptional ? EReferenceKind::Optional : EReferenceKind::Required);
        });
    }

    static bool HasUnreadableScene(const CCopyRename_Base& file) {
        return std::ranges::any_of(file.GetDirectChildren(), [](const CCopyRename_Base* child) {
            return child->IsDCCFile() && child->m_bListingFailed;
        });
    }

    // While a scene can't be read, nobody knows which of its names are those of the materials that the model had. The
    // same goes for a prefab.
    void ListLostMaterials() {
        // Emptied first, so that nothing stays from an earlier listing when all scenes can be read
        // this time.
        m_LostMaterials.RemoveAll();
        if (!IsMaterialOrModel()) return;
        bool areLost = HasUnreadableScene(*this);
        VisitPrefabs(m_Handlers, m_Materials.prefabs, [&](const CCopyRename_Base& prefab, bool) {
            areLost |= prefab.m_bListingFailed || HasUnreadableScene(prefab);
        });
        if (!areLost) return;
        const CUtlVector<CCopyRename_Base*> children = GetDirectChildren();
        // The assets cache still tells which materials the model referred to. Those that are no
        // children yet may come from the unreadable scene, so they are remembered and added as
        // optional.
        for (const CUtlString& name : GetAssetsCache().GetReferences(m_sFileName))
            if (HasExtension("kmat", GetFileExtension(name)) && !children.HasElement(m_Handlers.FindHandler(name))) {
                m_LostMaterials.push_back(name);
                AddChildReference(name, EReferenceKind::Optional);
            }
    }

    // Lost materials do no harm while they stay where they are. The first one that has moved is
    // reported and stops the rewriting, because the name to replace can't be found.
    bool CheckLostMaterials(CReferenceVisitor& visit) const {
        for (const CUtlString& name : m_LostMaterials)
            if (visit.FindMovedFile(name)) {
                visit.ReportTo(visit.m_Report,
                               "<font color = red>&nbsp;&nbsp;ERROR: A scene or prefab of {name} can't be read, and "
                               "may use {reason}.</font><br>\n",
                               name);
                return false;
            }
        return true;
    }

    std::unique_ptr<CKeyValues3Context> m_pDocument; // until the scene files are loaded
    // The first pass fills in only the prefabs, the second the rest.
    ModelMaterials_t m_Materials;
    // Names of materials that an unreadable scene or prefab may use; empty when all could be read.
    CUtlVector<CUtlString> m_LostMaterials;
    bool m_bObsoleteFormat = false;
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateModelDocHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Modeldoc>(origin);
}
