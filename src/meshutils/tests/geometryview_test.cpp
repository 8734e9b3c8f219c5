/*
 * Checks the exact bytes that the geometry view writer produces. Each case runs its calls on a
 * fresh writer and compares the buffer with a string put together by hand: an eight-byte header,
 * then for each record a four-byte type, the four-byte size of its payload and the payload itself.
 */
#include "meshutils/geometryview.h"

#include "morv0/stringtoken.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

static std::string Bytes(uint64_t value, int count) {
    return std::string(reinterpret_cast<const char*>(&value), size_t(count));
}

TEST(GeometryView, WritesRecordsOfFixedForm) {
    struct Case {
        const char* name;
        void (*write)(CGeometryViewWriter&);
        std::string bytes;
    };
    // The s suffix keeps the zero bytes inside the literals; a plain C string would end at the
    // first of them.
    const std::string one = Bytes(0x3f800000, 4), red = "\xff\0\0\xff"s;
    const std::string token = Bytes(CUtlStringToken("Hull").m_nHashCode, 8);
    // The size leaves out the eight bytes before the payload: a line has two ends with 12 bytes of
    // position and 4 of colour each, so 32. An end record has no payload, which makes it type 8
    // and size 0, written here as one eight-byte number.
    const Case cases[] = {
        {"nothing", [](CGeometryViewWriter&) {}, ""},
        {"line",
         [](CGeometryViewWriter& v) {
             v.WriteLine({}, {1, 0, 0}, {255, 0, 0, 255});
         },
         Bytes(0, 4) + Bytes(32, 4) + Bytes(0, 8) + Bytes(0, 4) + red + one + Bytes(0, 8) + red},
        {"points",
         [](CGeometryViewWriter& v) {
             v.WritePoints(std::array{Vector(1, 0, 0)}, {255, 0, 0, 255});
         },
         Bytes(2, 4) + Bytes(16, 4) + one + Bytes(0, 8) + red},
        {"no points", [](CGeometryViewWriter& v) { v.WritePoints({}, {}); }, ""},
        {"group",
         [](CGeometryViewWriter& v) { v.WriteGroup("Hull", ""); },
         Bytes(4, 4) + Bytes(14, 4) + token + "Hull\0\0"s},
        {"step",
         [](CGeometryViewWriter& v) { v.WritePush("Hull", "x"), v.WriteEnd(); },
         Bytes(7, 4) + Bytes(15, 4) + token + "Hull\0x\0"s + Bytes(8, 8)},
        {"messages",
         [](CGeometryViewWriter& v) { v.WriteMessage("abc", "", 7), v.WriteLogMessage("", "", 8); },
         Bytes(5, 4) + Bytes(9, 4) + Bytes(7, 4) + "abc\0\0"s + Bytes(6, 4) + Bytes(6, 4) + Bytes(8, 4) + "\0\0"s},
    };
    for (const Case& c : cases) {
        CGeometryViewWriter view;
        c.write(view);
        EXPECT_EQ(view.GetBuffer().View(), "GEOV\0\x10\0\0"s + c.bytes) << c.name;
    }
}
