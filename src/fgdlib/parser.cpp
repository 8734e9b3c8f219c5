// Sections and classes of game-data files.

#include "fgdparser.h"

#include "common/contentpaths.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/byteordermark.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <cstdarg>

// --- Errors ---------------------------------------------------------------------------------------------

bool CFGDParser::Fail(const char* format, ...) {
    // Returns false in each case, so callers can write `return Fail(...)` or `condition ||
    // Fail(...)`. It only records the message; whether parsing goes on is up to the caller.
    va_list arguments;
    va_start(arguments, format);
    const std::string message = FormatText(format, arguments);
    va_end(arguments);
    // The place is that of the next unread token. A caller that peeks before it fails therefore
    // points at the wrong token itself, one that has read it points just behind.
    const LineColumn_t place = m_Tokens.GetNextTokenLineColumn();
    CTextToken next;
    const std::string near =
        m_Tokens.PeekToken(0, &next) ? " near '" + std::string(next.GetText()) + "' -" : std::string();
    m_Errors.lines.push_back(CUtlString::CreateFormatted("%s(%d,%d): FGD Parse error: %s %s",
                                                         m_Path.c_str(),
                                                         place.m_nLine,
                                                         place.m_nColumn,
                                                         near.c_str(),
                                                         message.c_str()));
    return false;
}

// The '@' stays unread, because ParseSection expects it.
void CFGDParser::SkipToNextSection() {
    while (m_Tokens.HasMoreTokens() && !Peek("@")) m_Tokens.NextToken();
}

// --- Files ----------------------------------------------------------------------------------------------

bool CFGDParser::ParseFile(const char* path, const CFGDParser* includedFrom) {
    // Links the parsers into a chain from the innermost file outwards. The outer ones wait in
    // their ParseInclude calls meanwhile, so the pointers stay valid.
    m_pIncludedFrom = includedFrom;
    m_Path = path;
    CBufferString full;
    // The game's paths come first, then the other search paths, and at last the folder of the
    // including file. A top-level file found in neither keeps its path as given.
    if (g_pFullFileSystem->RelativePathToFullPath(path, "GAME", &full) ||
        g_pFullFileSystem->RelativePathToFullPath(path, nullptr, &full)) {
        m_Path = full.Get();
    } else if (includedFrom) {
        m_Path = ComposeFileName(GetFileFolder(includedFrom->m_Path), path);
    }
    // One kind of slash for all paths, so that the comparison below recognizes the same file.
    FixupPathName(m_Path, '/');
    // Looks at the whole chain and not just the direct parent, so a.fgd including b.fgd including
    // a.fgd is caught too. Including a file twice side by side isn't a circle and passes this
    // check.
    for (const CFGDParser* parser = includedFrom; parser; parser = parser->m_pIncludedFrom)
        if (!K_stricmp_fast(parser->m_Path, m_Path)) return Fail("The file includes itself");
    CUtlBuffer buffer;
    if (!g_pFullFileSystem->ReadFile(m_Path.c_str(), nullptr, buffer)) return Fail("Unable to read the file");
    m_Text = WithoutByteOrderMark({reinterpret_cast<const char*>(buffer.Base()), size_t(buffer.TellPut())});

    CBufferString relative;
    if (g_pFullFileSystem->FullPathToRelativePath(m_Path.c_str(), "GAMEROOT", &relative)) {
        // "core/base.fgd" is "core/base_fgd" to those who look up the names of keys in other languages.
        m_ContextName = StripExtension(relative.Get()) + "_fgd";
        // The first slash stays and the later ones become underscores: "game/maps/sub/x_fgd" turns
        // into "game/maps_sub_x_fgd".
        const size_t first = m_ContextName.find('/', 1);
        if (first != m_ContextName.npos)
            std::replace(m_ContextName.begin() + ptrdiff_t(first) + 1, m_ContextName.end(), '/', '_');
    }
    m_Tokens.SetText(m_Text, m_Path);
    // The parser needs brackets, '=', ':' and ',' as tokens of their own even without blanks
    // around them, as in "base(A,B)=c".
    m_Tokens.Reset(" \t\n\r@()[]{}=&,:*|;'!");
    while (m_Tokens.HasMoreTokens())
        if (!ParseSection()) return false;
    return true;
}

