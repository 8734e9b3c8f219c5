/*
 * Reads the objects and property headers of an archive by following offsets from its root, and
 * later the samples of single properties. The bytes come from OgawaSource::read as they are
 * needed. ReadOgawa leaves in each property the offset of its samples; ReadOgawaTexts and
 * ReadOgawaNumbers follow it with a new Reader and need the same source. A Reader remembers that
 * it has failed: from then on groups and data come back empty, so callers may read on and check
 * once at the end.
 */
#include "formats/ogawa.h"

#include "morv0/text.h"

#include <algorithm>
#include <cstring>

// The file is a tree of groups and data, each reached by the offset where it begins. A group is a number of offsets, of
// which the top bit marks data; data is a size and its bytes. Offset 0 is empty.

namespace {

constexpr uint64_t IS_DATA = 1ull << 63;
constexpr int MAX_DEPTH = 500;              // of objects or of properties
constexpr uint64_t MAX_TEXT_SIZE = 1 << 26; // of one sample
// Both limits include the key and are checked before the bytes are fetched.
constexpr uint64_t MAX_NUMBERS_SIZE = 1 << 30;
constexpr uint64_t KEY_SIZE = 16; // a hash before each sample

using Group = std::vector<uint64_t>;

// Reads numbers and texts one after the other. After the end of the data all are 0 and empty.
struct Cursor {
    std::string_view data;
    bool failed = false;

    std::string_view Bytes(uint64_t size) {
        // When too few bytes are left the rest is dropped as well, so that loops until the data is
        // empty come to an end. A length of 5 with 3 bytes left gives an empty text.
        if (size > data.size()) {
            failed = true;
            data = {};
            return {};
        }
        std::string_view bytes = data.substr(0, size);
        data.remove_prefix(size);
        return bytes;
    }
    // `width` bytes, up to 4.
    uint32_t Number(int width) {
        uint32_t value = 0;
        // This counts on a little-endian machine, where the bytes become the low ones of `value`
        // and the others stay 0: the bytes 2 and 1 give 258.
        std::ranges::copy(Bytes(width), reinterpret_cast<char*>(&value));
        return value;
    }
};

class Reader {
public:
    // An offset takes 8 bytes, so a file of 800 bytes allows 100 of them in all groups together.
    // The source is kept by reference and has to outlive the Reader.
    explicit Reader(const OgawaSource& source) : m_Source(source), m_nLeft(source.size / 8) {}

    bool ReadArchive(OgawaArchive& archive) {
        // Five letters, the mark of a finished file, two bytes that aren't looked at, and from
        // byte 8 on the offset of the root.
        constexpr uint64_t HEADER = 16;
        constexpr char CLOSED = char(0xff); // the writer has finished
        std::string header = m_Source.read(0, HEADER);
        if (header.size() < HEADER || !header.starts_with("Ogawa") || header[5] != CLOSED) return false;
        uint64_t rootOffset;
        std::memcpy(&rootOffset, header.data() + 8, sizeof rootOffset);

        Group root = ReadGroup(rootOffset);
        if (root.size() < 6) return false;
        archive.metadata = ReadData(root[3]);
        // Objects and properties refer to this table by index, so it has to be read before them.
        ReadMetadataTable(ReadData(root[5]));
        return ReadObject(root[2], archive.top, MAX_DEPTH) && !m_bFailed;
    }

    Group ReadGroup(uint64_t offset) {
        // Data where a group is expected is a failure, but an offset of 0 is just an empty group.
        if (offset & IS_DATA) m_bFailed = true;
        if (offset == 0 || m_bFailed) return {};
        uint64_t count = ReadNumber(offset);
        // Each offset in the file is followed once, or a damaged file could go on for ever.
        if (m_bFailed || count > m_nLeft) {
            m_bFailed = true;
            return {};
        }
        // The count is at most an eighth of the file's size here, so `count * 8` can't overflow
        // and the group takes no more memory than the file has bytes.
        m_nLeft -= count;
        Group group(count);
        // If the bytes can't be read, the group keeps its size and holds zeros. Only m_bFailed
        // tells the two apart.
        std::ranges::copy(ReadBytes(offset + 8, count * 8), reinterpret_cast<char*>(group.data()));
        return group;
    }

