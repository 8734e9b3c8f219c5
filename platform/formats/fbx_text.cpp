/*
 * Parses the text form of an FBX file into a tree of records and writes such a tree back, without
 * losing what it doesn't interpret. Reader goes through the bytes once, with a stack of the
 * records that are open. It cuts the bytes into consecutive pieces, which the records, their
 * values and the root keep, so an unchanged tree is written as the same bytes. Append therefore
 * has to put the pieces out in the order in which Take cut them. ReadFbxTextNumbers stands apart
 * from this: it parses the numbers of one record from the text of its values.
 */
#include "formats/fbx_forms.h"

#include "morv0/logging.h"

#include <algorithm>
#include <charconv>

// A record is `Name: value, value, ... {`, with its children up to a closing brace. Mostly each has a line of its own,
// but short ones may stand in the line that they are opened in. Long arrays go on in the following lines.

namespace {

constexpr std::string_view LINE_ENDS = "\r\n", BLANKS = " \t";
constexpr size_t MAX_VALUES = 4095; // bytes; what goes on longer is an array or an embedded file

class Reader {
public:
    // The root stays at the bottom of the stack, as Close never pops it, so front() and back()
    // always exist.
    Reader(std::string_view bytes, CFbxParseNode& root) : m_Bytes(bytes), m_Open{&root} {}

    bool Read() {
        while (m_Position < m_Bytes.size()) {
            if (!ReadNext()) return false;
        }
        // Records that are still open here are no error. The root gets what is left, which is also
        // written last.
        m_Open.front()->closing = Take(m_Bytes.size());
        return true;
    }

private:
    // No match gives the size of the file instead of npos, and IsAt is false there, so callers
    // need no test of their own for the end.
    size_t Find(std::string_view characters, size_t from) const {
        return std::min(m_Bytes.find_first_of(characters, from), m_Bytes.size());
    }
    size_t SkipBlanks(size_t from) const { return std::min(m_Bytes.find_first_not_of(BLANKS, from), m_Bytes.size()); }
    size_t NextLine(size_t from) const { return std::min(Find(LINE_ENDS, from) + 1, m_Bytes.size()); }
    bool IsAt(size_t position, std::string_view characters) const {
        return position < m_Bytes.size() && characters.find(m_Bytes[position]) != characters.npos;
    }

    // The bytes since the last call. Each byte of the file belongs to one such piece, in order.
    std::string_view Take(size_t end) {
        std::string_view piece = m_Bytes.substr(m_Taken, end - m_Taken);
        m_Taken = end;
        return piece;
    }

    bool ReadNext() {
        size_t start = SkipBlanks(m_Position);
        if (start == m_Bytes.size() || IsAt(start, "\r\n;")) {
            m_Position = NextLine(start);
            return true;
        }
        if (IsAt(start, "}")) {
            size_t next = SkipBlanks(start + 1);
            // A brace may be followed in its line by another one or by a record, as in `} Other:
            // {`. In `} ; all: 1` the colon is part of a comment, and the line is passed whole.
            bool goesOn = IsAt(next, "}") || (!IsAt(next, ";") && IsAt(Find(":\r\n", next), ":"));
            m_Position = goesOn ? next : NextLine(next);
            // Takes the bytes up to m_Position, which therefore has to be set before.
            Close();
            return true;
        }

        size_t colon = Find(":\r\n", start);
        // The stack counts the root too: with 64 records open its size is 65, and one more inside
        // them is refused. Append recurses and relies on this limit.
        if (!IsAt(colon, ":") || m_Open.size() > size_t(MAX_FBX_DEPTH)) return false;
        // Only the innermost open record gets children, and its earlier ones are closed, so the
        // pointers in m_Open stay valid when the list grows.
        CFbxParseNode& node = m_Open.back()->children.emplace_back();
        node.before = Take(start);
        node.name = Take(colon);
        size_t end = FindEnd(ReadValues(node, colon + 1));
        if (IsAt(end, "{")) {
            size_t next = SkipBlanks(end + 1);
            m_Position = IsAt(next, "\r\n;") ? NextLine(next) : next;
            node.rest = Take(m_Position);
            m_Open.push_back(&node);
        } else {
            // This brace closes the parent, so it is left for the next call.
            m_Position = IsAt(end, "}") ? end : NextLine(end);
            node.rest = Take(m_Position);
        }
        return true;
    }

    void Close() {
        if (m_Open.size() > 1) {
            m_Open.back()->closing = Take(m_Position);
            m_Open.pop_back();
            return;
        }
        // An extra brace closes nothing, and its bytes go into the next piece. The static lets the
        // warning appear once in a run of the program.
        static const bool isWarned = (Warning("An FBX scene closes more braces than it opens\n"), true);
        (void)isWarned;
    }