// Ties a section's keyword to the class type and the tags that its classes get. ParseSection
// searches it by keyword and ParseClass by type, so a type should stand in one row only, or its
// classes would get the tags of both.
static constexpr struct {
    std::string_view keyword;
    FGDClassType type;
    const char *tag, *secondTag;
} kClassKeywords[] = {
    {"baseclass", FGDCLASS_BASE, "", ""},
    {"struct", FGDCLASS_STRUCT, "", ""},
    {"overrideclass", FGDCLASS_OVERRIDE, "", ""},
    {"pointclass", FGDCLASS_POINT, "point", ""},
    {"solidclass", FGDCLASS_SOLID, "solid", ""},
    {"npcclass", FGDCLASS_NPC, "point", "npc"},
    {"filterclass", FGDCLASS_FILTER, "filter", ""},
    {"moveclass", FGDCLASS_MOVE, "move", ""},
    {"keyframeclass", FGDCLASS_KEYFRAME, "keyframe", ""},
    {"pathclass", FGDCLASS_PATH, "path", ""},
    {"pathnodeclass", FGDCLASS_PATH_NODE, "pathnode", ""},
    {"cableclass", FGDCLASS_CABLE, "cable", ""},
    {"navlinkclass", FGDCLASS_NAV_LINK, "navlink", ""},
    {"modelgamedata", FGDCLASS_MODEL_GAME_DATA, "", ""},
    {"modelbreakcommand", FGDCLASS_MODEL_BREAK_COMMAND, "", ""},
    {"modelanimevent", FGDCLASS_MODEL_ANIM_EVENT, "", ""},
    {"kdata", FGDCLASS_KDATA, "", ""},
    {"kdataderived", FGDCLASS_KDATA_DERIVED, "", ""},
};

// False ends the file.
bool CFGDParser::ParseSection() {
    if (!Expect("@")) return Fail("Expected '@'");
    CTextToken name;
    // Without a name there is no telling what kind of section follows, so the file ends here.
    if (!m_Tokens.ExpectIdentifier(&name)) return Fail("Expected identifier after '@'");
    for (const auto& row : kClassKeywords)
        if (name.Matches(row.keyword, false)) return ParseClass(row.type);
    if (name.Matches("include", false)) return ParseInclude();
    if (name.Matches("exclude", false)) return ParseExclude();
    if (name.Matches("entitygroup", false)) return ParseEntityGroup();
    if (name.Matches("visgroupfilter", false)) return ParseVisGroupFilter();

    // From here on errors are recorded but don't end the file. The old settings stay, and parsing
    // resumes at the next '@'.
    if (name.Matches("mapsize", false)) {
        // The two ends may come in either order: (4096, -4096) gives a minimum of -4096 and a
        // maximum of 4096. Equal ends would make an empty map and are ignored.
        int size[2];
        if (ParseNumbers(size, "'(' <min> ',' <max> ')'") && size[0] != size[1])
            std::tie(m_GameData.m_nMapMin, m_GameData.m_nMapMax) = std::minmax(size[0], size[1]);
    } else if (name.Matches("gridnav", false)) {
        int n[4];
        if (ParseNumbers(n, "'(' <edgesize> ',' <offsetx> ',' <offsety> ',' <pickheight> ')'"))
            m_GameData.m_GridNav = {n[0], n[1], n[2], n[3]};
    } else {
        Fail("Unrecognized section name %s", std::string(name.GetText()).c_str());
    }
    SkipToNextSection();
    return true;
}

bool CFGDParser::ParseNumbers(std::span<int> numbers, const char* syntax) {
    // Once `fits` is false, nothing more is read. Earlier numbers may already be written by then,
    // so callers use the array only after true.
    bool fits = Expect("(");
    for (size_t i = 0; fits && i < numbers.size(); ++i) {
        CTextToken token;
        fits = (i == 0 || Expect(",")) && m_Tokens.NextToken(&token) && token.IsInteger();
        if (fits) numbers[i] = K_atoi(token.GetText());
    }
    return (fits && Expect(")")) || Fail("Expecting %s", syntax);
}

