// How the conditions for compile targets become a program, in one pass.
//
// Both sides of "&&" and "||" are always computed, and what the compiler refuses is not an error here.
parser grammar compiletargetexprParser;
options { language = C; tokenVocab = compiletargetexpr; }

@postinclude {
#include "kfx/expressions/actions.h"
}

program: expression { EmitEnd(Compiler(ctx)); } EOF;

expression: logicalOrExpression;

logicalOrExpression
    : logicalAndExpression (op='||' logicalAndExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
logicalAndExpression
    : equalityExpression (op='&&' equalityExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
equalityExpression
    : relationalExpression (op=('==' | '!=') relationalExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
relationalExpression
    : unaryExpression (op=('<' | '>' | '<=' | '>=') unaryExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
unaryExpression
@init { if (!CheckNesting(ctx)) goto ruleunaryExpressionEx; }
    : '!' operand { Program(ctx).EmitOperator("!"); }
    | operand
    ;
operand
    : ID { Compiler(ctx).EmitIdentifier(TokenText($start)); }
    | integerLiteral
    | '(' expression ')'
    ;
integerLiteral: INT { Compiler(ctx).EmitIntConstant(K_atoi(TokenText($start))); };
