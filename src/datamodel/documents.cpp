/*
 * Keeps the known encodings and formats, handles the first line of documents, and moves documents
 * between buffers and elements. Serialize writes the first line and leaves the rest to the
 * serializer. Unserialize checks the header, then goes to Convert for older documents or else to
 * Read. Read may try the document with CanBeRead before ReadElements takes it in for good and
 * calls Update. Serializers and formats have to be added before documents are handled, since both
 * ways look them up by name.
 */
#include "datamodel/documents.h"

#include "datamodel/encodings.h"
#include "datamodel/framework.h"
#include "morv0/byteordermark.h"
#include "morv0/logging.h"

#include <algorithm>

// --- Encodings and formats ------------------------------------------------------------------------------

template <class List, class Row>
static bool IsNew(const List& list, const Row& row, const char* name, const char* what) {
    // The function row gets the name from whatever the list points to, so owned serializers and
    // plain pointers to formats share this test. The first of a name stays, and later ones are
    // refused.
    if (std::ranges::none_of(list, [&](const auto& other) { return std::string_view(row(*other)) == name; }))
        return true;
    Warning("Attempted to add two %s (%s)!\n", what, name);
    return false;
}

// Takes ownership in either case: a serializer whose name is taken is destroyed on return.
void CDmDocuments::AddSerializer(std::unique_ptr<IDmSerializer> serializer) {
    const auto name = [](const IDmSerializer& other) { return other.GetName(); };
    if (IsNew(m_Serializers, name, serializer->GetName(), "serializers with the same file encoding"))
        m_Serializers.push_back(std::move(serializer));
}

// Only the addresses are kept, so the rows have to live as long as this object.
void CDmDocuments::AddFormats(std::span<const DmFormat_t> formats) {
    for (const DmFormat_t& format : formats)
        if (IsNew(
                m_Formats,
                [](const DmFormat_t& other) { return other.name; },
                format.name,
                "format updaters with the same file format"))
            m_Formats.push_back(&format);
}

// These rows too are kept by address and must outlive this object.
void CDmDocuments::AddLegacyFormats(std::span<const DmLegacyFormat_t> formats) {
    for (const DmLegacyFormat_t& format : formats)
        if (IsNew(
                m_LegacyFormats,
                [](const DmLegacyFormat_t& other) { return other.name; },
                format.name,
                "legacy updaters with the same file format"))
            m_LegacyFormats.push_back(&format);
}

// The list still owns what is returned; null stands for an unknown encoding.
IDmSerializer* CDmDocuments::FindSerializer(TextView encoding) const {
    for (const auto& serializer : m_Serializers)
        if (encoding == serializer->GetName()) return serializer.get();
    return nullptr;
}

const DmFormat_t* CDmDocuments::FindFormat(TextView name) const {
    for (const DmFormat_t* format : m_Formats)
        if (name == format->name) return format;
    return nullptr;
}

void CDmDocuments::InstallSerializers() {
    // Makes repeated calls harmless. As a single serializer is enough to stop here, this has to
    // run before others are added.
    if (!m_Serializers.empty()) return;
    for (const KeyValues2Mode mode : {KeyValues2Mode::Nested, KeyValues2Mode::Flat, KeyValues2Mode::NoIds})
        AddSerializer(MakeKeyValues2Serializer(mode));
    for (const bool sequentialIds : {false, true}) AddSerializer(MakeBinarySerializer(sequentialIds));
}

int CDmDocuments::GetCurrentVersion(TextView name) const {
    const DmFormat_t* format = FindFormat(name);
    // With -1 for an unknown format, even version 1 of it counts as newer than the program, and
    // Unserialize refuses it.
    return format ? format->CurrentVersion() : -1;
}

// --- The first line -------------------------------------------------------------------------------------

constexpr size_t kLongestHeader = 168, kLongestName = 63;

// The encoding that a document from before formats had names is in, or null.
static const char* FindLegacyEncoding(std::string_view format) {
    // A version follows each prefix, so "binary_v2" gives "binary". The order of the rows doesn't
    // matter, since "keyvalues2_flat_v1" doesn't start with "keyvalues2_v".
    static constexpr std::pair<std::string_view, const char*> kEncodings[] = {
        {"binary_v", "binary"},
        {"tqm_v", "binary"},
        {"keyvalues2_v", "keyvalues2"},
        {"keyvalues2_flat_v", "keyvalues2_flat"},
    };
    for (const auto& [prefix, encoding] : kEncodings)
        if (format.starts_with(prefix)) return encoding;
    return nullptr;
}

