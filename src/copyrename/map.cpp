// Maps. The light reader finds their references at once, on a worker thread; the map's own document knows them exactly,
// and can rewrite them.

#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/names.h"
#include "datamodel/light/dmx.h"
#include "morv0/logging.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in KMAP file:<br>&nbsp;&nbsp;{path}<br>\n",
    .missing = "&nbsp;&nbsp; KMAP content file does NOT exist for :<br>{path}<br><br>\n",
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

class CCopyRename_Map final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool CanRewrite() const override { return g_pNewMapDocument; }
    bool Load() override;
    bool FixupReferences(CReferenceVisitor& visit) override;
    void CollectChildren(HandlerList& out, HandlerVisitSet& visited) override;

private:
    bool ListQuickly();
    void ListElement(const CDmxElement& element, bool namesResources, const DmxNextFn& next);
    void ListText(std::string_view text, bool anyKind);
};

bool CCopyRename_Map::Load() {
    ListReferences();
    ContinueOnMainThread();
    return true;
}

bool CCopyRename_Map::FixupReferences(CReferenceVisitor& visit) {
    // The flag is set while the file waits for its second listing, which is done with the document.
    if (visit.IsListing() && !m_bMainThreadLoadPending) return ListQuickly();
    return FixupDocument(visit, kTexts, g_pNewMapDocument);
}

bool CCopyRename_Map::ListQuickly() {
    CDmxContext file;
    if (!UnserializeDMX(m_sContentPath.c_str(), nullptr, &file)) {
        Warning("ZURE ERROR dmx open map failed %s\n", m_sContentPath.c_str());
        return false;
    }
    VisitDmxElements(file.GetRoot(), false, [&](const CDmxElement& element, bool state, const DmxNextFn& next) {
        if (std::ranges::find(kCopies, element.type) == std::end(kCopies))
            ListElement(element, state || std::ranges::find(kOwners, element.type) != std::end(kOwners), next);
    });
    return true;
}

void CCopyRename_Map::ListElement(const CDmxElement& element, bool namesResources, const DmxNextFn& next) {
    for (const CDmxAttribute& attribute : element.attributes) {
        // Also for the attributes after this one.
        namesResources |= Contains(attribute.name, "materials") || attribute.name == "tileSetMapNames";
        const bool isFile =
            attribute.type == DmAttributeType_t::String &&
            std::ranges::any_of(kFileAttributes, [&](auto part) { return Contains(attribute.name, part); });
        if (isFile || namesResources)
            for (const std::string_view text : attribute.GetStrings()) ListText(text, isFile);
        for (const CDmxElement* child : attribute.GetElements())
            if (attribute.type == DmAttributeType_t::Element ||
                (child && !Contains(child->type, "CDmeNodeInstanceData")))
                next(child, namesResources);
    }
}

void CCopyRename_Map::ListText(std::string_view text, bool anyKind) {
    const std::string name = NormalizeFileName(text);
    const std::string extension = GetFileExtension(name);
    if (name.size() >= 4 && !extension.empty() && (anyKind || IsHandledExtension(extension)))
        AddChildReference(name, EReferenceKind::Required);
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
