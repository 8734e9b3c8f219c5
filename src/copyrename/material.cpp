// Materials: key-value texts, in which only the values that name files are ever touched.

#include "common/html.h"
#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/shaderdefaults.h"
#include "morv0/keyvalues.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in KV1 file:<br>&nbsp;&nbsp;{path}<br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: File saved KV1: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;File saved KV1: {path}<br>\n",
};

// Blocks that hold references. Others hold expressions and the like.
constexpr std::string_view kBlocks[] = {"ToolAttributes", "MaterialLayers"};

// Parts of the names of textures that every material may name, whether anybody has them or not.
constexpr std::string_view kDefaultTextures[] = {"default/default_normal.",
                                                 "default/default_gloss.",
                                                 "default/default_metal.",
                                                 "default/default_ao.",
                                                 "default/default_trans.",
                                                 "default/default_refl.",
                                                 "default/default_blend.",
                                                 "default/default_colorwarp3d_z"};

bool Contains(const auto& names, std::string_view name) {
    return std::ranges::any_of(names, [&](std::string_view other) { return K_stricmp_fast(name, other) == 0; });
}
// Unlike Contains, which wants the whole name, this is true when one of the parts stands anywhere
// in the text. Both ignore case.
bool ContainsPart(const auto& parts, std::string_view text) {
    return std::ranges::any_of(parts, [&](std::string_view part) { return K_stristr_fast(text, part) != text.npos; });
}

class CCopyRename_Material final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override;
    bool IsIgnoredReference(TextView reference) const override;
    void CopySettingsFrom(const CCopyRename_Base& other) override;

private:
    void FixupBlock(CReferenceVisitor& visit, KeyValues& block, bool isInside);
    void FixupValue(CReferenceVisitor& visit, KeyValues& key);

    const std::vector<std::string>* m_pShaderDefaults = nullptr; // null until the references were listed
};

// Parses the text, shows the values to the visitor and, unless it is only listing, writes the tree
// back into `content`. When parsing or writing fails, the reason goes to `error` and the result is
// false.
bool CCopyRename_Material::FixupReferences(CReferenceVisitor& visit) {
    return FixupFile(visit, kTexts, [&](std::string& content, CBufferString& error) {
        KeyValues file("");
        CUtlString reason;
        if (!file.LoadFromBuffer(visit.GetPath(), content, &reason)) {
            error.Append(FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: Failed to load kv1: %s.</font><br>\n", reason));
            return false;
        }
        for (KeyValues& material : file.SubKeys()) FixupBlock(visit, material, false);
        if (visit.IsListing()) {
            // The shader is that of the first block alone. The list isn't owned here;
            // IsIgnoredReference reads it later. A file without blocks leaves the pointer as it
            // was.
            if (!file.SubKeys().empty())
                m_pShaderDefaults = &GetShaderDefaultTextures(file.SubKeys().front().GetString("shader"));
            // Listing ends before UpdateText, so what FixupValue set in the tree is dropped with
            // it and `content` stays the same.
            return true;
        }
        if (file.UpdateText(&content, &reason)) return true;
        error.Append(FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: Failed to save kv1: %s.</font><br>\n", reason));
        return false;
    });
}

// `isInside`: the block lies in one of kBlocks, such as a layer does.
void CCopyRename_Material::FixupBlock(CReferenceVisitor& visit, KeyValues& block, bool isInside) {
    // Values directly in a material are looked at whatever their key. Of its blocks only those in
    // kBlocks are entered, but below them every block is, since a layer may have any name.
    for (KeyValues& key : block.SubKeys()) {
        if (!key.IsBlock())
            FixupValue(visit, key);
        else if (isInside || Contains(kBlocks, key.GetName()))
            FixupBlock(visit, key, true);
    }
}

void CCopyRename_Material::FixupValue(CReferenceVisitor& visit, KeyValues& key) {
    std::string value = key.GetString();
    const std::string extension = GetFileExtension(value);
    const bool isTextureSheet = HasExtension("rect", extension);
    // Numbers, expressions and other values without a known extension leave here untouched.
    if (!isTextureSheet && !IsHandledExtension(extension)) return;

    // Texture sheets go to the visitor as source files, and by that way even if "rect" is no
    // handled extension.
    const std::optional<CUtlString> newName = isTextureSheet ? visit.VisitSourceFile(value) : visit(value);
    // The slashes are put right after the visitor saw the value as written. A reference that keeps
    // its name may therefore still change in the text.
    FixSlashes(value);
    key.SetString("", newName ? std::string_view(*newName) : value);
}

// Adds the default textures to what the base ignores. A name matches when it contains one of the
// listed parts, so folders before the part and the extension after it don't matter.
bool CCopyRename_Material::IsIgnoredReference(TextView reference) const {
    if (CCopyRename_Base::IsIgnoredReference(reference)) return true;
    std::string name(reference);
    // Counts down so that the longer number is found first. "default/default_normal_mip12.tga"
    // loses "_mip12" and then contains "default/default_normal."; counting up, "_mip1" would go
    // first and leave "default_normal2.tga", which matches nothing. One such part at most is
    // removed.
    for (int mip = 32; mip > 0; --mip) {
        const std::string part = "_mip" + std::to_string(mip);
        const size_t position = K_stristr_fast(name, part);
        if (position == std::string::npos) continue;
        name.erase(position, part.size());
        break;
    }
    // Before the references were listed, only the textures common to all materials count.
    return ContainsPart(kDefaultTextures, name) || (m_pShaderDefaults && ContainsPart(*m_pShaderDefaults, name));
}

// The copy shares the list of defaults by pointer, and so ignores the same references without
// having listed its own. From a handler of another kind only the base settings are taken.
void CCopyRename_Material::CopySettingsFrom(const CCopyRename_Base& other) {
    CCopyRename_Base::CopySettingsFrom(other);
    if (const auto* material = dynamic_cast<const CCopyRename_Material*>(&other))
        m_pShaderDefaults = material->m_pShaderDefaults;
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateMaterialHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Material>(origin);
}
