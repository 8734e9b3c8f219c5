// Particle systems, smart props, data definitions and post-processing: documents whose texts name other files.

#include "common/html.h"
#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/kv3walk.h"
#include "copyrename/names.h"

namespace {

// The rules for one type of document. One handler class serves them all and asks these members
// instead of having subclasses. Handlers keep a reference to their kind, so it must outlive them,
// as the constants below do.
struct KV3FileKind_t {
    const KV3ID_t& format;
    FixupTexts_t texts;
    // Every text with an extension is a reference, and not only those of known files.
    bool anyExtension = false;
    // Members with this name hold the references, and only they do.
    std::string_view onlyMember = {};
    // The file can do without what this member names.
    std::string_view optionalMember = {};
    // Some texts name files of the user interface in its own way.
    bool hasInterfaceNames = false;
    // Names in these members may lack their extension.
    struct TypedMember {
        std::string_view name, extension;
    };
    // A view only: the rows must live as long as the kind, which is why they are in a constexpr
    // array of their own.
    std::span<const TypedMember> typedMembers = {};
};

constexpr FixupTexts_t Texts(const char* begin, const char* convertFailed = FixupTexts_t().convertFailed) {
    return {.begin = begin,
            .convertFailed = convertFailed,
            .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: File saved KV3: {path} <br></font>\n",
            .saved = "&nbsp;&nbsp;File saved KV3: {path}<br>\n"};
}
constexpr KV3FileKind_t kParticleSystem{.format = g_KV3Format_ParticleSystem,
                                        .texts =
                                            Texts("&nbsp;&nbsp;Fixing up references in KPCF file:<br>{path}<br><br>\n"),
                                        .anyExtension = true,
                                        .optionalMember = "m_previewModel"};
// With these rows "models/a" in m_sModelName is looked up as "models/a.kmdl".
constexpr KV3FileKind_t::TypedMember kSmartPropMembers[] = {{"m_sSmartProp", ".ksmart"}, {"m_sModelName", ".kmdl"}};
constexpr KV3FileKind_t kSmartProp{.format = g_KV3Format_SmartProp,
                                   .texts =
                                       Texts("&nbsp;&nbsp;Fixing up references in KSMART file:<br>{path}<br><br>\n"),
                                   .typedMembers = kSmartPropMembers};
constexpr KV3FileKind_t kDataDefinition{
    .format = g_KV3Format_Generic,
    .texts = Texts("&nbsp;&nbsp;Fixing up references in KDATA file:<br>{path}<br><br>\n"),
    .hasInterfaceNames = true};
constexpr KV3FileKind_t kPostProcess{
    .format = g_KV3Format_Generic,
    .texts = Texts("&nbsp;&nbsp;Fixing up references in KPOST file:<br>{path}<br><br>\n",
                   "<font color=red>&nbsp;&nbsp;ERROR: Failed to save kv3 to buffer: {reason}.</font><br>\n"),
    .onlyMember = "m_fileName"};

// --- Names of the user interface ---

struct Spelling {
    std::string_view prefix, extension;
};
struct InterfaceName {
    Spelling text, file; // how a text names the file, and how it is called
};
// The first row whose prefix fits wins, so the longer prefix must come first: "orrelane/images/"
// also begins with "orrelane/", and in the other order it would never be turned back into
// {images}.
constexpr InterfaceName kInterfaceNames[] = {
    {{"file://{images}/", ".svg"}, {"orrelane/images/", ".ksvg"}},
    {{"file://{resources}/", ".svg"}, {"orrelane/", ".ksvg"}},
};

std::string Respell(std::string_view name, Spelling InterfaceName::*from, Spelling InterfaceName::*to) {
    for (const InterfaceName& row : kInterfaceNames) {
        const Spelling &old = row.*from, &wanted = row.*to;
        if (!StartsWithNoCase(name, old.prefix)) continue;
        std::string result = std::string(wanted.prefix).append(name.substr(old.prefix.size()));
        if (EndsWithNoCase(result, old.extension))
            result.replace(result.size() - old.extension.size(), std::string::npos, wanted.extension);
        return result;
    }
    return std::string(name);
}

// --- Handler ---

class CCopyRename_KV3File final : public CCopyRename_Base {
public:
    CCopyRename_KV3File(const HandlerOrigin_t& origin, const KV3FileKind_t& kind)
        : CCopyRename_Base(origin), m_Document(kind) {}
    bool FixupReferences(CReferenceVisitor& visit) override;

private:
    void FixupText(CReferenceVisitor& visit, KeyValues3& text, std::string_view member) const;

