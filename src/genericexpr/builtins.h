#pragma once
// The functions that every expression can call.

#include "genericexpr/symboltable.h"

struct GenericExprBuiltin_t {
    const char* m_pszName;
    int32_t m_nArgCount;
    uint32_t m_nFlags; // 1: calls with constant arguments are constants
    GenericExprFunc_t m_pFunction;
};

int GetGenericExprBuiltinCount();
const GenericExprBuiltin_t* GetGenericExprBuiltins();
