#include "mapdoc/rendering/modelinstance/modelfactory.h"

#include "common/resourcename.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/rendering/modelinstance/mapmodel.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"

CMapModelFactory::CMapModelFactory() {
    g_pMapModelFactory = this;
    if (g_pAssetSystem) g_pAssetSystem->AddAssetFileListener(this);
}

CMapModelFactory::~CMapModelFactory() {
    g_pMapModelFactory = nullptr;
    if (g_pAssetSystem) g_pAssetSystem->RemoveAssetFileListener(this);
}

// Some models are made after the nodes that show them.
void CMapModelFactory::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    for (const AssetFileChange_t& change : changes) {
        const auto missing = m_Missing.find(GenerateResourceNameFromFileName(change.asset->GetName(), true));
        if (missing == m_Missing.end()) continue;
        const auto found = m_Missing.extract(missing);
        for (const DmElementHandle_t owner : found.mapped()) {
            auto* node = g_pDataModel->GetElement<CMapNode>(owner);
            if (!node || !node->GetMapDoc()) continue;
            node->RebuildHelpers();
            node->RequestProceduralUpdate(); // what it generates may show the model
        }
    }
}

std::unique_ptr<IMapModelInstance> CMapModelFactory::CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                                 const char* defaultAnimation) {
    if (!g_pResourceSystem) return nullptr;
    const CStrongHandle<InfoForResourceTypeCModel> model = g_pResourceSystem->FindOrLoadResource(name, "Map");
    if (!GetResourceData(model)) {
        if (!*name) return nullptr;
        std::set<DmElementHandle_t>& owners = m_Missing[GenerateResourceNameFromFileName(name, true)];
        if (owners.empty()) Warning("Can't load the model \"%s\"\n", name);
        owners.insert(owner.GetHandle());
        return nullptr;
    }
    auto instance = std::make_unique<CTolmerModelInstance>(owner);
    instance->Init(flags, defaultAnimation);
    instance->SetModel(model);
    return instance;
}
