#include "formats/fbx_forms.h"

#include "morv0/logging.h"

#include <charconv>

// A line is `Name: value, value, ... {`, a closing brace, or a comment. Long arrays go on in the following lines.

namespace {

constexpr std::string_view LINE_ENDS = "\r\n", BLANKS = " \t";
constexpr size_t MAX_LINE = 4095; // longer lines are arrays and embedded files, whose numbers nobody asks for

class Reader {
public:
    Reader(std::string_view bytes, CFbxParseNode& root) : m_Bytes(bytes), m_Open{&root} {}

    bool Read() {
        while (m_Position < m_Bytes.size()) {
            if (!ReadLine()) return false;
        }
        m_Open.front()->closing = Take(m_Bytes.size());
        return true;
    }

private:
    size_t LineEnd(size_t from) const { return std::min(m_Bytes.find_first_of(LINE_ENDS, from), m_Bytes.size()); }

    // The bytes since the last call. Each byte of the file belongs to one such piece, in order.
    std::string_view Take(size_t end) {
        std::string_view piece = m_Bytes.substr(m_Taken, end - m_Taken);
        m_Taken = end;
        return piece;
    }

    bool ReadLine() {
        size_t end = LineEnd(m_Position);
        size_t start = m_Bytes.find_first_not_of(BLANKS, m_Position);
        m_Position = std::min(end + 1, m_Bytes.size());
        if (start >= end || m_Bytes[start] == ';') return true;
        if (m_Bytes[start] == '}') {
            Close();
            return true;
        }

        std::string_view line = m_Bytes.substr(start, std::min(end - start, MAX_LINE));
        size_t colon = line.find(':');
        if (colon == line.npos || m_Open.size() > size_t(MAX_FBX_DEPTH)) return false;
        CFbxParseNode& node = m_Open.back()->children.emplace_back();
        node.before = Take(start);
        node.name = Take(start + colon);
        bool isOpened = ReadValues(node, start + colon + 1, start + line.size());
        if (!isOpened) m_Position = std::min(SkipContinuation(end) + 1, m_Bytes.size());
        node.rest = Take(m_Position);
        if (isOpened) m_Open.push_back(&node);
        return true;
    }

    void Close() {
        if (m_Open.size() > 1) {
            m_Open.back()->closing = Take(m_Position);
            m_Open.pop_back();
            return;
        }
        static const bool isWarned = (Warning("UnserializeFBX: Invalid pop\n"), true);
        (void)isWarned;
    }

    // True when a brace opens the node.
    bool ReadValues(CFbxParseNode& node, size_t position, size_t end) {
        constexpr size_t NONE = std::string_view::npos;
        size_t quoted = NONE, token = NONE; // where the current value began
        bool expectsValue = true;
        auto endToken = [&](size_t tokenEnd) {
            if (token == NONE) return;
            std::string_view text = m_Bytes.substr(token, tokenEnd - token);
            token = NONE;
            if (text.find('.') != text.npos) return;
            int64_t number = 0;
            std::from_chars(text.data(), text.data() + text.size(), number);
            node.values.push_back({.number = number, .before = Take(tokenEnd)});
        };

        for (; position < end; ++position) {
            char c = m_Bytes[position];
            if (quoted != NONE) {
                if (c != '"') continue;
                std::string_view text = m_Bytes.substr(quoted, position - quoted);
                size_t classEnd = text.find("::"); // as in "Material::Skin"
                std::string_view before = Take(classEnd == text.npos ? quoted : quoted + classEnd + 2);
                node.values.push_back({.isString = true, .text = std::string(Take(position)), .before = before});
                quoted = NONE;
            } else if (c == ' ' || c == '\t') {
                continue;
            } else if (c == '{') {
                return true;
            } else if (c == ',') {
                endToken(position);
                expectsValue = true;
            } else if (expectsValue) {
                (c == '"' ? quoted : token) = c == '"' ? position + 1 : position;
                expectsValue = false;
            }
        }
        endToken(end);
        return false;
    }

    // A comma at the end of a line or at the beginning of the next joins the two.
    size_t SkipContinuation(size_t end) const {
        while (end < m_Bytes.size()) {
            size_t next = std::min(m_Bytes.find_first_not_of(LINE_ENDS, end), m_Bytes.size());
            size_t first = m_Bytes.find_first_not_of(BLANKS, next);
            bool goesOn = m_Bytes[end - 1] == ',' || (first != m_Bytes.npos && m_Bytes[first] == ',');
            if (!goesOn) break;
            end = LineEnd(next);
        }
        return end;
    }

    std::string_view m_Bytes;
    size_t m_Position = 0, m_Taken = 0;
    std::vector<CFbxParseNode*> m_Open;
};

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

std::string WriteFbxText(const FbxFile& file) {
    std::string out;
    for (const CFbxParseNode& node : file.root.children) Append(out, node);
    out += file.root.closing;
    return out;
}
