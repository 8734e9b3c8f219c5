#pragma once
// The host's numbers for what animations show ("ACT_IDLE") and for the events in them.

#include <cstdint>

class IAnimationSystem {
public:
    static constexpr const char* VERSION = "AnimationSystem_001";

    // -1 when the name isn't registered. Names are in any letter case.
    virtual int32_t FindActivity(const char* name) = 0;
    virtual int32_t RegisterActivity(const char* name) = 0;
    virtual int32_t FindEvent(const char* name) = 0;
    virtual int32_t RegisterEvent(const char* name, int32_t type) = 0;
    virtual int32_t GetEventType(int32_t event) = 0;

protected:
    ~IAnimationSystem() = default;
};
