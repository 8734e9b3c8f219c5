#include "mapdoc/missingresources.h"

#include "common/resourcename.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"

CMapMissingResources::CMapMissingResources(std::function<void(CMapNode& node)> onWritten)
    : m_OnWritten(std::move(onWritten)) {
    if (g_pAssetSystem) g_pAssetSystem->AddAssetFileListener(this);
}

CMapMissingResources::~CMapMissingResources() {
    if (g_pAssetSystem) g_pAssetSystem->RemoveAssetFileListener(this);
}

bool CMapMissingResources::Add(const char* name, const CMapNode& node) {
    std::set<DmElementHandle_t>& nodes = m_Nodes[GenerateResourceNameFromFileName(name, true)];
    const bool isFirst = nodes.empty();
    nodes.insert(node.GetHandle());
    return isFirst;
}

void CMapMissingResources::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    for (const AssetFileChange_t& change : changes) {
        const auto written = m_Nodes.extract(GenerateResourceNameFromFileName(change.asset->GetName(), true));
        if (!written) continue;
        for (const DmElementHandle_t handle : written.mapped())
            if (auto* node = g_pDataModel->GetElement<CMapNode>(handle); node && node->GetMapDoc()) m_OnWritten(*node);
    }
}
