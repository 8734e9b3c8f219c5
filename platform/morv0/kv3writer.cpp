// Values to KV3 text. README.md holds the grammar.

#include "morv0/keyvalues3_storage.h"
#include "morv0/kv3files.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

namespace {

// Arrays of numbers up to this size stand on one line.
constexpr int kNumbersOnALine = 32;

// Writes behind a string, which has its proper length after Finish.
class Output {
public:
    // Starts behind what the string already holds, such as a header line. Until Finish the string
    // is longer than what was written, and its tail has no meaning.
    explicit Output(std::string* text) : m_text(*text) { SetPosition(text->size()); }

    // `text` must not point into the output itself, since Reserve may move the string before the
    // copy.
    [[gnu::always_inline]] void Put(std::string_view text) { // so that the pieces between values cost next to nothing
        std::memcpy(Reserve(text.size()), text.data(), text.size());
        m_next += text.size();
    }
    void Put(char c, size_t count = 1) {
        std::memset(Reserve(count), c, count);
        m_next += count;
    }
    template <class T, class... Format> std::string_view PutNumber(T number, Format... format) {
        // Enough for what is written here: integers take up to 20 characters, and the shortest
        // form of a double, also a plain one within PutFraction's bounds, up to 24. The returned
        // view holds until the output grows.
        char* start = Reserve(40);
        m_next = std::to_chars(start, m_end, number, format...).ptr;
        return {start, size_t(m_next - start)};
    }
    // Nothing may be put afterwards, as m_end still marks the old length.
    void Finish() { m_text.resize(m_next - m_text.data()); }

private:
    char* Reserve(size_t size) {
        if (size_t(m_end - m_next) < size) [[unlikely]]
            Grow(size);
        return m_next;
    }
    [[gnu::noinline]] void Grow(size_t size) {
        size_t used = m_next - m_text.data();
        // Doubling keeps the copying in proportion to the length; the other term covers an empty
        // string and pieces longer than all before. An empty string that needs 10 bytes grows to
        // 1010.
        m_text.resize(std::max(used * 2, used + size + 1000));
        // Resizing may move the characters, so both pointers are taken anew.
        SetPosition(used);
    }
    void SetPosition(size_t used) {
        m_next = m_text.data() + used;
        m_end = m_text.data() + m_text.size();
    }

    std::string& m_text;
    char *m_next, *m_end;
};

// What a backslash and a letter stand for, by the character.
constexpr auto kEscapes = [] {
    std::array<char, 256> letters{};
    letters['"'] = '"';
    letters['\\'] = '\\';
    letters['\n'] = 'n';
    letters['\t'] = 't';
    letters['\r'] = 'r';
    return letters;
}();

// Writes depth first. A method that returns false has left the reason in m_reason, and each
// container on the way out adds its step to m_path. `depth` is the number of tabs before the line
// on which a value begins; WriteArray and WriteTable get one more, the depth of their contents.
class Writer {
public:
    explicit Writer(std::string* out) : m_out(out) {}

    // False when the form can't hold the value. Then the path leads to it.
    bool WriteValue(const KeyValues3& value, int depth) {
        if (value.GetFlags()) return Fail("flags can't be saved as text");
        switch (value.GetType()) {
        case KV3BasicType::Null: Put("null"); return true;
        case KV3BasicType::Bool: Put(value.GetBool() ? "true" : "false"); return true;
        case KV3BasicType::Int: m_out.PutNumber(value.GetInt64()); return true;
        case KV3BasicType::UInt:
            if (value.GetSpecificType() == KV3SpecificType::Pointer) return Fail("a pointer can't be saved");
            m_out.PutNumber(value.GetUInt64());
            return true;
        case KV3BasicType::Double: PutDouble(value); return true;
        case KV3BasicType::String: PutString(value); return true;
        case KV3BasicType::BinaryBlob: PutBlob(value, depth); return true;
        case KV3BasicType::Array: return WriteArray(value, depth + 1);
        case KV3BasicType::Table: return WriteTable(value, depth + 1);
        default: return Fail("the value has no valid type");
        }
    }