bool CFGDParser::ParseInclude() {
    CTextToken token;
    // Peeks first, so that the error names the token that stands in place of the path.
    if (!PeekText(&token)) return Fail("Expected string literal for include directive");
    m_Tokens.NextToken();
    const std::string path = token.GetUnescapedText();
    // The included file gets a parser of its own but the same game data and error list. If it
    // fails, its message comes first and this one follows, and the including file ends as well.
    return CFGDParser(m_GameData, m_Errors).ParseFile(path.c_str(), this) ||
           Fail("Error including file: %s", path.c_str());
}

bool CFGDParser::ParseExclude() {
    CTextToken token;
    if (!m_Tokens.ExpectIdentifier(&token)) return Fail("Expecting class name following @exclude");
    const std::string name(token.GetText());
    // Only what was declared before this point can be excluded; an unknown name ends the file.
    const CFGDClass* fgdClass = m_GameData.FindClass(name);
    if (!fgdClass) return Fail("Unknown class '%s' specified by @exclude", name.c_str());
    if (fgdClass->m_nType == FGDCLASS_BASE)
        return Fail("Specified class '%s' is a base class, @exclude cannot be used for base classes", name.c_str());
    m_GameData.RemoveClass(*fgdClass);
    return true;
}

bool CFGDParser::ParseEntityGroup() {
    CTextToken token;
    // The name may be quoted or bare, but not empty.
    if (!m_Tokens.NextToken(&token) || token.GetUnescapedText().empty())
        return Fail("Expecting group name following @entitygroup");
    KeyValues3 options;
    // The block is optional; without it the flag is read from an empty table.
    if (Peek("{") && !ParseKV3Block(options)) return false;
    m_GameData.m_EntityGroups.push_back({token.GetUnescapedText(), options.GetMemberBool("start_expanded")});
    return true;
}

bool CFGDParser::ParseVisGroupFilter() {
    CFGDVisGroupFilter filter;
    if (!ParseKV3Block(filter.specification)) return false;
    const std::string type = filter.specification.GetMemberString("filter_type");
    if (type.empty()) return Fail("Error: missing 'filter_type' key in @VisGroupFilter specification");
    // The order must match the values of CFGDVisGroupFilter::Type, since the index found is cast
    // to it: "assetTag" is at 2 and becomes Type(2).
    static constexpr std::string_view kTypes[] = {"toolsMaterial", "entityTag", "assetTag"};
    const auto found = std::ranges::find_if(kTypes, [&](std::string_view name) { return !K_stricmp_fast(name, type); });
    if (found == std::end(kTypes))
        return Fail("Error: unknown vis group filter type: '%s' in @VisGroupFilter specification", type.c_str());
    if (!*filter.specification.GetMemberString("group"))
        return Fail("Error: missing 'group' key in @VisGroupFilter specification");
    filter.type = CFGDVisGroupFilter::Type(found - kTypes);
    // Added only after the checks above, so a filter in the game data has a known type and a
    // group.
    m_GameData.m_VisGroupFilters.push_back(std::move(filter));
    return true;
}

bool CFGDParser::ParseKV3Block(KeyValues3& value) {
    // Taken before the block is read, because an unclosed brace is noticed far from where it
    // began.
    const int line = m_Tokens.GetNextTokenLineColumn().m_nLine;
    CTextToken block;
    if (m_Tokens.ReadBalanced("{", "}", &block) != CTextTokenizer::BALANCED)
        return Fail("Expected matching '{' '}' (started on line %d)", line);
    std::string_view text = block.GetText(); // up to the next token
    // Cuts off what follows the closing brace, so that the KV3 reader sees just the block.
    text = text.substr(0, text.rfind('}') + 1);
    CUtlString error;
    return LoadKV3Text_NoHeader(&value, &error, text) || Fail("KV3 syntax error: %s", error.c_str());
}

