#pragma once
// What the readers of navigation files share.
//
// Files come from anywhere. A reader that finds what can't be sets the buffer's error; then all further reads give 0,
// and CNavMesh::Load refuses the file at the end.

#include "mathlib/vector.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"

inline constexpr int MAX_NAV_HULLS = 256; // areas store their hull in a byte

// Only developers are warned of what players can live with.
inline bool AreDevelopersWarned() { return LoggingSystem_IsChannelEnabled(LOG_GENERAL, LogSeverity::Detail); }

inline void SetDamaged(CUtlBuffer& buf) { buf.SetError(CUtlBuffer::GET_OVERFLOW); }

// The count that was read. 0, and an error, when the rest can't hold so many records of at least that many bytes.
inline int ReadableCount(CUtlBuffer& buf, uint32_t count, int recordSize) {
    if (buf.IsText()) recordSize = 1;
    if (int64_t(count) * recordSize > buf.GetBytesRemaining()) SetDamaged(buf);
    return buf.IsValid() ? int(count) : 0;
}
inline int ReadCount(CUtlBuffer& buf, int recordSize) { return ReadableCount(buf, buf.GetUnsignedInt(), recordSize); }

inline Vector ReadVector(CUtlBuffer& buf) {
    const float x = buf.GetFloat(), y = buf.GetFloat();
    return {x, y, buf.GetFloat()};
}
