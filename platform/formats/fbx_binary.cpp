/*
 * Turns the records of a binary FBX file into a tree and back, and takes numbers out of raw
 * property bytes. ReadFbxBinary moves one Reader forward through the records, while the nodes keep
 * views of the bytes that aren't decoded. WriteFbxBinary joins these views with the texts and
 * works out end positions and sizes anew, since a text of another length moves all that follows
 * it. Numbers are copied in the machine's byte order, so the code needs a little-endian machine,
 * as the format is.
 */
#include "formats/fbx_forms.h"

#include <algorithm>
#include <cstring>
#include <zlib.h>

// A record is: where it ends in the file, the number of its properties and their bytes, its name, the properties, and
// its child records. A record of zeros ends a list of children; some writers leave it out.

namespace {

constexpr uint64_t MAX_PROPERTIES = 10000;
constexpr size_t MAX_TEXT = 2048; // longer strings are embedded files

// Three numbers of 4 or 8 bytes, and the length of the name.
size_t HeaderSize(bool isWide) { return isWide ? 25 : 13; }

// Only the record of zeros keeps its own bytes.
bool IsEndOfList(const CFbxParseNode& node) { return !node.before.empty(); }

// Copies, because numbers in the file needn't be aligned. Nothing is checked here: the caller must
// know that the bytes are there.
template <class T> T ReadAt(std::string_view bytes, size_t position) {
    T value;
    std::memcpy(&value, bytes.data() + position, sizeof value);
    return value;
}

// Small letters stand for arrays.
struct NumberType {
    char letter;
    size_t size; // of a number
    // As doubles, whole numbers beyond 2^53 lose their last digits; for a single one,
    // `FbxParseValue_t::number` is exact.
    double (*read)(std::string_view bytes, size_t position);
};
template <class T> constexpr NumberType TypeOf(char letter) {
    return {
        letter, sizeof(T), [](std::string_view bytes, size_t position) { return double(ReadAt<T>(bytes, position)); }};
}
constexpr NumberType NUMBER_TYPES[] = {
    TypeOf<int8_t>('C'),
    TypeOf<int16_t>('Y'),
    TypeOf<int32_t>('I'),
    TypeOf<int64_t>('L'),
    TypeOf<float>('F'),
    TypeOf<double>('D'),
    TypeOf<int8_t>('b'),
    TypeOf<int8_t>('c'),
    TypeOf<int32_t>('i'),
    TypeOf<int64_t>('l'),
    TypeOf<float>('f'),
    TypeOf<double>('d'),
};
const NumberType* FindNumberType(char letter) {
    const NumberType* found = std::find_if(std::begin(NUMBER_TYPES),
                                           std::end(NUMBER_TYPES),
                                           [&](const NumberType& type) { return type.letter == letter; });
    return found == std::end(NUMBER_TYPES) ? nullptr : found;
}
bool IsArray(const NumberType& type) { return type.letter >= 'a'; }

// Before its numbers, an array says how many there are, whether they are packed, and their packed size.
constexpr size_t ARRAY_HEADER = 12;
constexpr size_t MAX_PACKING = 1100; // more than the method can reach; damaged files ask for any size

struct Reader {
    std::string_view bytes;
    bool isWide;
    size_t position;

    std::string_view From(size_t start) const { return bytes.substr(start, position - start); }
    uint64_t Number() {
        uint64_t value = isWide ? ReadAt<uint64_t>(bytes, position) : ReadAt<uint32_t>(bytes, position);
        position += isWide ? 8 : 4;
        return value;
    }

    // The bytes that follow a property's type; nothing when they aren't there, or can't be what they say.
    std::optional<size_t> PropertySize(char type, size_t available) const {
        if (type == 'S' || type == 'R') {
            if (available < 4) return std::nullopt;
            return 4 + size_t(ReadAt<uint32_t>(bytes, position));
        }
        const NumberType* number = FindNumberType(type);
        if (!number) return 0;
        // This size isn't held against `available`; both callers do that before they touch the
        // data.
        if (!IsArray(*number)) return number->size;
        if (available < ARRAY_HEADER) return std::nullopt;
        size_t count = ReadAt<uint32_t>(bytes, position), packedSize = ReadAt<uint32_t>(bytes, position + 8);
        bool isPacked = ReadAt<uint32_t>(bytes, position + 4) != 0;
        // Stops a small damaged array from asking Unpack for a huge buffer. A million doubles are
        // 8,000,000 bytes, so a packed size of 7273 passes and 7272 doesn't.
        if (isPacked && count * number->size > packedSize * MAX_PACKING) return std::nullopt;
        return ARRAY_HEADER + (isPacked ? packedSize : count * number->size);
    }

