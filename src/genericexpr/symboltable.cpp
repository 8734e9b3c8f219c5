/*
 * Fills three separate tables in which constants, variables and functions are found by the hash of
 * their name. Names::Add refuses a hash that its table already holds, so the first owner of a name
 * keeps it. The number reported for a function or variable is its position in its table, which
 * GetFunction relies on.
 */
#include "genericexpr/symboltable.h"

#include "genericexpr/builtins.h"

#include <numbers>
#include <span>

void CGenericExprSymbolTable::InitBuiltins() {
    AddConstant("true", 1);
    AddConstant("false", 0);
    AddConstant("pi", std::numbers::pi_v<float>);
    for (const GenericExprBuiltin_t& builtin : std::span(GetGenericExprBuiltins(), GetGenericExprBuiltinCount())) {
        uint16_t index;
        // Bit 0 of the flags becomes foldable. A function added earlier under the same name stays.
        AddFunction(&index, builtin.m_pszName, builtin.m_nArgCount, builtin.m_nFlags & 1, builtin.m_pFunction);
    }
    m_bInitialized = true;
}

void CGenericExprSymbolTable::AddConstant(TextView name, float value) {
    m_Constants.Add({std::string(name), CUtlStringToken(name).m_nHashCode, value});
}

void CGenericExprSymbolTable::AddFunction(uint16_t* outIndex, TextView name, int argumentCount, bool foldable,
                                          GenericExprFunc_t function) {
    const size_t index = m_Functions.records.size();
    const bool added =
        index < EXPR_INVALID_INDEX &&
        m_Functions.Add(
            {function, std::string(name), CUtlStringToken(name).m_nHashCode, argumentCount, uint16_t(index), foldable});
    *outIndex = added ? uint16_t(index) : EXPR_INVALID_INDEX;
}

void CGenericExprSymbolTable::AddVariable(uint16_t* outIndex, TextView name, uint8_t valueType, uint8_t componentCount,
                                          uint8_t flags) {
    const size_t index = m_Variables.records.size();
    // Only floats may have several components: INT32 with 3 is refused, and so is FLOAT with 0.
    const bool possible = valueType >= EXPR_TYPE_BOOL && valueType <= EXPR_TYPE_FLOAT && componentCount > 0 &&
                          (componentCount == 1 || valueType == EXPR_TYPE_FLOAT);
    const bool added =
        possible && index < EXPR_INVALID_INDEX &&
        m_Variables.Add(
            {std::string(name), CUtlStringToken(name).m_nHashCode, uint16_t(index), componentCount, valueType, flags});
    *outIndex = added ? uint16_t(index) : EXPR_INVALID_INDEX;
}

const GenericExprFunctionInfo_t* CGenericExprSymbolTable::GetFunction(int index) const {
    // The pointer leads into a vector, so adding a function can invalidate it.
    return index >= 0 && index < GetFunctionCount() ? &m_Functions.records[index] : nullptr;
}