std::string CDmDocuments::GetNewFormat(const DmxHeader_t& header) {
    // The old names told the encoding, not the content, so they become one format: "binary_v2"
    // turns into "dmx", while a name of the newer kind stays.
    return FindLegacyEncoding(header.format) ? "dmx" : header.format;
}

// The caller's header is written only once the whole line has been understood, and only then does
// the buffer move, to just behind the "-->". After false it can be read from where it was.
bool CDmDocuments::ReadDmxHeader(CUtlBuffer& buffer, DmxHeader_t* header) {
    // The limit keeps a long document without a header from being searched to its end. A "-->"
    // that isn't complete within 168 bytes isn't found.
    const int64_t size = std::min<int64_t>(buffer.GetBytesRemaining(), kLongestHeader);
    const void* bytes = buffer.PeekGet(size);
    if (!bytes) return false;
    const std::string_view text(static_cast<const char*>(bytes), size_t(size));
    const size_t end = text.find("-->");
    if (end == std::string_view::npos) return false;
    // "<!-- dmx encoding binary 9 format dmx 22 -->" gives eight words, as the end mark is cut off
    // before. A byte order mark is taken from the words only; the position in end still counts it,
    // as the seek below needs.
    const std::vector<CUtlString> words = K_SplitString(WithoutByteOrderMark(text.substr(0, end)), " \t\r\n");
    const auto isName = [](const std::string& word) { return word.size() <= kLongestName; };
    const auto isNumber = [](const std::string& word, int* number) {
        bool ok = false;
        *number = K_StringToInt32(word, 0, &ok);
        return ok;
    };
    if (words.size() < 3 || words[0] != "<!--") return false;
    DmxHeader_t read;
    if (words.size() == 8 && words[1] == "dmx" && words[2] == "encoding" && words[5] == "format" && isName(words[3]) &&
        isNumber(words[4], &read.encodingVersion) && isName(words[6]) && isNumber(words[7], &read.formatVersion)) {
        read.encoding = words[3];
        read.format = words[6];
    } else if (words.size() == 3 && words[1] == "DMXVersion" && FindLegacyEncoding(words[2])) {
        // The old form has three words: "<!-- DMXVersion binary_v2 -->" gives the encoding
        // "binary" with version 0. The format keeps the whole old name, by which Update finds its
        // legacy row.
        read.encoding = FindLegacyEncoding(words[2]);
        read.encodingVersion = 0;
        read.format = words[2];
    } else {
        return false;
    }
    *header = read;
    // The 3 is the length of "-->". The line break behind it, and the zero in binary documents,
    // are still to be read.
    return buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, int64_t(end + 3));
}

bool CDmDocuments::IsCurrent(const DmxHeader_t& header) const {
    // A newer version isn't current either, but Unserialize has refused it before it asks.
    return !FindLegacyEncoding(header.format) && header.formatVersion == GetCurrentVersion(header.format);
}

// --- Buffers --------------------------------------------------------------------------------------------

namespace {
// Gives a buffer another type until the end of the scope.
class BufferTypeScope {
public:
    // The old type is taken in the initializers, before the body changes it. The destructor puts
    // it back on each way out, so the functions that use this can return early.
    BufferTypeScope(CUtlBuffer& buffer, bool isText, bool hasCRLF)
        : m_Buffer(buffer), m_bWasText(buffer.IsText()), m_bHadCRLF(buffer.ContainsCRLF()) {
        buffer.SetBufferType(isText, hasCRLF);
    }
    ~BufferTypeScope() { m_Buffer.SetBufferType(m_bWasText, m_bHadCRLF); }

private:
    CUtlBuffer& m_Buffer;
    const bool m_bWasText, m_bHadCRLF;
};
} // namespace

