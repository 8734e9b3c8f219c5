#pragma once
// Expressions over named numbers, such as "sin(time) * size.x + (alarm ? 2 : 0.5)", as a tree of their parts.
//
// Most users compile an expression and run the program: see compiler.h and program.h.

#include "morv0/symbols.h"
#include "morv0/text.h"

#include <cstdint>
#include <memory>
#include <vector>

enum GenericExprPartKind_t : uint32_t {
    EXPR_UNARY,
    EXPR_BINARY,
    EXPR_TERNARY_CONDITIONAL,
    EXPR_STRING_LITERAL,
    EXPR_FLOAT_LITERAL,
    EXPR_INT_LITERAL,
    EXPR_BOOL_LITERAL,
    EXPR_VARIABLE_REFERENCE,
    EXPR_PROPERTY,
    EXPR_FUNCTION_CALL,
};

enum GenericExprUnaryOp_t : uint32_t { UnInvalid, UnNot, UnNegate };

enum GenericExprBinaryOp_t : uint32_t {
    BinInvalid,
    BinMul,
    BinDiv,
    BinMod,
    BinAdd,
    BinSub,
    BinLt,
    BinGt,
    BinLtE,
    BinGtE,
    BinEq,
    BinNe,
    BinLogAnd,
    BinLogOr,
};

// A part owns its children. Children are null only in trees that couldn't be parsed.
class CGenericExprPart {
public:
    explicit CGenericExprPart(GenericExprPartKind_t kind) : m_nType(kind) {}
    virtual ~CGenericExprPart() = default;
    // Describes the part without its children: "BinAdd", "Var( speed )".
    virtual void ToString(CBufferString& out) const = 0;
    virtual int GetChildCount() const { return 0; }
    virtual CGenericExprPart* GetChild(int) const { return nullptr; }

    const GenericExprPartKind_t m_nType;
};
using GenericExprPartPtr = std::unique_ptr<CGenericExprPart>;

constexpr uint32_t EXPR_SYMBOL_NONE = 0xffffffff;

struct CGenericExpr_Unary : CGenericExprPart {
    CGenericExpr_Unary(GenericExprUnaryOp_t op, GenericExprPartPtr operand)
        : CGenericExprPart(EXPR_UNARY), m_nOperator(op), m_pOperand(std::move(operand)) {}
    void ToString(CBufferString& out) const override;
    int GetChildCount() const override { return 1; }
    CGenericExprPart* GetChild(int) const override { return m_pOperand.get(); }

    GenericExprUnaryOp_t m_nOperator;
    GenericExprPartPtr m_pOperand;
};

// a + b + c is (a + b) + c. Such a chain may have any length, so walk left operands in a loop.
struct CGenericExpr_Binary : CGenericExprPart {
    CGenericExpr_Binary(GenericExprBinaryOp_t op, GenericExprPartPtr left, GenericExprPartPtr right)
        : CGenericExprPart(EXPR_BINARY), m_nOperator(op), m_pLeft(std::move(left)), m_pRight(std::move(right)) {}
    ~CGenericExpr_Binary() override;
    void ToString(CBufferString& out) const override;
    int GetChildCount() const override { return 2; }
    CGenericExprPart* GetChild(int index) const override { return index == 0 ? m_pLeft.get() : m_pRight.get(); }

    GenericExprBinaryOp_t m_nOperator;
    GenericExprPartPtr m_pLeft;
    GenericExprPartPtr m_pRight;
};

struct CGenericExpr_TernaryConditional : CGenericExprPart {
    CGenericExpr_TernaryConditional(GenericExprPartPtr condition, GenericExprPartPtr whenTrue,
                                    GenericExprPartPtr whenFalse)
        : CGenericExprPart(EXPR_TERNARY_CONDITIONAL), m_pCondition(std::move(condition)), m_pTrue(std::move(whenTrue)),
          m_pFalse(std::move(whenFalse)) {}
    void ToString(CBufferString& out) const override;
    int GetChildCount() const override { return 3; }
    CGenericExprPart* GetChild(int index) const override {
        return (index == 0 ? m_pCondition : index == 1 ? m_pTrue : m_pFalse).get();
    }

