// Scenes as text. Models take over their materials; the files themselves are never rewritten.

#include "common/smdparser.h"
#include "copyrename/create.h"
#include "copyrename/scenefile.h"
#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

namespace {

class CCopyRename_SMD final : public CCopyRename_SceneFile, CSmdParseContext {
public:
    using CCopyRename_SceneFile::CCopyRename_SceneFile;

    bool FixupReferences(CReferenceVisitor& visit) override {
        if (visit.IsListing()) return ListMaterials(visit.GetPath());
        visit.Report(
            "<font color = yellow>Warning: No fixup currently performed for SMD files:<br>{path}<br><br>\n</font>\n");
        return true;
    }

private:
    bool ListMaterials(const CUtlString& path) {
        m_Materials.RemoveAll();
        CUtlBuffer text;
        if (!g_pFullFileSystem->ReadFile(path.c_str(), nullptr, text)) return false;
        SetFileName(path);
        return CSmdParser{.m_bFullParse = false}.Parse(*this, text.View());
    }

    bool HandleTriangleMaterial(const std::string& name) override {
        AddMaterial(name);
        return true;
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateSmdHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_SMD>(origin);
}