    // Those of the record's own line. The result is where they end, or an outsize text begins.
    size_t ReadValues(CFbxParseNode& node, size_t position) {
        constexpr size_t NONE = std::string_view::npos;
        size_t quoted = NONE, token = NONE; // where the current value began
        bool expectsValue = true;
        auto endToken = [&] {
            if (token == NONE) return;
            std::string_view text = m_Bytes.substr(token, position - token);
            token = NONE;
            // A number with a dot gives no value, and its bytes go into the next piece. So `1.5,2,
            // 3` gives 2 and 3.
            if (text.find('.') != text.npos) return;
            int64_t number = 0;
            std::from_chars(text.data(), text.data() + text.size(), number);
            // The digits are in `before`, so they are written as they were, whatever `number` is.
            node.values.push_back({.number = number, .before = Take(position)});
        };

        for (size_t end = std::min(position + MAX_VALUES, m_Bytes.size()); position < end; ++position) {
            char c = m_Bytes[position];
            if (c == '\r' || c == '\n') break;
            if (quoted != NONE) {
                if (c != '"') continue;
                std::string_view text = m_Bytes.substr(quoted, position - quoted);
                size_t classEnd = text.find("::"); // as in "Material::Skin"
                // The class goes into `before`: in `12, "Material::wood"` the second value has the
                // text `wood`, and a new name leaves the class in place.
                std::string_view before = Take(classEnd == text.npos ? quoted : quoted + classEnd + 2);
                node.values.push_back({.isString = true, .text = std::string(Take(position)), .before = before});
                quoted = NONE;
            } else if (c == ' ' || c == '\t') {
                continue;
            } else if (c == '{') {
                // The pending token is dropped, so the `*6` of `Vertices: *6 {` gives no value.
                return position;
            } else if (c == '}' || c == ';') {
                break;
            } else if (c == ',') {
                endToken();
                expectsValue = true;
            } else if (expectsValue) {
                (c == '"' ? quoted : token) = c == '"' ? position + 1 : position;
                expectsValue = false;
            }
        }
        endToken();
        // A text that hasn't ended is given back from its quote on, so that FindEnd doesn't take a
        // brace inside it for the record's.
        return quoted == NONE ? position : quoted - 1;
    }

    // The brace that ends the record's values, or the end of their last line. A comma at the end of a line or at the
    // beginning of the next joins the two.
    size_t FindEnd(size_t position) const {
        for (;;) {
            position = Find("\"{};\r\n", position);
            if (position == m_Bytes.size() || IsAt(position, "{}")) return position;
            if (IsAt(position, "\"")) {
                position = Find("\"\r\n", position + 1);
                if (IsAt(position, "\"")) ++position;
                continue;
            }
            size_t end = Find(LINE_ENDS, position),
                   next = std::min(m_Bytes.find_first_not_of(LINE_ENDS, end), m_Bytes.size());
            // What counts is the last character before the line end or the comment. Of the lines
            // `1,2,` and `3,4` and `,5` the first ends with a comma and the last begins with one,
            // so the three are one record.
            size_t last = m_Bytes.find_last_not_of(BLANKS, position - 1);
            if (!IsAt(last, ",") && !IsAt(SkipBlanks(next), ",")) return end;
            position = next;
        }
    }

    std::string_view m_Bytes;
    // Comments and empty lines are passed without being taken. m_Taken then lags behind, and they
    // go into the piece that is taken next.
    size_t m_Position = 0, m_Taken = 0;
    std::vector<CFbxParseNode*> m_Open;
};

// A quote would end the text, and a line end its line. Text as it was read holds neither, and a
// `&quot;` in it isn't decoded, so it is written unchanged.
void AppendText(std::string& out, std::string_view text) {
    for (char c : text) {
        if (c == '"') {
            out += "&quot;";
        } else if (c == '\n') {
            out += "&lf;";
        } else if (c == '\r') {
            out += "&cr;";
        } else {
            out += c;
        }
    }
}

void Append(std::string& out, const CFbxParseNode& node) {
    out += node.before;
    out += node.name;
    for (const FbxParseValue_t& value : node.values) {
        out += value.before;
        AppendText(out, value.text);
    }
    out += node.rest;
    for (const CFbxParseNode& child : node.children) Append(out, child);
    out += node.closing;
}

} // namespace

bool ReadFbxText(std::string_view bytes, FbxFile& file) {
    if (!Reader(bytes, file.root).Read()) return false;
    for (const CFbxParseNode& node : file.root.children) {
        const CFbxParseNode* version = node.name == "FBXHeaderExtension" ? node.FindChild("FBXVersion") : nullptr;
        if (!version || version->values.empty() || version->values[0].isString) continue;
        file.version = int32_t(version->values[0].number);
        break;
    }
    return true;
}

std::vector<double> ReadFbxTextNumbers(std::string_view values) {
    std::vector<double> numbers;
    const char *i = values.data(), *const end = i + values.size();
    const auto isBlank = [](char c) { return BLANKS.find(c) != BLANKS.npos || LINE_ENDS.find(c) != LINE_ENDS.npos; };
    while (i != end && *i != '{' && *i != '}' && *i != ';') {
        if (*i == '"') {
            i = std::find(i + 1, end, '"');
            if (i != end) ++i;
        } else if (*i == ',' || *i == ':' || isBlank(*i)) {
            ++i;
        } else if (*i == '*') { // how many numbers an array has
            i = std::find_if(i, end, [&](char c) { return c == ',' || c == '{' || isBlank(c); });
        } else { // what isn't a number keeps its place
            double& number = numbers.emplace_back();
            // from_chars accepts no plus sign. Where it finds no number, as in `T`, the 0 stays,
            // and the next line passes the rest of the word.
            i = std::from_chars(i + (*i == '+'), end, number).ptr;
            i = std::find_if(i, end, [&](char c) { return c == ',' || c == '{' || c == '}' || isBlank(c); });
        }
    }
    return numbers;
}

std::string WriteFbxText(const FbxFile& file) {
    std::string out;
    for (const CFbxParseNode& node : file.root.children) Append(out, node);
    out += file.root.closing;
    return out;
}
