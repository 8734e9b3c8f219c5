// Scenes of the FBX format. They name materials, and the files that they were made from.

#include "common/html.h"
#include "copyrename/create.h"
#include "copyrename/fbxmaterials.h"
#include "copyrename/fixup.h"
#include "copyrename/names.h"
#include "copyrename/scenefile.h"

#include <algorithm>

namespace {

// Lists and rewrites what an FBX scene names: its materials, and in its scene info the files that
// it came from. FixupReferences parses the whole content into a tree, and the helpers change texts
// inside that tree. It is written back only if the visitor has noted a change and really writes.
// Materials are renamed by way of the list that an earlier listing has stored, whereas the scene
// info is examined in both passes.
constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in FBX file:<br>&nbsp;&nbsp;{path}<br><br>\n",
    .readFailed = "<font color = red>ERROR: Invalid FBX Load {name}<br></font>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: FBX File saved: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;FBX File saved: {path}<br>\n",
    .writeFailed = "<font color = red>&nbsp;&nbsp;ERROR: Invalid FBX Save {source}<br></font>\n",
    .unchanged = "&nbsp;&nbsp;Info - no fixup changes, file unmodified: {path}<br>\n",
};

// Both ends are included: 6000 and 7400 pass, while 5999 and 8000 are reported like a file that
// can't be parsed.
constexpr int kMinVersion = 6000, kMaxVersion = 7999;

// Folders and case don't count: "a/Hero.fbx" and "b/hero.fbx" are the same.
bool IsSameFileName(TextView a, TextView b) {
    return K_stricmp_fast(K_UnqualifiedFileName(a), K_UnqualifiedFileName(b)) == 0;
}

class CCopyRename_FBX final : public CCopyRename_SceneFile {
public:
    using CCopyRename_SceneFile::CCopyRename_SceneFile;

    bool FixupReferences(CReferenceVisitor& visit) override {
        return FixupFile(visit, kTexts, [&](std::string& content, CBufferString& error) {
            std::optional<FbxFile> scene = ReadFbxFile(content);
            if (!scene || scene->version < kMinVersion || scene->version > kMaxVersion)
                return visit.ReportTo(error, kTexts.readFailed), false;
            FixupSceneInfo(visit, scene->root);
            if (visit.IsListing()) return ListMaterials(*scene), true;
            if (m_bMaterialsListed) RenameMaterials(visit, *scene);
            // The content stays untouched in a preview, even if the tree has new names by then.
            if (visit.HasChanges() && visit.WritesFile()) content = WriteFbxFile(*scene);
            return true;
        });
    }

private:
    void ListMaterials(FbxFile& scene) {
        m_Materials.clear();
        for (const FbxMaterial_t& material : ListFbxMaterials(scene, m_sContentPath)) {
            AddMaterial(material.meshName, material.path, material.alternateName);
            for (const CUtlString& name : material.missed) NoteMissedFile(name);
        }
        // An alternate name must not hide another material's own name. If "oak" has the alternate
        // "wood" and there is a material "wood", "oak" loses its alternate. This needs a second
        // pass, since the other one may come later in the scene.
        for (SceneMaterial_t& material : m_Materials)
            if (std::ranges::find(m_Materials, material.alternateName, &SceneMaterial_t::name) != m_Materials.end())
                material.alternateName.clear();
    }

    void RenameMaterials(CReferenceVisitor& visit, FbxFile& scene) {
        // The request may have taken the file away by now, and the scene still means that one.
        const auto isMoved = [&](const std::string& name) { return visit.FindMovedFile(name) != nullptr; };
        for (const FbxMaterial_t& material : ListFbxMaterials(scene, m_sContentPath, isMoved)) {
            // The path stored by the listing comes first; the one found just now only stands in
            // for a name that the listing doesn't have.
            const CUtlString* file = FindMaterial(material.meshName);
            const std::optional<CUtlString> newPath = visit(file ? *file : CUtlString(material.path));
            if (!newPath) continue;
            // The names point into the tree, so this changes the scene itself. For
            // "materials/wood.kmat" they become "materials/wood", while the path property gets the
            // extension too.
            for (FbxParseValue_t* name : material.names) name->text = StripExtension(*newPath);
            if (material.pathProperty) material.pathProperty->text = *newPath;
        }
    }

