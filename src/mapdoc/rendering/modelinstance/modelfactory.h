#pragma once
// Shows the models of entities, locators and smart props as long as it is there.

#include "mapdoc/world/modelinstance.h"

#include <set>

class CMapModelFactory final : public IMapModelFactory {
public:
    CMapModelFactory() { g_pMapModelFactory = this; }
    ~CMapModelFactory() { g_pMapModelFactory = nullptr; }
    CMapModelFactory(const CMapModelFactory&) = delete;

    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                   const char* defaultAnimation) override;

private:
    std::set<std::string> m_Missing; // models that a warning has named
};
