#pragma once
// A binary buffer whose bytes are in a file, of which only a part is in memory at a time.
//
//     CUtlStreamBuffer file("{mod}dev/cache.data", "", CUtlBuffer::READ_ONLY);
//     int version = file.GetInt(); // 0 when there is no such file
//
// Without READ_ONLY it writes. The old file is replaced by Close, which says whether all went well.

#include "iface/filesystem.h"
#include "morv0/buffer.h"

class CUtlStreamBuffer : public CUtlBuffer, private IBufferStream {
public:
    // A file is opened for writing with its first bytes: one that nothing is written to doesn't come into being. With
    // `delayOpen`, reading waits as well. FILE_OPEN_ERROR is set when the file can't be opened. Reading begins at
    // `startOffset`.
    CUtlStreamBuffer(TextView fileName, const char* pathID, int flags, bool delayOpen = false, int openFlags = 0,
                     int64_t startOffset = 0);
    ~CUtlStreamBuffer() { Close(); }
    CUtlStreamBuffer(const CUtlStreamBuffer&) = delete;
    CUtlStreamBuffer& operator=(const CUtlStreamBuffer&) = delete;

    // False when something that was written didn't reach the file, which is then as it was before. Clears the errors.
    bool Close();
    void Discard(); // closes it, and leaves the file as it was before
    // Also while the file waits to be opened.
    bool IsOpen() const { return m_pFile || !m_FileName.empty(); }

private:
    int64_t StreamSize() override { return IsReadOnly() && !Open() ? 0 : m_nSize; }
    std::string_view BytesAt(int64_t position, int64_t size) override;
    void WriteAt(int64_t position, std::string_view bytes) override;
    bool Open();
    void Flush();
    bool HasPosition(int64_t position) const {
        return position >= m_nWindow && position <= m_nWindow + int64_t(m_Window.size());
    }

    FileHandle_t m_pFile = nullptr;
    std::string m_FileName; // until the file is opened
    std::string m_PathID;
    int m_nOpenFlags;
    int64_t m_nSize = 0;
    char m_LastWritten = '\0';
    std::string m_Window;  // read ahead, or not yet written
    int64_t m_nWindow = 0; // its position in the file
};
