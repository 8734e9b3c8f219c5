// Element documents on disk, and the tool that brings older ones up to date.

#include "common/contentpaths.h"
#include "common/streambuffer.h"
#include "datamodel/datamodel.h"
#include "datamodel/derivedids.h"
#include "datamodel/element.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/processutils.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/platform.h"

#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>

// A failure is reported here and comes back as an empty path, so callers have to test for that
// before they use it.
static std::string FindFullPath(TextView file, const char* pathID) {
    const std::optional<std::string> path = MakeAbsoluteFilePath(file, pathID);
    if (!path) Warning("CDataModel: Unable to generate full path for file %s\n", std::string(file).c_str());
    return path.value_or("");
}

// The refusals come before the stream is made. Time stamp and format are recorded only once Close
// has succeeded, so after a failure the data model still describes the old file.
bool CDmDocuments::SaveToFile(TextView file, const char* pathID, TextView encoding, TextView format, CDmElement* root) {
    const std::string path = FindFullPath(file, pathID);
    if (path.empty()) return false;
    if (!root) {
        Warning("CDataModel: There is no document to write to file %s\n", path.c_str());
        return false;
    }
    if (g_pFullFileSystem->FileExists(path.c_str()) && !g_pFullFileSystem->IsFileWritable(path.c_str())) {
        Warning("CDataModel: Unable to overwrite readonly file %s\n", path.c_str());
        return false;
    }
    const DmFormat_t* formatRow = FindFormat(format);
    // An encoding that was left out is that of the format. If the format is unknown too, it stays
    // empty; the buffer is then set to binary, and Serialize chooses "binary" because of that.
    if (encoding.empty() && formatRow) encoding = formatRow->defaultEncoding;
    const IDmSerializer* serializer = FindSerializer(encoding);
    CUtlStreamBuffer buffer(path, nullptr, 0);
    buffer.SetBufferType(serializer && !serializer->IsBinary(), false);
    const bool isSerialized = Serialize(buffer, encoding, format, root->GetHandle());
    // When the buffer itself is no longer valid, control goes on to Close instead, where failed
    // writes are reported.
    if (!isSerialized && buffer.IsValid()) return buffer.Discard(), false; // it has said why
    if (!buffer.Close()) {                                                 // the old file stays as it was
        Warning("CDataModel: Unable to write file \"%s\"\n", path.c_str());
        return false;
    }
    const DmFileId_t id = g_pDataModel->FindFileId(path);
    // Asked for after Close, since writing changes the time.
    g_pDataModel->SetFileTimeStamp(id, g_pFullFileSystem->GetFileTime(path.c_str()));
    g_pDataModel->SetFileFormat(id, format);
    return true;
}

// On failure the root is null and the id empty. The work is done by Unserialize; this finds the
// file, settles its encoding and records its time.
DmFileId_t CDmDocuments::RestoreFromFile(TextView file, const char* pathID, TextView encodingHint, CDmElement** root,
                                         DmIdConflictPolicy_t conflict, DmxHeader_t* header, uint32_t flags) {
    *root = nullptr;
    const std::string path = FindFullPath(file, pathID);
    if (path.empty()) return {};
    CUtlStreamBuffer stream(path, nullptr, CUtlBuffer::READ_ONLY);
    if (!stream.IsOpen()) {
        Warning("CDataModel: Unable to open file %s\n", path.c_str());
        return {};
    }
    DmxHeader_t read;
    if (!ReadDmxHeader(stream, &read)) {
        // Without a header the hint helps only if its encoding does without one. For the others, a
        // missing header means that this can't be such a document.
        const IDmSerializer* serializer = FindSerializer(encodingHint);
        if (!serializer || serializer->HasVersionHeader()) {
            if (encodingHint.empty())
                Warning("CDataModel: Unable to determine DMX encoding for file %s\n", path.c_str());
            else
                Warning("CDataModel: Invalid DMX encoding hint '%s' for file %s\n",
                        std::string(encodingHint).c_str(),
                        path.c_str());
            return {};
        }
        read.encoding = encodingHint;
        read.encodingVersion = 0;
    }
    // Handed out before the elements are read, so the caller gets the header even if Unserialize
    // fails.
    if (header) *header = read;
    // Unserialize reads the header once more, so it has to start at the first byte.
    stream.SeekGet(CUtlBuffer::SEEK_HEAD, 0);
    const IDmSerializer* serializer = FindSerializer(read.encoding);
    const bool isText = serializer && !serializer->IsBinary();
    CUtlBuffer text = CUtlBuffer::Reading(isText ? stream.PeekGet() : ""); // which is read as a whole
    DmElementHandle_t rootHandle;
    if (!Unserialize(isText ? text : stream, read.encoding, read.format, path, conflict, &rootHandle, flags)) return {};
    *root = g_pDataModel->GetElement(rootHandle);
    const DmFileId_t id = g_pDataModel->FindFileId(path);
    // Has to follow Unserialize, since Read sets the time stamp to 0.
    g_pDataModel->SetFileTimeStamp(id, g_pFullFileSystem->GetFileTime(path.c_str()));
    return id;
}

