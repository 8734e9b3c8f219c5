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

    bool Load() override {
        m_nFileTime = g_pFullFileSystem->GetFileTime(m_sFileName.c_str(), "CONTENT");
        CUtlBuffer text;
        if (!g_pFullFileSystem->ReadFile(m_sContentPath.c_str(), nullptr, text)) return false;
        SetFileName(m_sContentPath);
        if (!CSmdParser{.m_bFullParse = false}.Parse(*this, text.View())) return false;
        m_nState = ECopyRenameState::Complete;
        return true;
    }

    bool FixupReferences(CReferenceVisitor& visit) override {
        visit.Report(
            "<font color = yellow>Warning: No fixup currently performed for SMD files:<br>{path}<br><br>\n</font>\n");
        return true;
    }

private:
    bool HandleTriangleMaterial(const std::string& name) override {
        AddMaterial(name);
        return true;
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateSmdHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_SMD>(origin);
}
