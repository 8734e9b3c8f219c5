// Models. Their texts tell at once which files they name. What materials come with their meshes is known when the scene
// files are loaded; rewriting needs the model's own library.

#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/handlermap.h"
#include "copyrename/kv3walk.h"
#include "copyrename/modelmaterials.h"
#include "copyrename/names.h"
#include "morv0/kv3text.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .readFailed = "<font color = red>ERROR: Invalid Modeldoc data {source}<br></font>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: KMDL File saved: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;KMDL File saved: {path}<br>\n",
    .writeFailed = "<font color = red>&nbsp;&nbsp;ERROR: Failed to save KMDL file {path}<br></font>\n",
};

class CCopyRename_Modeldoc final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;

    bool IsObsoleteFormat() const override { return m_bObsoleteFormat; }
    bool CanRewrite() const override { return g_pNewModelDocument; }

    bool Load() override {
        ListReferences();
        if (!m_pDocument) return true;
        m_bMainThreadLoadPending = true;
        m_Handlers.WaitForMainThread(this);
        return true;
    }

    // Not all children: models may name each other.
    bool IsReadyForMainThreadLoad() const override {
        return std::ranges::all_of(GetDirectChildren(), [](const CCopyRename_Base* child) {
            return !child->IsDCCFile() || child->m_nState >= ECopyRenameState::Listed;
        });
    }

    bool FixupReferences(CReferenceVisitor& visit) override {
        if (!visit.IsListing()) return FixupDocument(visit, kTexts, g_pNewModelDocument);
        if (!m_pDocument)
            return FixupFile(
                visit, kTexts, [&](std::string& content, CBufferString&) { return ReadDocument(content); });
        ListKV3References(*m_pDocument->Root());
        ListFileMeshMaterials(*this, *m_pDocument->Root());
        m_pDocument.reset();
        return true;
    }

    void CopySettingsFrom(const CCopyRename_Base& other) override {
        CCopyRename_Base::CopySettingsFrom(other);
        m_bObsoleteFormat = other.IsObsoleteFormat();
    }

    // With the source files of its scenes.
    void CollectAdditionalFiles(HandlerList& out, HandlerVisitSet& visited) override {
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
        m_bObsoleteFormat = !LoadKV3(document.get(), nullptr, content, g_KV3Format_ModelDoc, m_sContentPath);
        if (m_bObsoleteFormat && !LoadKV3(document.get(), nullptr, content, g_KV3Format_Generic, m_sContentPath))
            return m_bObsoleteFormat = false;
        ListKV3References(*document->Root());
        const bool hasScenes = std::ranges::any_of(GetDirectChildren(), &CCopyRename_Base::IsDCCFile);
        if (hasScenes && !m_bObsoleteFormat && IsMaterialOrModel()) m_pDocument = std::move(document);
        return true;
    }

    void ListKV3References(KeyValues3& value) {
        const auto addText = [&](const KeyValues3& text, const char*) {
            const std::string name = NormalizeFileName(text.GetString());
            const KV3SpecificType type = text.GetSpecificType();
            const bool isReference = type == KV3SpecificType::Resource || type == KV3SpecificType::ResourceName;
            if (!name.empty() && (isReference || IsHandledExtension(GetFileExtension(name)))) AddChildReference(name);
        };
        VisitKV3Strings(value, addText, [&](KeyValues3& table) {
            const TextView type = table.GetMemberString("_class");
            if (K_stricmp_fast(type, "AnimEvent") == 0) {
                if (KeyValues3* keys = table.FindMember("event_keys")) ListEventKeyReferences(*keys);
                return false;
            }
            return K_stricmp_fast(type, "TextureGeneratorList") != 0 && K_stricmp_fast(type, "AnimOrder") != 0;
        });
    }

    // Events name particle effects, often without their extension.
    void ListEventKeyReferences(KeyValues3& keys) {
        VisitKV3Strings(keys, [&](const KeyValues3& text, const char* key) {
            const auto contains = [&](TextView part) { return K_stristr_fast(key, part) != std::string::npos; };
            std::string name = NormalizeFileName(text.GetString());
            if (name.empty() || !contains("name") || contains("FeEffectName")) return;
            if (GetFileExtension(name).empty()) name = SetExtension(name, "kpcf");
            if (IsHandledExtension(GetFileExtension(name))) AddChildReference(name);
        });
    }

    std::unique_ptr<CKeyValues3Context> m_pDocument; // until the scene files are loaded
    bool m_bObsoleteFormat = false;
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateModelDocHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Modeldoc>(origin);
}
