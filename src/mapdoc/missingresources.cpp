/*
 * Remembers which nodes miss which resource and shows them once its file is written.
 * ShowWhenWritten files a node's handle and function under the generated resource name; Listener
 * makes the same kind of name from a written asset, takes that entry out and calls its functions.
 * A request thus serves once.
 */
#include "mapdoc/missingresources.h"

#include "common/resourcename.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"

#include <map>

using ShowFunction = void (*)(CMapNode& node);
using MissingNodes = std::map<DmElementHandle_t, std::vector<ShowFunction>>;

static std::map<std::string, MissingNodes> s_Missing; // by resource

namespace {
class Listener final : public IAssetFileListener {
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override {
        for (const AssetFileChange_t& change : changes) {
            constexpr int kWritten = 1;
            if (change.kind != kWritten) continue;
            // Taken out before any function runs, so one that calls ShowWhenWritten again starts a
            // new entry and doesn't disturb this loop.
            const auto written = s_Missing.extract(GenerateResourceNameFromFileName(change.asset->GetName(), true));
            if (!written) continue;
            for (const auto& [handle, functions] : written.mapped())
                for (const ShowFunction show : functions)
                    if (auto* node = g_pDataModel->GetElement<CMapNode>(handle); node && node->GetMapDoc()) show(*node);
        }
    }
};
} // namespace

bool ShowWhenWritten(TextView resource, const CMapNode& node, ShowFunction show) {
    // Never deleted, so the asset system isn't left with a dead pointer at exit.
    static auto& listener = *new Listener;
    const std::string name = GenerateResourceNameFromFileName(resource, true);
    if (name.empty() || !g_pAssetSystem) return !name.empty();
    g_pAssetSystem->RemoveAssetFileListener(&listener); // it may be another one than the last time
    g_pAssetSystem->AddAssetFileListener(&listener);
    // Nodes that are gone are dropped from the front until a living one is met. That is enough for
    // isFirst: if A and B are both gone, C is the first again.
    MissingNodes& nodes = s_Missing[name];
    while (!nodes.empty() && !g_pDataModel->GetElement(nodes.begin()->first)) nodes.erase(nodes.begin());
    const bool isFirst = nodes.empty();
    std::vector<ShowFunction>& functions = nodes[node.GetHandle()];
    if (!std::ranges::count(functions, show)) functions.push_back(show);
    return isFirst;
}
