#pragma once
// Makes programs from the text of expressions.

#include "genericexpr/program.h"

class CGenericExprCompiler {
public:
    // The program refers to the table's variables and functions by index. On failure it stays as it is, and the error
    // text says what is wrong.
    bool Compile(const char* text, const CGenericExprSymbolTable* symbols, CGenericExprProgram* program,
                 CBufferString* errorText = nullptr);
};
