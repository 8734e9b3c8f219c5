// KV3 text to values. README.md holds the grammar.

#include "morv0/keyvalues3_storage.h"
#include "morv0/kv3files.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

namespace {

constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// A double holds these exactly, and all integers below 2^53.
constexpr double kPowersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                   1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

// ReadWord lets a table follow the word for SubClass and a quoted text for the others.
struct Prefix {
    std::string_view word;
    KV3SpecificType specific;
};
constexpr Prefix kPrefixes[] = {
    {"resource", KV3SpecificType::Resource},
    {"resource_name", KV3SpecificType::ResourceName},
    {"orrelane", KV3SpecificType::Orrelane},
    {"soundevent", KV3SpecificType::SoundEvent},
    {"subclass", KV3SpecificType::SubClass},
};

// One slot of m_followers: the name that last came after `previous`, which is compared by address.
// A fresh slot has size 0, which ReadName takes for no guess at all.
struct KnownName {
    const char* previous = nullptr;
    const char* text = "";
    uint32_t size = 0; // 0 for one in quotation marks
    uint32_t hash = 0;
};

// Thrown by Fail and caught in ReadKV3Text, which turns the position into a line and a column. The
// position points into the caller's text and copies nothing of it.
struct SyntaxError {
    const char* position;
    std::string reason;
};

// Walks the text once by recursive descent, with m_next at the next character to read. The methods
// that read values start on the first character of their value and leave m_next just behind its
// last. One Reader serves one document, since a failure leaves m_elements and m_members half
// filled.
class Reader {
public:
    Reader(CKeyValues3Context& context, std::string_view text)
        : m_build(context), m_begin(text.data()), m_next(m_begin), m_end(text.data() + text.size()) {}

    // Comments on the value's last line have gone to the value by the time TakeComments runs, so
    // what waits in m_comments stood on later lines. An empty text fails in ReadWord with "a value
    // expected".
    void ReadDocument(KeyValues3& root) {
        SkipBlanks();
        ReadValue(root, 0);
        SkipBlanks();
        if (m_next != m_end) Fail("nothing may follow the document's value");
        TakeComments(root, KV3Annotation::Below);
    }

private:
    [[noreturn, gnu::cold]] void Fail(std::string reason) const { throw SyntaxError{m_next, std::move(reason)}; }

    // Gives 0 at the end, but also for a zero character in the text, so loops that need the end
    // itself compare m_next with m_end.
    char Peek() const { return m_next < m_end ? *m_next : 0; }
    bool StartsWith(std::string_view text) const { return std::string_view(m_next, m_end - m_next).starts_with(text); }

    // --- Blanks and comments ---

    // Commas separate as blanks do.
    void SkipBlanks() {
        for (; m_next < m_end; ++m_next) {
            char c = *m_next;
            // The line break ends the last value's claim to comments: after `1 // a`, a comment on
            // the next line waits in m_comments for the next value.
            if (c == '\n')
                m_lineValue = nullptr;
            else if (c == '/')
                ReadComment();
            else if (c != ' ' && c != '\t' && c != '\r' && c != ',')
                return;
        }
    }

    // Leaves the comment's last character to be skipped.
    [[gnu::cold]] void ReadComment() {
        bool isLine = StartsWith("//");
        if (!isLine && !StartsWith("/*")) Fail("a comment starts with // or /*");
        std::string_view rest(m_next, m_end - m_next);
        size_t length = isLine ? std::min(rest.find('\n'), rest.size()) : rest.find("*/", 2) + 2;
        if (!isLine && length == 1) Fail("the comment has no end"); // npos + 2
        std::string text(rest.substr(0, length));
        std::erase(text, '\r');
        // On a value's line it belongs to that value, else to the next one.
        (m_lineValue ? m_lineValue->GetAnnotationForWrite()->comments[KV3Annotation::Behind] : m_comments)
            .push_back(text);
        m_next += length - 1;
    }

