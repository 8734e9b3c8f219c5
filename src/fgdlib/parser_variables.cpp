// The keys of a class:
//
//     style(choices) [ group="Light" ] : "Style" : "0" : "How it flickers" = [ "0" : "Normal" "1" : "Candle" ]

#include "fgdparser.h"

#include "morv0/parse.h"

// Types whose default is kept as the text of a whole number. ParseVariableTexts sends it through
// K_atoi and back, so "007" is stored as "7".
static bool HasNumberDefault(FGDType type) {
    return type == FGD_INTEGER || type == FGD_INTCHOICES || type == FGD_FLAGS || type == FGD_NODE_DEST ||
           type == FGD_NODE_ID || type == FGD_LOD_LEVEL;
}

// Reads one key in the fixed order name, type, metadata, texts, choices. The type has to be known
// first, since the later steps ask it what they may accept. After a failure the variable is left
// half filled.
bool CFGDParser::ParseVariable(CFGDVariable& variable) {
    CTextToken name, typeText;
    if (!m_Tokens.ExpectIdentifier(&name)) return Fail("Expecting identifier (variable name)");
    variable.m_Name = name.GetText();
    if (!Expect("(")) return Fail("Expecting '('");
    // A star before the type is short for the "report" switch, so "(*integer)" sets the same
    // metadata as "[ report ]".
    if (Expect("*")) variable.m_Metadata.SetMemberBool("report", true);
    if (!m_Tokens.SkipUntil(")", false, &typeText)) return Fail("Expecting ')' after type identifier");
    const std::string type(typeText.GetText());
    if (!variable.m_Type.Parse(type)) return Fail("'%s' is not a valid variable type", type.c_str());

    // Looks through containers, so that an array of items gets the same list as a single item.
    const FGDType innermost = variable.m_Type.Innermost();
    if (innermost == FGD_GAMEITEMCLASS || innermost == FGD_GAMEUNITCLASS) {
        // These types can't list their choices in the file, as ParseChoices refuses a "=" for
        // them. The list is a copy of the names that the game data has at this moment.
        variable.m_pChoices = std::make_unique<CFGDChoiceList>(CFGDChoiceList{innermost, {}});
        const KeyValues& things = innermost == FGD_GAMEITEMCLASS ? m_GameData.m_Items : m_GameData.m_Units;
        for (const KeyValues& thing : things.SubKeys())
            variable.m_pChoices->choices.push_back({.text = thing.GetName(), .caption = thing.GetName()});
    }
    // The opening bracket chooses between two notations for metadata. With neither of them the
    // condition is false and reading goes on.
    if (Peek("[") ? !ParseMetadataList(variable) : Peek("{") && !ParseKV3Block(variable.m_Metadata)) return false;
    if (!ParseVariableTexts(variable) || !ParseChoices(variable)) return false;
    // Comes last because it needs both the default and the choices. A bad default is reported, but
    // the key is kept.
    CheckDefault(variable);
    return true;
}

// The caller has already seen the "[". At least one key must follow, and another after each comma,
// so "[ ]" and "[ readonly, ]" both fail.
bool CFGDParser::ParseMetadataList(CFGDVariable& variable) {
    Expect("[");
    do {
        CTextToken key;
        if (!m_Tokens.ExpectIdentifier(&key)) return Fail("Expecting <metadata keyname>");
        const std::string value = Expect("=") ? ReadDescription() : std::string();
        const auto matches = [&](const char* name) { return key.Matches(name, false); };
        static constexpr const char* kTexts[] = {"group", "min", "max", "associated_key"};
        static constexpr const char* kSwitches[] = {
            "important", "randomizable", "scale_world", "scale_bone_relative", "readonly", "report", "hidden"};
        // What is stored goes under the spelling of the table, not that of the file. A text key
        // without "=" gets an empty text.
        if (const auto text = std::ranges::find_if(kTexts, matches); text != std::end(kTexts))
            variable.m_Metadata.SetMemberString(*text, value);
        else if (const auto flag = std::ranges::find_if(kSwitches, matches); flag != std::end(kSwitches))
            variable.m_Metadata.SetMemberBool(*flag, true);
        else
            return Fail("Unrecognized meta key: %s", std::string(key.GetText()).c_str());
    } while (Expect(","));
    return Expect("]") || Fail("Expecting ',' or ']' after metadata");
}

