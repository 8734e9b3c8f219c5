/*
 * Builds the bytes of one small navigation mesh in a chosen format version, so that tests can load
 * it, cut it short or change it. Bytes writes the header, the place names, from version 31 on the
 * shared corners and polygons, then the areas through WriteArea, the ladder, the link records and
 * last the parameters through WriteParams. Fields carry no tags, so their order, their width and
 * the version checks around them must match what the loader reads, or everything behind a mistake
 * is misread.
 */
#pragma once
// Navigation files of every version, as the format describes them.

#include "mathlib/vector.h"
#include "morv0/buffer.h"
#include "navmesh/genparams.h"

#include <string>
#include <vector>

// Two squares of 100 units side by side, 1 at the left and 2 at the right, with a ladder from 1 down to 2.
struct NavTestFile {
    uint32_t version = 34;
    int hullCount = 1;
    uint8_t hull = 0; // of both areas
    uint64_t flags = 0x2;
    std::vector<std::string> places = {};
    // Counts from 1 in places, with 0 for none, and is written by versions 5 to 22 only.
    uint16_t place = 0;
    bool leadsBack = true; // from 2 to 1
    bool useDefaults = false;
    // Stretches the areas but not the ladder.
    float scale = 1;

    std::string Bytes() const;

private:
    void WriteArea(CUtlBuffer& buf, uint32_t id) const;
    void WriteParams(CUtlBuffer& buf) const;
};

inline void WriteVector(CUtlBuffer& buf, const Vector& v) { buf.PutFloat(v.x), buf.PutFloat(v.y), buf.PutFloat(v.z); }
inline void WriteZeros(CUtlBuffer& buf, int count) {
    for (int i = 0; i < count; ++i) buf.PutUnsignedChar(0);
}

inline void NavTestFile::WriteArea(CUtlBuffer& buf, uint32_t id) const {
    const float left = id == 1 ? 0 : 100 * scale, right = left + 100 * scale, top = 100 * scale;
    buf.PutUnsignedInt(id);
    // The flags take 1 byte up to version 8, 2 up to 12, 4 up to 21 and 8 from 22 on, so a larger
    // value is cut in older files. The default 0x2 fits them all.
    if (version <= 8)
        buf.PutUnsignedChar(uint8_t(flags));
    else if (version <= 12)
        buf.PutUnsignedShort(uint16_t(flags));
    else if (version <= 21)
        buf.PutUnsignedInt(uint32_t(flags));
    else
        buf.PutUnsignedInt64(flags);
    if (version >= 28) buf.PutUnsignedChar(hull);
    // The shape is two opposite corners up to version 19, four corners with their count up to 30,
    // and then the index of a polygon. Index id - 1 relies on Bytes writing the polygons in the
    // order of the areas.
    if (version <= 19) {
        WriteVector(buf, {left, 0, 0});
        WriteVector(buf, {right, top, 0});
        WriteZeros(buf, 8);
    } else if (version <= 30) {
        buf.PutInt(4);
        for (const Vector& corner : {Vector(left, 0, 0), {right, 0, 0}, {right, top, 0}, {left, top, 0}})
            WriteVector(buf, corner);
    } else {
        buf.PutInt(int(id) - 1);
    }
    if (version >= 24) buf.PutFloat(0);
    // Side i runs from corner i to the next one, so 1 is the right side and 3 the left. 4 - side
    // gives the side opposite: 3 for 1 and 1 for 3.
    const uint32_t side = id == 1 ? 1 : 3, other = 3 - id;
    for (uint32_t i = 0; i < 4; ++i) {
        const bool connects = i == side && (id == 1 || leadsBack);
        buf.PutUnsignedInt(connects ? 2 : 0);
        if (!connects) continue;
        for (uint32_t target : {other, id}) { // the area itself, which is left out
            buf.PutUnsignedInt(target);
            // Older files don't name the side of the target, yet the loader is expected to come up
            // with the same one.
            if (version >= 21) buf.PutUnsignedInt(4 - side);
        }
    }
    if (version < 2) return;
    buf.PutUnsignedChar(1);
    WriteZeros(buf, 17);
    if (version < 15) {
        buf.PutUnsignedChar(1);
        WriteZeros(buf, 14);
    }
    if (version < 4) return;
    buf.PutUnsignedInt(1);
    WriteZeros(buf, 10);
    buf.PutUnsignedChar(2);
    WriteZeros(buf, 10);
    if (version >= 5 && version <= 22) buf.PutUnsignedShort(place);
    if (version >= 7) {
        // The direction doubles as the id of the area that has the ladder in that list. Area 1
        // writes an empty list and then ladder 5, area 2 ladder 5 and then an empty list.
        for (uint32_t direction : {2, 1}) { // up from 2, down from 1
            buf.PutUnsignedInt(direction == id);
            if (direction == id) buf.PutUnsignedInt(5);
        }
    }
    if (version >= 8 && version <= 17) WriteZeros(buf, 8);
    if (version == 16) WriteZeros(buf, 20);
    if (version >= 19 && version <= 22) WriteZeros(buf, 12);
}

