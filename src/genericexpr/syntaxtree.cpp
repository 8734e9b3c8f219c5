/*
 * Destroys and describes the parts of an expression's tree. ToString writes only the part itself
 * into the caller's buffer, and a caller that wants the whole tree walks GetChild. Children go
 * with the parent that owns them, but long chains of binary parts are taken down in a loop to
 * spare the call stack.
 */
#include "genericexpr/syntaxtree.h"

#include "morv0/tokenizer.h"

CGenericExpr_Binary::~CGenericExpr_Binary() {
    // Moving the grandchild up destroys the old left part, whose own left is null by then, so
    // destructors don't nest along the chain. For a+b+c+d the left operand goes from a+b+c to a+b
    // to a.
    while (m_pLeft && m_pLeft->m_nType == EXPR_BINARY)
        m_pLeft = std::move(static_cast<CGenericExpr_Binary&>(*m_pLeft).m_pLeft);
}

CGenericExpr_StringLiteral::CGenericExpr_StringLiteral(TextView token, bool doubleQuoted)
    : CGenericExprPart(EXPR_STRING_LITERAL), m_sValue(UnescapeString(token)), m_bDoubleQuoted(doubleQuoted) {}

void CGenericExpr_Unary::ToString(CBufferString& out) const {
    constexpr const char* kNames[] = {"UnInvalid", "UnNot", "UnNegate"};
    // The names stand in the order of the enum, and a value beyond the last prints as UnInvalid.
    out.Set(kNames[m_nOperator <= UnNegate ? m_nOperator : UnInvalid]);
}

void CGenericExpr_Binary::ToString(CBufferString& out) const {
    constexpr const char* kNames[] = {"BinInvalid",
                                      "BinMul",
                                      "BinDiv",
                                      "BinMod",
                                      "BinAdd",
                                      "BinSub",
                                      "BinLt",
                                      "BinGt",
                                      "BinLtE",
                                      "BinGtE",
                                      "BinEq",
                                      "BinNe",
                                      "BinLogAnd",
                                      "BinLogOr"};
    // An operator added to the enum needs its name at the same position here.
    out.Set(kNames[m_nOperator <= BinLogOr ? m_nOperator : BinInvalid]);
}

void CGenericExpr_TernaryConditional::ToString(CBufferString& out) const { out.Set("TernaryConditional"); }
void CGenericExpr_StringLiteral::ToString(CBufferString& out) const { out.Format("String( %s )", m_sValue.Get()); }
void CGenericExpr_FloatLiteral::ToString(CBufferString& out) const { out.Format("Float( %f )", m_flValue); }
void CGenericExpr_IntLiteral::ToString(CBufferString& out) const { out.Format("Int( %d )", m_nValue); }
void CGenericExpr_BoolLiteral::ToString(CBufferString& out) const {
    out.Format("Bool( %s )", m_bValue ? "true" : "false");
}
void CGenericExpr_VariableReference::ToString(CBufferString& out) const { out.Format("Var( %s )", m_sName.Get()); }
void CGenericExpr_Property::ToString(CBufferString& out) const { out.Format("Prop( %s )", m_sName.Get()); }
void CGenericExpr_FunctionCall::ToString(CBufferString& out) const { out.Format("Func( %s )", m_sName.Get()); }