bool CDmDocuments::IsFileFormatCurrent(TextView file, const char* pathID) {
    const std::string path = FindFullPath(file, pathID);
    CUtlBuffer buffer;
    DmxHeader_t header;
    // Must not be less than kLongestHeader, or a long header that ReadDmxHeader accepts elsewhere
    // would be cut off here.
    constexpr int kHeaderBytes = 168;
    if (path.empty() || !g_pFullFileSystem->ReadFile(path.c_str(), nullptr, buffer, kHeaderBytes)) {
        Warning("CDataModel: Unable to open file %s\n", path.c_str());
        return false;
    }
    if (!ReadDmxHeader(buffer, &header)) return false;
    // For a format that isn't registered the current version is -1, so a document of version 1 is
    // reported as newer, and isn't current either.
    if (header.formatVersion > GetCurrentVersion(header.format))
        Warning("Unserialize: File format newer than executable's!\n");
    return IsCurrent(header);
}

// --- Older documents ------------------------------------------------------------------------------------

namespace {
// For files between two programs: nobody else can see or replace them, and they are gone at the end of the scope.
class TemporaryFolder {
public:
    TemporaryFolder() {
        std::error_code error;
        m_Path = (std::filesystem::temp_directory_path(error) / "elbrant-XXXXXX").string();
        // mkdtemp fills in the X's in place and makes a folder that only this user can enter. An
        // empty path stands for failure, and both operator bool and the destructor go by it.
        if (error || !mkdtemp(m_Path.data())) m_Path.clear();
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    ~TemporaryFolder() {
        std::error_code error;
        if (!m_Path.empty()) std::filesystem::remove_all(m_Path, error);
    }
    explicit operator bool() const { return !m_Path.empty(); }
    std::string FilePath(const char* name) const { return FromNativePath(m_Path + '/' + name); }

private:
    std::string m_Path;
};
} // namespace

// The tool stands beside the library that this is in, or beside the program.
static std::string FindTool() {
    Dl_info library{};
    // The address of a function in the library lets dladdr tell the library's path, so it has to
    // be one that is compiled into it.
    dladdr(reinterpret_cast<void*>(&FindTool), &library);
    const std::string tool = ComposeFileName(GetFileFolder(FromNativePath(library.dli_fname)), "elbrant");
    return GetFileStatus(tool).exists ? tool : ComposeFileName(GetFileFolder(Plat_GetExecutablePathUTF8()), "elbrant");
}

// Brings the document into a file, lets the tool write it anew as binary, and gives the result to
// Unserialize under the original name, so that the elements belong to that file. The folder must
// last until the output has been read, since its destructor deletes it.
bool CDmDocuments::Convert(CUtlBuffer& buffer, const DmxHeader_t& header, TextView fileName,
                           DmIdConflictPolicy_t conflict, DmElementHandle_t* root, uint32_t flags) {
    if (!g_pProcessUtils) {
        Warning("Unserialize: Unable to start elbrant process\n");
        return false;
    }
    const TemporaryFolder folder;
    const std::string outputPath = folder.FilePath("out.dmx");
    // The preset text is for a folder that couldn't be made; WriteWholeFile isn't called then.
    std::string inputPath(fileName), error = "there is no folder for it";
    // The header has been read already, but the tool needs it too.
    buffer.SeekGet(CUtlBuffer::SEEK_HEAD, 0);
    const std::string_view document = buffer.PeekGet();
    // The file itself if it is the same, since others may stand beside it that belong to it.
    const bool isFile = ReadWholeFile(inputPath) == document;
    if (!isFile) inputPath = folder.FilePath("in.dmx");
    // The folder is needed even if the input is the file itself, since the output goes there.
    if (!folder || !(isFile || WriteWholeFile(inputPath, document, &error))) {
        Warning("Unserialize: Unable to write elbrant temp file: %s\n", error.c_str());
        return false;
    }
    const std::string format = GetNewFormat(header);
    // Each argument arrives as it stands, whatever the file is called.
    CUtlVector<CUtlString> arguments{ToNativePath(FindTool()),
                                     "-allowdebug",
                                     "-i",
                                     inputPath,
                                     "-ie",
                                     header.encoding,
                                     "-o",
                                     outputPath,
                                     "-oe",
                                     "binary",
                                     "-of",
                                     format};
    // Within a scope of CDmDerivedIds, the tool is given an id that follows from it. Outside of
    // one, Next returns an empty id and the option is left out.
    if (const DmElementId_t ids = CDmDerivedIds::Next()) {
        arguments.push_back("-ids");
        arguments.push_back(UniqueIdToString(ids).c_str());
    }
    if (Plat_IsInTestMode()) arguments.push_back("-testmode");
    CUtlString printed;
    const int exitCode = g_pProcessUtils->Run(arguments, &printed);
    // The output counts only after exit code 0, and a missing one is as much a failure as another
    // code.
    const std::optional<std::string> converted = exitCode == 0 ? ReadWholeFile(outputPath) : std::nullopt;
    if (!converted) {
        Warning("Unserialize: elbrant can't convert \"%s\" (exit code %d)\n%s\n",
                inputPath.c_str(),
                exitCode,
                printed.c_str());
        return false;
    }
    CUtlBuffer result = CUtlBuffer::Reading(*converted);
    DmxHeader_t resultHeader;
    // For an old header Unserialize would call Convert again, so this test is what ends the
    // recursion.
    if (!ReadDmxHeader(result, &resultHeader) || !IsCurrent(resultHeader)) { // it won't get better by trying again
        Warning("Unserialize: elbrant left \"%s\" in an old format\n", inputPath.c_str());
        return false;
    }
    result.SeekGet(CUtlBuffer::SEEK_HEAD, 0);
    return Unserialize(result, "binary", format, fileName, conflict, root, flags);
}
