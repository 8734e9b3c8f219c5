#pragma once
// Objects that all modules of a process share. Whoever needs one that nobody has registered yet makes it, registers it
// under its key, and withdraws it before the module goes.

#include <cstdint>

class ISharedObjects {
public:
    static constexpr const char* VERSION = "EngineServiceMgr001";
    // Draws shapes with labels: an IAnimationDebugRenderer (animgraph/debug/debugrenderer.h).
    static constexpr uint32_t DEBUG_RENDERER = 0xac5a8d9e;

    virtual void* FindSharedObject(uint32_t key) = 0; // null when there is none
    virtual void RegisterSharedObject(uint32_t key, void* object) = 0;
    virtual void WithdrawSharedObject(uint32_t key) = 0;

protected:
    ~ISharedObjects() = default;
};

inline ISharedObjects* g_pSharedObjects = nullptr; // null: each module has its own
