#pragma once
// Records geometry for a viewer, to see what an algorithm did: lines, points and messages, in groups and steps.
//
//   CGeometryViewWriter view;
//   view.WritePush("Merge", "two faces");
//   view.WriteLine(a, b, {255, 0, 0, 255});
//   view.WriteEnd();
//   SaveFile(path, view.GetBuffer().View());

#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "morv0/buffer.h"

#include <span>

class CGeometryViewWriter {
public:
    CGeometryViewWriter();
    const CUtlBuffer& GetBuffer() const { return m_Buffer; }

    void WriteLine(const Vector& a, const Vector& b, Color color);
    void WritePoints(std::span<const Vector> points, Color color);

    // What follows belongs to the group. Its id is made from the name unless you have one.
    void WriteGroup(TextView name, TextView text);
    void WriteGroupWithId(uint64_t id, TextView name, TextView text);
    // A step that lasts until WriteEnd. Steps may lie within steps.
    void WritePush(TextView name, TextView text);
    void WriteEnd();

    void WriteMessage(TextView name, TextView text, uint32_t value);
    void WriteLogMessage(TextView name, TextView text, uint32_t value);

private:
    enum RecordType : uint32_t { LINE = 0, POINTS = 2, GROUP = 4, MESSAGE = 5, LOG_MESSAGE = 6, PUSH = 7, END = 8 };
    void BeginRecord(RecordType type, size_t length);
    void PutPoint(const Vector& point, Color color);
    template <class Number> void WriteTexts(RecordType type, Number number, TextView name, TextView text);

    CUtlBuffer m_Buffer;
};
