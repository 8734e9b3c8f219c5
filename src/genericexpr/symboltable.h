#pragma once
// The names that expressions may use: constants, variables and functions. Letter case makes no difference.

#include "morv0/strings.h"
#include "morv0/stringtoken.h"

#include <cstdint>
#include <unordered_map>
#include <vector>

class CGenericExprEvalContext;

// `context` is null when the compiler calls the function to compute a constant.
using GenericExprFunc_t = float (*)(CGenericExprEvalContext* context, const float* arguments, int argumentCount);

enum GenericExprValueType_t : uint8_t {
    EXPR_TYPE_BOOL = 1,
    EXPR_TYPE_INT8,
    EXPR_TYPE_INT16,
    EXPR_TYPE_INT32,
    EXPR_TYPE_UINT8,
    EXPR_TYPE_UINT16,
    EXPR_TYPE_UINT32,
    EXPR_TYPE_FLOAT,
};

struct GenericExprConstant_t {
    CUtlString m_sName;
    uint32_t m_nToken;
    float m_flValue;
};

struct GenericExprVariable_t {
    CUtlString m_sName;
    uint32_t m_nToken;
    uint16_t m_nIndex;     // its slot in an evaluation context
    uint8_t m_nComponents; // floats may have several: size.x, size.y
    uint8_t m_nValueType;
    uint8_t m_nFlags; // the caller's
};

struct GenericExprFunctionInfo_t {
    GenericExprFunc_t m_pFunction; // may be null in a table without implementations
    CUtlString m_sName;
    uint32_t m_nToken;
    int32_t m_nArgCount;
    uint16_t m_nIndex;
    bool m_bFoldable; // a call with constant arguments is a constant
};

constexpr uint16_t EXPR_INVALID_INDEX = 0xffff;

class CGenericExprSymbolTable {
public:
    // Adds true, false, pi and the functions of builtins.h.
    void InitBuiltins();
    bool IsInitialized() const { return m_bInitialized; }

    // The first constant of a name stays.
    void AddConstant(TextView name, float value);
    // A name that is taken, and a variable that can't be, get EXPR_INVALID_INDEX, and nothing changes.
    void AddFunction(uint16_t* outIndex, TextView name, int argumentCount, bool foldable, GenericExprFunc_t function);
    void AddVariable(uint16_t* outIndex, TextView name, uint8_t valueType, uint8_t componentCount, uint8_t flags);
    // Programs and contexts made with them must be made anew.
    void RemoveAllVariables() { m_Variables = {}; }

    // By the name's CUtlStringToken; null when there is none.
    const GenericExprConstant_t* FindConstant(uint32_t token) const { return m_Constants.Find(token); }
    const GenericExprVariable_t* FindVariable(uint32_t token) const { return m_Variables.Find(token); }
    const GenericExprFunctionInfo_t* FindFunction(uint32_t token) const { return m_Functions.Find(token); }
    const GenericExprFunctionInfo_t* GetFunction(int index) const;

    int GetVariableCount() const { return int(m_Variables.records.size()); }
    int GetFunctionCount() const { return int(m_Functions.records.size()); }

private:
    template <class T> struct Names {
        const T* Find(uint32_t token) const {
            auto found = indices.find(token);
            return found == indices.end() ? nullptr : &records[found->second];
        }
        bool Add(T record) {
            if (!indices.emplace(record.m_nToken, records.size()).second) return false;
            records.push_back(std::move(record));
            return true;
        }
        std::vector<T> records;
        std::unordered_map<uint32_t, size_t> indices;
    };
    Names<GenericExprConstant_t> m_Constants;
    Names<GenericExprVariable_t> m_Variables;
    Names<GenericExprFunctionInfo_t> m_Functions;
    bool m_bInitialized = false;
};
