#pragma once
// Shows the models of entities, locators and smart props as long as it is there.

#include "mapdoc/entitymodels/modelinstance.h"

class CMapModelFactory final : public IMapModelFactory {
public:
    CMapModelFactory();
    ~CMapModelFactory();
    CMapModelFactory(const CMapModelFactory&) = delete;

    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                   const char* defaultAnimation) override;
};