    bool ReadProperties(CFbxParseNode& node, uint64_t size) {
        // `kept` is where the bytes begin that no value holds yet. A string takes those before its
        // type letter, a whole number those up to its own end, and `rest` what remains, so the
        // pieces joined in order give the properties back.
        size_t end = position + size, kept = position;
        for (uint32_t i = 0; i < node.propertyCount; ++i) {
            if (position >= end) return false;
            size_t start = position;
            char type = bytes[position++];
            std::optional<size_t> propertySize = PropertySize(type, end - position);
            if (!propertySize || *propertySize > end - position) return false;
            size_t data = position;
            position += *propertySize;

            // A longer string gets no value, but its bytes go into the next `before` or into
            // `rest`, and it still counts in `propertyCount`.
            if (type == 'S' && *propertySize < 4 + MAX_TEXT) {
                // An object's name is followed by 0, 1 and its class.
                std::string_view whole = bytes.substr(data + 4, *propertySize - 4);
                size_t length = std::min(whole.find('\0'), whole.size());
                node.values.push_back({.isString = true,
                                       .text = std::string(whole.substr(0, length)),
                                       .before = bytes.substr(kept, start - kept),
                                       .after = whole.substr(length)});
                kept = position;
            } else if (type == 'I' || type == 'L' || type == 'Y') {
                int64_t number = type == 'I'   ? ReadAt<int32_t>(bytes, data)
                                 : type == 'L' ? ReadAt<int64_t>(bytes, data)
                                               : ReadAt<int16_t>(bytes, data);
                node.values.push_back({.number = number, .before = From(kept)});
                kept = position;
            }
        }
        node.rest = From(kept);
        return position == end;
    }

    bool ReadRecord(CFbxParseNode& node, size_t parentEnd, int depth) {
        size_t start = position;
        if (parentEnd - start < HeaderSize(isWide)) return false;
        uint64_t end = Number(), propertyCount = Number(), propertySize = Number();
        size_t nameLength = uint8_t(bytes[position++]);
        if (parentEnd - position < nameLength) return false;
        position += nameLength;
        // A real record ends after its own start, so this one closes a list. Its bytes go into
        // `before`, which is what IsEndOfList looks at.
        if (propertyCount == 0 && propertySize == 0 && end <= start) {
            node.before = From(start);
            return true;
        }
        node.name = From(position - nameLength);
        // Comes after the check for the end of a list, so that the deepest record allowed may
        // still have its list closed.
        if (depth == 0 || propertyCount > MAX_PROPERTIES) return false;
        // The order matters: `end - position` is unsigned and would wrap to a huge size if `end`
        // came before `position`.
        if (end > parentEnd || end < position || propertySize > end - position) return false;
        node.propertyCount = uint32_t(propertyCount);
        return ReadProperties(node, propertySize) && ReadRecords(node, end, depth - 1);
    }

