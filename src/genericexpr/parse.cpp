// Runs the recognizers that generic_expr*.g describe, and puts their errors into words.

#include "genericexpr/treebuilder.h"

#include "generic_exprLexer.h"
#include "generic_exprParser.h"

#include <climits>

namespace {

// The parser recurses for each "(".
constexpr int kMaxNesting = 500;

// What both recognizers' states point at.
struct Run : TreeBuilder {
    CBufferString& errorText;
    // Parse tests this as well, so a reported error fails the parse even where RunParser returns
    // true.
    bool hadError = false;

    explicit Run(CBufferString& text) : errorText(text) {}

    [[gnu::format(printf, 2, 3)]] void AddError(const char* format, ...) {
        // Text that is already in the buffer stays, and each message starts a line below it.
        if (!errorText.empty()) errorText.Append("\n");
        va_list arguments;
        va_start(arguments, format);
        errorText.Append(FormatText(format, arguments));
        va_end(arguments);
        hadError = true;
    }
};

const char* ExceptionName(ANTLR3_UINT32 type) {
    switch (type) {
    case ANTLR3_MISMATCHED_TOKEN_EXCEPTION: return "Mismatched token";
    case ANTLR3_MISMATCHED_SET_EXCEPTION: return "Mismatched set";
    case ANTLR3_EARLY_EXIT_EXCEPTION: return "Early exit";
    default: return "Recognition exception";
    }
}

// RunParser installs this in the lexer and the parser, which call it for errors they display.
// `userp` must hold a Run*, since the cast can't check that.
void ReportError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_UINT8* tokenNames) {
    Run& run = *static_cast<Run*>(recognizer->state->userp);
    const ANTLR3_EXCEPTION& error = *recognizer->state->exception;
    const auto token = static_cast<pANTLR3_COMMON_TOKEN>(error.token);
    const std::string tokenText(token ? TokenText(token) : "<Unknown>");

    std::string expecting;
    // The end of input is no index into `tokenNames`, so it has to be tested before the lookup
    // below.
    if (error.expecting == ANTLR3_TOKEN_EOF)
        expecting = "(Expecting EOF)";
    else if (error.expecting && tokenNames)
        expecting = "(Expecting " + std::string(reinterpret_cast<const char*>(tokenNames[error.expecting])) + ")";

    switch (error.type) {
    case ANTLR3_UNWANTED_TOKEN_EXCEPTION:
        return run.AddError("Unwanted token '%s' %s", tokenText.c_str(), expecting.c_str());
    case ANTLR3_MISSING_TOKEN_EXCEPTION: return run.AddError("Missing token %s", expecting.c_str());
    case ANTLR3_RECOGNITION_EXCEPTION:
    case ANTLR3_NO_VIABLE_ALT_EXCEPTION:
        if (token) return run.AddError("Unexpected token '%s' %s", tokenText.c_str(), expecting.c_str());
        // Without a token, the character tells what went wrong: '#' gives "Unexpected character
        // '#' (0x23)". Zero and the end of the stream can't be printed that way, so they come
        // first.
        if (error.c == 0) return run.AddError("Recognition exception");
        if (error.c == ANTLR3_CHARSTREAM_EOF) return run.AddError("Unexpected end of file");
        return run.AddError("Unexpected character '%c' (0x%02X)", int(error.c), error.c);
    }
    run.AddError("%s: %s %s", ExceptionName(error.type), static_cast<const char*>(error.message), expecting.c_str());
}

bool IsNestedTooDeeply(pANTLR3_COMMON_TOKEN_STREAM tokens) {
    tokens->tstream->_LT(tokens->tstream, 1); // reads them all
    const pANTLR3_VECTOR all = tokens->getTokens(tokens);
    int nesting = 0;
    for (ANTLR3_UINT32 i = 0; i < all->count; ++i) {
        const auto token = static_cast<pANTLR3_COMMON_TOKEN>(all->get(all, i));
        const ANTLR3_UINT32 type = token->getType(token);
        nesting += type == OPEN_PAREN ? 1 : type == CLOSE_PAREN ? -1 : 0;
        // Tested at each token, since matched parentheses bring the count back to 0: "((a))" goes
        // 1, 2, 1, 0. With 500 open it passes, and the 501st ends the loop.
        if (nesting > kMaxNesting) return true;
    }
    return false;
}