    GenericExprPartPtr m_pCondition;
    GenericExprPartPtr m_pTrue;
    GenericExprPartPtr m_pFalse;
};

struct CGenericExpr_StringLiteral : CGenericExprPart {
    // Takes the text with its quotes and escapes.
    CGenericExpr_StringLiteral(TextView token, bool doubleQuoted);
    void ToString(CBufferString& out) const override;

    CBufferString m_sValue;
    bool m_bDoubleQuoted;
};

struct CGenericExpr_FloatLiteral : CGenericExprPart {
    explicit CGenericExpr_FloatLiteral(double value) : CGenericExprPart(EXPR_FLOAT_LITERAL), m_flValue(value) {}
    void ToString(CBufferString& out) const override;

    double m_flValue;
};

struct CGenericExpr_IntLiteral : CGenericExprPart {
    explicit CGenericExpr_IntLiteral(int32_t value) : CGenericExprPart(EXPR_INT_LITERAL), m_nValue(value) {}
    void ToString(CBufferString& out) const override;

    int32_t m_nValue;
};

struct CGenericExpr_BoolLiteral : CGenericExprPart {
    explicit CGenericExpr_BoolLiteral(bool value) : CGenericExprPart(EXPR_BOOL_LITERAL), m_bValue(value) {}
    void ToString(CBufferString& out) const override;

    bool m_bValue;
};

struct CGenericExpr_VariableReference : CGenericExprPart {
    explicit CGenericExpr_VariableReference(TextView name) : CGenericExprPart(EXPR_VARIABLE_REFERENCE), m_sName(name) {}
    void ToString(CBufferString& out) const override;

    CBufferString m_sName;
    uint32_t m_nSymbol = EXPR_SYMBOL_NONE; // in CGenericExprParseTree::m_VariableNames
};

// The x of "position.x".
struct CGenericExpr_Property : CGenericExprPart {
    CGenericExpr_Property(GenericExprPartPtr object, TextView name)
        : CGenericExprPart(EXPR_PROPERTY), m_pObject(std::move(object)), m_sName(name) {}
    void ToString(CBufferString& out) const override;
    int GetChildCount() const override { return 1; }
    CGenericExprPart* GetChild(int) const override { return m_pObject.get(); }

    GenericExprPartPtr m_pObject;
    CBufferString m_sName;
};

struct CGenericExpr_FunctionCall : CGenericExprPart {
    explicit CGenericExpr_FunctionCall(TextView name) : CGenericExprPart(EXPR_FUNCTION_CALL), m_sName(name) {}
    void ToString(CBufferString& out) const override;
    int GetChildCount() const override { return GetArgumentCount(); }
    CGenericExprPart* GetChild(int index) const override { return GetArgument(index); }
    virtual int GetArgumentCount() const { return int(m_Arguments.size()); }
    virtual CGenericExprPart* GetArgument(int index) const { return m_Arguments[index].get(); }

    CBufferString m_sName;
    std::vector<GenericExprPartPtr> m_Arguments;
    uint32_t m_nSymbol = EXPR_SYMBOL_NONE; // in CGenericExprParseTree::m_FunctionNames
};

// A parsed expression and its names, numbered in the order in which they first appear. Letter case matters.
class CGenericExprParseTree {
public:
    // Replaces the tree. On failure the tree is empty, and the error text holds a line for each error.
    bool Parse(const char* text, CBufferString* errorText = nullptr);
    void Clear();

    GenericExprPartPtr m_pRoot;
    CUtlSymbolTable m_VariableNames;
    CUtlSymbolTable m_FunctionNames;
};
