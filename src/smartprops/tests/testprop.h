/*
 * Turns short pieces of KV3 text into a smart prop definition, evaluates it and writes the outcome
 * back as text that a test can compare. The builders at the end produce element and modifier text,
 * which the root builder wraps. TestProp parses that, loads it into a root object and makes a
 * definition, which it keeps for repeated evaluations. The surroundings stand in for a world by
 * answering traces with fixed geometry, and the placement text rounds its numbers so that small
 * float errors don't matter.
 */
#pragma once
// Evaluates smart props that are written as text.

#include "morv0/kv3text.h"
#include "morv0/parse.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"
#include "smartprops/evaluate.h"

#include <gtest/gtest.h>

extern const ClassList g_SmartPropClasses;

inline KeyValues3 ParseKV3(const std::string& text) {
    KeyValues3 value;
    CUtlString error;
    // EXPECT_TRUE records a failure and goes on, so a value is returned even when the text doesn't
    // parse; the message holds the error and the text.
    EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, text)) << error << text;
    return value;
}
inline std::string KV3Text(const KeyValues3& value) {
    std::string text;
    CUtlString error;
    EXPECT_TRUE(SaveKV3Text_NoHeader(value, &error, &text)) << error;
    return text;
}

// The surroundings: a floor at z = 0 and a wall at x = 50, both unlimited.
struct TestSurroundings : CSmartPropEvaluator {
    bool TraceRay(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) override {
        // Recorded before any test, so rays that hit nothing are listed too.
        rays.push_back(ray);
        const Vector end = ray.start + ray.direction * ray.length;
        // Only a downward crossing counts, so direction.z can't be 0 in the division. From z = 10
        // with direction (0, 0, -1) and length 20, the end is z = -10 and the hit lies 10 / 1 = 10
        // along the ray. The floor is tested first and is the answer for a ray that crosses both
        // planes.
        if (ray.start.z > 0 && end.z <= 0) {
            result = {ray.start + ray.direction * (ray.start.z / -ray.direction.z), {0, 0, 1}, 1};
            return true;
        }
        if (ray.start.x < 50 && end.x >= 50) {
            result = {ray.start + ray.direction * ((50 - ray.start.x) / ray.direction.x), {-1, 0, 0}, 2};
            return true;
        }
        return false;
    }
    bool IsExperimentalEnabled() override { return isExperimental; }
    CUtlString GetSurfaceProperty(uint64_t material) override { return material == 1 ? "Wood" : "Metal"; }

    bool isExperimental = true;
    std::vector<SmartPropTraceRay_t> rays;
};

// A definition's root: of these members, or only of these children.
inline std::string SmartPropRoot(const std::string& members) {
    // Decided by the first characters alone: text that begins with anything else, even a space,
    // becomes the contents of m_Children.
    const bool isWhole = members.starts_with("m_Children") || members.starts_with("m_Variables");
    return "{ " + (isWhole ? members : "m_Children = [" + members + "]") + " }";
}
// The same as a file.
inline std::string SmartPropText(const std::string& members) {
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n" +
           SmartPropRoot(members) + '\n';
}

class TestProp {
public:
    explicit TestProp(const std::string& members) {
        // Comes before loading, because the text names its classes with _class.
        RegisterClasses(g_SmartPropClasses);
        auto parsed = std::make_unique<CSmartPropRoot>();
        CUtlString error;
        EXPECT_TRUE(LoadObject(*parsed, ParseKV3(SmartPropRoot(members)), &error)) << error;
        m_pDefinition = m_Library.MakeDefinition("smartprops/test.ksmart", std::move(parsed), &error);
        EXPECT_EQ(error, "");
    }
    SmartPropEvaluation_t Evaluate(const SmartPropEvaluationInput_t& input = {}) const {
        return EvaluateSmartProp(*m_pDefinition, input);
    }
    const CSmartPropDefinition& Definition() const { return *m_pDefinition; }

private:
    // Declared before the definition, so it is destroyed after it.
    CSmartPropLibrary m_Library;
    std::unique_ptr<CSmartPropDefinition> m_pDefinition;
};

inline std::string Number(float value) {
    // Rounds to two decimals: 1.236 becomes 124 / 100 = 1.24. -0.004 rounds to -0, which adding 0
    // turns into 0.
    return NumberToString(std::round(value * 100) / 100 + 0.0f); // without -0
}
inline std::string Text(const Vector& v) { return Number(v.x) + ' ' + Number(v.y) + ' ' + Number(v.z); }

// "crate 0 0 0, barrel 1 2 3": the models with their positions; handles are "*".
inline std::string Places(const SmartPropEvaluation_t& evaluation) {
    std::string text;
    for (const SmartPropOutputInstance_t& instance : evaluation.result.GetInstances()) {
        if (!text.empty()) text += ", ";
        text += instance.isHandle ? "*" : K_FileBase(evaluation.result.GetInstanceModel(instance).Get());
        text += ' ' + Text(instance.transform.position);
    }
    return text;
}

// --- Pieces of definitions ------------------------------------------------------------------------------

inline std::string Element(const std::string& name, const std::string& members) {
    return "{ _class = \"CSmartPropElement_" + name + "\" " + members + " }";
}
inline std::string Modifier(const std::string& name, const std::string& members) {
    // Unlike Element, adds no "Element_", so the name must hold everything after "CSmartProp".
    return "{ _class = \"CSmartProp" + name + "\" " + members + " }";
}
// A model with its id and more members.
inline std::string Model(const std::string& name, int id = 1, const std::string& members = "") {
    return Element("Model",
                   "m_sModelName = \"" + name + ".kmdl\" m_nElementID = " + std::to_string(id) + ' ' + members);
}
