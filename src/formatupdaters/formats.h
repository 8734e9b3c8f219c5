#pragma once
// The kinds of element documents, the steps that bring older ones up to date, and the importers of older text files.

#include "iface/appsystem.h"

// Makes them all known to the data model. Once is enough.
void InstallDocumentFormats();

// The same for hosts that drive app systems.
class CDmSerializers final : public IAppSystem {
public:
    static constexpr const char* VERSION = "KDmSerializers001";

    bool Connect(CreateInterfaceFn factory) override;
    void Disconnect() override {}
    void* QueryInterface(const char* name) override;
    int Init() override { return InstallDocumentFormats(), 1; }
    void Shutdown() override {}
    void PreShutdown() override {}
    const AppSystemDependency_t* GetDependencies() override { return nullptr; }
    int GetTier() override { return 6; }
    void Reconnect(CreateInterfaceFn, const char*) override {}
    bool IsSingleton() override { return true; }
    int GetBuildType() override { return 2; }
};
extern CDmSerializers* const g_pDmSerializers;
