// The binary encoding, all versions. Counts and indices are checked against the file before anything is made from
// them.

#include "datamodel/light/records.h"

#include "datamodel/binary_layout.h"
#include "morv0/logging.h"

#include <atomic>
#include <cstring>

namespace {

// Goes through a file once, from front to back. A failure is a flag and not an exit: from then on
// numbers come out as 0, counts as 0 and texts as empty, so loops run out soon and Read has to
// look at the flag only at its end. Values and records are made in the arena, so the tree can't
// outlive it.
class BinaryReader {
public:
    BinaryReader(std::pmr::memory_resource& arena, CUtlBuffer& file, const BinaryLayout& layout, DmxContents contents)
        : m_Arena(arena), m_File(file), m_Layout(layout), m_nContents(contents) {}
    std::optional<DmxTree> Read();

private:
    // Past the end of the file everything is 0 or empty.
    void Get(void* out, size_t size) {
        // Once something has failed, the file isn't touched any more and out keeps what the caller
        // put there, which is why Get<T> begins with a zeroed value.
        if (m_bFailed || !m_File.Get(out, int64_t(size))) Fail();
    }
    template <class T> T Get() {
        T value{};
        Get(&value, sizeof(T));
        return value;
    }
    std::string_view GetBytes(size_t size) {
        // Compared before memory is taken, so a wrong length can't ask for more than the file
        // still has.
        if (m_bFailed || size > size_t(m_File.GetBytesRemaining())) return Fail(), "";
        char* bytes = AllocateValues<char>(m_Arena, size);
        Get(bytes, size);
        return {bytes, size};
    }
    std::string_view GetText() {
        const int64_t length = m_bFailed ? 0 : m_File.PeekStringLength(); // with its zero byte
        if (length == 0) return Fail(), "";
        const std::string_view text = GetBytes(size_t(length));
        // "abc" takes 4 bytes and gives 3. The max keeps 0 - 1 from wrapping around when GetBytes
        // has come back empty.
        return text.substr(0, std::max<size_t>(text.size(), 1) - 1);
    }
    // Of things that take so many bytes at least.
    size_t GetCount(size_t size) {
        const int32_t count = Get<int32_t>();
        // With 100 bytes left and 16 for each thing, 6 passes and 7 fails. Dividing can't
        // overflow, as multiplying a count from the file could.
        if (count < 0 || size_t(count) > size_t(m_File.GetBytesRemaining()) / size) return Fail(), 0;
        return size_t(count);
    }
    void Fail() { m_bFailed = true; }

    // Both sizes are signed, so that -1 in two bytes is still -1 here and means an empty text to
    // GetTextOrPlace.
    int32_t GetNumber(int bytes) { return bytes == 2 ? Get<int16_t>() : Get<int32_t>(); }
    std::string_view GetTextOrPlace(int placeBytes) {
        if (placeBytes == 0) return GetText();
        const int32_t index = GetNumber(placeBytes);
        if (index == -1) return "";
        if (index < 0 || size_t(index) >= m_Texts.size()) return Fail(), "";
        return m_Texts[size_t(index)];
    }

    void ReadTexts(int32_t count);
    void ReadElements();
    void ReadAttributes(CDmxElement& element, std::span<const CDmxElement* const> elements, bool isPrefix);
    void ReadValues(CDmxAttribute& attribute, std::span<const CDmxElement* const> elements, bool isPrefix);
    const CDmxElement* ReadReference(std::span<const CDmxElement* const> elements);
    template <class ReadOne> void ReadEach(CDmxAttribute& attribute, size_t minimumSize, ReadOne readOne) {
        using Value = std::invoke_result_t<ReadOne>;
        // The minimum is what a value takes in the file, not in memory: 1 for a text, which is at
        // least its zero byte. A single value counts as 1 even after a failure, so that index 0
        // exists.
        attribute.count = IsArrayType(attribute.type) ? GetCount(minimumSize) : 1;
        Value* values = AllocateValues<Value>(m_Arena, attribute.count);
        for (size_t i = 0; i < attribute.count; ++i) new (values + i) Value(readOne());
        attribute.values = values;
    }