    void PutComments(const KeyValues3& value, KV3Annotation::Place place, int depth) {
        const KV3Annotation* annotation = value.GetAnnotation();
        if (!annotation || !annotation->comments.contains(place)) return;
        for (const CUtlString& comment : annotation->comments.at(place)) {
            bool isBehind = place == KV3Annotation::Behind;
            // A comment behind a value gets no line break here. The caller must write one next,
            // because what follows a // on the line would become part of the comment.
            isBehind ? Put(" ") : PutIndent(depth);
            Put(comment);
            if (!isBehind) Put("\n");
        }
    }

    void PutEndOfLine() { m_out.Put('\n'); }
    void Finish() { m_out.Finish(); }
    // The path is empty if the document's own value failed, and then the reason stands alone.
    std::string TakeProblem() { return m_path.empty() ? m_reason : m_path + ": " + m_reason; }

private:
    bool Fail(const char* reason) {
        m_reason = reason;
        return false;
    }
    // Steps arrive from the innermost outwards. For a.b[3].c the path grows from `c` to `[3].c`,
    // `b[3].c` and `a.b[3].c`; no dot goes before a bracket.
    bool FailIn(const std::string& step) {
        bool needsDot = !m_path.empty() && m_path[0] != '[';
        m_path = step + (needsDot ? "." : "") + m_path;
        return false;
    }

    [[gnu::always_inline]] void Put(std::string_view text) { m_out.Put(text); }
    void PutIndent(int depth) { m_out.Put('\t', depth); }

    // --- Containers ---

    bool WriteArray(const KeyValues3& array, int depth) {
        if (depth > kKV3MaxDepth) return Fail("values are nested too deep");
        int count = array.GetArrayElementCount();
        bool onOneLine = IsLineOfNumbers(array);
        Put("[");
        if (!onOneLine) Put("\n");
        // One scratch value serves all elements, so `element` is to be used only until the next
        // ReadArrayElement.
        KeyValues3 scratch;
        for (int i = 0; i < count; ++i) {
            const KeyValues3& element = array.ReadArrayElement(i, scratch);
            if (onOneLine) {
                Put(i ? ", " : " ");
            } else {
                PutComments(element, KV3Annotation::Above, depth);
                PutIndent(depth);
            }
            if (!WriteValue(element, depth)) return FailIn("[" + std::to_string(i) + "]");
            if (onOneLine) continue;
            // The comma goes before the comment, since a // would swallow it.
            Put(",");
            PutComments(element, KV3Annotation::Behind, depth);
            Put("\n");
        }
        // Numbers on one line come out as `[ 1, 2 ]`, an empty array as `[ ]`.
        return Close(array, onOneLine ? " " : "", "]", depth);
    }

    bool WriteTable(const KeyValues3& table, int depth) {
        if (depth > kKV3MaxDepth) return Fail("values are nested too deep");
        if (table.GetSpecificType() == KV3SpecificType::SubClass) Put("subclass:");
        Put("{\n");
        for (int i = 0; i < table.GetMemberCount(); ++i) {
            const KeyValues3& member = *table.GetMember(i);
            PutComments(member, KV3Annotation::Above, depth);
            PutIndent(depth);
            PutName(table.GetMemberName(i));
            Put(" = ");
            if (!WriteValue(member, depth)) return FailIn(table.GetMemberName(i));
            PutComments(member, KV3Annotation::Behind, depth);
            Put("\n");
        }
        return Close(table, "", "}", depth);
    }

    bool Close(const KeyValues3& container, std::string_view blank, std::string_view bracket, int depth) {
        PutComments(container, KV3Annotation::Inside, depth);
        // The contents stand at `depth`, so the bracket goes one tab less, in line with the start
        // of the container's first line. An array on one line passes a blank instead and gets no
        // indent.
        if (blank.empty()) PutIndent(depth - 1);
        Put(blank);
        Put(bracket);
        return true;
    }

