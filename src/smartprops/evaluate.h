#pragma once
// Evaluates a smart prop: turns its definition, placed somewhere, into models.
//
//     SmartPropEvaluationInput_t input;
//     input.objectTransform = placement;
//     SmartPropEvaluation_t evaluation = EvaluateSmartProp(*definition, input);
//     for (const SmartPropOutputInstance_t& instance : evaluation.result.GetInstances()) …
//     // Kept with the object, so that it looks the same the next time:
//     data.m_ElementConfigs = evaluation.elementConfigs;
//
// The same input gives the same result on every machine.

#include "smartprops/definition.h"
#include "smartprops/locator.h"
#include "smartprops/markup.h"
#include "smartprops/result.h"

class CBezierPath;

// --- What the host provides -----------------------------------------------------------------------------

struct SmartPropTraceRay_t {
    Vector start;
    Vector direction; // of length 1, or 0
    float length = 0;
    uint32_t flags = 0;
};
// What a ray passes through.
enum SmartPropTraceFlags_t : uint32_t {
    TRACE_IGNORE_TOOL_MATERIALS = 0x01,
    TRACE_IGNORE_SKY = 0x02,
    TRACE_IGNORE_NO_DRAW = 0x04,
    TRACE_IGNORE_TRANSLUCENT = 0x08,
    TRACE_IGNORE_MODELS = 0x10,
    TRACE_IGNORE_ENTITIES = 0x20,
    TRACE_IGNORE_DETAIL_GEOMETRY = 0x40,
};

struct SmartPropTraceResult_t {
    Vector position;
    Vector normal;
    uint64_t surfaceMaterial = 0; // the host's handle of the material; 0 for none
};

class CSmartPropEvaluator {
public:
    // Whether the ray hits anything of the surroundings, and where. Called on the thread of the evaluation.
    virtual bool TraceRay(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) = 0;
    virtual bool IsExperimentalEnabled() = 0;
    // The physics surface property of a material that a trace has hit, such as "metal". Empty when it has none.
    virtual CUtlString GetSurfaceProperty(uint64_t surfaceMaterial) = 0;

protected:
    ~CSmartPropEvaluator() = default;
};

enum class SmartPropShapeType_t : int32_t { Path };
class ISmartPropShape {
public:
    virtual SmartPropShapeType_t GetShapeType() const = 0;
    virtual const CBezierPath& GetPath() const = 0;

protected:
    ~ISmartPropShape() = default;
};
// A shape of the map that the user has chosen for an element which asks for that name.
struct SmartPropInputShape_t {
    CUtlString name;
    CTransform transform;
    const ISmartPropShape* shape = nullptr;
};

// --- Evaluation -----------------------------------------------------------------------------------------

// What a user does with the handle of an element that picks one of its children.
enum class SmartPropChoiceCommand_t : int32_t { None, Reroll, Next, Previous, Clear };
struct SmartPropConfigurationCommand_t {
    SmartPropElementPath_t elementPath; // empty: for all elements
    SmartPropChoiceCommand_t command = SmartPropChoiceCommand_t::None;
};

struct SmartPropEvaluationInput_t {
    CTransform objectTransform = {};
    Color tint{255, 255, 255, 255};
    CSmartPropEvaluator* evaluator = nullptr; // without one nothing is hit, and nothing experimental is evaluated
    const CSmartPropParameterValues* parameterValues = nullptr; // without them choices set no variables
    const CMarkupAttributes* markupAttributes = nullptr;
    std::span<const SmartPropInputShape_t> shapes = {};
    const CSmartPropElementConfigs* elementConfigs = nullptr; // of the last evaluation
    std::span<const SmartPropConfigurationCommand_t> commands = {};
    int32_t startSeed = 0; // what elements without a stored seed or choice get depends on it
};

struct SmartPropEvaluation_t {
    CSmartPropEvaluationResult result;
    CSmartPropElementConfigs elementConfigs;
    CUtlVector<SmartPropLocator_t> locators; // those that a user can edit
};

SmartPropEvaluation_t EvaluateSmartProp(const CSmartPropDefinition& definition,
                                        const SmartPropEvaluationInput_t& input = {});