    bool ReadRecords(CFbxParseNode& node, size_t end, int depth) {
        // The parent's end stops this loop, not a record of zeros, which becomes a child like the
        // others.
        while (position < end) {
            // The new child's reference stays good, as the call adds only below that child and not
            // to this vector.
            if (!ReadRecord(node.children.emplace_back(), end, depth)) return false;
        }
        return true;
    }
};

void Append(std::string& out, const CFbxParseNode& node, bool isWide) {
    if (IsEndOfList(node)) {
        out += node.before;
        return;
    }
    size_t start = out.size();
    // Room for the three numbers, which are known only when the properties and children are
    // written.
    out.append(HeaderSize(isWide) - 1, '\0');
    out += char(node.name.size());
    out += node.name;

    size_t properties = out.size();
    for (const FbxParseValue_t& value : node.values) {
        out += value.before;
        // A whole number's letter and bytes are already in `before`, so a change to `number`
        // doesn't reach the file.
        if (!value.isString) continue;
        out += 'S';
        // The class after the name counts too: "Skin", two bytes and "Material" make 14, and with
        // "Leather" as the text 17.
        uint32_t length = uint32_t(value.text.size() + value.after.size());
        out.append(reinterpret_cast<const char*>(&length), sizeof length);
        out += value.text;
        out += value.after;
    }
    out += node.rest;
    size_t propertySize = out.size() - properties;

    for (const CFbxParseNode& child : node.children) Append(out, child, isWide);

    // The end is a position in the file, so `out` must hold everything from the file's first byte
    // on. The count is the one that was read, so values can't be added or removed without changing
    // it.
    uint64_t numbers[] = {out.size(), node.propertyCount, propertySize};
    size_t width = isWide ? 8 : 4;
    for (size_t i = 0; i < 3; ++i) std::memcpy(out.data() + start + i * width, &numbers[i], width);
}

// The footer is an id of 16 bytes, zeros, and 140 bytes whose place is a matter of alignment. At least 4 zeros stand
// between.
void AppendFooter(std::string& out, const FbxFile& file) {
    constexpr size_t ID = 16, LAST = 140;
    std::string_view footer = file.footer;
    // A shift by a multiple of 16 leaves the alignment as it was. The subtraction may wrap when
    // the file got shorter, which doesn't change the remainder.
    if ((out.size() - file.footerPosition) % 16 == 0 || footer.size() < ID + 4 + LAST) {
        out += footer;
        return;
    }
    std::string_view last = footer.substr(footer.size() - LAST);
    // A footer of 165 bytes read at 1000 has its last block at 1025, remainder 1. If the records
    // now end at 1003, the id and 4 zeros reach 1023, and 2 more zeros reach 1025.
    size_t alignment = (file.footerPosition + footer.size() - LAST) % 16;
    out += footer.substr(0, ID);
    out.append(4, '\0');
    while (out.size() % 16 != alignment) out += '\0';
    out += last;
}

// "" when the array is damaged.
std::string Unpack(std::string_view packed, size_t size) {
    std::string bytes(size, '\0');
    // Goes in as the room there is and comes back as the bytes written, so an array that unpacks
    // to fewer bytes than it claims is refused too.
    uLongf written = size;
    int result = uncompress(reinterpret_cast<Bytef*>(bytes.data()),
                            &written,
                            reinterpret_cast<const Bytef*>(packed.data()),
                            uLong(packed.size()));
    return result == Z_OK && written == size ? bytes : std::string();
}

} // namespace

std::vector<double> ReadFbxBinaryNumbers(std::string_view properties) {
    std::vector<double> numbers;
    // The width matters only to Number(), which isn't called here.
    Reader reader{properties, false, 0};
    while (reader.position < properties.size()) {
        char letter = properties[reader.position++];
        std::optional<size_t> size = reader.PropertySize(letter, properties.size() - reader.position);
        // Numbers found before a damaged property are still returned.
        if (!size || *size > properties.size() - reader.position) break;
        std::string_view data = properties.substr(reader.position, *size);
        reader.position += *size;
        const NumberType* type = FindNumberType(letter);
        if (!type) continue;

        // Declared outside the block because `data` points into it during the loop below.
        std::string unpacked;
        if (IsArray(*type)) {
            size_t count = ReadAt<uint32_t>(data, 0);
            bool isPacked = ReadAt<uint32_t>(data, 4) != 0;
            data.remove_prefix(ARRAY_HEADER);
            if (isPacked) data = unpacked = Unpack(data, count * type->size);
        }
        // A single number passes as an array of one; an array that couldn't be unpacked adds
        // nothing.
        for (size_t i = 0; i + type->size <= data.size(); i += type->size) numbers.push_back(type->read(data, i));
    }
    return numbers;
}

bool ReadFbxBinary(std::string_view bytes, FbxFile& file) {
    constexpr size_t VERSION = 23, RECORDS = 27;
    if (bytes.size() < RECORDS) return false;
    file.isBinary = true;
    file.version = ReadAt<int32_t>(bytes, VERSION);
    file.header = bytes.substr(0, RECORDS);
    Reader reader{bytes, file.version >= 7500, RECORDS};
    std::vector<CFbxParseNode>& nodes = file.root.children;
    // Has to stop at the record of zeros, or the footer would be read as records.
    while (reader.position < bytes.size() && (nodes.empty() || !IsEndOfList(nodes.back()))) {
        if (!reader.ReadRecord(nodes.emplace_back(), bytes.size(), MAX_FBX_DEPTH)) return false;
    }
    file.footerPosition = reader.position;
    file.footer = bytes.substr(reader.position);
    return true;
}

std::string WriteFbxBinary(const FbxFile& file) {
    std::string out(file.header);
    // The width must follow the same version limit as in ReadFbxBinary, since the header with its
    // version is written back unchanged.
    for (const CFbxParseNode& node : file.root.children) Append(out, node, file.version >= 7500);
    AppendFooter(out, file);
    return out;
}
