#pragma once
// What a module offers to its host, and how the two find each other's interfaces.
//
// A module exports one function, CreateInterface, and the host has one of its own: each asks the other's for
// interfaces by version name. The host then drives the module's app system in this order:
//
//   Connect → Init → … its own operations … → Shutdown → Disconnect

// The interface of that version name, or null. `returnCode`, which may be null, becomes 0 or 1.
using CreateInterfaceFn = void* (*)(const char* versionName, int* returnCode);

struct AppSystemDependency_t {
    const char* moduleName;
    const char* interfaceVersion;
};

class IAppSystem {
public:
    virtual bool Connect(CreateInterfaceFn factory) = 0;
    virtual void Disconnect() = 0;
    virtual void* QueryInterface(const char* name) = 0;
    virtual int Init() = 0; // 1 is success
    virtual void Shutdown() = 0;
    virtual void PreShutdown() = 0;
    virtual const AppSystemDependency_t* GetDependencies() = 0; // ended by a row of nulls
    virtual int GetTier() = 0;
    // Asks the factory again for one interface, or for all when the name is null.
    virtual void Reconnect(CreateInterfaceFn factory, const char* versionName) = 0;
    virtual bool IsSingleton() = 0;
    virtual int GetBuildType() = 0;

protected:
    ~IAppSystem() = default;
};