    void TakeComments(KeyValues3& value, KV3Annotation::Place place) {
        if (m_comments.empty()) return;
        value.GetAnnotationForWrite()->comments[place] = std::exchange(m_comments, {});
    }

    // --- Values ---

    void ReadValue(KeyValues3& value, int depth) {
        // Has to come before the value is read, or the first element of a container would take the
        // comments that stand above the container.
        TakeComments(value, KV3Annotation::Above);
        char c = Peek();
        if (c == '"')
            ReadText(value, KV3SpecificType::String);
        else if (IsDigit(c) || c == '-' || c == '+' || c == '.')
            ReadNumber(value);
        else if (c == '[')
            ReadArray(value, depth + 1);
        else if (c == '{')
            ReadTable(value, depth + 1);
        else if (c == '#')
            ReadBlob(value);
        else
            ReadWord(value, depth);
        // Set last, because values inside a container have put themselves here meanwhile. A
        // comment behind a closing bracket so belongs to the container, not to its last element.
        m_lineValue = &value;
    }

    void ReadArray(KeyValues3& array, int depth) {
        CheckDepth(depth);
        // Open arrays share m_elements as a stack, and each owns the part from its `first` on. In
        // [1, [2, 3], 4] the inner array starts at index 2 and cuts the stack back to 2 before the
        // 4 is pushed.
        size_t first = m_elements.size();
        ++m_next;
        // A comment behind the opening bracket belongs to the first element, or to the empty array
        // itself, not to an earlier value on the same line.
        m_lineValue = nullptr;
        for (SkipBlanks(); Peek() != ']'; SkipBlanks()) {
            if (m_next == m_end) Fail("the array has no ]");
            m_elements.push_back(m_build.NewValue());
            ReadValue(*m_elements.back(), depth);
        }
        ++m_next;
        TakeComments(array, KV3Annotation::Inside);
        // Taken only after the last push_back, since the vector may move its storage whenever it
        // grows.
        auto elements = std::span(m_elements).subspan(first);
        if (!m_build.PackNumbers(array, elements)) m_build.SetElements(array, elements);
        m_elements.resize(first);
    }

    void ReadTable(KeyValues3& table, int depth) {
        CheckDepth(depth);
        size_t first = m_members.size();
        ++m_next;
        m_lineValue = nullptr;
        for (SkipBlanks(); Peek() != '}'; SkipBlanks()) {
            if (m_next == m_end) Fail("the table has no }");
            auto position = uint32_t(m_next - m_begin);
            const KnownName& name = ReadName();
            KeyValues3* value = m_build.NewValue();
            // `name` refers to a slot of m_followers that names inside the value may overwrite, so
            // its fields are copied before ReadValue runs.
            m_members.push_back({value, name.text, name.hash, position});
            m_lineValue = nullptr;
            SkipBlanks();
            if (Peek() != '=') Fail("'=' expected after the name of a member");
            ++m_next;
            SkipBlanks();
            ReadValue(*value, depth);
        }
        ++m_next;
        TakeComments(table, KV3Annotation::Inside);
        int duplicate = m_build.SetMembers(table, std::span(m_members).subspan(first));
        if (duplicate >= 0) {
            // `duplicate` counts from this table's first member. Going back to the name makes the
            // message point at the repeated member instead of the closing bracket.
            m_next = m_begin + m_members[first + duplicate].position;
            m_members.resize(first);
            Fail("the table has two members named '" + std::string(table.GetMemberName(duplicate)) + "'");
        }
        m_members.resize(first);
    }

    // The document's own value has depth 0 and an outermost container depth 1, so kKV3MaxDepth
    // containers may be open at once. This also bounds the recursion of ReadValue.
    void CheckDepth(int depth) const {
        if (depth > kKV3MaxDepth) Fail("values are nested more than " + std::to_string(kKV3MaxDepth) + " deep");
    }

