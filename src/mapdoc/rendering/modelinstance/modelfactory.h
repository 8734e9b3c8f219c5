#pragma once
// Shows the models of entities, locators and smart props as long as it is there.

#include "datamodel/element.h"
#include "iface/assetsystem.h"
#include "mapdoc/entitymodels/modelinstance.h"

#include <map>
#include <set>

class CMapModelFactory final : public IMapModelFactory, private IAssetFileListener {
public:
    CMapModelFactory();
    ~CMapModelFactory();
    CMapModelFactory(const CMapModelFactory&) = delete;

    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                   const char* defaultAnimation) override;

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;

    std::map<std::string, std::set<DmElementHandle_t>> m_Missing; // models, and the nodes that would show them
};