    const KV3FileKind_t& m_Document;
};

bool CCopyRename_KV3File::FixupReferences(CReferenceVisitor& visit) {
    return FixupKV3File(visit, m_Document.texts, m_Document.format, [&](KeyValues3& root) {
        VisitKV3Strings(root, [&](KeyValues3& text, const char* member) { FixupText(visit, text, member); });
    });
}

// The kinds of text are tried from the narrowest rule to the widest, and the first two return
// early. `visit` answers with a new name or with nothing, and the document is only written to when
// there is a name.
void CCopyRename_KV3File::FixupText(CReferenceVisitor& visit, KeyValues3& text, std::string_view member) const {
    const KV3SpecificType type = text.GetSpecificType();
    // A copy, since an extension may be appended to it below while the document keeps its text.
    CUtlString old = text.GetString();
    if (!m_Document.onlyMember.empty()) {
        // Elements of an array come with "" as their member, so they never match here, even inside
        // a member of that name.
        if (K_stricmp_fast(member, m_Document.onlyMember) != 0) return;
        if (const std::optional<CUtlString> newName = visit(old)) text.SetString(*newName);
        return;
    }
    if (type == KV3SpecificType::Orrelane && m_Document.hasInterfaceNames) {
        // The visitor gets the name of the file, and its answer is spelled back the way the
        // interface wants it. Passing the type on keeps the text marked as Orrelane.
        if (const std::optional<CUtlString> newName = visit(Respell(old, &InterfaceName::text, &InterfaceName::file)))
            text.SetString(Respell(*newName, &InterfaceName::file, &InterfaceName::text), type);
        return;
    }
    const bool isMarked = type == KV3SpecificType::Resource || type == KV3SpecificType::ResourceName;
    // An empty text must stay empty: with an extension appended it would look like a reference to
    // a file called ".kmdl".
    if (!old.IsEmpty() && GetFileExtension(old).empty())
        for (const auto& [name, extension] : m_Document.typedMembers)
            if (K_stricmp_fast(member, name) == 0) old += std::string(extension);
    const std::string extension = GetFileExtension(GetSourceName(old));
    // A marked text is a reference whatever it looks like. An unmarked one needs an extension, and
    // unless the kind accepts any, it must be one that has a handler; this keeps ordinary words
    // and labels out.
    if (!isMarked && (extension.empty() || !(m_Document.anyExtension || IsHandledExtension(extension)))) return;
    // The test for an empty rule is needed, because array elements have the member name "" and
    // would otherwise all count as optional in kinds without such a member.
    const bool isOptional =
        !m_Document.optionalMember.empty() && K_stricmp_fast(member, m_Document.optionalMember) == 0;
    const std::optional<CUtlString> newName = visit(old, isOptional);
    if (!newName) return;
    visit.m_Report.Append(FormatHtml(" - Fixed-up reference: '%s' -> '%s'<br>\n", NormalizeFileName(old), *newName));
    // Resource and ResourceName keep their mark, so the text is recognised as a reference the next
    // time, too.
    text.SetString(*newName, isMarked ? type : KV3SpecificType::String);
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateParticleSystemHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_KV3File>(origin, kParticleSystem);
}
std::unique_ptr<CCopyRename_Base> CreateSmartPropHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_KV3File>(origin, kSmartProp);
}
std::unique_ptr<CCopyRename_Base> CreateDataDefinitionHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_KV3File>(origin, kDataDefinition);
}
std::unique_ptr<CCopyRename_Base> CreatePostProcessHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_KV3File>(origin, kPostProcess);
}
