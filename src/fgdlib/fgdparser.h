#pragma once
// The parser of one game-data file. Every function returns false after an error that it has reported.

#include "fgdlib/parser.h"
#include "morv0/tokenizer.h"

class CFGDParser {
public:
    CFGDParser(CFGDGameData& gameData, FGDErrors_t& errors) : m_GameData(gameData), m_Errors(errors) {}
    // `includedFrom` is the full path of the file that names this one, or null.
    bool ParseFile(const char* path, const CFGDParser* includedFrom = nullptr);

private:
    bool ParseSection();
    bool ParseInclude();
    bool ParseExclude();
    bool ParseNumbers(std::span<int> numbers, const char* syntax);
    bool ParseEntityGroup();
    bool ParseVisGroupFilter();

    bool ParseClass(FGDClassType type);
    bool ParseClassParts(CFGDClass& fgdClass);
    bool ParseHeader(CFGDClass& fgdClass);
    bool ParseBases(CFGDClass& fgdClass);
    bool ParseSize(CFGDClass& fgdClass);
    bool ParseColor(CFGDClass& fgdClass);
    bool ParseTags(CFGDClass& fgdClass);
    bool ParseHelper(CFGDClass& fgdClass, const std::string& keyword);
    bool ParseBody(CFGDClass& fgdClass);
    template <class Port> bool ParsePort(std::vector<Port>& ports);

    bool ParseVariable(CFGDVariable& variable);
    bool ParseVariableTexts(CFGDVariable& variable);
    bool ParseMetadataList(CFGDVariable& variable);
    bool ParseChoices(CFGDVariable& variable);
    void CheckDefault(CFGDVariable& variable);

    bool ParseKV3Block(KeyValues3& value);
    std::string ReadDescription(); // texts joined by '+'
    bool Expect(const char* text) { return m_Tokens.Expect(text, false); }
    bool Peek(const char* text, int index = 0) { return m_Tokens.PeekMatches(index, text, false); }
    bool PeekText(CTextToken* token = nullptr); // in double quotes
    void SkipToNextSection();
    [[gnu::format(printf, 2, 3)]] bool Fail(const char* format, ...);

    CFGDGameData& m_GameData;
    FGDErrors_t& m_Errors;
    const CFGDParser* m_pIncludedFrom = nullptr;
    std::string m_Path, m_Text, m_ContextName;
    CTextTokenizer m_Tokens;
};