// Reads nothing, and `token` may be null when only the answer matters. The opening quote tells a
// text from a bare word, which is why the raw token is checked and not the unescaped one.
bool CFGDParser::PeekText(CTextToken* token) {
    CTextToken next;
    if (!m_Tokens.PeekToken(0, &next) || !next.GetText().starts_with('"')) return false;
    if (token) *token = next;
    return true;
}

std::string CFGDParser::ReadDescription() {
    std::string text;
    CTextToken token;
    // Pieces joined by '+' form one text: "Runs " + "fast" gives "Runs fast". Without a quoted
    // piece the description is empty, which isn't an error.
    do {
        if (!PeekText(&token)) break;
        m_Tokens.NextToken();
        text += token.GetUnescapedText();
    } while (Expect("+"));
    return text;
}

// --- Classes --------------------------------------------------------------------------------------------

bool CFGDParser::ParseClass(FGDClassType type) {
    // The class lives in the game data from the start, under a placeholder name. Each way out that
    // doesn't keep it therefore has to remove it again.
    CFGDClass& fgdClass = m_GameData.CreateClass("<unnamed>");
    fgdClass.m_ContextName = m_ContextName;
    fgdClass.m_nType = type;
    if (!ParseClassParts(fgdClass)) {
        // Copied because the class is removed before the message is written.
        const CUtlString name = fgdClass.m_Name;
        m_GameData.RemoveClass(fgdClass);
        SkipToNextSection();
        // A broken class is skipped if another section follows, and the file goes on. With nothing
        // left to resume at, the file fails. The details are already in the error list.
        if (!m_Tokens.HasMoreTokens()) return Fail("Error parsing class '%s'", name.c_str());
        Warning("Failed to parse class '%s' in %s.\n", name.c_str(), m_Path.c_str());
        return true;
    }
    for (const auto& row : kClassKeywords)
        if (row.type == type) fgdClass.AddTag(row.tag), fgdClass.AddTag(row.secondTag);

    // The new class gives up its name during the search, since FindClass could otherwise return
    // the class itself and report it as its own duplicate.
    const CUtlString name = std::exchange(fgdClass.m_Name, "");
    CFGDClass* present = m_GameData.FindClass(name);
    fgdClass.m_Name = name;
    if (type == FGDCLASS_OVERRIDE) {
        // The overriding class only carries the changes: they go into the present class, and the
        // carrier is removed whether or not there was one. An override of an unknown class ends
        // the file.
        if (present) present->MergeOverride(fgdClass);
        m_GameData.RemoveClass(fgdClass);
        return present ||
               Fail("'OverrideClass' was specified but class '%s' has not been previously defined.", name.c_str());
    }
    if (!present) return true;
    // The earlier class stays and the new one goes. Unlike a broken class, a duplicate ends the
    // file.
    m_GameData.RemoveClass(fgdClass);
    return Fail("Error, duplicate class '%s'. Use @OverrideClass to add keys to an existing class.", name.c_str());
}

bool CFGDParser::ParseClassParts(CFGDClass& fgdClass) {
    // The parts come in a fixed order, as in `base(A) = lamp : "A lamp" [ ... ]`, where only the
    // header entries and the description may be absent.
    if (!ParseHeader(fgdClass)) return false;
    if (!Expect("=")) return Fail("Expecting '='");
    CTextToken name;
    if (!m_Tokens.ExpectIdentifier(&name)) return Fail("Expecting class name");
    fgdClass.m_Name = name.GetText();
    if (Expect(":")) fgdClass.m_Description = ReadDescription();
    if (!Expect("[")) return Fail("Expecting '['");
    if (!ParseBody(fgdClass)) return false;
    return Expect("]") || Fail("Expecting ']'");
}

