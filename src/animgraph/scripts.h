#pragma once
// The expressions of a graph: they set parameters, and choose the next state of state machines.

#include "animgraph/ids.h"
#include "animgraph/parameters/variant.h"
#include "genericexpr/program.h"
#include "morv0/refcount.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

class CAnimParameterBase;
class CAnimTagBase;
class CAnimUpdateContext;
class CAnimUpdateSharedData;
class IErrorListener;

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

// What scripts call the parameters of a graph, its tags (TAG_…) and the options of enumerations (ENUM_…). People may
// give them any name: "2D Speed" is 2D_Speed.
class CAnimScriptNames {
public:
    struct Place_t {
        size_t begin, length;
        int parameter, tag, option; // as they were numbered; -1: not that
    };

    // Of the same names, the first stays.
    void Add(const CAnimParameterBase& parameter, int number);
    void Add(const CAnimTagBase& tag, int number);

    // All places where the text names one of them: whole words, and the longest name that fits. Numbers, functions and
    // words of the language are none.
    std::vector<Place_t> Find(std::string_view text) const;

private:
    std::unordered_map<std::string, Place_t> m_Names; // in lower case, since case makes no difference
};

// Makes programs of the scripts of one graph.
class CAnimScriptCompiler {
public:
    explicit CAnimScriptCompiler(const CAnimUpdateSharedData& graph);

    // False, with the reason, when the text is no valid script.
    bool Compile(std::string_view text, CGenericExprProgram* program, std::string* error) const;
    const CGenericExprSymbolTable& GetSymbols() const { return m_Symbols; }
    // By the parameter's place in the graph's list; EXPR_INVALID_INDEX for one that scripts can't use.
    const std::vector<uint16_t>& GetVariables() const { return m_Variables; }

private:
    std::string Translate(std::string_view text) const;

    CAnimScriptNames m_Names;
    CGenericExprSymbolTable m_Symbols;
    std::vector<uint16_t> m_Variables;
};

class CAnimScriptManager : public CRefMT {
public:
    FIELDS(CAnimScriptManager)
    FIELD(CUtlVector<ScriptInfo_t>, m_scriptInfo)
    END_ROOT

    // A script that isn't valid is reported, and has no program.
    void Compile(const CAnimUpdateSharedData& graph, IErrorListener& errors);
    const CGenericExprProgram* GetProgram(AnimScriptHandle script) const; // null when there is none

    const CGenericExprSymbolTable& GetSymbols() const { return m_Symbols; }
    const std::vector<uint16_t>& GetVariables() const { return m_Variables; } // as the compiler has them

private:
    std::vector<CGenericExprProgram> m_Programs;
    CGenericExprSymbolTable m_Symbols;
    std::vector<uint16_t> m_Variables;
};

// What the functions of a state machine's scripts ask the machine.
class IAnimStateQueries {
public:
    virtual float GetTimeInState() = 0;
    virtual float GetTimeTillFinished() { return 0; }
    virtual float GetCycle() { return 0; }
    virtual float GetStateWeight(int /*state*/) { return 0; }
    // Of the state that a transition leads to, by its place among those of the current one; -1: of the current one.
    virtual float GetTotalTranslation(int /*transition*/) { return 0; }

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
