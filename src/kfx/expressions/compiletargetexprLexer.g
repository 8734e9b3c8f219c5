// The words of the conditions for compile targets. Their numbers are those of compiletargetexpr.tokens.
lexer grammar compiletargetexprLexer;
options { language = C; tokenVocab = compiletargetexpr; }

@apifuncs {
    if (INPUT->charPositionInLine < 0) INPUT->charPositionInLine = 0; // new streams begin with a column too few
}

T__12: '||';
T__13: '&&';
T__14: '==';
T__15: '!=';
T__16: '<';
T__17: '>';
T__18: '<=';
T__19: '>=';
T__20: '!';
T__21: '(';
T__22: ')';

ID: ('A'..'Z' | '_' | 'a'..'z') ('0'..'9' | 'A'..'Z' | '_' | 'a'..'z')*;
INT: '0'..'9'+;
COMMENT
    : '//' ~('\n' | '\r')* '\r'? '\n' { $channel = HIDDEN; }
    | '/*' (options { greedy = false; }: .)* '*/' { $channel = HIDDEN; }
    ;
WS: (' ' | '\t' | '\r' | '\n') { $channel = HIDDEN; };
fragment HEX_DIGIT: '0'..'9' | 'a'..'f' | 'A'..'F';
fragment ESC_SEQ: '\\' ('b' | 't' | 'n' | 'f' | 'r' | '\"' | '\'' | '\\') | UNICODE_ESC | OCTAL_ESC;
fragment OCTAL_ESC: '\\' ('0'..'3' '0'..'7' '0'..'7' | '0'..'7' '0'..'7' | '0'..'7');
fragment UNICODE_ESC: '\\' 'u' HEX_DIGIT HEX_DIGIT HEX_DIGIT HEX_DIGIT;