bool CFGDParser::ParseHeader(CFGDClass& fgdClass) {
    // An entry is a bare word, a word with a block in braces or a word with parentheses. The loop
    // ends at the first token that isn't an identifier, normally the '=' that ParseClassParts
    // expects next.
    for (CTextToken token; m_Tokens.ExpectIdentifier(&token);) {
        const std::string keyword(token.GetText());
        if (token.Matches("halfgridsnap", false)) {
            fgdClass.m_bHalfGridSnap = true;
            continue;
        }
        if (Peek("{")) {
            KeyValues3 table;
            if (!ParseKV3Block(table)) return false;
            // Metadata goes into the class itself. Another word before a block becomes a helper
            // that has a table and no parameters.
            if (token.Matches("metadata", false))
                fgdClass.m_Metadata.MergeMissing(table, false, false);
            else
                fgdClass.m_Helpers.push_back({keyword, {}, std::move(table)});
            continue;
        }
        if (!Expect("(")) return Fail("Expecting '('");
        // The opening parenthesis is already read here, and each of these methods reads up to and
        // including the closing one. A word that isn't known is no error but a helper.
        const bool parsed = token.Matches("base", false)    ? ParseBases(fgdClass)
                            : token.Matches("size", false)  ? ParseSize(fgdClass)
                            : token.Matches("color", false) ? ParseColor(fgdClass)
                            : token.Matches("tags", false)  ? ParseTags(fgdClass)
                                                            : ParseHelper(fgdClass, keyword);
        if (!parsed) return false;
    }
    return true;
}

bool CFGDParser::ParseBases(CFGDClass& fgdClass) {
    do {
        CTextToken token;
        if (!m_Tokens.ExpectIdentifier(&token)) return Fail("Expecting base class name");
        if (Peek("=")) return Fail("Using deprecated 'base=prefix' syntax for adding a prefix to a base class");
        // A base must be declared earlier in this file, in an included one or in one loaded
        // before. The class keeps a pointer to it, and LoadFGDFiles resolves the bases after
        // parsing.
        const CFGDClass* base = m_GameData.FindClass(token.GetText());
        if (!base) return Fail("Undefined base class '%s'", std::string(token.GetText()).c_str());
        // A base named twice counts once, and the order of first mention is kept.
        if (!std::ranges::count(fgdClass.m_Bases, base)) fgdClass.m_Bases.push_back(base);
    } while (Expect(","));
    return Expect(")") || Fail("Expecting ',' or ')'");
}

bool CFGDParser::ParseSize(CFGDClass& fgdClass) {
    const auto read = [&](Vector& vector) {
        for (float* number : {&vector.x, &vector.y, &vector.z}) {
            CTextToken token;
            if (!m_Tokens.NextToken(&token) || !token.IsNumber()) return false;
            *number = K_StringToFloat32(token.GetText());
        }
        return true;
    };
    CFGDClass::Bounds_t bounds;
    if (!read(bounds.mins)) return Fail("Expecting numbers 'min_x' 'min_y' 'min_z'");
    // With a comma, two corners are given. Without one, the three numbers are the full size around
    // the origin: 32 32 64 gives -16 -16 -32 to 16 16 32.
    if (Expect(",")) {
        if (!read(bounds.maxs)) return Fail("Expecting numbers 'max_x' 'max_y' 'max_z'");
    } else {
        // `maxs` has to be computed first, because the next line overwrites the size held in
        // `mins`.
        bounds.maxs = bounds.mins * 0.5f;
        bounds.mins = -bounds.maxs;
    }
    fgdClass.m_Bounds = bounds;
    return Expect(")") || Fail("Expecting ')'");
}