    std::string_view ReadWordText() {
        const char* start = m_next;
        while (m_next < m_end && IsKV3NameChar(*m_next)) ++m_next;
        return {start, size_t(m_next - start)};
    }

    // Names mostly follow one another as they did before. Looking there first saves most of the searching.
    const KnownName& ReadName() {
        // The address of the last name picks the slot, so in a list of tables with the same
        // members each name leads to the next. Two names may share a slot; the later one then
        // replaces the guess, which costs a search but gives no wrong name.
        KnownName& name = m_followers[reinterpret_cast<uintptr_t>(m_lastName) / 8 % m_followers.size()];
        std::string_view expected(name.text, name.size);
        // The remaining text must be longer than the name, because the character behind it is
        // looked at too: a guess of `size` must not match the start of `sizes`.
        bool isExpected = name.previous == m_lastName && size_t(m_end - m_next) > name.size && StartsWith(expected) &&
                          !IsKV3NameChar(m_next[name.size]) && name.size > 0;
        if (isExpected) {
            m_next += name.size;
        } else {
            bool isQuoted = Peek() == '"';
            if (!isQuoted && (IsDigit(Peek()) || !IsKV3NameChar(Peek()))) Fail("the name of a member expected");
            std::string_view text = isQuoted ? ReadQuoted() : ReadWordText();
            uint32_t hash = MurmurHash2LowerCase(text);
            // A quoted name is stored with size 0 and so is never guessed, as its characters in
            // the text may differ from the name through escapes.
            name = {m_lastName, m_build.KeepName(hash, text), isQuoted ? 0 : uint32_t(text.size()), hash};
        }
        m_lastName = name.text;
        return name;
    }

    // null, true, nan, or a prefix that says what the following text or table stands for.
    void ReadWord(KeyValues3& value, int depth) {
        const char* start = m_next;
        std::string_view word = ReadWordText();
        if (word == "null") return value.SetToNull();
        if (word == "true" || word == "false") return value.SetBool(word == "true");
        if (word == "nan") return value.SetDouble(std::numeric_limits<double>::quiet_NaN());
        if (word == "inf") return value.SetDouble(std::numeric_limits<double>::infinity());

        auto prefix = std::ranges::find(kPrefixes, word, &Prefix::word);
        if (prefix == std::end(kPrefixes) || Peek() != ':') {
            // Back to the start of the word, so that the reported position is where the word
            // begins.
            m_next = start;
            Fail(word.empty() ? "a value expected"
                              : "'" + std::string(word) + "' is no value; texts stand in quotation marks");
        }
        ++m_next;
        SkipBlanks();
        if (prefix->specific == KV3SpecificType::SubClass) {
            if (Peek() != '{') Fail("a table expected after 'subclass:'");
            ReadTable(value, depth + 1);
            // Comes after ReadTable, which knows nothing of the prefix.
            value.SetType(KV3BasicType::Table, prefix->specific);
        } else {
            if (Peek() != '"') Fail("a text expected after '" + std::string(word) + ":'");
            ReadText(value, prefix->specific);
        }
    }

