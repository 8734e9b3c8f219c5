#pragma once
// What differs between the versions of binary documents.
//
//     prefix: 0, or 1 and a list of attributes        texts: their count, and each with a zero byte at its end
//     elements: their count, and of each its type, name and id        of each element, a list of attributes
//
// A list of attributes has a count, and of each attribute its name, type and value. Elements and texts are referred to
// by their place, where the version says so.

#include "datamodel/valuetypes.h"

struct BinaryLayout {
    int textCountBytes; // 0: there are no texts, each stands in its place
    int nameBytes;      // of a reference to a text: the type of an element, the name of an attribute
    int valueBytes;     // the same for the name of an element and the value of a string; 0: the text itself
    bool hasLinkedTypes;
    bool hasPrefix;
    bool hasObjectIds; // 16 bytes that nobody uses any more, with the number that times have now
    bool hasOldTypes;  // arrays follow the values without a gap, and there are two types less
};

inline constexpr BinaryLayout BINARY_LAYOUTS[] = {
    {0, 0, 0, false, false, true, true}, // version 0
    {0, 0, 0, false, false, true, true},
    {2, 2, 0, false, false, true, true},
    {2, 2, 0, false, false, false, true},
    {4, 2, 2, false, false, false, true},
    {4, 4, 4, false, false, false, true},
    {4, 4, 4, true, false, false, true},
    {4, 4, 4, true, true, false, true},
    {4, 4, 4, false, true, false, true},
    {4, 4, 4, false, true, false, false},
};
inline constexpr int BINARY_VERSION = std::size(BINARY_LAYOUTS) - 1;

// References to elements: a place from 0 on, or one of these.
enum BinaryElementReference : int32_t { BINARY_NULL = -1, BINARY_ID = -2 }; // the element's id follows, as text

// Unknown for bytes that are no type.
constexpr DmAttributeType_t ReadBinaryType(uint8_t byte, const BinaryLayout& layout) {
    const auto type = DmAttributeType_t(layout.hasOldTypes && byte > 14 ? (byte <= 28 ? byte + 18 : 0) : byte);
    return IsValueType(type) || IsArrayType(type) ? type : DmAttributeType_t::Unknown;
}
