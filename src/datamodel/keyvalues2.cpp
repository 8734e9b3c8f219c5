/*
 * Splits text into tokens and wraps the reading and writing of text documents as serializers. One
 * serializer class serves three modes: the mode picks its names and is passed on when writing,
 * while reading goes by the header's version instead. KeyValues2Tokens keeps just a position in
 * the text, and its tokens are views into that text, which has to outlive them.
 */
#include "datamodel/keyvalues2.h"

#include <algorithm>

namespace {

class CDmSerializerKeyValues2 final : public IDmSerializer {
public:
    explicit CDmSerializerKeyValues2(KeyValues2Mode mode) : m_nMode(mode) {}
    const char* GetName() const override {
        // Indexed by the mode's number, so the order has to be that of KeyValues2Mode.
        static constexpr const char* kNames[] = {"keyvalues2", "keyvalues2_flat", "keyvalues2_noids"};
        return kNames[int(m_nMode)];
    }
    const char* GetDescription() const override {
        static constexpr const char* kDescriptions[] = {"KeyValues2", "KeyValues2 (flat)", "KeyValues2 (no ids)"};
        return kDescriptions[int(m_nMode)];
    }
    bool IsBinary() const override { return false; }
    int GetEncodingVersion() const override { return KEYVALUES2_VERSION; }
    bool Serialize(CUtlBuffer& buffer, CDmElement* root) override {
        return WriteKeyValues2Document(buffer, root, m_nMode);
    }
    bool Unserialize(CUtlBuffer& buffer, const DmxHeader_t& header, const DmReadOptions_t& options,
                     CDmElement** root) override {
        return ReadKeyValues2Document(buffer, header.encodingVersion, options, root);
    }

private:
    const KeyValues2Mode m_nMode;
};

} // namespace

KeyValues2Tokens::Token KeyValues2Tokens::Next() {
    for (; m_nPosition < m_Data.size(); ++m_nPosition) {
        // Stops on the line's end, or on the last character if there is none, and the loop's step
        // goes past it.
        if (m_Data.substr(m_nPosition, 2) == "//")
            m_nPosition = std::min(m_Data.find('\n', m_nPosition), m_Data.size() - 1);
        else if (!IsWhitespaceChar(m_Data[m_nPosition]))
            break;
    }
    if (m_nPosition == m_Data.size()) return {};
    const char c = m_Data[m_nPosition++];
    if (c != '"') return {std::string_view("{}[],").find(c) == std::string_view::npos ? char(Invalid) : c};

    const size_t start = m_nPosition;
    // A backslash takes the next character with it, so an escaped quotation mark doesn't end the
    // text. One at the very end can carry the position past the data, hence the reset to its size
    // below.
    while (m_nPosition < m_Data.size() && m_Data[m_nPosition] != '"')
        m_nPosition += m_Data[m_nPosition] == '\\' ? 2 : 1;
    if (m_nPosition < m_Data.size()) return {Text, m_Data.substr(start, m_nPosition++ - start)};
    m_nPosition = m_Data.size();
    return {Invalid, m_Data.substr(start - 1)};
}

int KeyValues2Tokens::GetLine() const { return int(std::ranges::count(m_Data.substr(0, m_nPosition), '\n')) + 1; }

std::string DescribeTypeTrail(std::span<const std::string_view> types, size_t openCount) {
    constexpr size_t kLongest = 64;
    std::string trail;
    for (size_t i = 0; i + 1 < types.size() && i < kLongest; ++i) {
        const std::string type(types[i]);
        // The types A, B, C with openCount 1 give "A, (*B*), "; the last type is left out.
        trail += i < openCount ? type + ", " : "(*" + type + "*), ";
    }
    return trail;
}

std::unique_ptr<IDmSerializer> MakeKeyValues2Serializer(KeyValues2Mode mode) {
    return std::make_unique<CDmSerializerKeyValues2>(mode);
}