bool CDmDocuments::Serialize(CUtlBuffer& buffer, TextView encoding, TextView format, DmElementHandle_t root) {
    // Without a name, the type that the buffer has on entry decides, so this must come before the
    // type is changed below.
    if (encoding.empty()) encoding = buffer.IsText() ? "keyvalues2" : "binary";
    IDmSerializer* serializer = FindSerializer(encoding);
    const std::string formatName(format);
    if (!serializer) {
        Warning("Serialize: File encoding '%s' is undefined!\n", std::string(encoding).c_str());
        return false;
    }
    if (serializer->IsBinary() && buffer.IsText() && !buffer.ContainsCRLF()) {
        Warning(
            "Serialize: Format %s expects to be written to a binary format, but the buffer is a text-format buffer\n",
            formatName.c_str());
        return false;
    }
    const CUtlString firstLine = CUtlString::CreateFormatted("<!-- dmx encoding %s %d format %s %d -->\n",
                                                             serializer->GetName(),
                                                             serializer->GetEncodingVersion(),
                                                             formatName.c_str(),
                                                             GetCurrentVersion(format));
    DmxHeader_t header;
    CUtlBuffer reader = CUtlBuffer::Reading(firstLine);
    // The line is read back in the way that a later reader would do it. A format called "a b"
    // makes nine words instead of eight, and a name of 64 characters is over the limit; both are
    // refused before anything is written.
    if (serializer->HasVersionHeader() && (!ReadDmxHeader(reader, &header) || header.format != formatName)) {
        Warning("Serialize: '%s' can't be the name of a format, and nobody could open the document\n",
                formatName.c_str());
        return false;
    }
    const bool isText = !serializer->IsBinary();
    // Text gets CRLF if the buffer had it or was binary until now. SaveToFile makes its buffer
    // text without CRLF for text encodings, so its files get plain line ends.
    const BufferTypeScope type(buffer, isText, isText && (buffer.ContainsCRLF() || !buffer.IsText()));
    if (serializer->HasVersionHeader()) buffer.PutString(firstLine); // with a zero in binary documents
    // The buffer is asked as well, since a write may have failed without the serializer telling.
    return serializer->Serialize(buffer, g_pDataModel->GetElement(root)) && buffer.IsValid();
}

bool CDmDocuments::Unserialize(CUtlBuffer& buffer, TextView encoding, TextView expectedFormat, TextView fileName,
                               DmIdConflictPolicy_t conflict, DmElementHandle_t* root, uint32_t flags) {
    *root = {};
    DmxHeader_t header;
    // If there is a header, the buffer now stands behind it. Read goes on from there, while
    // Convert goes back to the start.
    const bool hasHeader = ReadDmxHeader(buffer, &header);
    if (!hasHeader && encoding.empty()) {
        Warning("Unserialize: Cannot determine encoding from file, and no encoding provided!\n");
        return false;
    }
    // The header in the document wins; the encoding that was passed in counts only when there is
    // none.
    if (!hasHeader) header.encoding = encoding;
    IDmSerializer* serializer = FindSerializer(header.encoding);
    if (!serializer) {
        Warning("Unserialize: DMX file encoding %s is undefined!\n", header.encoding.c_str());
        return false;
    }
    if (serializer->IsBinary() && buffer.IsText()) {
        Warning("Unserialize: Cannot unserialize a binary encoding (%s) from a text buffer!\n",
                header.encoding.c_str());
        return false;
    }
    // Such encodings state their format and version themselves, so the tests of the header below
    // don't concern them.
    if (!serializer->HasVersionHeader()) {
        header = {serializer->GetName(),
                  serializer->GetEncodingVersion(),
                  serializer->GetFormatName(),
                  serializer->GetFormatVersion()};
    } else if (!hasHeader) {
        Warning("Unserialize: Encoding expects DMX header but it doesn't exist!\n");
        return false;
    } else if (header.formatVersion > GetCurrentVersion(header.format)) {
        Warning("Unserialize: File format newer than executable's!\n");
        return false;
    } else if (!expectedFormat.empty() && expectedFormat != header.format) {
        // Only a warning: reading goes on with the format that the document names.
        Warning("Unserialize: Unexpected format '%s' reading file '%s' - expected format '%s'\n",
                header.format.c_str(),
                std::string(fileName).c_str(),
                std::string(expectedFormat).c_str());
    }
    // Older documents are brought up to date by a tool, where elements know nothing of the classes of today.
    const bool needsUpdate = !serializer->HasVersionHeader() || !IsCurrent(header);
    // Where elements are plain, as in the tool, the document goes to Read, and Update brings it up
    // to date in place. Without that condition the tool would start itself again for the same
    // document.
    if (needsUpdate && !(flags & DMREAD_NO_UPDATE) && !g_pDataModel->IsDefaultFactoryForAllTypes())
        return Convert(buffer, header, fileName, conflict, root, flags);
    return Read(buffer, *serializer, header, fileName, conflict, root, flags);
}