    std::string ReadData(uint64_t offset, uint64_t maxSize = UINT64_MAX) {
        if (!(offset & IS_DATA)) m_bFailed = true;
        offset &= ~IS_DATA;
        if (offset == 0 || m_bFailed) return {};
        uint64_t size = ReadNumber(offset);
        // Checked before the bytes are fetched, so an outsize sample costs no memory.
        if (size > maxSize) m_bFailed = true;
        return m_bFailed ? std::string() : ReadBytes(offset + 8, size);
    }

    bool HasFailed() const { return m_bFailed; }

private:
    std::string ReadBytes(uint64_t offset, uint64_t size) {
        std::string bytes;
        // The offset is compared first, so that the subtraction can't wrap round. Adding the two
        // could overflow in a damaged file.
        if (offset <= m_Source.size && size <= m_Source.size - offset) bytes = m_Source.read(offset, size);
        if (bytes.size() == size) return bytes;
        m_bFailed = true;
        return {};
    }

    uint64_t ReadNumber(uint64_t offset) {
        uint64_t value = 0;
        std::ranges::copy(ReadBytes(offset, sizeof value), reinterpret_cast<char*>(&value));
        return value;
    }

    // An entry is one byte with its length and then the text. Index 0 is the empty text that
    // m_Metadata begins with, so the table's first entry has index 1.
    void ReadMetadataTable(const std::string& data) {
        Cursor cursor{data};
        while (!cursor.data.empty()) m_Metadata.emplace_back(cursor.Bytes(cursor.Number(1)));
    }

    // An index of 255 is followed by the text itself, where the table was full.
    std::string ReadMetadata(Cursor& cursor, uint32_t index, int width) {
        if (index == 255) return std::string(cursor.Bytes(cursor.Number(width)));
        if (index < m_Metadata.size()) return m_Metadata[index];
        m_bFailed = true;
        return {};
    }

    // A group of the properties, the children, and their headers.
    bool ReadObject(uint64_t offset, OgawaObject& object, int depth) {
        Group group = ReadGroup(offset);
        if (depth == 0 || m_bFailed) return false;
        if (group.empty()) return true;
        if (!ReadCompound(group[0], object.properties, MAX_DEPTH)) return false;
        // Four offsets, for example, are the properties, two children and the headers of these
        // two. With fewer than three there is no child.
        if (group.size() < 3) return true;

        constexpr size_t HASHES = 32;
        std::string headers = ReadData(group.back());
        // The last 32 bytes are no headers. Taking the minimum keeps the length from wrapping
        // round when there are fewer.
        Cursor cursor{std::string_view(headers).substr(0, headers.size() - std::min(headers.size(), HASHES))};
        for (size_t i = 1; i + 1 < group.size(); ++i) {
            // The reference stays valid, as the recursion adds to the child's own list and not to
            // this one.
            OgawaObject& child = object.children.emplace_back();
            child.name = cursor.Bytes(cursor.Number(4));
            child.metadata = ReadMetadata(cursor, cursor.Number(1), 4);
            if (cursor.failed || !ReadObject(group[i], child, depth - 1)) return false;
        }
        return true;
    }

    // A group of the properties and their headers.
    bool ReadCompound(uint64_t offset, OgawaProperty& compound, int depth) {
        Group group = ReadGroup(offset);
        if (depth == 0 || m_bFailed) return false;
        if (group.size() < 2) return true;
        std::string headers = ReadData(group.back());
        Cursor cursor{headers};
        // Three offsets are two properties and their headers, which stand one after the other in
        // the same order.
        for (size_t i = 0; i + 1 < group.size(); ++i) {
            OgawaProperty& property = compound.children.emplace_back();
            ReadPropertyHeader(cursor, property);
            if (cursor.failed) return false;
            property.group = group[i];
            if (property.kind == OgawaProperty::Kind::Compound && !ReadCompound(group[i], property, depth - 1)) {
                return false;
            }
        }
        return true;
    }

