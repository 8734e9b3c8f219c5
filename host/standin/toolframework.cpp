/*
 * Looks up editors in a fixed table and, instead of starting one, reports what it would open. An
 * editor's id is its index in the table: the searches return it, and the calls that open something
 * check it before they use it. The report goes to the log and, if the host's options have a
 * callback for it, to the user as well.
 */
#include "standin/toolframework.h"

#include "iface/assetsystem.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "standin/host.h"

#include <algorithm>

namespace {

struct Tool {
    std::string_view name;
    std::string_view extension; // of the files that it edits
};
constexpr Tool kTools[] = {
    {"tolmer", "kmap"},
    {"modeldoc_editor", "kmdl"},
    {"material_editor", "kmat"},
    {"particle_editor", "kpcf"},
    {"animgraph_editor", "kanmgrph"},
};

// The member pointer picks the column to compare: "kmat" in extension is found in the third row
// and gives 2. The case of letters has to match.
template <class Member> ToolId_t Find(Member Tool::*member, std::string_view wanted) {
    const auto* tool = std::ranges::find(kTools, wanted, member);
    return tool == std::end(kTools) ? INVALID_TOOL_ID : ToolId_t(tool - kTools);
}

class ToolFramework final : public IToolFramework2 {
public:
    explicit ToolFramework(const StandInHost& host) : m_Host(host) {}

    ToolId_t FindTool(const char* name) override { return Find(&Tool::name, TextView(name)); }
    ToolId_t FindToolForAsset(IAsset* asset) override {
        return Find(&Tool::extension, GetFileExtension(asset->GetName()));
    }
    bool ActivateTool(ToolId_t tool, const KeyValues3& parameters) override {
        if (tool >= std::size(kTools)) return false;
        std::string text;
        SaveKV3Text_NoHeader(parameters, nullptr, &text);
        Tell(tool, "with " + text);
        return true;
    }
    bool OpenAssets(ToolId_t tool, const CUtlVector<IAsset*>& assets) override {
        if (tool >= std::size(kTools)) return false;
        // One report for each asset; an empty list gives true without a report.
        for (const IAsset* asset : assets) Tell(tool, asset->GetName());
        return true;
    }

private:
    void Tell(ToolId_t tool, const std::string& what) const {
        const std::string text = "The editor " + std::string(kTools[tool].name) + " would open " + what;
        // The text is passed as an argument, since a percent sign in a name or parameter would
        // otherwise be read as a format.
        Msg("%s\n", text.c_str());
        if (m_Host.GetOptions().tellUser) m_Host.GetOptions().tellUser(text);
    }
    // Held by reference, so the host has to outlive the framework.
    const StandInHost& m_Host;
};

} // namespace

std::shared_ptr<IToolFramework2> MakeToolFramework(StandInHost& host) { return std::make_shared<ToolFramework>(host); }
