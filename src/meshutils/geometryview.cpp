/*
 * Serializes debug geometry into one growing buffer: a magic number and a version from the
 * constructor, then records of type, payload length and payload. The length is written before the
 * payload, so the two must agree byte for byte or a reader loses the start of the next record.
 * Groups and steps are records in the same sequence, so the order of calls decides what they
 * enclose.
 */
#include "meshutils/geometryview.h"

#include "morv0/stringtoken.h"

static constexpr uint32_t kMagic = 'G' | 'E' << 8 | 'O' << 16 | 'V' << 24, kVersion = 4096;

CGeometryViewWriter::CGeometryViewWriter() {
    m_Buffer.PutUnsignedInt(kMagic);
    m_Buffer.PutUnsignedInt(kVersion);
}

void CGeometryViewWriter::BeginRecord(RecordType type, size_t length) {
    m_Buffer.PutUnsignedInt(type);
    m_Buffer.PutUnsignedInt(uint32_t(length));
}

void CGeometryViewWriter::PutPoint(const Vector& point, Color color) {
    m_Buffer.Put(&point, sizeof point);
    m_Buffer.Put(&color, sizeof color);
}

void CGeometryViewWriter::WriteLine(const Vector& a, const Vector& b, Color color) {
    // Two points of 16 bytes: 12 for the position, 4 for the color.
    BeginRecord(LINE, 32);
    PutPoint(a, color);
    PutPoint(b, color);
}

void CGeometryViewWriter::WritePoints(std::span<const Vector> points, Color color) {
    if (points.empty()) return;
    BeginRecord(POINTS, points.size() * 16);
    for (const Vector& point : points) PutPoint(point, color);
}

template <class Number>
void CGeometryViewWriter::WriteTexts(RecordType type, Number number, TextView name, TextView text) {
    // Each text takes one more byte for its terminator: a 4-byte number with "ab" and "c" makes 4
    // + 3 + 2 = 9.
    BeginRecord(type, sizeof number + name.size() + 1 + text.size() + 1);
    m_Buffer.Put(&number, sizeof number);
    m_Buffer.PutString(name);
    m_Buffer.PutString(text);
}

void CGeometryViewWriter::WriteGroup(TextView name, TextView text) {
    WriteGroupWithId(CUtlStringToken(name).m_nHashCode, name, text);
}
void CGeometryViewWriter::WriteGroupWithId(uint64_t id, TextView name, TextView text) {
    WriteTexts(GROUP, id, name, text);
}
void CGeometryViewWriter::WritePush(TextView name, TextView text) {
    WriteTexts(PUSH, uint64_t(CUtlStringToken(name).m_nHashCode), name, text);
}
void CGeometryViewWriter::WriteEnd() { BeginRecord(END, 0); }

void CGeometryViewWriter::WriteMessage(TextView name, TextView text, uint32_t value) {
    WriteTexts(MESSAGE, value, name, text);
}
void CGeometryViewWriter::WriteLogMessage(TextView name, TextView text, uint32_t value) {
    WriteTexts(LOG_MESSAGE, value, name, text);
}