    // Comments need lines of their own.
    bool IsLineOfNumbers(const KeyValues3& array) const {
        int count = array.GetArrayElementCount();
        if (count > kNumbersOnALine || HasComments(array, KV3Annotation::Inside)) return false;
        KeyValues3 scratch;
        for (int i = 0; i < count; ++i) {
            const KeyValues3& element = array.ReadArrayElement(i, scratch);
            // Relies on KV3BasicType listing Int, UInt and Double next to each other.
            bool isNumber = element.GetType() >= KV3BasicType::Int && element.GetType() <= KV3BasicType::Double;
            if (!isNumber || HasComments(element, KV3Annotation::Above) || HasComments(element, KV3Annotation::Behind))
                return false;
        }
        return true;
    }

    bool HasComments(const KeyValues3& value, KV3Annotation::Place place) const {
        const KV3Annotation* annotation = value.GetAnnotation();
        return annotation && annotation->comments.contains(place);
    }

    // --- Single values ---

    template <class T> void PutFraction(T number) {
        // Plain digits read better than 1e+05, as long as there aren't many.
        bool plain = std::abs(number) >= T(1e-5) && std::abs(number) < T(1e15);
        std::string_view text = plain ? m_out.PutNumber(number, std::chars_format::fixed) : m_out.PutNumber(number);
        // Happens for -0.0, which to_chars writes as -0.
        if (text.find_first_of(".e") == text.npos) Put(".0"); // else it reads as an integer
    }

    // Numbers of up to nine decimals, as most are, come out as PutFraction writes them, only quicker.
    bool PutShortFraction(double number) {
        constexpr uint64_t kScale = 1000000000;
        double size = std::abs(number);
        // Below 1e6 the scaled number stays under 1e15 and so under 2^53, where a double holds it
        // exactly.
        if (size < 1e-5 || size >= 1e6) return false;
        auto scaled = uint64_t(size * kScale + 0.5);
        // 0.25 becomes 250000000, and dividing by 1e9 gives 0.25 again. A third doesn't survive
        // the cut to nine decimals and is refused.
        if (double(scaled) / kScale != size) return false; // as it is read back
        if (number < 0) m_out.Put('-');
        m_out.PutNumber(scaled / kScale);
        char digits[10]; // a 1 that becomes the point, and the nine decimals with their zeros
        // For 0.25 this writes 1250000000. The added 1e9 keeps the leading zeros of the decimals
        // and makes the length always 10; with the point in place and the zeros cut, `.25` remains
        // to go behind the 0.
        std::to_chars(digits, std::end(digits), kScale + scaled % kScale);
        digits[0] = '.';
        size_t length = std::size(digits);
        while (length > 2 && digits[length - 1] == '0') --length;
        Put({digits, length});
        return true;
    }

    void PutDouble(const KeyValues3& value) {
        double number = value.GetDouble();
        if (std::isnan(number)) return Put("nan");
        if (std::isinf(number)) return Put(number < 0 ? "-inf" : "inf");
        // The bound is tested first, because the cast to int64_t is defined only for numbers that
        // fit. Negative zero is left out, as an integer has no sign for it.
        if (std::abs(number) < 1e15 && number == double(int64_t(number)) && (number != 0 || !std::signbit(number))) {
            m_out.PutNumber(int64_t(number)); // the usual case, and the quickest
            return Put(".0");
        }
        // A float gets the shortest digits that tell it from other floats: 0.1f comes out as 0.1,
        // not as 0.10000000149011612.
        bool isFloat = value.GetSpecificType() == KV3SpecificType::Float32 && double(float(number)) == number;
        if (isFloat)
            PutFraction(float(number));
        else if (!PutShortFraction(number))
            PutFraction(number);
    }

    // Most names were there before: then they need no check, and their length is known.
    void PutName(const char* name) {
        // The slot is found and checked by the name's address, so names must stay where they are
        // and unchanged while the Writer lives. A different name in the same slot simply replaces
        // the old one.
        std::string_view& plain = m_plainNames[reinterpret_cast<uintptr_t>(name) / 8 % m_plainNames.size()];
        if (plain.data() == name) return Put(plain);
        std::string_view text = name;
        // The reader takes a bare name only if it isn't empty, doesn't begin with a digit and has
        // name characters throughout. Others are quoted and not remembered, so a hit above is
        // always plain.
        bool isPlain = !text.empty() && !(*name >= '0' && *name <= '9') && std::ranges::all_of(text, IsKV3NameChar);
        if (!isPlain) return PutQuoted(text);
        plain = text;
        Put(plain);
    }

