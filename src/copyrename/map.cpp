// Maps. The light reader finds their references at once, on a worker thread. The map's own library, where it is there,
// knows them exactly and rewrites them; until then the bare elements do.

#include "copyrename/create.h"
#include "copyrename/elementdocument.h"
#include "copyrename/fixup.h"
#include "copyrename/names.h"
#include "datamodel/light/dmx.h"
#include "morv0/logging.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in KMAP file:<br>&nbsp;&nbsp;{path}<br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: File saved kmap: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;File saved kmap: {path} <br>\n",
    .writeFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to save kmap: {path}</font><br>\n",
};

// Elements of these types, and all below them, name resources in texts of any name.
constexpr std::string_view kOwners[] = {"CMapEntity",
                                        "CMapPrefab",
                                        "CMapMesh",
                                        "CMapPath",
                                        "CDmePolygonMesh",
                                        "CMapVariableSet",
                                        "CMapTerrainDetail",
                                        "EditGameClassProps",
                                        "CMapSmartProp",
                                        "CMapTileSet"};
// These repeat what other elements say.
constexpr std::string_view kCopies[] = {"CMapProxyInstance", "CMapGroupProxy"};
// Texts whose names contain these are files, also of kinds that nobody knows.
constexpr std::string_view kFileAttributes[] = {"targetMapPath", "postprocessing", "skyname"};

bool Contains(std::string_view text, std::string_view part) { return K_stristr_fast(text, part) != text.npos; }
bool IsFileAttribute(std::string_view name) {
    return std::ranges::any_of(kFileAttributes, [&](std::string_view part) { return Contains(name, part); });
}

// Every text that names a moved file follows it. So do the copies that were not listed, and the list of all files that
// the map uses.
class MapElements final : public CElementDocument {
    bool VisitReferences(CReferenceVisitor& visit) override {
        const auto getNewName = [&](const CDmAttribute& attribute, CUtlSymbolLarge value) -> std::optional<CUtlString> {
            const std::string_view text = value.String();
            const bool isName = IsHandledExtension(GetFileExtension(text)) || IsFileAttribute(attribute.GetName());
            return isName ? visit(text) : std::nullopt;
        };
        for (const CDmElement* element : GetElements())
            for (CDmAttribute* a = element->FirstAttribute(); a; a = a->NextAttribute()) {
                if (a->GetType() == DmAttributeType_t::String)
                    if (const std::optional<CUtlString> newName = getNewName(*a, a->GetValue<CUtlSymbolLarge>()))
                        a->SetValue(newName->c_str());
                CDmArrayRef<CUtlSymbolLarge> texts(a);
                for (int i = 0; i < texts.Count(); ++i)
                    if (const std::optional<CUtlString> newName = getNewName(*a, texts[i]))
                        texts.Set(i, g_pDataModel->GetSymbol(*newName));
            }
        return true;
    }
};

void ListText(CReferenceVisitor& visit, std::string_view text, bool anyKind) {
    const std::string name = NormalizeFileName(text);
    const std::string extension = GetFileExtension(name);
    if (name.size() >= 4 && !extension.empty() && (anyKind || IsHandledExtension(extension))) visit(text);
}

void ListElement(CReferenceVisitor& visit, const CDmxElement& element, bool namesResources, const DmxNextFn& next) {
    for (const CDmxAttribute& attribute : element.attributes) {
        // Also for the attributes after this one.
        namesResources |= Contains(attribute.name, "materials") || attribute.name == "tileSetMapNames";
        const bool isFile = attribute.type == DmAttributeType_t::String && IsFileAttribute(attribute.name);
        if (isFile || namesResources)
            for (const std::string_view text : attribute.GetStrings()) ListText(visit, text, isFile);
        for (const CDmxElement* child : attribute.GetElements())
            if (attribute.type == DmAttributeType_t::Element ||
                (child && !Contains(child->type, "CDmeNodeInstanceData")))
                next(child, namesResources);
    }
}

bool ListQuickly(CReferenceVisitor& visit) {
    CDmxContext file;
    if (!UnserializeDMX(visit.GetPath().c_str(), nullptr, &file)) {
        Warning("ZURE ERROR dmx open map failed %s\n", visit.GetPath().c_str());
        return false;
    }
    VisitDmxElements(file.GetRoot(), false, [&](const CDmxElement& element, bool state, const DmxNextFn& next) {
        if (std::ranges::find(kCopies, element.type) == std::end(kCopies))
            ListElement(visit, element, state || std::ranges::find(kOwners, element.type) != std::end(kOwners), next);
    });
    return true;
}

class CCopyRename_Map final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool IsListingFinal() const override { return g_pNewMapDocument; }
    bool Load() override;
    bool FixupReferences(CReferenceVisitor& visit) override;
    void CollectChildren(HandlerList& out, HandlerVisitSet& visited) override;
};

bool CCopyRename_Map::Load() {
    ListReferences();
    ContinueOnMainThread();
    return true;
}

bool CCopyRename_Map::FixupReferences(CReferenceVisitor& visit) {
    // The flag is set while the file waits for its second listing, which is done with the document.
    if (visit.IsListing() && !m_bMainThreadLoadPending) return ListQuickly(visit);
    return FixupDocument(visit, kTexts, g_pNewMapDocument ? g_pNewMapDocument : NewElementDocument<MapElements>);
}

void CCopyRename_Map::CollectChildren(HandlerList& out, HandlerVisitSet& visited) {
    HandlerList own;
    CCopyRename_Base::CollectChildren(own, visited);
    for (CCopyRename_Base* child : own) {
        // What only an optional map needs is optional as well.
        if (m_nReferenceKind == EReferenceKind::Optional && !out.HasElement(child))
            child->m_nReferenceKind = EReferenceKind::Optional;
        out.Add(child);
    }
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateMapHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Map>(origin);
}