// ": long name : default : description", each of which may be missing.
bool CFGDParser::ParseVariableTexts(CFGDVariable& variable) {
    if (!Expect(":")) {
        variable.m_Description = variable.m_Name;
        return true;
    }
    // The default of a flag set isn't written here either: ParseChoices puts it together from the
    // flags that are on.
    if (variable.m_Type.Innermost() == FGD_FLAGS) return Fail("Flag sets do not have long names");
    variable.m_LongName = ReadDescription();
    if (!Expect(":")) return true;
    // A default may be left out between two colons, as in : "Radius" : : "How far".
    // m_bHasDefaultText then stays as it was.
    if (!Peek(":")) {
        CTextToken token;
        if (!m_Tokens.NextToken(&token)) return Fail("Expected a default value");
        // The text still has its quotes here, which tells a string from a bare word. A bare word
        // such as true is refused.
        if (!token.IsInteger() && !token.GetText().starts_with('"'))
            return Fail("Expected a string or integer as default value");
        // The outermost type counts here. An array or structure has no default text, but its token
        // is still consumed, so that the description after it is found.
        const FGDType type = variable.m_Type.type;
        if (type != FGD_ARRAY && type != FGD_STRUCT) {
            const std::string text = token.GetUnescapedText();
            variable.m_bHasDefaultText = true;
            variable.m_DefaultText = HasNumberDefault(type) ? std::to_string(K_atoi(text)) : text;
        }
    }
    if (Expect(":")) variable.m_Description = ReadDescription();
    return true;
}

bool CFGDParser::ParseChoices(CFGDVariable& variable) {
    const FGDType type = variable.m_Type.Innermost();
    const bool isTags = type == FGD_TAG_LIST || type == FGD_TAG_LIST_DYNAMIC;
    const char* kind = type == FGD_FLAGS                                ? "flags"
                       : type == FGD_CHOICES || type == FGD_SUGGESTIONS ? "choices"
                       : isTags                                         ? "tags"
                       : type == FGD_FLAGCHOICES                        ? "flagchoices"
                                                                        : nullptr;
    if (!Expect("=")) {
        // Types with a kind must have a list, except FGD_TAG_LIST_DYNAMIC, which may go without.
        if (!kind || type == FGD_TAG_LIST_DYNAMIC) return true;
        return Fail("No %s specified. Expected '=' '[' <%s> ']'", kind, kind);
    }
    if (!kind) return Fail("Didn't expect '=' for non-flags non-choices variable %s", variable.m_Name.c_str());
    if (!Expect("[")) return Fail("Expecting '['");

    variable.m_pChoices = std::make_unique<CFGDChoiceList>(CFGDChoiceList{type, {}});
    std::vector<CFGDChoice>& choices = variable.m_pChoices->choices;
    // Only peeks, so that the first token that can't begin a choice, normally the "]", is left for
    // the check at the end.
    for (CTextToken value; m_Tokens.PeekToken(0, &value) && (value.IsInteger() || value.GetText().starts_with('"'));) {
        m_Tokens.NextToken();
        CFGDChoice choice{.text = value.GetUnescapedText()};
        if (!Expect(":")) return Fail("Expecting ':'");
        choice.caption = ReadDescription();
        // Flags and tags have a third part that says whether they are on, as in "4" : "Starts lit"
        // : 1.
        if (type == FGD_FLAGS || isTags) {
            CTextToken isOn;
            if (!Expect(":") || !m_Tokens.NextToken(&isOn) || !isOn.IsInteger())
                return Fail("Expected an integer default value after <description> ':'");
            choice.defaultOn = K_atoi(isOn.GetText()) != 0;
        }
        if (type == FGD_FLAGS) choice.text = std::to_string(choice.value = K_atoi(choice.text));
        const auto isSame = [&](const CFGDChoice& other) { return !K_stricmp_fast(other.text, choice.text); };
        // The whole entry has been read by now, so skipping it leaves the tokens in step. Of "red"
        // and "RED" the first stays.
        if (isTags && (choice.text.IsEmpty() || std::ranges::any_of(choices, isSame))) continue;
        choices.push_back(std::move(choice));
    }
    // Flags 1 and 4 being on give "1|4", tags give "fast,red". With none on, the default is there
    // but empty.
    if (type == FGD_FLAGS || isTags) {
        variable.m_bHasDefaultText = true;
        variable.m_DefaultText.clear();
        for (const CFGDChoice& choice : choices) {
            if (!choice.defaultOn) continue;
            if (!variable.m_DefaultText.IsEmpty()) variable.m_DefaultText += isTags ? "," : "|";
            variable.m_DefaultText += choice.text;
        }
    }
    return Expect("]") || Fail("Expecting ']'");
}

// A default may name a choice by its caption.
void CFGDParser::CheckDefault(CFGDVariable& variable) {
    if (variable.m_Type.Innermost() != FGD_CHOICES || !variable.m_pChoices || !variable.m_bHasDefaultText) return;
    const std::vector<CFGDChoice>& choices = variable.m_pChoices->choices;
    // The text of a choice goes before a caption. With "1" : "Candle", a default of "1" stays and
    // "Candle" becomes "1"; if captions repeat, the first one counts.
    if (std::ranges::count(choices, variable.m_DefaultText, &CFGDChoice::text)) return;
    const auto named = std::ranges::find(choices, variable.m_DefaultText, &CFGDChoice::caption);
    if (named != choices.end())
        variable.m_DefaultText = named->text;
    else
        Fail("Variable %s has bad default value %s (no choices with that name or value)",
             variable.m_Name.c_str(),
             variable.m_DefaultText.c_str());
}
