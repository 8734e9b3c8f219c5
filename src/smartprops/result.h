#pragma once
// What an evaluated smart prop consists of: models to show, and handles by which a user changes its choices.

#include "common/resourcename.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"
#include "mathlib/transform.h"
#include "smartprops/instancedata.h"

#include <unordered_map>
#include <unordered_set>

struct SmartPropOutputInstance_t {
    SmartPropElementPath_t elementPath; // of the element that made it
    CTransform transform;               // in the world
    Vector scale = Vector(1, 1, 1);     // on top of it, along the model's own axes
    Color tint{255, 255, 255, 255};
    bool isHandle = false;
    // A table or null. Models may have "materialGroup"; handles have "handleType", a ConfigurationHandleShape_t, and
    // "handleSize".
    KeyValues3 attributes;
    int32_t modelIndex = -1; // in the result's models

    const char* GetMaterialGroup() const { return attributes.GetMemberString("materialGroup"); }
    matrix3x4_t GetMatrix() const;
    Vector GetCombinedScale() const { return transform.scale * scale; }
};

class CSmartPropEvaluationResult {
public:
    static constexpr int MAX_INSTANCES = 10000;

    // The new instance, to be filled in. Beyond the limit it belongs to nothing and is lost.
    SmartPropOutputInstance_t& AddInstance();
    SmartPropOutputInstance_t& AddModelInstance(const CResourceName& model);
    bool IsFull() const { return m_Instances.Count() >= MAX_INSTANCES; }
    // Elements that can't be evaluated here, since a file is missing or they are experimental. What maps keep for them,
    // and for all below them, must stay.
    void AddSkippedElement(const SmartPropElementPath_t& path) { m_SkippedElements.insert(path); }
    bool IsInSkippedElement(SmartPropElementPath_t path) const; // itself, too
    void Clear() { *this = {}; }

    const CUtlVector<SmartPropOutputInstance_t>& GetInstances() const { return m_Instances; }
    const CUtlVector<CResourceName>& GetModels() const { return m_Models; } // each once
    // Empty for an instance without a model.
    const CResourceName& GetInstanceModel(const SmartPropOutputInstance_t& instance) const;

private:
    CUtlVector<SmartPropOutputInstance_t> m_Instances;
    CUtlVector<CResourceName> m_Models;
    std::unordered_map<uint64_t, int32_t> m_ModelIndices; // by the name's id
    std::unordered_set<SmartPropElementPath_t, SmartPropElementPathHash> m_SkippedElements;
    SmartPropOutputInstance_t m_Scratch;
};
