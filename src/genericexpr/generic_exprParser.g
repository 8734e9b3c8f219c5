// How the words of an expression make a syntax tree.
//
// After an error the parser goes on, to find others, and rules may return null. The builder owns what is left over.
parser grammar generic_exprParser;
options { language = C; tokenVocab = generic_expr; }

@header {
#include "genericexpr/treebuilder.h"
}

start: expression EOF { Builder(ctx).m_pRoot = $expression.node; };

expression returns [CGenericExprPart* node] @init { $node = NULL; }
    : ternary_expr { $node = $ternary_expr.node; }
    ;
ternary_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : condition=or_expr { $node = $condition.node; }
      ('?' whenTrue=or_expr TOK_COLON whenFalse=or_expr
       { $node = Builder(ctx).Make<CGenericExpr_TernaryConditional>($node, $whenTrue.node, $whenFalse.node); })?
    ;
or_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : left=and_expr { $node = $left.node; }
      (DOUBLE_OR right=and_expr { $node = Builder(ctx).MakeBinary(BinLogOr, $node, $right.node); })*
    ;
and_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : left=equality_expr { $node = $left.node; }
      (DOUBLE_AND right=equality_expr { $node = Builder(ctx).MakeBinary(BinLogAnd, $node, $right.node); })*
    ;
equality_expr returns [CGenericExprPart* node]
@declarations { GenericExprBinaryOp_t op; }
@init { $node = NULL; op = BinInvalid; }
    : left=relational_expr { $node = $left.node; }
      (('==' { op = BinEq; } | '!=' { op = BinNe; })
       right=relational_expr { $node = Builder(ctx).MakeBinary(op, $node, $right.node); })?
    ;
relational_expr returns [CGenericExprPart* node]
@declarations { GenericExprBinaryOp_t op; }
@init { $node = NULL; op = BinInvalid; }
    : left=additive_expr { $node = $left.node; }
      (('<' { op = BinLt; } | '>' { op = BinGt; } | '<=' { op = BinLtE; } | '>=' { op = BinGtE; })
       right=additive_expr { $node = Builder(ctx).MakeBinary(op, $node, $right.node); })?
    ;
additive_expr returns [CGenericExprPart* node]
@declarations { GenericExprBinaryOp_t op; }
@init { $node = NULL; op = BinInvalid; }
    : left=multiplicative_expr { $node = $left.node; }
      (('+' { op = BinAdd; } | NEGATIVE_TOK { op = BinSub; })
       right=multiplicative_expr { $node = Builder(ctx).MakeBinary(op, $node, $right.node); })*
    ;
multiplicative_expr returns [CGenericExprPart* node]
@declarations { GenericExprBinaryOp_t op; }
@init { $node = NULL; op = BinInvalid; }
    : left=unary_expr { $node = $left.node; }
      (('*' { op = BinMul; } | '/' { op = BinDiv; } | '%' { op = BinMod; })
       right=unary_expr { $node = Builder(ctx).MakeBinary(op, $node, $right.node); })*
    ;
unary_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : NEGATIVE_TOK postfix_expr { $node = Builder(ctx).Make<CGenericExpr_Unary>(UnNegate, $postfix_expr.node); }
    | '!' postfix_expr { $node = Builder(ctx).Make<CGenericExpr_Unary>(UnNot, $postfix_expr.node); }
    | postfix_expr { $node = $postfix_expr.node; }
    ;
postfix_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : primary_expr { $node = $primary_expr.node; }
      ('.' ID { $node = Builder(ctx).Make<CGenericExpr_Property>($node, TokenText($ID)); })?
    ;
primary_expr returns [CGenericExprPart* node] @init { $node = NULL; }
    : OPEN_PAREN expression CLOSE_PAREN { $node = $expression.node; }
    | function_call { $node = $function_call.node; }
    | ID { $node = Builder(ctx).Make<CGenericExpr_VariableReference>(TokenText($ID)); }
    | LITERAL_TRUE { $node = Builder(ctx).Make<CGenericExpr_BoolLiteral>(true); }
    | LITERAL_FALSE { $node = Builder(ctx).Make<CGenericExpr_BoolLiteral>(false); }
    | POS_INTLITERAL { $node = Builder(ctx).Make<CGenericExpr_IntLiteral>(IntegerLiteral(TokenText($POS_INTLITERAL))); }
    | POS_FLOATLITERAL { $node = Builder(ctx).Make<CGenericExpr_FloatLiteral>(K_atof(TokenText($POS_FLOATLITERAL))); }
    | DOUBLE_QUOTED_STRING
      { $node = Builder(ctx).Make<CGenericExpr_StringLiteral>(TokenText($DOUBLE_QUOTED_STRING), true); }
    | SINGLE_QUOTED_STRING
      { $node = Builder(ctx).Make<CGenericExpr_StringLiteral>(TokenText($SINGLE_QUOTED_STRING), false); }
    ;
function_call returns [CGenericExprPart* node]
@declarations { CGenericExpr_FunctionCall* call; }
@init { $node = NULL; call = NULL; }
    : ID { $node = call = Builder(ctx).Make<CGenericExpr_FunctionCall>(TokenText($ID)); }
      OPEN_PAREN
      (CLOSE_PAREN
      | first=expression { Builder(ctx).AddArgument(call, $first.node); }
        (COMMA next=expression { Builder(ctx).AddArgument(call, $next.node); })* CLOSE_PAREN)
    ;