bool RunParser(std::string_view text, const char* streamName, Run& run) {
    if (text.empty()) return run.AddError("No input data for '%s'. (Empty buffer.)", streamName), false;

    const Recognizer recognizer(text, streamName, generic_exprLexerNew, generic_exprParserNew);
    if (!recognizer.lexer)
        return run.AddError("Failed to allocate a lexer for '%s'. (Out of memory?)", streamName), false;
    if (!recognizer.tokens)
        return run.AddError("Failed to allocate a token stream for '%s'. (Out of memory?)", streamName), false;
    if (!recognizer.parser)
        return run.AddError("Failed to allocate a parser for '%s'. (Out of memory?)", streamName), false;
    const auto lexer = recognizer.lexer->pLexer->rec, parser = recognizer.parser->pParser->rec;
    for (const auto half : {lexer, parser}) {
        // Must be done before the tokens are read: IsNestedTooDeeply already makes the lexer run,
        // and its errors need ReportError and the Run.
        half->displayRecognitionError = ReportError;
        half->state->userp = &run;
    }

    // Has to come before `start`, whose recursion would otherwise go as deep as the text demands.
    if (IsNestedTooDeeply(recognizer.tokens.get()))
        return run.AddError("More than %d parentheses are open at once", kMaxNesting), false;
    recognizer.parser->start(recognizer.parser.get());

    // ReportError has described the single errors by now; the count goes on a line below them.
    if (const ANTLR3_UINT32 count = lexer->getNumberOfSyntaxErrors(lexer))
        return run.AddError("Lexer encountered %d error(s)", int(count)), false;
    if (const ANTLR3_UINT32 count = parser->getNumberOfSyntaxErrors(parser))
        return run.AddError("Parser encountered %d error(s)", int(count)), false;
    return true;
}

// Numbers the names from left to right. Open parts wait on a stack, since chains of operators may be long.
void NumberNames(CGenericExprParseTree& tree) {
    // The root and all children must be non-null, as they are used unchecked. A part is numbered
    // before its children, so in "f(g(x))" f comes before g.
    std::vector<CGenericExprPart*> open{tree.m_pRoot.get()};
    while (!open.empty()) {
        CGenericExprPart* part = open.back();
        open.pop_back();
        if (part->m_nType == EXPR_VARIABLE_REFERENCE) {
            // The casts rely on `m_nType` alone, so it must match the part's real class.
            auto& variable = static_cast<CGenericExpr_VariableReference&>(*part);
            variable.m_nSymbol = tree.m_VariableNames.AddString(variable.m_sName);
        } else if (part->m_nType == EXPR_FUNCTION_CALL) {
            auto& call = static_cast<CGenericExpr_FunctionCall&>(*part);
            call.m_nSymbol = tree.m_FunctionNames.AddString(call.m_sName);
        }
        // Pushed from last to first, so that the leftmost child is popped next, with all that is
        // below it, before its siblings.
        for (int i = part->GetChildCount(); i-- > 0;) open.push_back(part->GetChild(i));
    }
}

} // namespace

// Takes digits as they come, without checking that they fit the base, and knows no sign. "0x1F"
// gives 1, then 1 * 16 + 15 = 31; "017" is octal and gives 15; "1'000" gives 1000.
int32_t IntegerLiteral(std::string_view text) {
    const bool hexadecimal = text.size() > 1 && (text[1] | 0x20) == 'x';
    const int base = hexadecimal ? 16 : text.starts_with('0') ? 8 : 10;
    int64_t value = 0;
    for (char c : text.substr(hexadecimal ? 2 : 0)) {
        if (c == '\'') continue;
        value = value * base + (c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
        // Too large a literal becomes INT32_MAX: "4294967295" gives 2147483647. Testing after each
        // digit also keeps the 64-bit value from overflowing, however long the text is.
        if (value > INT32_MAX) return INT32_MAX;
    }
    return int32_t(value);
}

// The old tree is cleared first, so a failed parse leaves an empty one. The root is only taken
// over after success, and NumberNames needs it in place.
bool CGenericExprParseTree::Parse(const char* text, CBufferString* errorText) {
    Clear();
    CBufferString discarded;
    Run run(errorText ? *errorText : discarded);
    if (!RunParser(TextView(text), "expr", run) || run.hadError) return false;
    m_pRoot = run.TakeRoot();
    NumberNames(*this);
    return true;
}

// The parts hold numbers that AddString of these tables gave out, so tree and tables have to go
// together.
void CGenericExprParseTree::Clear() {
    m_pRoot.reset();
    m_VariableNames.RemoveAll();
    m_FunctionNames.RemoveAll();
}
