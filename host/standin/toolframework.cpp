#include "standin/toolframework.h"

#include "iface/assetsystem.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/text.h"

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

template <class Member> ToolId_t Find(Member Tool::*member, std::string_view wanted) {
    const auto* tool = std::ranges::find(kTools, wanted, member);
    return tool == std::end(kTools) ? INVALID_TOOL_ID : ToolId_t(tool - kTools);
}

class ToolFramework final : public IToolFramework2 {
public:
    ToolId_t FindTool(const char* name) override { return Find(&Tool::name, TextView(name)); }
    ToolId_t FindToolForAsset(IAsset* asset) override {
        return Find(&Tool::extension, GetFileExtension(asset->GetName()));
    }
    bool ActivateTool(ToolId_t tool, const KeyValues3& parameters) override {
        if (tool >= std::size(kTools)) return false;
        std::string text;
        SaveKV3Text_NoHeader(parameters, nullptr, &text);
        Msg("The editor %s would open with %s\n", kTools[tool].name.data(), text.c_str());
        return true;
    }
    bool OpenAssets(ToolId_t tool, const CUtlVector<IAsset*>& assets) override {
        if (tool >= std::size(kTools)) return false;
        for (const IAsset* asset : assets)
            Msg("The editor %s would open %s\n", kTools[tool].name.data(), asset->GetName());
        return true;
    }
};

} // namespace

std::shared_ptr<IToolFramework2> MakeToolFramework(StandInHost&) { return std::make_shared<ToolFramework>(); }