    std::pmr::memory_resource& m_Arena;
    CUtlBuffer& m_File;
    const BinaryLayout& m_Layout;
    const DmxContents m_nContents;
    bool m_bFailed = false;
    std::vector<std::string_view> m_Texts;
    // Has to be empty when an element begins; SetDmxAttributes clears it after each.
    std::vector<CDmxAttribute> m_Attributes; // of the element at hand
    DmxTree m_Tree;
};

std::optional<DmxTree> BinaryReader::Read() {
    GetText(); // the rest of the header line
    int32_t textCount = 0;
    if (m_Layout.hasPrefix) {
        // The first number is how many prefix elements there are, 0 or 1, and the count of texts
        // follows it. A greater one is taken for the count of texts itself: after 57 no second
        // number is read, and 57 texts are expected.
        textCount = Get<int32_t>();
        if (textCount == 1) {
            CDmxElement* prefix = NewDmxElement(m_Arena, kPrefixElementType);
            m_Tree.prefixElement = prefix;
            // The table of texts comes later in the file, so names and strings stand here in full.
            // A reference can only have index 0, the prefix element itself.
            ReadAttributes(*prefix, {&m_Tree.prefixElement, 1}, true);
            if (m_nContents == DmxContents::Prefix && !m_bFailed) return m_Tree;
        } else if (textCount > 1) {
            Warning("Recoverable error reading file without a prefix element count. Continuing...\n");
        }
        if (textCount == 0 || textCount == 1) textCount = Get<int32_t>();
    } else if (m_Layout.textCountBytes > 0) {
        textCount = GetNumber(m_Layout.textCountBytes);
    }
    ReadTexts(textCount);
    ReadElements();
    if (m_bFailed) return std::nullopt;
    return m_Tree;
}

void BinaryReader::ReadTexts(int32_t count) {
    // Each text takes at least its zero byte, so a count above the bytes left can't be true and
    // mustn't reach reserve.
    if (count < 0 || count > m_File.GetBytesRemaining()) return Fail();
    m_Texts.reserve(size_t(count));
    for (int32_t i = 0; i < count; ++i) m_Texts.push_back(GetText());
}

void BinaryReader::ReadElements() {
    constexpr size_t kIdSize = sizeof(UniqueId_t);
    const size_t count = GetCount(kIdSize);
    std::vector<const CDmxElement*> elements;
    std::vector<std::string_view> names;
    // All elements are made before the attributes of the first are read, because a reference may
    // lead to a later one.
    for (size_t i = 0; i < count; ++i) {
        CDmxElement* element = NewDmxElement(m_Arena, GetTextOrPlace(m_Layout.nameBytes));
        if (m_Layout.hasLinkedTypes) GetNumber(m_Layout.nameBytes); // of no use here
        names.push_back(GetTextOrPlace(m_Layout.valueBytes));
        element->id = Get<UniqueId_t>();
        elements.push_back(element);
    }
    // A file without elements isn't a failure: its tree has a null root.
    if (elements.empty() || m_bFailed) return;
    m_Tree.root = elements[0];
    for (size_t i = 0; i < count && !m_bFailed; ++i) {
        // The name stands with the element's type in the file and becomes an attribute here. Being
        // first in the list, it gives way to an attribute "name" of the file, as SetDmxAttributes
        // keeps the last of equal names.
        CDmxAttribute name{"name", DmAttributeType_t::String, AllocateValues<std::string_view>(m_Arena, 1), 1};
        new (const_cast<void*>(name.values)) std::string_view(names[i]);
        m_Attributes.push_back(name);
        ReadAttributes(const_cast<CDmxElement&>(*elements[i]), elements, false);
    }
}

void BinaryReader::ReadAttributes(CDmxElement& element, std::span<const CDmxElement* const> elements, bool isPrefix) {
    const size_t count = GetCount(2); // a name and a type
    for (size_t i = 0; i < count && !m_bFailed; ++i) {
        CDmxAttribute attribute;
        attribute.name = GetTextOrPlace(isPrefix ? 0 : m_Layout.nameBytes);
        attribute.type = ReadBinaryType(Get<uint8_t>(), m_Layout);
        if (m_Layout.hasObjectIds && attribute.type == DmAttributeType_t::Time) {
            // Read only to get past it, or the next name would begin in the middle of the id.
            Get<UniqueId_t>(); // it was an object's id then
            continue;
        }
        // Nobody knows how long a value of such a type is, so nothing behind it could be found.
        if (attribute.type == DmAttributeType_t::Unknown) return Fail();
        ReadValues(attribute, elements, isPrefix);
        m_Attributes.push_back(attribute);
    }
    SetDmxAttributes(m_Arena, element, m_Attributes, m_nContents);
}

void BinaryReader::ReadValues(CDmxAttribute& attribute, std::span<const CDmxElement* const> elements, bool isPrefix) {
    const bool isArray = IsArrayType(attribute.type);
    const DmAttributeType_t valueType = isArray ? ValueTypeOf(attribute.type) : attribute.type;
    if (valueType == DmAttributeType_t::Element) {
        ReadEach(attribute, sizeof(int32_t), [&] { return ReadReference(elements); });
    } else if (valueType == DmAttributeType_t::String) {
        // Strings in arrays stand in full whatever the layout says; only single ones can be places
        // in the table.
        const int placeBytes = isPrefix || isArray ? 0 : m_Layout.valueBytes;
        ReadEach(attribute, 1, [&] { return GetTextOrPlace(placeBytes); });
    } else if (valueType == DmAttributeType_t::Binary) {
        ReadEach(attribute, sizeof(int32_t), [&] { return GetBytes(GetCount(1)); });
    } else if (valueType == DmAttributeType_t::Bool) {
        ReadEach(attribute, 1, [&] { return Get<uint8_t>() != 0; });
    } else {
        // Numbers lie in the file as they do in memory.
        const DmxValueType_t& type = GetDmxValueType(valueType);
        attribute.count = isArray ? GetCount(type.size) : 1;
        // A single value hasn't been through GetCount, so this is where its size is held against
        // the file.
        if (m_bFailed || attribute.count * type.size > size_t(m_File.GetBytesRemaining())) return Fail();
        // The bytes still have to be passed over. No values are needed, since SetDmxAttributes
        // drops such attributes for these contents.
        if (m_nContents == DmxContents::References) {
            m_File.SeekGet(CUtlBuffer::SEEK_CURRENT, int64_t(attribute.count * type.size));
            return;
        }
        void* values = m_Arena.allocate(attribute.count * type.size, type.alignment);
        Get(values, attribute.count * type.size);
        attribute.values = values;
    }
}

const CDmxElement* BinaryReader::ReadReference(std::span<const CDmxElement* const> elements) {
    const int32_t index = Get<int32_t>();
    if (index == BINARY_ID) {
        // Has to be read although it isn't used, as the next value begins behind it.
        GetText(); // its id
        static std::atomic_flag isReported;
        if (!isReported.test_and_set()) Warning("Reading externally referenced elements is not supported!\n");
        return nullptr;
    }
    // With 3 elements, 0 to 2 are fine and 3 fails. The flag is looked at before the index is
    // used, so a bad one never reaches the list.
    if (index < BINARY_NULL || index >= int64_t(elements.size())) Fail();
    return m_bFailed || index == BINARY_NULL ? nullptr : elements[size_t(index)];
}

} // namespace

std::optional<DmxTree> ReadBinaryDmx(std::pmr::memory_resource& arena, CUtlBuffer& file, int version,
                                     DmxContents contents) {
    // The version comes from the file's header and can be any number, so it is checked before it
    // picks a layout.
    if (version < 0 || version > BINARY_VERSION) return std::nullopt;
    return BinaryReader(arena, file, BINARY_LAYOUTS[version], contents).Read();
}
