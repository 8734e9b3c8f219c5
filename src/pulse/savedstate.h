#pragma once
// What the host can add when a running graph is saved and loaded. These are services of the transfer context.

#include "schemalib/transfer.h"

class IPulseGraphInstance;

class IPulseInstanceSaveAPI {
public:
    static constexpr uint32_t ID = TransferInterfaceID("PSAV");
    virtual void TransferEntityHandle(KeyValues3& stored, const KeyValues3& handle) = 0;
    virtual double ConvertTime(double time) = 0;

protected:
    ~IPulseInstanceSaveAPI() = default;
};

class IPulseInstanceLoadAPI {
public:
    static constexpr uint32_t ID = TransferInterfaceID("PLOd");
    virtual void TransferEntityHandle(KeyValues3& handle, const KeyValues3& stored, const char* entityClass) = 0;
    virtual double ConvertTime(double time) = 0;

protected:
    ~IPulseInstanceLoadAPI() = default;
};

// Is told what a reload loses.
class IPulseReloadListener {
public:
    static constexpr uint32_t ID = TransferInterfaceID("PRld");
    // A cursor waited at that editor node, which the new graph doesn't have.
    virtual void OnCursorRestoreFailed(IPulseGraphInstance& instance, int editorNode) = 0;

protected:
    ~IPulseReloadListener() = default;
};

template <class Interface> Interface* FindService(const CKV3TransferContextBase& context) {
    return static_cast<Interface*>(context.FindInterface(Interface::ID));
}
