// The text encoding. Elements may be nested to any depth, so those that are open wait on a stack of their own.

#include "datamodel/light/records.h"

#include "datamodel/attribute.h"
#include "datamodel/keyvalues2.h"
#include "datamodel/values.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <unordered_map>

namespace {

using Tokens = KeyValues2Tokens;
using Token = Tokens::Token;

// Builds the tree in one pass. Read takes the top-level elements; OpenElement puts one on m_Open,
// ReadLine and ReadElementItem work on the topmost one, and CloseElement hands its attributes over
// and takes it off. References by id stay null until the reading is done and are then filled in. A
// failure ends the reading for good, so one reader serves one file.
class TextReader {
public:
    TextReader(std::pmr::memory_resource& arena, std::string_view data, size_t start, std::string_view fileName,
               DmxContents contents)
        : m_Arena(arena), m_Tokens(data, start), m_FileName(fileName), m_nContents(contents) {}
    std::optional<DmxTree> Read();

private:
    // An element whose closing brace is still to come.
    struct Open {
        CDmxElement* element;
        std::vector<CDmxAttribute> attributes = {};
        // The last attribute is an element array, and these were read so far. Those with an id are resolved at the end.
        bool isInArray = false;
        std::vector<std::pair<const CDmxElement*, UniqueId_t>> items = {};
    };

    Token Next();
    std::string_view Unescape(const Token& token);
    bool ReadText(std::string_view* text, const char* missing);
    [[gnu::format(printf, 2, 3)]] bool Fail(const char* format, ...); // always false

    const CDmxElement* OpenElement(std::string_view type); // null after a failure
    void CloseElement();
    bool ReadLine();
    bool ReadId(std::string_view name);
    bool ReadValue(CDmxAttribute attribute);
    bool ReadArray(CDmxAttribute attribute);
    bool ReadElementItem();
    void CloseElementArray();
    const CDmxElement** KeepReference(const CDmxElement* element, const UniqueId_t& id);
    bool ParseValue(DmAttributeType_t type, const Token& token, char* out);

    std::pmr::memory_resource& m_Arena;
    Tokens m_Tokens;
    const std::string_view m_FileName;
    const DmxContents m_nContents;