static void ReportInvalidValues(const CDmElement& element) {
    for (const CDmAttribute* a = element.FirstAttribute(); a; a = a->NextAttribute())
        if (!a->IsValueValid())
            Warning("\tNAN encountered in element '%s' guid %s attribute '%s'!\n",
                    element.GetName(),
                    UniqueIdToString(element.GetId()).c_str(),
                    a->GetName());
}

// Documents are written from their root on, so nothing in them stands alone. Where a reference was damaged, what it led
// to can't be seen, and the next save would drop it without a word.
static void ReportLostElements(std::span<const DmElementHandle_t> elements, const CDmElement* root, DmFileId_t file) {
    const CDmElement* first = nullptr;
    int count = 0;
    for (const DmElementHandle_t handle : elements) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        // The root needs no referrer, and prefix elements are left out of the count as well.
        // Handles whose element has gone are skipped.
        if (!element || element == root || K_stricmp_fast(element->GetTypeString(), PREFIX_ELEMENT) == 0) continue;
        // One referrer is enough, from wherever it comes. Two elements that refer only to each
        // other therefore aren't counted.
        if (g_pDataModel->GetReferringAttributes(handle).begin() != std::default_sentinel) continue;
        if (++count == 1) first = element;
    }
    if (!first) return;
    const char* name = g_pDataModel->GetFileName(file);
    Warning(
        "%s: nothing in the document refers to %d of its elements, such as the %s '%s'. It may be damaged, and loses "
        "them when it is saved\n",
        name ? name : "",
        count,
        first->GetTypeString(),
        first->GetName());
}

// The elements that come into being, which go again when the document can't be read.
std::optional<std::vector<DmElementHandle_t>> CDmDocuments::ReadElements(CUtlBuffer& buffer, IDmSerializer& serializer,
                                                                         const DmxHeader_t& header,
                                                                         const DmReadOptions_t& options,
                                                                         CDmElement** root) {
    // An element may load another document once it has been read itself.
    const bool wasUnserializing = std::exchange(m_bUnserializing, true);
    // Puts the list of an outer call aside, so that this one starts with an empty list even when
    // one document is loaded while another is being read.
    std::vector<DmElementHandle_t> elements = std::exchange(m_ReadElements, {});
    const size_t dirtyBefore = g_pDmElementFramework->GetDirtyListSize(); // of thousands of other documents
    bool isRead = serializer.Unserialize(buffer, header, options, root);
    g_pDmElementFramework->RemoveCleanElements(dirtyBefore);
    if (isRead && serializer.HasVersionHeader()) {
        // Comes before Update, whose steps may change what refers to what.
        ReportLostElements(m_ReadElements, *root, options.file);
        isRead = options.flags & DMREAD_NO_UPDATE || Update(header, *root);
    }
    m_bUnserializing = wasUnserializing;
    // From here on, elements is the list of this call, and the outer call has its own back. The
    // return and the unloading below both rely on that.
    std::swap(m_ReadElements, elements);
    if (isRead) return elements;
    for (const DmElementHandle_t handle : elements) g_pDataModel->UnloadElement(handle, DmUnloadMode_t::Destroy);
    return std::nullopt;
}

bool CDmDocuments::CanBeRead(CUtlBuffer& buffer, IDmSerializer& serializer, const DmxHeader_t& header,
                             DmFileId_t file) {
    // The buffer is behind the first line here, and the real reading has to begin at the same
    // place.
    const int64_t start = buffer.TellGet();
    const bool hadPlainElements = g_pDataModel->IsDefaultFactoryForAllTypes();
    // The trial uses plain elements and new ids, so that it neither runs the classes of today nor
    // touches elements that are open. The former setting is put back whether the trial works or
    // not.
    g_pDataModel->SetDefaultFactoryForAllTypes(true);
    CDmElement* root = nullptr;
    const auto elements =
        ReadElements(buffer, serializer, header, {file, DmIdConflictPolicy_t::AllNewIds, DMREAD_NO_UPDATE}, &root);
    if (elements)
        for (const DmElementHandle_t handle : *elements) g_pDataModel->UnloadElement(handle, DmUnloadMode_t::Destroy);
    g_pDataModel->SetDefaultFactoryForAllTypes(hadPlainElements);
    // A document that was read but can't be wound back counts as unreadable, since the second
    // reading would start at the wrong place.
    return elements && buffer.SeekGet(CUtlBuffer::SEEK_HEAD, start);
}

