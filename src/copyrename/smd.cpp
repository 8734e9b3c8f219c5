// Scenes as text. Models take over their materials; the files themselves are never rewritten.

#include "common/smdparser.h"
#include "copyrename/create.h"
#include "copyrename/scenefile.h"
#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

#include <unordered_set>

namespace {

// It is its own parse context: the parser calls back with a material's name and with the end of
// its triangle, and the two calls together put the material into the list of the base class.
class CCopyRename_SMD final : public CCopyRename_SceneFile, CSmdParseContext {
public:
    using CCopyRename_SceneFile::CCopyRename_SceneFile;

    bool FixupReferences(CReferenceVisitor& visit) override {
        // Any other visit leaves the file as it is, warns and still returns true.
        if (visit.IsListing()) return ListMaterials(visit.GetPath());
        visit.Report(
            "<font color = yellow>Warning: No fixup currently performed for SMD files:<br>{path}<br><br>\n</font>\n");
        return true;
    }

private:
    bool ListMaterials(const CUtlString& path) {
        m_Materials.RemoveAll();
        // Cleared along with the list; otherwise a second listing would skip each known name and
        // leave the list empty.
        m_Names.clear();
        CUtlBuffer text;
        if (!g_pFullFileSystem->ReadFile(path.c_str(), nullptr, text)) return false;
        SetFileName(path);
        return CSmdParser{.m_bFullParse = false}.Parse(*this, text.View());
    }

    // Only remembered here, as the name counts once its triangle has ended.
    bool HandleTriangleMaterial(const std::string& name) override {
        m_Name = name;
        return true;
    }
    bool HandleTriangleEnd() override { // in damaged files, each line may look like a material
        // The set spares AddMaterial its linear search for each further triangle of a material.
        if (m_Names.insert(m_Name).second) AddMaterial(m_Name);
        return true;
    }

    std::string m_Name;
    std::unordered_set<std::string> m_Names;
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateSmdHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_SMD>(origin);
}
