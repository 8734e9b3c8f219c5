// Scenes as element files. They name their materials and, in a makefile, the sources that they were built from.

#include "datamodel/light/dmx.h"
#include "common/meshmaterials.h"
#include "copyrename/create.h"
#include "copyrename/elementdocument.h"
#include "copyrename/scenefile.h"
#include "datamodel/graph.h"
#include "morv0/logging.h"

namespace {

// Lists and rewrites the materials and source files of a scene. For a listing, FixupReferences
// uses the light reader, and ListSources and ListMaterials pass on what it found. To rewrite, or
// to list on the main thread what that reader refuses, SceneDocument goes through the data model
// instead. The rewrite looks up names among the materials that a listing has left in the handler,
// so the listing has to come first.
constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in DMX file:<br>&nbsp;&nbsp;{path}<br>\n",
    .readFailed = "&nbsp;&nbsp; DMX DMFILEID_INVALID for :<br>{path}<br><br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: DMX File saved: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;DMX File saved : {path}<br>\n",
    .writeFailed = "<font color = red>&nbsp;&nbsp;ERROR: Invalid DMX Save {source}<br></font>\n",
};

class CCopyRename_DMX final : public CCopyRename_SceneFile {
public:
    using CCopyRename_SceneFile::CCopyRename_SceneFile;
    bool FixupReferences(CReferenceVisitor& visit) override;
    // A name that can't belong to any material is still added, with the error material as its
    // path, and a warning goes to the log.
    void AddMaterialName(std::string_view name) {
        const bool isPossible = name.empty() || !GetMeshMaterialNames(name).empty();
        if (!isPossible) Warning("Invalid material name specified in dmx file '%s'\n", std::string(name).c_str());
        AddMaterial(name, isPossible ? "" : "materials/error.kmat");
    }

private:
    void ListSources(const CDmxElement* root);
    void ListMaterials(const CDmxElement* model);
};

// --- The whole document ---

class SceneDocument final : public CElementDocument {
    // Casts the visitor's handler to CCopyRename_DMX, so it must not be used with a handler of
    // another class.
    bool VisitReferences(CReferenceVisitor& visit) override;
};

constexpr char kMaterialElement[] = "DmeMaterial", kMaterialName[] = "mtlName";

std::string GetMaterial(const CDmElement& element) {
    if (K_stricmp_fast(element.GetTypeString(), kMaterialElement) != 0) return "";
    return element.GetValue<CUtlSymbolLarge>(kMaterialName).String();
}

bool SceneDocument::VisitReferences(CReferenceVisitor& visit) {
    // The model is the root itself, or its "model", or else its "skeleton". A rewrite that finds
    // none of them reports an error and changes nothing.
    CDmElement* model = K_stricmp_fast(m_pRoot->GetTypeString(), "DmeModel") == 0 ? m_pRoot : nullptr;
    if (!model) model = m_pRoot->GetValueElement("model");
    if (!model) model = m_pRoot->GetValueElement("skeleton");
    if (!model && !visit.IsListing()) {
        visit.Report("<font color = red>&nbsp;&nbsp;ERROR: No CDmeModel found in {path}!\n");
        return false;
    }
    if (visit.IsListing())
        for (const CDmElement* element : DmWalk(model).Collect())
            static_cast<CCopyRename_DMX&>(visit.m_Handler).AddMaterialName(GetMaterial(*element));
    // Names that were not listed stay as they are, so every element may be asked.
    for (CDmElement* element : GetElements()) {
        // The name of a source element is the path of its file, so renaming the element is what
        // redirects it. This part runs for listings and rewrites alike.
        if (const CDmElement* makefile = element->GetValueElement("makefile"))
            for (const DmElementHandle_t handle : makefile->GetArray<DmElementHandle_t>("sources"))
                if (CDmElement* source = g_pDataModel->GetElement(handle))
                    if (const std::optional<CUtlString> newName = visit.VisitSourceFile(source->GetName()))
                        source->SetName(*newName);
        // Else the model that names the scene rewrites its materials.
        if (visit.IsListing() || !visit.m_Handler.m_bMaterialsListed) continue;
        const std::string material = GetMaterial(*element);
        if (material.empty()) continue;
        // The listing knows which file the short name in the mesh led to. For a name that it
        // doesn't have, the visitor is asked about the name itself.
        const CUtlString* file = static_cast<CCopyRename_DMX&>(visit.m_Handler).FindMaterial(material);
        if (const std::optional<CUtlString> newName = visit(file ? *file : CUtlString(material)))
            element->SetValue(kMaterialName, newName->c_str());
    }
    return true;
}

// --- A quick look ---

bool CCopyRename_DMX::FixupReferences(CReferenceVisitor& visit) {
    // A second listing would otherwise add to the first. A rewrite must keep the list, because
    // SceneDocument looks names up in it.
    if (visit.IsListing()) m_Materials.RemoveAll();
    return FixupElementFile(visit, kTexts, NewElementDocument<SceneDocument>, [&](const CDmxContext& file) {
        const CDmxElement* root = file.GetRoot();
        // FixupElementFile still counts such a file as listed, with no references.
        if (!root) return;
        ListSources(root);
        const CDmxElement* model = root->type == "DmeModel" ? root : root->FindElement("model");
        ListMaterials(model ? model : root->FindElement("skeleton"));
    });
}

void CCopyRename_DMX::ListSources(const CDmxElement* root) {
    // Goes down through arrays of elements only. A makefile hangs on a single attribute and is
    // therefore looked up by name at each element.
    VisitDmxElements(root, false, [&](const CDmxElement& element, bool state, const DmxNextFn& next) {
        for (const CDmxAttribute& attribute : element.attributes)
            if (attribute.type == DmAttributeType_t::ElementArray)
                for (const CDmxElement* child : attribute.GetElements()) next(child, state);

        const CDmxElement* makefile = element.FindElement("makefile");
        const CDmxAttribute* sources = makefile ? makefile->FindAttribute("sources") : nullptr;
        if (!sources || !makefile->FindAttribute("name")) return;
        // Empty slots in the array are passed over.
        for (const CDmxElement* source : sources->GetElements())
            if (source) AddAdditionalFileReference(source->FindString("name"));
    });
}

void CCopyRename_DMX::ListMaterials(const CDmxElement* model) {
    VisitDmxElements(model, [&](const CDmxElement& element) {
        if (element.type == kMaterialElement) AddMaterialName(element.FindString(kMaterialName));
    });
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateDmxHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_DMX>(origin);
}
