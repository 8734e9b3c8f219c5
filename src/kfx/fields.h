#pragma once
// Reads the fields of compiled shader files.

#include "morv0/buffer.h"

// Fields lie in the file one after another, as they do in memory.
template <class... Fields> void Get(CUtlBuffer& file, Fields&... fields) { (file.Get(&fields, sizeof fields), ...); }

// A count of records that take so many bytes at least; 0 and an error for more than the file can hold.
inline size_t CheckCount(CUtlBuffer& file, uint32_t count, int64_t recordSize) {
    if (count <= file.GetBytesRemaining() / recordSize) return count;
    file.SetError(CUtlBuffer::GET_OVERFLOW);
    return 0;
}
inline size_t GetCount(CUtlBuffer& file, int64_t recordSize) {
    return CheckCount(file, file.GetUnsignedInt(), recordSize);
}

inline std::string GetBytes(CUtlBuffer& file) {
    std::string bytes(GetCount(file, 1), '\0');
    file.Get(bytes.data(), int64_t(bytes.size()));
    return bytes;
}