    // The first 32 bits say what follows. 0x10C1, for example, is a scalar (1 in the two lowest
    // bits) with lengths of one byte, type 12 and one number in each value, hence a text. 0x30A1
    // has type 10 and three numbers: a vector of floats.
    void ReadPropertyHeader(Cursor& cursor, OgawaProperty& property) {
        uint32_t info = cursor.Number(4);
        auto bits = [info](int first, int count) { return info >> first & ((1u << count) - 1); };
        constexpr OgawaProperty::Kind kinds[] = {OgawaProperty::Kind::Compound,
                                                 OgawaProperty::Kind::Scalar,
                                                 OgawaProperty::Kind::Array,
                                                 OgawaProperty::Kind::Array};
        constexpr uint32_t TEXT = 12;
        property.kind = kinds[bits(0, 2)];
        // 0, 1 and 2 mean 1, 2 and 4 bytes. 3 is taken as 4 bytes too, the most that
        // Cursor::Number can hold.
        int width = 1 << std::min(bits(2, 2), 2u); // of the numbers that follow
        if (property.kind != OgawaProperty::Kind::Compound) {
            property.isText = bits(4, 4) == TEXT && bits(12, 8) == 1;
            property.numberType = uint8_t(bits(4, 4));
            property.numberCount = uint8_t(bits(12, 8));
            // These fields aren't used but have to be passed, or the name would be read from the
            // wrong place.
            cursor.Number(width);                    // samples
            if (bits(9, 1)) cursor.Bytes(2 * width); // the first and last that differ
            if (bits(8, 1)) cursor.Number(width);    // time sampling
        }
        property.name = cursor.Bytes(cursor.Number(width));
        property.metadata = ReadMetadata(cursor, bits(20, 8), width);
    }

    const OgawaSource& m_Source;
    uint64_t m_nLeft; // offsets that a file of this size can still hold
    bool m_bFailed = false;
    std::vector<std::string> m_Metadata{""};
};

} // namespace

OgawaResult ReadOgawa(const OgawaSource& source) {
    constexpr std::string_view HDF5 = "\x89HDF\r\n\x1a\n";
    OgawaArchive archive;
    if (Reader(source).ReadArchive(archive)) return {std::move(archive)};
    // What was read before the failure is dropped. The first eight bytes then tell an HDF5 file
    // from one that is no archive.
    return {std::nullopt, source.read(0, HDF5.size()) == HDF5 ? OgawaError::AnotherKind : OgawaError::NotAnArchive};
}

std::string GetOgawaMetadata(std::string_view metadata, std::string_view key) {
    while (!metadata.empty()) {
        std::string_view entry = metadata.substr(0, metadata.find(';'));
        metadata.remove_prefix(std::min(entry.size() + 1, metadata.size()));
        // The `=` has to follow the key at once, so `schema` doesn't match `schemaBaseType=`. The
        // first entry with the key wins, and its value may hold further `=` signs.
        if (entry.size() > key.size() && entry.starts_with(key) && entry[key.size()] == '=') {
            return std::string(entry.substr(key.size() + 1));
        }
    }
    return {};
}

std::vector<std::string> ReadOgawaTexts(const OgawaSource& source, const OgawaProperty& property) {
    if (!property.isText) return {};
    Reader reader(source);
    Group samples = reader.ReadGroup(property.group);
    if (samples.empty()) return {};
    // An array's sample is followed by its dimensions, one number each.
    bool isTable = property.kind == OgawaProperty::Kind::Array && samples.size() > 1 &&
                   reader.ReadData(samples[1], MAX_TEXT_SIZE).size() > sizeof(uint64_t);
    // Dimensions of more than 8 bytes are more than one number. The texts of such a table aren't
    // fetched at all.
    std::string data = isTable ? "" : reader.ReadData(samples[0], MAX_TEXT_SIZE);
    if (reader.HasFailed() || data.size() <= KEY_SIZE) return {};

    std::vector<std::string> texts;
    std::string_view rest = std::string_view(data).substr(KEY_SIZE);
    while (!rest.empty()) {
        // A zero byte ends each text. Empty texts are kept, but the last zero adds none: the bytes
        // zero, b, zero give an empty text and `b`.
        std::string_view text = rest.substr(0, rest.find('\0'));
        texts.emplace_back(text);
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
    }
    return texts;
}

