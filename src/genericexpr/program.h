#pragma once
// Compiled expressions, and what runs them.

#include "genericexpr/symboltable.h"

#include <cstdint>
#include <memory>
#include <vector>

// Byte code of a stack machine over floats; opcodes.h lists its instructions. It is replaced as a whole, since it is
// decoded once, for all the runs that follow.
class CGenericExprCode {
public:
    CGenericExprCode() = default;
    CGenericExprCode(std::vector<uint8_t> bytes);

    operator const std::vector<uint8_t>&() const { return m_Bytes; }
    const uint8_t* data() const { return m_Bytes.data(); }
    size_t size() const { return m_Bytes.size(); }
    bool empty() const { return m_Bytes.empty(); }

private:
    friend class CGenericExprEvalContext;
    std::vector<uint8_t> m_Bytes;
    std::shared_ptr<const struct ExprSteps> m_pSteps; // copies share them; null when there is no code
};

struct CGenericExprProgram {
    CGenericExprCode m_Code; // empty: there is no program
    std::vector<uint16_t> m_ReadVariables;
    std::vector<uint16_t> m_WrittenVariables;
    int32_t m_nTempCount = 0;
};

constexpr int EXPR_MAX_STACK = 16;
constexpr int EXPR_MAX_TEMPS = 16;

// Connects the indices of a program with functions and with the caller's variables.
class CGenericExprEvalContext {
public:
    // Functions without an implementation in the table get the built-in one of that name.
    explicit CGenericExprEvalContext(const CGenericExprSymbolTable* symbols);

    // After the table's variables changed. All must be bound again.
    void SetVariableCount(int count) { m_VariablePointers.assign(count, nullptr); }

    // False, and nothing in `result`, for a program that can't be run; programs may come from files, so everything in
    // them is checked. What was stored into variables by then stays.
    bool Execute(const CGenericExprProgram* program, float* result, CBufferString* errorText = nullptr);

    struct FunctionSlot {
        GenericExprFunc_t m_pFunction = nullptr;
        int32_t m_nArgCount = -1;
    };
    std::vector<FunctionSlot> m_FunctionSlots;
    // By the variable's index. The caller binds a variable by storing its address, which must stay valid.
    std::vector<void*> m_VariablePointers;
    const CGenericExprSymbolTable* m_pSymbols;
    void* m_pUserData = nullptr; // for the functions that the caller added
};