    // Tries the cheap ways first: up to 18 digits as an integer, then a short decimal by one
    // division. What is left goes to std::from_chars, which starts over from the first digit or
    // the sign.
    void ReadNumber(KeyValues3& value) {
        const char* start = m_next;
        bool isNegative = *m_next == '-';
        if (*m_next == '-' || *m_next == '+') ++m_next;
        const char* digits = m_next;
        uint64_t integer = 0;
        // More than 19 digits can wrap around here. The result is used only where the length is at
        // most 18, and 18 digits stay below 2^63.
        for (; m_next < m_end && IsDigit(*m_next); ++m_next) integer = integer * 10 + uint64_t(*m_next - '0');
        // A name character right behind the digits, such as the e in 1e5, means that this is no
        // plain integer.
        bool isInteger = m_next == m_end || !IsKV3NameChar(*m_next);
        if (isInteger && m_next > digits && m_next - digits <= 18)
            return value.SetInt(isNegative ? -int64_t(integer) : int64_t(integer));

        // Few digits without an exponent: one division of exact numbers gives the nearest double.
        if (Peek() == '.') {
            const char* fraction = ++m_next;
            for (; m_next < m_end && IsDigit(*m_next); ++m_next) integer = integer * 10 + uint64_t(*m_next - '0');
            bool isWhole = m_next == m_end || !IsKV3NameChar(*m_next);
            // For 1.25 `integer` is 125 and two digits follow the point, so the result is 125 /
            // 100. The length includes the point, which leaves at most 17 decimals and keeps the
            // index inside kPowersOfTen.
            if (isWhole && m_next > fraction && m_next - digits <= 18 && integer < uint64_t(1) << 53) {
                double number = double(integer) / kPowersOfTen[m_next - fraction];
                return value.SetDouble(isNegative ? -number : number);
            }
        }

        std::from_chars_result result;
        if (isInteger && isNegative) {
            int64_t number = 0;
            // Starts at the minus sign, so that the lowest int64_t, whose digits alone exceed
            // INT64_MAX, can be read.
            result = std::from_chars(start, m_end, number);
            value.SetInt(number);
        } else if (isInteger) {
            uint64_t number = 0;
            // Starts behind the sign, because from_chars accepts no plus. 9223372036854775807
            // still becomes an Int, 9223372036854775808 a UInt.
            result = std::from_chars(digits, m_end, number);
            number > INT64_MAX ? value.SetUInt(number) : value.SetInt(int64_t(number));
        } else {
            double number = 0;
            // This also reads the `inf` of `-inf`, which comes here because of its sign, while a
            // bare `inf` is a word.
            result = std::from_chars(digits, m_end, number);
            value.SetDouble(isNegative ? -number : number);
        }
        // An out of range number has still been matched to its end, so it counts as whole and gets
        // its own message.
        bool isWhole = result.ec != std::errc::invalid_argument && (result.ptr == m_end || !IsKV3NameChar(*result.ptr));
        if (!isWhole || result.ec != std::errc()) {
            m_next = start;
            Fail(isWhole ? "the number is out of range" : "this is no number");
        }
        m_next = result.ptr;
    }

    // --- Texts and bytes ---

    void ReadText(KeyValues3& value, KV3SpecificType specific) {
        if (!StartsWith("\"\"\"")) return value.SetString(ReadQuoted(), specific);
        value.SetString(ReadLines(), specific);
        value.SetAnnotationFlags(KV3_ANNOTATION_MULTILINE);
    }

    // The result holds until the next text is read.
    std::string_view ReadQuoted() {
        // Without a backslash the result is a view of the document itself and nothing is copied.
        // The first backslash hands over to ReadEscaped.
        const char* start = ++m_next;
        for (; m_next < m_end; ++m_next) {
            char c = *m_next;
            if (c == '"') return {start, size_t(m_next++ - start)};
            if (c == '\\') return ReadEscaped(start);
            if (c == '\n' || c == 0) break;
        }
        FailInText();
    }

    std::string_view ReadEscaped(const char* start) {
        constexpr std::string_view kLetters = "ntr\"'\\", kMeanings = "\n\t\r\"'\\";
        // Takes what came before the backslash; m_next still stands on it, so the loop decodes it
        // like any later one.
        m_text.assign(start, m_next);
        for (; m_next < m_end; ++m_next) {
            char c = *m_next;
            if (c == '"') return ++m_next, m_text;
            if (c == '\n' || c == 0) break;
            if (c == '\\') {
                // A backslash at the very end of the text has no letter and fails like an unknown
                // one. The letter's index in kLetters picks its meaning, so both strings must keep
                // the same order.
                size_t letter = m_next + 1 < m_end ? kLetters.find(m_next[1]) : kLetters.npos;
                if (letter == kLetters.npos) Fail("a backslash in a text is written as \\\\");
                c = kMeanings[letter];
                ++m_next;
            }
            m_text += c;
        }
        FailInText();
    }