bool CFGDParser::ParseColor(CFGDClass& fgdClass) {
    int channels[3];
    // The three numbers stand side by side, without commas. The file has no alpha here, so the
    // color is opaque.
    for (int& channel : channels) {
        CTextToken token;
        if (!m_Tokens.NextToken(&token) || !token.IsInteger()) return Fail("Expecting integers 'r' 'g' 'b'");
        channel = K_atoi(token.GetText());
    }
    fgdClass.m_Color = Color{uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
    return Expect(")") || Fail("Expecting ')'");
}

bool CFGDParser::ParseTags(CFGDClass& fgdClass) {
    do {
        CTextToken token;
        if (!m_Tokens.ExpectIdentifier(&token)) return Fail("Expecting tag name");
        fgdClass.AddTag(token.GetText());
    } while (Expect(","));
    return Expect(")") || Fail("Expecting ',' or ')'");
}

bool CFGDParser::ParseHelper(CFGDClass& fgdClass, const std::string& keyword) {
    CFGDClassHelper helper{keyword, {}, KeyValues3()};
    // Takes tokens of whatever kind up to the closing parenthesis. Commas and empty texts are
    // dropped, so (a, "", b) gives two parameters, and a position in the list isn't always the
    // position in the file.
    while (!Expect(")")) {
        CTextToken token;
        if (!m_Tokens.NextToken(&token)) return Fail("Expecting ')'");
        if (const std::string text = token.GetUnescapedText(); !text.empty() && text != ",")
            helper.parameters.push_back(text);
    }
    fgdClass.m_Helpers.push_back(std::move(helper));
    return true;
}

bool CFGDParser::ParseBody(CFGDClass& fgdClass) {
    // Also stops at the end of the file; ParseClassParts then reports the absent ']'.
    while (m_Tokens.HasMoreTokens() && !Peek("]")) {
        // Looks one token past the next: "input Open(void)" has a name there and is a port, while
        // a '(' there means that the word itself is the key.
        const bool isPort = !Peek("(", 1); // "input(string)" is a key of that name
        if (isPort && Expect("input")) {
            if (!ParsePort(fgdClass.m_Inputs)) return false;
        } else if (isPort && Expect("output")) {
            if (!ParsePort(fgdClass.m_Outputs)) return false;
        } else {
            // Variables are created in the game data, and the class refers to them from there.
            CFGDVariable& variable = m_GameData.CreateVariable();
            if (!ParseVariable(variable)) return false;
            // A second declaration with the same type is accepted. Another type is recorded as an
            // error, but the class is still kept and the variable is added all the same.
            const CFGDVariable* present = fgdClass.FindVariable(variable.m_Name);
            if (present && present->m_Type.type != variable.m_Type.type)
                Fail("%s: Variable '%s' is multiply defined with different types.",
                     fgdClass.m_Name.c_str(),
                     variable.m_Name.c_str());
            fgdClass.AddVariable(variable);
        }
    }
    return true;
}

// Inputs and outputs have the same syntax, as in `Open(void) : "Opens it"`, and differ only in the
// list they go to. The word "input" or "output" is already read by ParseBody.
template <class Port> bool CFGDParser::ParsePort(std::vector<Port>& ports) {
    static constexpr struct {
        std::string_view name;
        FGDIOType type;
    } kTypes[] = {{"void", FGD_IO_VOID},
                  {"integer", FGD_IO_INTEGER},
                  {"bool", FGD_IO_BOOL},
                  {"boolean", FGD_IO_BOOL},
                  {"string", FGD_IO_STRING},
                  {"float", FGD_IO_FLOAT},
                  {"vector", FGD_IO_VECTOR},
                  {"target_destination", FGD_IO_TARGET},
                  {"ehandle", FGD_IO_TARGET},
                  {"color255", FGD_IO_COLOR255},
                  {"script", FGD_IO_SCRIPT}};
    CTextToken name, type;
    if (!m_Tokens.ExpectIdentifier(&name)) return Fail("Expecting identifier");
    if (!Expect("(") || !m_Tokens.ExpectIdentifier(&type) || !Expect(")")) return Fail("Expecting '(' <type> ')'");
    // Some types have two spellings, such as "bool" and "boolean". An unknown one makes the class
    // fail, and ParseClass then removes it.
    const auto row = std::ranges::find_if(kTypes, [&](const auto& r) { return type.Matches(r.name, false); });
    if (row == std::end(kTypes)) return Fail("Bad input/output type '%s'", std::string(type.GetText()).c_str());
    Port port;
    port.name = name.GetText();
    port.type = row->type;
    if (Expect(":")) port.description = ReadDescription();
    // Added only when complete, so a port that fails leaves nothing in the list.
    ports.push_back(std::move(port));
    return true;
}
