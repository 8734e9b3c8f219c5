// How a shader's expressions become a program, in one pass.
//
// The rules write through the caller's CExpressionCompiler. What is written is never taken back.
parser grammar kfxexprParser;
options { language = C; tokenVocab = kfxexpr; }

@postinclude {
#include "kfx/expressions/actions.h"
}
@apifuncs {
    RECOGNIZER->displayRecognitionError = DisplayExpressionError;
}

program: (assignment ';')* 'return'? expression ';'? { EmitEnd(Compiler(ctx)); } EOF;

assignment: ID '=' expression { EmitAssignment(Compiler(ctx), TokenText($ID)); };

expression: conditionalExpression;

conditionalExpression
@declarations { Choice choice; }
    : logicalOrExpression
      ('?' { choice.Begin(Compiler(ctx), true); } logicalOrExpression { choice.EndFirst(); }
       ':' { choice.BeginSecond(); } logicalOrExpression { choice.End(); })?
    ;
logicalOrExpression
@declarations { Choice choice; }
    : logicalAndExpression
      ('||' { choice.BeginShortCircuit(Compiler(ctx), true); } logicalAndExpression { choice.End(); })*
    ;
logicalAndExpression
@declarations { Choice choice; }
    : equalityExpression
      ('&&' { choice.BeginShortCircuit(Compiler(ctx), false); } equalityExpression { choice.End(); })*
    ;
equalityExpression
    : relationalExpression
      (op=('==' | '!=') relationalExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
relationalExpression
    : additiveExpression
      (op=('<' | '>' | '<=' | '>=') additiveExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
additiveExpression
    : multiplicativeExpression
      (op=('+' | '-') multiplicativeExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
multiplicativeExpression
    : unaryExpression
      (op=('*' | '/' | '%') unaryExpression { Program(ctx).EmitOperator(TokenText($op)); })*
    ;
unaryExpression
@init { if (!CheckNesting(ctx)) goto ruleunaryExpressionEx; }
    : '+' unaryExpression
    | '-' unaryExpression { EmitNegate(Compiler(ctx)); }
    | '!' unaryExpression { Program(ctx).EmitOperator("!"); }
    | memberExpression
    ;
memberExpression
    : primaryExpression
      ('.' ID { if (!Accept(ctx, $ID, Compiler(ctx).EmitMemberAccess(TokenText($ID)))) goto rulememberExpressionEx; })*
    ;
primaryExpression
@declarations { int argumentCount; }
@init { argumentCount = 0; }
    : ID '(' ')' { Accept(ctx, $ID, Compiler(ctx).EmitFunctionCall(TokenText($ID), 0)); }
    | exists='exists' '(' ID ')' { Accept(ctx, $exists, Compiler(ctx).EmitExists(TokenText($ID))); }
    | ID '(' expression { argumentCount = 1; } (',' expression { ++argumentCount; })* ')'
      { Accept(ctx, $ID, Compiler(ctx).EmitFunctionCall(TokenText($ID), argumentCount)); }
    | operand
    ;
operand
    : ID { Accept(ctx, $start, Compiler(ctx).EmitIdentifier(TokenText($ID))); }
    | literal
    | '(' expression ')'
    ;
literal
    : INTEGERLITERAL { Accept(ctx, $start, Compiler(ctx).EmitIntConstant(K_atoi(TokenText($start)))); }
    | HEXINTEGERLITERAL { Accept(ctx, $start, Compiler(ctx).EmitIntConstant(HexValue(TokenText($start)))); }
    | FLOATLITERAL { Accept(ctx, $start, Compiler(ctx).EmitFloatConstant(K_atofloat32(TokenText($start)))); }
    | BOOLLITERAL { Accept(ctx, $start, Compiler(ctx).EmitBoolConstant(TokenText($start) == "true")); }
    ;