    // --- Where the scene came from ---

    // The text of a property, or null.
    static std::string* FindProperty(CFbxParseNode& sceneInfo, std::string_view name) {
        for (CFbxParseNode& list : sceneInfo.children) {
            if (list.name != "Properties70" && list.name != "Properties60") continue;
            for (CFbxParseNode& property : list.children) {
                std::vector<FbxParseValue_t>& values = property.values;
                // The first value is the property's name. A property with four values has its text
                // in the last one, and one with five, as in Properties70, in the fifth. The
                // pointer leads into the tree, so that callers can write through it.
                if (values.size() >= 4 && values[0].text == name) return &values[values.size() == 4 ? 3 : 4].text;
            }
        }
        return nullptr;
    }

    void FixupSceneInfo(CReferenceVisitor& visit, CFbxParseNode& root) {
        CFbxParseNode* info = FindSceneInfoNode(root);
        if (!info) return;
        // The FBX file as it was first saved.
        std::string* original = FindProperty(*info, "Original|FileName");
        if (original && !original->empty()) {
            // Under another file name, the original is a source that this scene was made from.
            // Under the same name it is the scene's own path, which is no reference to list but
            // has to be right after a rewrite.
            if (!IsSameFileName(*original, m_sFileName))
                FixupSourceFile(visit, *original);
            else if (!visit.IsListing())
                FixupOwnPath(visit, *original, FindProperty(*info, "DocumentUrl"));
        }
        // That of the modelling application.
        if (std::string* native = FindProperty(*info, "Original|ApplicationNativeFile"); native && !native->empty())
            FixupSourceFile(visit, *native);
    }

    void FixupSourceFile(CReferenceVisitor& visit, std::string& path) {
        CBufferString warnings; // most scenes come from machines of others
        // The stored path may come from another machine, so the file it means here is looked up
        // first. Listing and rewriting both go by that result.
        const std::string found = ResolveDCCFilePath(path, warnings, &visit.m_Request);
        if (visit.IsListing()) return AddAdditionalFileReference(found);
        const CopyRenameFileEntry_t* move = visit.FindMovedFile(found);
        if (!move) return;
        visit.m_Report.Append(FormatHtml(
            "<br>&nbsp;&nbsp;&nbsp;&nbsp;FBX Map: %s<br> &nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: "
            "%s<br>\n",
            found,
            move->destinationPath));
        // Only a file that moves gets a new path. Otherwise the stored text stays, even where it
        // was resolved to a different one.
        path = move->destinationPath;
        visit.NoteChange();
    }

    void FixupOwnPath(CReferenceVisitor& visit, std::string& original, std::string* lastSaved) {
        // Changes both properties together, if the scene has the second, so that they don't
        // contradict each other.
        const auto set = [&](const CUtlString& path) {
            original = path;
            if (lastSaved) *lastSaved = path;
            visit.NoteChange();
        };
        // Compares names relative to the mod, so the same place below another root needs no
        // change. A scene that was copied from elsewhere first gets its present path here; if it
        // also moves, the step below replaces that with the destination.
        if (!IsSameAssetName(ToModRelativeName(FromScenePath(original)), ToModRelativeName(m_sFileName))) {
            visit.m_Report.Append(FormatHtml("<br>&nbsp;&nbsp;&nbsp;&nbsp;Fixing Original_Filename: %s<br> "
                                             "&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n",
                                             original,
                                             m_sContentPath));
            set(m_sContentPath);
        }
        if (IsNameOfHiddenFile(m_sFileName)) return; // the one that moves is another
        if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(m_sContentPath)) {
            visit.m_Report.Append(FormatHtml("<br>&nbsp;&nbsp;&nbsp;&nbsp; FBX Original_FileName Map: %s<br> "
                                             "&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n",
                                             m_sFileName,
                                             move->destinationName));
            set(move->destinationPath);
        }
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateFbxHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_FBX>(origin);
}