    [[noreturn]] void FailInText() const {
        Fail(m_next < m_end && *m_next == 0 ? "a text can't hold a zero character"
                                            : "the text has no closing quotation mark");
    }

    // A text between lines that hold """.
    std::string_view ReadLines() {
        std::string_view rest(m_next, m_end - m_next);
        size_t start = rest.find('\n');
        // The line break must follow the three quotation marks directly, at 3, or at 4 behind a
        // '\r'.
        if (start == rest.npos || (start != 3 && !(start == 4 && rest[3] == '\r')))
            Fail("a text that begins with \"\"\" starts on the next line");
        // The search includes the first line break, so closing marks on the very next line give
        // end == start and an empty text. For lines holding """, ab and """, start is 3, end is 6,
        // the text is the 2 characters from 4 on, and m_next moves by 10.
        size_t end = rest.find("\n\"\"\"", start);
        if (end == rest.npos) Fail("the text has no closing \"\"\" on a line of its own");
        std::string_view text = end > start ? rest.substr(start + 1, end - start - 1) : std::string_view();
        if (text.find('\0') != text.npos) Fail("a text can't hold a zero character");
        m_text = ReplaceText(ReplaceText(text, "\r\n", "\n"), "\\\"\"\"", "\"\"\"");
        // The break before the closing marks isn't part of `text`, so the '\r' of a last "\r\n" is
        // still there after the replacement.
        if (end > start && rest[end - 1] == '\r') m_text.pop_back();
        m_next += end + 4;
        return m_text;
    }

    void ReadBlob(KeyValues3& value) {
        if (!StartsWith("#[")) Fail("a value expected");
        m_next += 2;
        m_text.clear();
        while (true) {
            // Only whitespace may separate bytes; commas and comments, which SkipBlanks would
            // accept, are refused below.
            SkipSpace();
            if (Peek() == ']') break;
            uint8_t byte = 0;
            const char* end = std::min(m_next + 2, m_end);
            // Both characters must be digits: `a ]` stops after one. At the end of the text
            // from_chars gets an empty range, so a blob without ] fails here too.
            if (std::from_chars(m_next, end, byte, 16).ptr != m_next + 2) Fail("two hexadecimal digits or ] expected");
            m_text += char(byte);
            m_next += 2;
        }
        ++m_next;
        value.SetBinaryBlob(m_text.data(), m_text.size());
    }

    void SkipSpace() {
        while (m_next < m_end && IsWhitespaceChar(*m_next)) ++m_next;
    }

    KV3TreeBuilder m_build;
    // Declared before m_next, which the constructor initialises from it.
    const char* m_begin;
    const char* m_next;
    const char* m_end;

    std::vector<KeyValues3*> m_elements;           // of all arrays that are open
    std::vector<KV3TreeBuilder::Member> m_members; // of all tables that are open
    std::string m_text;                            // without its escapes
    const char* m_lastName = nullptr;
    std::array<KnownName, 256> m_followers{}; // by the name before
    std::vector<CUtlString> m_comments;       // not given to a value yet
    KeyValues3* m_lineValue = nullptr;        // the last value on this line
};

} // namespace

// `value` must be a part of `text` in the same memory, since the error's position is measured from
// the start of `text`. The root needs a context, and after a failure it may be half filled; the
// caller clears it.
bool ReadKV3Text(KeyValues3& root, std::string_view text, std::string_view value, KV3Problem* problem) {
    Reader reader(*root.GetContext(), value);
    try {
        reader.ReadDocument(root);
        return true;
    } catch (const SyntaxError& error) {
        std::string_view before(text.data(), error.position - text.data());
        size_t lineStart = before.rfind('\n') + 1; // 0 on the first line
        problem->line = 1 + int(std::ranges::count(before, '\n'));
        problem->column = 1 + int(before.size() - lineStart);
        problem->reason = error.reason;
        return false;
    }
}
