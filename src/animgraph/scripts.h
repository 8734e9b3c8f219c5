#pragma once
// The expressions of a graph: they set parameters, and choose the next state of state machines.

#include "animgraph/ids.h"
#include "animgraph/variant.h"
#include "mathlib/extended/program.h"
#include "morv0/refcount.h"

#include <memory>

class CAnimUpdateContext;
class IErrorListener;
class CAnimUpdateSharedData;

#define ANIM_SCRIPT_TYPES(ROW)                                                                                         \
    ROW(ANIMSCRIPT_TYPE_INVALID, -1) ROW(ANIMSCRIPT_FUSE_GENERAL, 0) ROW(ANIMSCRIPT_FUSE_STATEMACHINE, 1)
ENUM(AnimScriptType, int16_t, ANIM_SCRIPT_TYPES)

struct ScriptInfo_t {
    FIELDS(ScriptInfo_t)
    FIELD(CUtlString, m_code)
    FIELD(CUtlVector<CAnimParamHandle>, m_paramsModified)
    FIELD(CUtlVector<int32_t>, m_proxyReadParams)
    FIELD(CUtlVector<int32_t>, m_proxyWriteParams)
    FIELD(AnimScriptType, m_eScriptType, AnimScriptType::ANIMSCRIPT_TYPE_INVALID)
    END_FIELDS
};

class CAnimScriptManager : public CRefMT {
public:
    FIELDS(CAnimScriptManager)
    FIELD(CUtlVector<ScriptInfo_t>, m_scriptInfo)
    END_ROOT

    // Scripts know the graph's parameters by their names, its tags as TAG_…, and the options of enumerations as ENUM_….
    // One that isn't valid is reported, and has no program.
    void Compile(const CAnimUpdateSharedData& graph, IErrorListener& errors);
    const CGenericExprProgram* GetProgram(AnimScriptHandle script) const; // null when there is none

    const CGenericExprSymbolTable& GetSymbols() const { return m_Symbols; }

private:
    std::vector<CGenericExprProgram> m_Programs;
    CGenericExprSymbolTable m_Symbols;
};

// What the functions of a state machine's scripts ask the machine.
class IAnimStateQueries {
public:
    virtual float GetTimeInState() = 0;
    virtual float GetTimeTillFinished() { return 0; }
    virtual float GetCycle() { return 0; }
    virtual float GetStateWeight(int /*state*/) { return 0; }
    virtual float GetTotalTranslation(bool /*ofTargetState*/) { return 0; }

protected:
    ~IAnimStateQueries() = default;
};

// Runs the scripts for one character. They read and write its parameters where they are kept.
class CAnimScriptRunner {
public:
    explicit CAnimScriptRunner(CAnimUpdateContext& context);

    // 0 when there is no such script, or when it fails. Scripts of state machines need the machine.
    float Evaluate(AnimScriptHandle script, IAnimStateQueries* machine = nullptr);

private:
    CAnimUpdateContext& m_Context;
    const CAnimScriptManager* m_pManager;
    std::unique_ptr<CGenericExprEvalContext> m_pEvaluator; // null without scripts
};
