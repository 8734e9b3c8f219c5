/*
 * Moves bytes between the buffer and a file through one window in memory. Reading fills the window
 * ahead of what is asked for; writing collects bytes in it until it is large or the position
 * jumps, then flushes it. The file is opened by the first of these that needs it. Errors are kept
 * as flags until Close, which flushes the rest, returns the outcome and clears them.
 */
#include "common/streambuffer.h"

#include "iface/globals.h"
#include "morv0/logging.h"

#include <algorithm>

static constexpr int64_t kWindowSize = 64 * 1024;

CUtlStreamBuffer::CUtlStreamBuffer(TextView fileName, const char* pathID, int flags, bool delayOpen, int openFlags,
                                   int64_t startOffset)
    : CUtlBuffer(flags & ~TEXT_BUFFER, this), m_FileName(fileName), m_PathID(TextView(pathID)),
      m_nOpenFlags(openFlags) {
    if (flags & TEXT_BUFFER) {
        Warning("CUtlStreamBuffer does not support TEXT_BUFFER's use CUtlBuffer\n");
        // Without a name, later attempts to open the file fail as well.
        m_FileName.clear();
        SetError(FILE_OPEN_ERROR);
    } else if (startOffset != 0 && IsReadOnly()) {
        SeekGet(SEEK_HEAD, startOffset); // opens the file
    } else if (!delayOpen && IsReadOnly()) {
        Open();
    }
}

bool CUtlStreamBuffer::Open() {
    // The name is there only until the first attempt. An open that failed is therefore not tried
    // again.
    if (m_FileName.empty()) {
        if (!m_pFile) SetError(FILE_OPEN_ERROR); // closed
        return m_pFile;
    }
    const char* pathID = m_PathID.empty() ? nullptr : m_PathID.c_str();
    m_pFile = g_pFullFileSystem->Open(m_FileName.c_str(), IsReadOnly() ? "rb" : "wb", m_nOpenFlags, pathID);
    m_FileName.clear();
    if (!m_pFile)
        SetError(FILE_OPEN_ERROR);
    else if (IsReadOnly())
        m_nSize = g_pFullFileSystem->Size(m_pFile);
    return m_pFile;
}

std::string_view CUtlStreamBuffer::BytesAt(int64_t position, int64_t size) {
    if (!IsReadOnly()) return {&m_LastWritten, 1}; // whoever writes text asks for nothing else
    if (!Open()) return {};
    size = std::min(size, m_nSize - position);
    // With 65536 bytes from position 0 in the window, asking for 10 at 65530 keeps the last 6 and
    // reads on from 65536. The result may be longer than asked for, or shorter at the end of the
    // file.
    if (!HasPosition(position) || position + size > m_nWindow + int64_t(m_Window.size())) {
        // What was read already and is still wanted moves to the front.
        m_Window.erase(0, HasPosition(position) ? position - m_nWindow : m_Window.size());
        m_nWindow = position;
        const int64_t kept = int64_t(m_Window.size());
        const int64_t wanted = std::min(std::max(size, kWindowSize), m_nSize - position) - kept;
        m_Window.resize(kept + wanted);
        g_pFullFileSystem->Seek(m_pFile, position + kept);
        const int64_t count = std::max<int64_t>(g_pFullFileSystem->Read(&m_Window[kept], wanted, m_pFile), 0);
        m_Window.resize(kept + count);
        if (count < wanted) m_nSize = position + kept + count; // the file is shorter than it said
    }
    return std::string_view(m_Window).substr(position - m_nWindow);
}

void CUtlStreamBuffer::WriteAt(int64_t position, std::string_view bytes) {
    if (bytes.empty()) return;
    m_LastWritten = bytes.back();
    if (!HasPosition(position)) Flush();
    if (m_Window.empty()) m_nWindow = position;
    const size_t begin = position - m_nWindow;
    // Overwrites what overlaps and appends the rest: 6 bytes at 104 in a window of 8 bytes from
    // 100 replace its last 4 and make it 10 long.
    m_Window.replace(begin, std::min(bytes.size(), m_Window.size() - begin), bytes);
    m_nSize = std::max(m_nSize, position + int64_t(bytes.size()));
    if (int64_t(m_Window.size()) >= kWindowSize) Flush();
}

void CUtlStreamBuffer::Flush() {
    if (!m_Window.empty() && Open()) {
        // Writing may have gone back to an earlier position, so the file's own position can't be
        // relied on.
        g_pFullFileSystem->Seek(m_pFile, m_nWindow);
        const int64_t size = int64_t(m_Window.size());
        if (g_pFullFileSystem->Write(m_Window.data(), size, m_pFile) != size) SetError(FILE_WRITE_ERROR);
    }
    m_Window.clear();
}

void CUtlStreamBuffer::Discard() {
    // Emptied first, or Close would flush it.
    m_Window.clear();
    // A file that a write has failed for isn't replaced.
    if (m_pFile && !IsReadOnly()) g_pFullFileSystem->Write(nullptr, -1, m_pFile);
    Close();
}

bool CUtlStreamBuffer::Close() {
    if (!IsReadOnly()) Flush();
    // Looked at after Flush, which can set both errors, and before ClearErrors, which forgets
    // them.
    bool isWritten = !(GetErrors() & (FILE_OPEN_ERROR | FILE_WRITE_ERROR));
    if (m_pFile) isWritten &= g_pFullFileSystem->Close(m_pFile);
    m_pFile = nullptr;
    m_FileName.clear();
    m_Window.clear();
    ClearErrors();
    return isWritten;
}