inline void NavTestFile::WriteParams(CUtlBuffer& buf) const {
    // The parameters have a version number of their own, apart from that of the file.
    if (version >= 28) buf.PutUnsignedInt(12);
    if (version >= 28) buf.PutInt(useDefaults);
    for (float value : {128.0f, 2.0f, 2.0f}) buf.PutFloat(value);
    if (version < 28) return WriteZeros(buf, 8 + 16 + 28); // one hull, and where it may go
    for (int value : {8, 20}) buf.PutInt(value);
    for (float value : {120.0f, 2.0f}) buf.PutFloat(value);
    buf.PutInt(1200);
    buf.PutFloat(51);
    buf.PutInt(4);
    buf.PutFloat(-1);
    buf.PutString("preset");
    buf.PutString("");
    buf.PutInt(hullCount);
    for (int i = 0; i < hullCount; ++i) {
        buf.PutUnsignedChar(1);
        // The first hull has the default radius of 15, the second 16, so a count of 2 differs from
        // the project defaults.
        buf.PutFloat(15 + float(i));
        buf.PutFloat(71);
        buf.PutUnsignedChar(0);
        for (float value : {35.5f, 17.5f}) buf.PutFloat(value);
        buf.PutInt(50);
        for (float value : {240.0f, 64.0f, 0.0f}) buf.PutFloat(value);
        buf.PutInt(-1);
    }
    buf.PutUnsignedChar(0);
}

inline std::string NavTestFile::Bytes() const {
    CUtlBuffer buf;
    buf.PutUnsignedInt(0xFEEDFACE);
    buf.PutUnsignedInt(version);
    if (version >= 10) buf.PutUnsignedInt(0);
    if (version >= 4 && version <= 28) buf.PutUnsignedInt(99);
    if (version >= 14) buf.PutUnsignedChar(1);
    if (version >= 5) {
        buf.PutUnsignedShort(uint16_t(places.size()));
        for (const std::string& name : places) {
            // The length includes the zero that ends the string.
            buf.PutUnsignedShort(uint16_t(name.size() + 1));
            buf.PutString(name);
        }
        if (version >= 12) buf.PutUnsignedChar(0);
    }
    if (version >= 31) {
        buf.PutInt(6);
        // Corners 0 to 2 lie in the lower row and 3 to 5 in the upper one; corner 4 is at (100,
        // 100).
        for (int i = 0; i < 6; ++i) WriteVector(buf, {100.0f * scale * float(i % 3), 100.0f * scale * float(i / 3), 0});
        buf.PutInt(2);
        for (int first : {0, 1}) {
            // The first square gets corners 0, 1, 4, 3 and the second 1, 2, 5, 4, so they share
            // the edge between 1 and 4.
            buf.PutUnsignedChar(4);
            for (int vertex : {first, first + 1, first + 4, first + 3}) buf.PutInt(vertex);
        }
        if (version >= 32) buf.PutInt(0);
    }
    buf.PutUnsignedInt(2);
    for (uint32_t id : {1, 2}) WriteArea(buf, id);
    if (version >= 6) {
        buf.PutUnsignedInt(1);
        buf.PutUnsignedInt(5);
        buf.PutFloat(16);
        WriteVector(buf, {100, 50, 80});
        WriteVector(buf, {100, 50, 0});
        buf.PutFloat(80);
        buf.PutUnsignedInt(3);
        if (version == 6) buf.PutUnsignedChar(0);
        if (version == 26) WriteZeros(buf, 12);
        // Five slots, of which the first holds the area at the top and the last the one at the
        // bottom. Version 26 has no slots, so its ladder ends up without areas.
        if (version != 26)
            for (uint32_t area : {1, 0, 0, 0, 2}) buf.PutUnsignedInt(area);
        if (version >= 33) WriteZeros(buf, 8);
    }
    if (version >= 30) {
        buf.PutUnsignedInt(1);
        WriteVector(buf, {1, 2, 3});
        WriteVector(buf, {4, 5, 6});
        // Each byte holds its own position, so a test can tell from the last one, 47, that the
        // record was read in full and in step.
        for (int i = 0; i < 48; ++i) buf.PutUnsignedChar(uint8_t(i));
    }
    if (version >= 25) WriteParams(buf);
    return std::string(buf.View());
}
