// Evaluating one expression again and again, as smart props and animation graphs do.

#include "genericexpr/compiler.h"

#include <benchmark/benchmark.h>
#include <muParser.h>

static constexpr const char* kExpressions[] = {
    "a + b * 2",
    "(a > b) ? sin(a) * 0.5 : min(a, b) - 1",
    "(a - b) * (a + b) / (1 + a * a) + (b - 3) * (b - 3) * 0.25 - a",
};

static void Compiled(benchmark::State& state) {
    CGenericExprSymbolTable symbols;
    // The second expression calls sin and min, so the builtins must be there before it is
    // compiled.
    symbols.InitBuiltins();
    uint16_t index;
    symbols.AddVariable(&index, "a", EXPR_TYPE_FLOAT, 1, 0);
    symbols.AddVariable(&index, "b", EXPR_TYPE_FLOAT, 1, 0);
    CGenericExprProgram program;
    if (!CGenericExprCompiler().Compile(kExpressions[state.range(0)], &symbols, &program))
        return state.SkipWithError("?");
    CGenericExprEvalContext context(&symbols);
    float a = 1, b = 2, value;
    // The pointers stand in the order of the AddVariable calls, a before b. The program reads
    // through them, so a new value needs no new compilation.
    context.m_VariablePointers = {&a, &b};
    for (auto _ : state) {
        a += 0.001f;
        context.Execute(&program, &value);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(Compiled)->DenseRange(0, 2);

static void MuParser(benchmark::State& state) {
    mu::Parser parser;
    // muParser calculates in double, while the compiled program uses float. It keeps the addresses
    // of both variables.
    double a = 1, b = 2;
    parser.DefineVar("a", &a);
    parser.DefineVar("b", &b);
    // The text is only parsed at the first Eval; later ones run the bytecode made from it.
    parser.SetExpr(kExpressions[state.range(0)]);
    for (auto _ : state) {
        a += 0.001;
        benchmark::DoNotOptimize(parser.Eval());
    }
}
BENCHMARK(MuParser)->DenseRange(0, 2);
