// Texture sources: element files that name the images a texture is made from.

#include "copyrename/create.h"
#include "copyrename/elementdocument.h"
#include "datamodel/light/dmx.h"

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in KTEX file:<br>{path}<br><br>\n",
    .readFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to read KTEX file.</font><br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: KTEX File saved: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;KTEX File saved : {path}<br>\n",
    .writeFailed = "<font color = red>&nbsp;&nbsp;ERROR: Invalid KTEX Save {source}<br></font>\n",
};
// Both walks below look for this element type and this attribute, so that they meet the same
// references.
constexpr char kImageElement[] = "CDmeInputTexture", kImageName[] = "m_fileName";

class TextureDocument final : public CElementDocument {
    bool VisitReferences(CReferenceVisitor& visit) override {
        for (CDmElement* element : GetElements()) {
            if (K_stricmp_fast(element->GetTypeString(), kImageElement) != 0) continue;
            // While references are listed, the visitor records the name itself and answers
            // nothing, so the document stays as it was.
            if (std::optional<CUtlString> newName = visit(element->GetValue<CUtlSymbolLarge>(kImageName).String()))
                element->SetValue(kImageName, newName->c_str());
        }
        return true;
    }
};

class CCopyRename_KTEX final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    // Hands over two walks: TextureDocument, which can write a new name back, and the lambda,
    // which only reads the elements of a CDmxContext.
    bool FixupReferences(CReferenceVisitor& visit) override {
        return FixupElementFile(visit, kTexts, NewElementDocument<TextureDocument>, [&](const CDmxContext& file) {
            VisitDmxElements(file.GetRoot(), [&](const CDmxElement& element) {
                // The answer is dropped, so this walk can list a name or note that it would
                // change, but not rewrite it.
                if (K_stricmp_fast(element.type, kImageElement) == 0) visit(element.FindString(kImageName));
            });
        });
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateTextureSourceHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_KTEX>(origin);
}