// The types as they stand in bits 4 to 7 of a property's header.
template <class T> constexpr uint8_t NUMBER_TYPE = 0;
template <> constexpr uint8_t NUMBER_TYPE<uint8_t> = 1;
template <> constexpr uint8_t NUMBER_TYPE<uint32_t> = 5;
template <> constexpr uint8_t NUMBER_TYPE<int32_t> = 6;
template <> constexpr uint8_t NUMBER_TYPE<float> = 10;
template <> constexpr uint8_t NUMBER_TYPE<double> = 11;

template <class T> std::vector<T> ReadOgawaNumbers(const OgawaSource& source, const OgawaProperty& property) {
    constexpr uint8_t TRUE_OR_FALSE = 0;
    const bool isT =
        property.numberType == NUMBER_TYPE<T> || (NUMBER_TYPE<T> == 1 && property.numberType == TRUE_OR_FALSE);
    if (property.kind == OgawaProperty::Kind::Compound || !isT) return {};
    Reader reader(source);
    Group samples = reader.ReadGroup(property.group);
    std::string data = samples.empty() ? "" : reader.ReadData(samples[0], MAX_NUMBERS_SIZE);
    if (reader.HasFailed() || data.size() < KEY_SIZE + sizeof(T)) return {};
    // Bytes at the end that are too few for a T are left out: 28 bytes are the key and three
    // floats, and 30 bytes give three as well.
    std::vector<T> numbers((data.size() - KEY_SIZE) / sizeof(T));
    std::memcpy(numbers.data(), data.data() + KEY_SIZE, numbers.size() * sizeof(T));
    return numbers;
}
// The template is defined here and not in the header, so other files can link to these types only.
// A further T needs a line here and its own NUMBER_TYPE.
template std::vector<uint8_t> ReadOgawaNumbers(const OgawaSource&, const OgawaProperty&);
template std::vector<uint32_t> ReadOgawaNumbers(const OgawaSource&, const OgawaProperty&);
template std::vector<int32_t> ReadOgawaNumbers(const OgawaSource&, const OgawaProperty&);
template std::vector<float> ReadOgawaNumbers(const OgawaSource&, const OgawaProperty&);
template std::vector<double> ReadOgawaNumbers(const OgawaSource&, const OgawaProperty&);

std::optional<std::string> FindAlembicMaterial(const OgawaSource& source, const OgawaProperty* schema) {
    for (const char* list : {".userProperties", ".arbGeomParams"}) {
        const OgawaProperty* properties = schema ? schema->FindChild(list) : nullptr;
        if (!properties) continue;
        for (const OgawaProperty& property : properties->children) {
            bool isMaterial =
                K_stricmp_fast(property.name, "kmat") == 0 || K_stricmp_fast(property.name, "fbx_kmatPath") == 0;
            if (!isMaterial || (!property.isText && property.kind != OgawaProperty::Kind::Compound)) continue;
            std::vector<std::string> texts = ReadOgawaTexts(source, property);
            // An empty text is an answer too and ends the search, unlike nothing. A compound with
            // such a name gives it as well, since ReadOgawaTexts finds no text in one.
            return texts.empty() ? "" : texts[0];
        }
    }
    return {};
}

// The pointer leads into `children` and is valid until that vector changes. Of several children
// with the same name it gives the first.
const OgawaProperty* OgawaProperty::FindChild(std::string_view childName) const {
    auto found = std::ranges::find(children, childName, &OgawaProperty::name);
    return found == children.end() ? nullptr : &*found;
}

bool OgawaObject::HasSchema(std::string_view schema) const { return GetOgawaMetadata(metadata, "schema") == schema; }
