/*
 * Gives tests a model instance that has a name and one draw call, answers the other questions with
 * empty or false, and ignores what is set on it. The answers are fixed and the setters keep no
 * state, so a derived model overrides just the methods whose calls or results a test looks at.
 */
#pragma once
// A model that shows nothing and does nothing. Tests derive theirs from it, with what they look at.

#include "mapdoc/entitymodels/modelinstance.h"

struct QuietModel : IMapModelInstance {
    explicit QuietModel(const char* name) : name(name) {}
    const char* GetModelName() const override { return name.c_str(); }
    AABB_t GetBounds() const override { return {}; }
    std::vector<MapModelDrawCall_t> GetDrawCalls() const override { return {{0, 0, 3, {}}}; }
    std::vector<CUtlString> GetAttachmentNames() const override { return {}; }
    std::vector<CUtlString> GetMaterialGroupNames() const override { return {}; }
    CMaterialHandle GetMaterialOfGroup(const CMaterialHandle& material) const override { return material; }
    void SetTransform(const Vector&, const QAngle&, const Vector&) override {}
    void SetTint(const Color&) override {}
    void SetLOD(int) override {}
    bool SetMaterialGroup(const char*) override { return false; }
    bool SetBodyGroups(const KeyValues3&) override { return false; }
    bool SetModelState(const KeyValues3&) override { return false; }
    void SetDefaultSequence(const char*) override {}
    bool HasAnimGraph() const override { return false; }
    bool PlayAnimGraph(const char*) override { return false; }
    void SetAnimGraphParameter(const char*, const char*) override {}
    std::optional<std::vector<CUtlString>> GetAnimGraphParameterValues(const char*) const override { return {}; }
    void HitTest(CHitTestQuery&, void*) override {}

    // Holds its own copy of the text, so the caller's string may end after construction, and the
    // pointer from GetModelName stays good as long as the model lives.
    const std::string name;
};
