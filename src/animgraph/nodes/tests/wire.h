/*
 * Stands in for the network between server and client in tests, keeping the variables and a list
 * of changes in memory. SetVar writes to both, and GetChanges hands over the list, after which
 * GetVar fetches the values. Only bank 0 can be sized, and variables must be counted there before
 * they are set.
 */
#pragma once

#include "animgraph/igraphinstance.h"

#include <array>
#include <cstring>
#include <utility>

// What the server has sent, for the client to read.
struct Wire : IAnimNetVarStore {
    void SetVarCount(int bank, AnimNetVarType type, int count) override {
        if (bank == 0) vars[int(type)].resize(count);
    }
    int GetVarCount(int bank, AnimNetVarType type) override { return bank == 0 ? int(vars[int(type)].size()) : 0; }
    void SetVar(int, AnimNetVarType type, int index, const void* value) override {
        // Writing the same bytes again records no change. New slots are zero, so a first write of
        // zero bytes isn't reported either.
        if (std::memcmp(&vars[int(type)][index], value, kAnimNetVarSizes[int(type)]) != 0)
            changes.push_back({type, uint16_t(index)});
        std::memcpy(&vars[int(type)][index], value, kAnimNetVarSizes[int(type)]);
    }
    void GetVar(int, AnimNetVarType type, int index, bool, bool, void* value) override {
        std::memcpy(value, &vars[int(type)][index], kAnimNetVarSizes[int(type)]);
    }
    bool GetChanges(int bank, std::vector<AnimNetVarChange_t>& sent, uint32_t&) override {
        // Empties the list, so each change is handed over once; another bank leaves sent as it
        // was.
        if (bank == 0) sent = std::exchange(changes, {});
        return sendsAll;
    }
    const char* GetTypeName(int, AnimNetVarType) override { return ""; }
    void FinishRegistration() override {}
    void SetUpdateTimes(float, float) override {}
    bool IsAwake() override { return false; }
    void AcknowledgeAwake() override {}
    float GetTeleportTime() override { return -1; }
    std::vector<std::array<float, 4>> vars[kAnimNetVarTypeCount];
    std::vector<AnimNetVarChange_t> changes; // since the client has read them
    bool sendsAll = true;
};