bool CDmDocuments::Read(CUtlBuffer& buffer, IDmSerializer& serializer, const DmxHeader_t& header, TextView fileName,
                        DmIdConflictPolicy_t conflict, DmElementHandle_t* root, uint32_t flags) {
    const CDisableUndo disableUndo;
    const BufferTypeScope type(buffer, !serializer.IsBinary(), !serializer.IsBinary());
    // ReadDmxHeader stopped behind the "-->", so this takes the line break and the zero that
    // Serialize wrote with PutString. Without it the serializer would start two bytes early.
    if (serializer.IsBinary() && serializer.HasVersionHeader()) buffer.GetString(); // the first line ends with a zero
    // Has to be asked before FindOrCreateFileId, after which the name is known in any case.
    const bool isOpen = bool(g_pDataModel->FindFileId(fileName));
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId(fileName);

    // What changes elements that are open must be whole.
    const bool changesOthers =
        conflict == DmIdConflictPolicy_t::Replace ||
        (conflict == DmIdConflictPolicy_t::KeepExisting && g_pDataModel->GetFileElementCount(file) > 0);
    CDmElement* element = nullptr;
    std::optional<std::vector<DmElementHandle_t>> elements;
    // The trial means reading twice, so it is made only where open elements could change and the
    // encoding has a header. If it fails, elements stays empty and the branch below handles both
    // kinds of failure.
    if (!changesOthers || !serializer.HasVersionHeader() || CanBeRead(buffer, serializer, header, file))
        elements = ReadElements(buffer, serializer, header, {file, conflict, flags}, &element);
    if (!elements) {
        Warning("Unserialize: '%s' can't be read\n", std::string(fileName).c_str());
        if (!isOpen) g_pDataModel->RemoveFileId(file); // a document that was open under this name stays
        return false;
    }
    *root = element ? element->GetHandle() : DmElementHandle_t();
    if (!isOpen || !(flags & DMREAD_PREFIX_ONLY)) { // else the open document keeps its root
        g_pDataModel->SetFileTimeStamp(file, 0);
        // Records the format that the elements are in by now: "binary_v2" has become "dmx" through
        // Update, but keeps its old name if updates were turned off.
        g_pDataModel->SetFileFormat(file, flags & DMREAD_NO_UPDATE ? header.format : GetNewFormat(header));
        g_pDataModel->SetFileRoot(file, *root);
    }
    // Looked up again by handle, since an element may have gone after it was read. Invalid values
    // are only reported; the document stays open.
    for (const DmElementHandle_t handle : *elements)
        if (const CDmElement* read = g_pDataModel->GetElement(handle)) ReportInvalidValues(*read);
    return true;
}

// Runs the legacy update that goes by the old name, then the steps of the format under its new
// name. False makes ReadElements unload what was read, so a document that is half updated doesn't
// stay.
bool CDmDocuments::Update(const DmxHeader_t& header, CDmElement* root) const {
    for (const DmLegacyFormat_t* legacy : m_LegacyFormats)
        if (legacy->name == header.format && !legacy->update(root)) return false;
    const DmFormat_t* format = FindFormat(GetNewFormat(header));
    // For a format that isn't registered there are no steps, which counts as success even without
    // a root. A registered one needs a root.
    if (!format) return true;
    if (!root) return false;
    // The entry steps[0] leads from version 1 to 2, and versions below 1 start there too. A
    // document of version 2 with current version 4 runs steps[1] and steps[2].
    for (int version = std::max(header.formatVersion, 1); version < format->CurrentVersion(); ++version) {
        const DmUpdateStep_t step = format->steps[version - 1];
        if (!step) Warning("Documents of format %s %d can't be updated yet\n", format->name, version);
        // An empty entry is a gap that can't be skipped, since the next step expects the result of
        // this one.
        if (!step || !step(root)) return false;
    }
    return true;
}
