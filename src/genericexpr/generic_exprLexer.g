// The words of an expression. Their numbers are those of generic_expr.tokens.
lexer grammar generic_exprLexer;
options { language = C; tokenVocab = generic_expr; }

T__39: '.';
T__40: '!';
T__41: '*';
T__42: '/';
T__43: '%';
T__44: '+';
T__45: '<';
T__46: '>';
T__47: '<=';
T__48: '>=';
T__49: '==';
T__50: '!=';
T__51: '?';
TOK_COLON: ':';
OPEN_BRACE: '{';
CLOSE_BRACE: '}';
OPEN_PAREN: '(';
CLOSE_PAREN: ')';
OPEN_BRACKET: '[';
CLOSE_BRACKET: ']';
SEMICOLON: ';';
OP_EQUAL: '=';
COMMA: ',';
DOUBLE_AND: '&&';
NEGATIVE_TOK: '-';
DOUBLE_OR: '||';
LITERAL_TRUE: 'true';
LITERAL_FALSE: 'false';

POS_INTLITERAL
    : '0'
    | '1'..'9' (DIGIT | '\'')*
    | '0' ('0'..'7' | '\'')+
    | '0' ('x' | 'X') (DIGIT | 'a'..'f' | 'A'..'F' | '\'')+
    ;
fragment DIGIT: '0'..'9';
fragment ID_CHAR: 'A'..'Z' | 'a'..'z' | '_';
POS_FLOATLITERAL
    : DIGIT+ '.' DIGIT* EXPONENT?
    | '.' DIGIT+ EXPONENT?
    | DIGIT+ EXPONENT
    ;
fragment EXPONENT: ('e' | 'E') ('+' | '-')? DIGIT+;
ID: ID_CHAR (ID_CHAR | DIGIT)*;

// A string that isn't closed ends with its line.
DOUBLE_QUOTED_STRING: '"' (STRING_CHAR | '\'')* ('"' | NEWLINE | EOF);
SINGLE_QUOTED_STRING: '\'' (STRING_CHAR | '"')* ('\'' | NEWLINE | EOF);
fragment STRING_CHAR: LINE_CONTINUATION | ESCAPE_CHAR | ~('\n' | '\r' | '"' | '\'' | '\\');
fragment LINE_CONTINUATION: '\\' NEWLINE;
fragment NEWLINE: '\n' | '\r' '\n' | '\r';
fragment ESCAPE_CHAR: '\\' ('"' | '\'' | '\\' | 'b' | 'f' | 'n' | 'r' | 't') | ESCAPE_CODE;
fragment SINGLE_QUOTE_CHAR: '\'';
fragment DOUBLE_QUOTE_CHAR: '"';
fragment ESCAPE_CODE: '\\' ('0'..'3' '0'..'7' '0'..'7' | '0'..'7' '0'..'7' | '0'..'7');
fragment BACKSLASH_CHAR: '\\';

SINGLE_LINE_COMMENT: '//' ~'\n'* '\n' { $channel = HIDDEN; };
ML_COMMENT: '/*' (options { greedy = false; }: .)* '*/' { $channel = HIDDEN; };
WS: (' ' | '\t' | '\n' | '\r')+ { $channel = HIDDEN; };
UNRECOGNIZED: .;
