#pragma once
// Runs a lexer and a parser that ANTLR made from a grammar.
//
//     Recognizer run(text, "expression", thingLexerNew, thingParserNew);
//     if (run.parser) run.parser->start(run.parser.get());

#include <antlr3.h>

#include <memory>
#include <string_view>
#include <type_traits>

// Each object reads from the one before it. Those that memory didn't suffice for are null, and all that follow.
template <class Lexer, class Parser> struct Recognizer {
    struct Release {
        void operator()(auto* object) const { object->free(object); }
        void operator()(pANTLR3_INPUT_STREAM stream) const { stream->close(stream); }
    };
    template <class T> using Owned = std::unique_ptr<T, Release>;

    // The text must outlive the run.
    Recognizer(std::string_view text, const char* name, Lexer* (*newLexer)(pANTLR3_INPUT_STREAM),
               Parser* (*newParser)(pANTLR3_COMMON_TOKEN_STREAM))
        : input(antlr3StringStreamNew(reinterpret_cast<pANTLR3_UINT8>(const_cast<char*>(text.data())), ANTLR3_ENC_8BIT,
                                      ANTLR3_UINT32(text.size()),
                                      reinterpret_cast<pANTLR3_UINT8>(const_cast<char*>(name)))),
          lexer(input ? newLexer(input.get()) : nullptr),
          tokens(lexer ? antlr3CommonTokenStreamSourceNew(ANTLR3_SIZE_HINT, lexer->pLexer->rec->state->tokSource)
                       : nullptr),
          parser(tokens ? newParser(tokens.get()) : nullptr) {}

    Owned<std::remove_pointer_t<pANTLR3_INPUT_STREAM>> input;
    Owned<Lexer> lexer;
    Owned<std::remove_pointer_t<pANTLR3_COMMON_TOKEN_STREAM>> tokens;
    Owned<Parser> parser;
};

// A zero byte follows the text, which lives as long as the recognizer.
inline std::string_view TokenText(pANTLR3_COMMON_TOKEN token) {
    if (!token) return {};
    pANTLR3_STRING text = token->getText(token);
    return {reinterpret_cast<const char*>(text->chars), text->len};
}
