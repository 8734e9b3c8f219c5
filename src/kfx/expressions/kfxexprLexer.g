// The words of a shader's expressions. Their numbers are those of kfxexpr.tokens.
lexer grammar kfxexprLexer;
options { language = C; tokenVocab = kfxexpr; }

@apifuncs {
    if (INPUT->charPositionInLine < 0) INPUT->charPositionInLine = 0; // new streams begin with a column too few
}

T__18: ';';
T__19: 'return';
T__20: '=';
T__21: '?';
T__22: ':';
T__23: '||';
T__24: '&&';
T__25: '==';
T__26: '!=';
T__27: '<';
T__28: '>';
T__29: '<=';
T__30: '>=';
T__31: '+';
T__32: '-';
T__33: '*';
T__34: '/';
T__35: '%';
T__36: '!';
T__37: '.';
T__38: '(';
T__39: ')';
T__40: 'exists';
T__41: ',';

BOOLLITERAL: 'true' | 'false';
ID: ('$' | 'A'..'Z' | '_' | 'a'..'z') ('$' | '0'..'9' | 'A'..'Z' | '_' | 'a'..'z')*;
INTEGERLITERAL: DIGIT+;
HEXINTEGERLITERAL: '0x' HEX_DIGIT+;
FLOATLITERAL
    : '.' DIGIT* EXPONENT? FLOATSUFFIX?
    | DIGIT+ '.' DIGIT* EXPONENT? ('f' | 'F')?
    ;
fragment EXPONENT: ('e' | 'E') ('+' | '-')? DIGIT+;
fragment FLOATSUFFIX: 'f' | 'F';
fragment DIGIT: '0'..'9';
COMMENT
    : '//' ~('\n' | '\r')* '\r'? '\n' { $channel = HIDDEN; }
    | '/*' (options { greedy = false; }: .)* '*/' { $channel = HIDDEN; }
    ;
WS: (' ' | '\t' | '\r' | '\n') { $channel = HIDDEN; };
fragment HEX_DIGIT: '0'..'9' | 'a'..'f' | 'A'..'F';
fragment ESC_SEQ: '\\' ('b' | 't' | 'n' | 'f' | 'r' | '\"' | '\'' | '\\') | UNICODE_ESC | OCTAL_ESC;
fragment OCTAL_ESC: '\\' ('0'..'3' '0'..'7' '0'..'7' | '0'..'7' '0'..'7' | '0'..'7');
fragment UNICODE_ESC: '\\' 'u' HEX_DIGIT HEX_DIGIT HEX_DIGIT HEX_DIGIT;