    void PutString(const KeyValues3& value) {
        // The specific type is the index, so the order must follow the values of KV3SpecificType.
        // Types beyond the list get no prefix.
        constexpr std::string_view kPrefixes[] = {"", "resource:", "resource_name:", "orrelane:", "soundevent:"};
        if (size_t(value.GetSpecificType()) < std::size(kPrefixes)) Put(kPrefixes[size_t(value.GetSpecificType())]);

        std::string_view text = value.GetString();
        bool inLines = value.GetAnnotationFlags() & KV3_ANNOTATION_MULTILINE;
        // ReadLines turns "\r\n" into "\n", so a text with a '\r' is written in quotation marks,
        // where it is escaped.
        if (inLines && text.find('\r') == text.npos) {
            Put("\"\"\"\n");
            // Without the backslash, three marks at the start of a line would end the text early
            // when it is read.
            Put(ReplaceText(text, "\"\"\"", "\\\"\"\""));
            Put("\n\"\"\"");
        } else {
            PutQuoted(text);
        }
    }

    // Copies the stretches between escaped characters in one piece each; `start` is the first
    // character not written yet.
    void PutQuoted(std::string_view text) {
        m_out.Put('"');
        const char *start = text.data(), *end = start + text.size();
        for (const char* next = start; next < end; ++next) {
            // The cast keeps bytes above 127 from becoming negative indices where char is signed.
            char letter = kEscapes[uint8_t(*next)];
            if (!letter) continue;
            Put({start, size_t(next - start)});
            m_out.Put('\\');
            m_out.Put(letter);
            start = next + 1;
        }
        Put({start, size_t(end - start)});
        m_out.Put('"');
    }

    void PutBlob(const KeyValues3& value, int depth) {
        constexpr uint64_t kBytesOnALine = 32;
        constexpr char kDigits[] = "0123456789abcdef";
        const uint8_t* bytes = value.GetBinaryBlob();
        uint64_t size = value.GetBinaryBlobSize();
        bool inLines = size > kBytesOnALine;
        Put("#[");
        for (uint64_t i = 0; i < size; ++i) {
            // Up to 32 bytes stay on the line of the value, as in `#[ 0a ff ]`. With 33, a new
            // line starts before bytes 0 and 32, one tab deeper than the value.
            if (inLines && i % kBytesOnALine == 0) {
                Put("\n");
                PutIndent(depth + 1);
            } else {
                Put(" ");
            }
            m_out.Put(kDigits[bytes[i] >> 4]);
            m_out.Put(kDigits[bytes[i] & 15]);
        }
        Put(inLines ? "\n" : " ");
        if (inLines) PutIndent(depth);
        Put("]");
    }

    Output m_out;
    // Views of names seen before, all fit to stand without quotation marks.
    std::array<std::string_view, 256> m_plainNames;
    std::string m_path, m_reason;
};

} // namespace

// Adds to `out`. The comments above, behind and below the document's value are put here, because
// WriteValue leaves a value's outer comments to whoever contains it.
bool WriteKV3Text(const KeyValues3& value, std::string* out, KV3Problem* problem) {
    Writer writer(out);
    writer.PutComments(value, KV3Annotation::Above, 0);
    bool written = writer.WriteValue(value, 0);
    if (written) {
        writer.PutComments(value, KV3Annotation::Behind, 0);
        writer.PutEndOfLine();
        writer.PutComments(value, KV3Annotation::Below, 0);
    } else {
        problem->reason = writer.TakeProblem();
    }
    // Needed after a failure too: it cuts the string to what was written, which DebugPrintKV3 then
    // shows.
    writer.Finish();
    return written;
}
