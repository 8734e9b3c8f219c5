/*
 * Turns the text form of an FBX scene into the binary one in a single pass from front to back. The
 * constructor does all the work: a record with a block leads back into AppendRecords for its
 * children, and whatever has been read is cut off the front of m_Text while its binary form is
 * appended to m_Bytes. Blanks are skipped with Next before anything looks at the first character.
 */
#pragma once
// The binary form of a scene from fbxtext.h.
//
//     TestWorkspace{{"content/village/models/door.fbx", FbxTwin(scene.GetText()).GetBytes()}}

#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>

class FbxTwin {
public:
    explicit FbxTwin(std::string_view text) : m_Text(text) {
        AppendRecords("");
        m_Bytes.append(kHeaderSize, '\0');
    }
    const std::string& GetBytes() const { return m_Bytes; }

private:
    static constexpr size_t kHeaderSize = 13;

    template <class T> static std::string Bytes(T value) {
        return {reinterpret_cast<const char*>(&value), sizeof value};
    }
    static std::string Number(char type, double value) {
        return type == 'I' ? Bytes(int32_t(value)) : type == 'L' ? Bytes(int64_t(value)) : Bytes(value);
    }

    // An exhausted text counts as a closing brace, so the loops over records and array numbers end
    // there too.
    char Next(std::string_view skipped) {
        m_Text.remove_prefix(std::min(m_Text.find_first_not_of(skipped), m_Text.size()));
        return m_Text.empty() ? '}' : m_Text[0];
    }
    std::string_view Take(std::string_view end) {
        const std::string_view taken = m_Text.substr(0, m_Text.find_first_of(end));
        m_Text.remove_prefix(std::min(taken.size() + 1, m_Text.size()));
        return taken;
    }
    double TakeNumber() {
        double number = 0;
        m_Text.remove_prefix(std::from_chars(m_Text.data(), m_Text.data() + m_Text.size(), number).ptr - m_Text.data());
        return number;
    }

    void AppendRecords(std::string_view parent) {
        while (Next(" \n") != '}') {
            if (m_Text[0] == ';')
                Take("\n");
            else
                AppendRecord(parent);
        }
    }

    void AppendRecord(std::string_view parent) {
        const std::string_view name = Take(":");
        const size_t start = m_Bytes.size();
        // End, count and size take 4 bytes each and the length of the name 1, which makes 13. The
        // first 12 stay zero until the children are written, as the end is known only then.
        m_Bytes.append(kHeaderSize - 1, '\0') += char(name.size());
        m_Bytes += name;
        const size_t properties = m_Bytes.size();
        uint32_t count = 0;
        const bool hasIds = parent == "Objects" || parent == "Connections";
        for (; Next(" ,") != '\n' && m_Text[0] != '{' && m_Text[0] != '}'; ++count) AppendValue(name, hasIds);
        const uint32_t size = uint32_t(m_Bytes.size() - properties);
        if (m_Text.starts_with('{')) {
            m_Text.remove_prefix(1);
            AppendRecords(name);
            Take("}");
            // A header of zeros ends the list of children.
            m_Bytes.append(kHeaderSize, '\0');
        }
        m_Bytes.replace(start, 12, Bytes(uint32_t(m_Bytes.size())) + Bytes(count) + Bytes(size));
    }

    void AppendValue(std::string_view record, bool isId) {
        if (m_Text[0] == '*') return AppendArray(record);
        if (m_Text[0] != '"') {
            // "0.5," has its dot before the comma and becomes a D, whereas "1,0.5" ends before the
            // dot and gives an I.
            const bool isWhole = record != "DeformPercent" && m_Text.find_first_of(", \n{}") <= m_Text.find('.');
            const char type = isId ? 'L' : isWhole ? 'I' : 'D';
            m_Bytes += type + Number(type, TakeNumber());
            return;
        }
        m_Text.remove_prefix(1);
        std::string text(Take("\""));
        // Geometry::square becomes square, the bytes 0 and 1, and Geometry. The length stays 16.
        if (const size_t end = text.find("::"); end != text.npos)
            text = text.substr(end + 2) + std::string("\0\1", 2) + text.substr(0, end);
        m_Bytes += 'S' + Bytes(uint32_t(text.size())) + text;
    }

    // Its numbers have the type that readers expect.
    void AppendArray(std::string_view record) {
        const bool isWhole = record.ends_with("Index") || record == "Indexes" || record == "Materials";
        const char type = isWhole ? 'I' : record == "KeyTime" ? 'L' : 'D';
        // Skips the count in the text as well, since the numbers are counted below.
        Take(":");
        std::string numbers;
        while (Next(" ,\n") != '}') numbers += Number(type, TakeNumber());
        Take("}");
        // Three indexes give i, 3, 0 for uncompressed, 12 and then the 12 bytes.
        m_Bytes += char(type - 'A' + 'a') + Bytes(uint32_t(numbers.size() / Number(type, 0).size())) +
                   Bytes(uint32_t(0)) + Bytes(uint32_t(numbers.size())) + numbers;
    }

    std::string_view m_Text;
    // These 27 bytes come first because the ends of records count from the start of the file.
    std::string m_Bytes = "Kaydara FBX Binary  " + std::string("\0\x1a\0", 3) + Bytes(int32_t(7400));
};