    // Grows while elements are being read, which may move its entries: a reference into it must
    // not be used after OpenElement.
    std::vector<Open> m_Open;
    std::vector<std::string_view> m_Trail; // the types of the open elements, and of the last ones below them
    std::unordered_map<UniqueId_t, const CDmxElement*> m_ElementsById;
    std::vector<std::pair<const CDmxElement**, UniqueId_t>> m_References;
};

// --- Tokens ---

Token TextReader::Next() {
    const Token token = m_Tokens.Next();
    // An invalid token that has text is a quoted one without its end. The callers refuse every
    // invalid token, so their own message follows this one in the log.
    if (token.kind == Tokens::Invalid && !token.text.empty()) Fail(UNENDED_TEXT);
    return token;
}

std::string_view TextReader::Unescape(const Token& token) {
    // Without escapes the text stays a view into the file. Otherwise the plain form goes to the
    // arena, because the string it is built in ends with this call.
    if (!token.HasEscapes()) return token.text;
    const std::string plain = token.Unescape();
    char* kept = AllocateValues<char>(m_Arena, plain.size());
    return {kept, plain.copy(kept, plain.size())};
}

bool TextReader::ReadText(std::string_view* text, const char* missing) {
    const Token token = Next();
    if (token.kind != Tokens::Text) return Fail("%s", missing);
    *text = Unescape(token);
    return true;
}

bool TextReader::Fail(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string message = FormatText(format, arguments);
    va_end(arguments);

    Warning("%s(%d) : %s\n%s\n",
            std::string(m_FileName).c_str(),
            m_Tokens.GetLine(),
            message.c_str(),
            DescribeTypeTrail(m_Trail, m_Open.size()).c_str());
    return false;
}

// --- Elements ---

std::optional<DmxTree> TextReader::Read() {
    DmxTree tree;
    while (true) {
        const Token type = Next();
        if (type.kind == Tokens::End) break;
        if (type.kind != Tokens::Text) {
            Fail("Expecting element type name, didn't find it!");
            return std::nullopt;
        }
        const CDmxElement* element = OpenElement(Unescape(type));
        if (!element) return std::nullopt;
        // One step at a time on whatever element is topmost, until the top-level one has been
        // closed. As nothing here calls itself, nesting costs heap and no stack.
        while (!m_Open.empty())
            if (!(m_Open.back().isInArray ? ReadElementItem() : ReadLine())) return std::nullopt;
        // Elements after the root are reachable just through their ids, which ReadId has put down
        // already.
        if (tree.root) continue; // only referred to
        const bool isPrefix = element->type == kPrefixElementType;
        (isPrefix ? tree.prefixElement : tree.root) = element;
        if (isPrefix && m_nContents == DmxContents::Prefix) break;
    }
    // Has to wait until here, as an id may belong to an element further down. An id that was not
    // found leaves its place null.
    for (const auto& [place, id] : m_References)
        if (const auto found = m_ElementsById.find(id); found != m_ElementsById.end()) *place = found->second;
    return tree;
}

const CDmxElement* TextReader::OpenElement(std::string_view type) {
    // Never shrinks the trail, so the types of closed elements deeper down stay in it for the
    // messages.
    m_Trail.resize(std::max(m_Trail.size(), m_Open.size() + 1));
    m_Trail[m_Open.size()] = type;
    m_Open.push_back({NewDmxElement(m_Arena, type)});
    if (Next().kind != '{') return Fail("Expecting '{', didn't find it!"), nullptr;
    return m_Open.back().element;
}

void TextReader::CloseElement() {
    // Attributes that `contents` leaves out are dropped here, after they were parsed, so a bad
    // number fails the file even for DmxContents::References.
    SetDmxAttributes(m_Arena, *m_Open.back().element, m_Open.back().attributes, m_nContents);
    m_Open.pop_back();
}

// One attribute, or the closing brace. An attribute that is an element ends where that begins.
bool TextReader::ReadLine() {
    const Token first = Next();
    if (first.kind == '}') return CloseElement(), true;
    if (first.kind == Tokens::End || first.kind == Tokens::Invalid) return Fail("Expecting '}', didn't find it!");
    if (first.kind != Tokens::Text) return Fail("Expecting attribute name, didn't find it!");

    CDmxAttribute attribute{.name = Unescape(first)};
    const std::string name(attribute.name);
    const Token typeToken = Next();
    if (typeToken.kind != Tokens::Text)
        return Fail("Expecting attribute type for attribute %s, didn't find it!", name.c_str());
    std::string_view type = Unescape(typeToken);
    if (K_stricmp_fast(type, "elementid") == 0) return ReadId(name);

    attribute.type = CDmAttribute::FindType(type);
    std::vector<CDmxAttribute>& attributes = m_Open.back().attributes;
    // A type that the data model does not know is taken as that of an element written in place, as
    // in "inline" "Child" { }. A misspelt value type is thus reported as a missing '{'.
    const bool isInlineElement = attribute.type == DmAttributeType_t::Unknown;
    if (std::ranges::find(attributes, attribute.name, &CDmxAttribute::name) != attributes.end())
        return isInlineElement || attribute.type == DmAttributeType_t::ElementArray
                   ? Fail("Attribute \"%s\" was defined more than once.\n", name.c_str())
                   : Fail("Encountered duplicate attribute definition for attribute \"%s\"!", name.c_str());
    if (isInlineElement) {
        attribute = {attribute.name, DmAttributeType_t::Element, nullptr, 1};
        // The place and the attribute are stored before the element is opened. After that the
        // topmost entry is the new element, and `attributes` may refer to memory that m_Open has
        // given up; `place` lies in the arena and can still be written.
        const CDmxElement** place = KeepReference(nullptr, {});
        attribute.values = place;
        attributes.push_back(attribute);
        return (*place = OpenElement(type)) != nullptr;
    }
    return IsArrayType(attribute.type) ? ReadArray(attribute) : ReadValue(attribute);
}

bool TextReader::ReadId(std::string_view name) {
    if (K_stricmp_fast(name, "id") != 0) return false;
    std::string_view text;
    if (!ReadText(&text, "Expecting quoted value for element ID, didn't find one!")) return false;
    CDmxElement* element = m_Open.back().element;
    if (!UniqueIdFromString(&element->id, text)) return Fail("Encountered invalid element ID data!");
    // If two elements have the same id, the first one keeps it. The element is still open here,
    // which lets what is inside it refer back to it.
    m_ElementsById.try_emplace(element->id, element);
    return true;
}

// Where a reference is kept. One with an id is filled in at the end.
const CDmxElement** TextReader::KeepReference(const CDmxElement* element, const UniqueId_t& id) {
    const CDmxElement** place = new (AllocateValues<const CDmxElement*>(m_Arena, 1)) const CDmxElement*(element);
    if (id) m_References.emplace_back(place, id);
    return place;
}

// --- Values ---

bool TextReader::ReadValue(CDmxAttribute attribute) {
    const std::string name(attribute.name);
    const Token token = Next();
    if (token.kind != Tokens::Text)
        return Fail("Expecting quoted attribute value for attribute \"%s\", didn't find one!", name.c_str());
    attribute.count = 1;
    if (attribute.type == DmAttributeType_t::Element) {
        UniqueId_t id; // stays empty for a reference to nothing
        if (!token.text.empty() && !UniqueIdFromString(&id, token.text))
            return Fail("Invalid format for element ID encountered for attribute \"%s\"", name.c_str());
        attribute.values = KeepReference(nullptr, id);
    } else {
        const DmxValueType_t& type = GetDmxValueType(attribute.type);
        void* value = m_Arena.allocate(type.size, type.alignment);
        if (!ParseValue(attribute.type, token, static_cast<char*>(value)))
            return Fail("Error reading attribute \"%s\"", name.c_str());
        attribute.values = value;
    }
    m_Open.back().attributes.push_back(attribute);
    return true;
}

bool TextReader::ReadArray(CDmxAttribute attribute) {
    if (Next().kind != '[') return Fail("Expecting '[', didn't find it!");
    if (attribute.type == DmAttributeType_t::ElementArray) {
        // Goes in without values. Read then calls ReadElementItem for each item, since an item may
        // open an element of its own, and CloseElementArray fills in this entry, which is still
        // the last one.
        m_Open.back().attributes.push_back(attribute);
        m_Open.back().isInArray = true;
        return true;
    }
    const DmAttributeType_t valueType = ValueTypeOf(attribute.type);
    const DmxValueType_t& type = GetDmxValueType(valueType);
    // The number of values is unknown until the closing bracket, so they gather here as bytes and
    // go to the arena in one piece: three int values of 4 bytes make 12.
    std::vector<char> values;
    Token token = Next();
    while (token.kind != ']') {
        if (token.kind == Tokens::End || token.kind == Tokens::Invalid) return Fail("Expecting ']', didn't find it!");
        if (attribute.count > 0) {
            if (token.kind != ',') return Fail("Expecting ',', didn't find it!");
            // After a comma a value has to come, so [ "1", ] is refused.
            token = Next();
        }
        if (token.kind != Tokens::Text) return Fail("Expecting array attribute value, didn't find it!");
        values.resize(values.size() + type.size);
        // The vector may move with each resize, so the address is taken anew for each value. It
        // need not be aligned for the type, as ParseValue copies bytes.
        if (!ParseValue(valueType, token, values.data() + values.size() - type.size))
            return Fail("Error reading in array attribute \"%s\" element %d",
                        std::string(attribute.name).c_str(),
                        int(attribute.count));
        ++attribute.count;
        token = Next();
    }
    void* kept = m_Arena.allocate(values.size(), type.alignment);
    std::ranges::copy(values, static_cast<char*>(kept));
    attribute.values = kept;
    m_Open.back().attributes.push_back(attribute);
    return true;
}

// One item of an element array, or its closing bracket. An item that is an element ends where that begins.
bool TextReader::ReadElementItem() {
    Token token = Next();
    if (token.kind == ']') return CloseElementArray(), true;
    if (token.kind == Tokens::End || token.kind == Tokens::Invalid) return Fail("Expecting ']', didn't find it!");
    if (!m_Open.back().items.empty()) {
        if (token.kind != ',') return Fail("Expecting ',', didn't find it!");
        token = Next();
    }
    if (token.kind != Tokens::Text) return Fail("Expecting element type, didn't find it!");
    const std::string_view type = Unescape(token);
    // Kept as an index, because OpenElement makes its element the topmost one and may move the
    // entries.
    const size_t owner = m_Open.size() - 1;
    // Added before it is known what the item is, so that both kinds fill in the same entry. Its
    // presence also makes the next item need a comma.
    m_Open[owner].items.emplace_back();
    if (type != "element") {
        const CDmxElement* element = OpenElement(type);
        m_Open[owner].items.back().first = element;
        return element != nullptr;
    }
    std::string_view id;
    if (!ReadText(&id, "Expecting element reference, didn't find it!")) return false;
    if (!id.empty() && !UniqueIdFromString(&m_Open[owner].items.back().second, id))
        return Fail("Encountered invalid element ID data!");
    return true;
}

void TextReader::CloseElementArray() {
    Open& open = m_Open.back();
    // Now that the number is known, the pointers get one block that stays where it is, and
    // references can be noted by address. The items could not serve for that, since their vector
    // moves as it grows.
    const CDmxElement** places = AllocateValues<const CDmxElement*>(m_Arena, open.items.size());
    for (size_t i = 0; i < open.items.size(); ++i) {
        places[i] = open.items[i].first;
        if (open.items[i].second) m_References.emplace_back(places + i, open.items[i].second);
    }
    open.attributes.back().values = places;
    open.attributes.back().count = open.items.size();
    // Needed for the next element array of this element, whose first item would otherwise have to
    // follow a comma.
    open.items.clear();
    open.isInArray = false;
}

// Puts the value where `out` points, in the form of GetDmxValueType. The data model decides what a value is.
bool TextReader::ParseValue(DmAttributeType_t type, const Token& token, char* out) {
    // Copies bytes because `out` may be unaligned when ReadArray calls. The size of what is put
    // must match GetDmxValueType, as ReadArray makes just that much room for each value.
    const auto put = [&](const auto& value) { return std::memcpy(out, &value, sizeof value), true; };
    return WithDmType(type, [&]<class T>(std::type_identity<T>) {
        if constexpr (kIsDmArray<T> || std::is_same_v<T, DmElementHandle_t>) {
            return false;
        } else if constexpr (std::is_same_v<T, CUtlSymbolLarge>) {
            return put(Unescape(token));
        } else {
            T value = DmValueType<T>::Default();
            CUtlBuffer buffer = CUtlBuffer::Reading(token.text, CUtlBuffer::TEXT_BUFFER);
            if (!ReadDmValue(buffer, value)) return false;
            if constexpr (std::is_same_v<T, CUtlBinaryBlock>) {
                // The block goes away at the end of this call, so its bytes are copied to the
                // arena and the value becomes a view of them.
                char* kept = AllocateValues<char>(m_Arena, value.size());
                std::ranges::copy(value, kept);
                return put(std::string_view(kept, value.size()));
            } else {
                return put(value);
            }
        }
    });
}

} // namespace

std::optional<DmxTree> ReadTextDmx(std::pmr::memory_resource& arena, std::string_view data, size_t start,
                                   std::string_view fileName, DmxContents contents) {
    // The reader can go at once: the tree points into the arena and into `data`, and both must
    // outlive it.
    return TextReader(arena, data, start, fileName, contents).Read();
}
