#pragma once
// Element documents as files and buffers.
//
// A document begins with a line that says how it is encoded and what it is:
//
//     <!-- dmx encoding binary 9 format kmap 35 -->
//
// An encoding is an object that reads and writes elements (IDmSerializer). A format is a row that names the document's
// kind and brings older documents up to date (DmFormat_t). Both are registered with the data model, whose operations
// are those of CDmDocuments.

#include "datamodel/handles.h"
#include "morv0/buffer.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct DmxHeader_t {
    std::string encoding;
    int encodingVersion = -1;
    std::string format;
    int formatVersion = -1;
};

// What a reader does with an element whose id another element has already.
enum class DmIdConflictPolicy_t : int {
    KeepExisting = 0, // which takes the new one's place
    Replace = 1,      // the existing one is unloaded, and references to it reach the new one
    NewId = 2,        // for the new one
    AllNewIds = 3,    // for every element that is read
};

enum DmReadFlags_t : uint32_t {
    DMREAD_PREFIX_ONLY = 1, // the root is the prefix element, or null
    DMREAD_NO_UPDATE = 2,   // documents of older formats stay as they are
};

struct DmReadOptions_t {
    DmFileId_t file;
    DmIdConflictPolicy_t conflict = DmIdConflictPolicy_t::NewId;
    uint32_t flags = 0;
};

// An encoding, or the importer of a foreign text format.
class IDmSerializer {
public:
    virtual ~IDmSerializer() = default;
    virtual const char* GetName() const = 0;
    virtual const char* GetDescription() const = 0;
    virtual bool IsBinary() const = 0;
    // Documents begin with the line above, which the data model reads and writes.
    virtual bool HasVersionHeader() const { return true; }
    // What is written, and the highest that can be read.
    virtual int GetEncodingVersion() const = 0;
    // What a document without that line is; it needs no update.
    virtual const char* GetFormatName() const { return ""; }
    virtual int GetFormatVersion() const { return 1; }

    // The root may be null. False, with a warning, when the document can't be written.
    virtual bool Serialize(CUtlBuffer& buffer, CDmElement* root) = 0;
    // False, with a warning, when the document is damaged. What was read until then belongs to the file.
    virtual bool Unserialize(CUtlBuffer& buffer, const DmxHeader_t& header, const DmReadOptions_t& options,
                             CDmElement** root) = 0;
};

// Brings a document from one format version to the next. False ends the load.
using DmUpdateStep_t = bool (*)(CDmElement* root);

struct DmFormat_t {
    const char *name, *description, *extension, *defaultEncoding;
    std::span<const DmUpdateStep_t> steps; // from version 1 to 2, from 2 to 3, …

    int CurrentVersion() const { return int(steps.size()) + 1; }
};

// Documents from before formats had names: their encoding says what they are, as in "tqm_v3".
struct DmLegacyFormat_t {
    const char* name;
    DmUpdateStep_t update;
};

class CDmDocuments {
public:
    // Each name once; a second one is refused with a warning. Rows must stay where they are.
    void AddSerializer(std::unique_ptr<IDmSerializer> serializer);
    void AddFormats(std::span<const DmFormat_t> formats);
    void AddLegacyFormats(std::span<const DmLegacyFormat_t> formats);
    IDmSerializer* FindSerializer(TextView encoding) const; // exact names; null when there is none
    const DmFormat_t* FindFormat(TextView format) const;
    std::span<const std::unique_ptr<IDmSerializer>> GetSerializers() const { return m_Serializers; }
    std::span<const DmFormat_t* const> GetFormats() const { return m_Formats; }

    bool IsUnserializing() const { return m_bUnserializing; } // new elements then leave their children to the document

    // An empty encoding is the format's default one. All of these say in a warning why they fail.
    bool SaveToFile(TextView file, const char* pathID, TextView encoding, TextView format, CDmElement* root);
    // The file's id, or an invalid one. The hint names the encoding of documents without a first line. A copy of an
    // open file has elements with the same ids, so only NewId makes it a document of its own. So it does with the open
    // file itself, whose first document the next edit then drops unless somebody holds its root.
    DmFileId_t RestoreFromFile(TextView file, const char* pathID, TextView encodingHint, CDmElement** root,
                               DmIdConflictPolicy_t conflict, DmxHeader_t* header = nullptr, uint32_t flags = 0);
    bool IsFileFormatCurrent(TextView file, const char* pathID);

    bool Serialize(CUtlBuffer& buffer, TextView encoding, TextView format, DmElementHandle_t root);
    bool Unserialize(CUtlBuffer& buffer, TextView encoding, TextView expectedFormat, TextView fileName,
                     DmIdConflictPolicy_t conflict, DmElementHandle_t* root, uint32_t flags = 0);
    // Reads the first line and moves behind it; false, and the position unchanged, when there is none.
    static bool ReadDmxHeader(CUtlBuffer& buffer, DmxHeader_t* header);

protected:
    void InstallSerializers();
    // For elements that are made while a document is read.
    void OnElementRead(DmElementHandle_t element) {
        if (m_bUnserializing) m_ReadElements.push_back(element);
    }

private:
    int GetCurrentVersion(TextView format) const; // -1 for formats that nobody knows
    bool IsCurrent(const DmxHeader_t& header) const;
    static std::string GetNewFormat(const DmxHeader_t& header); // which it has once it is up to date
    bool Read(CUtlBuffer& buffer, IDmSerializer& serializer, const DmxHeader_t& header, TextView fileName,
              DmIdConflictPolicy_t conflict, DmElementHandle_t* root, uint32_t flags);
    // Nothing changes.
    bool CanBeRead(CUtlBuffer& buffer, IDmSerializer& serializer, const DmxHeader_t& header, DmFileId_t file);
    std::optional<std::vector<DmElementHandle_t>> ReadElements(CUtlBuffer& buffer, IDmSerializer& serializer,
                                                               const DmxHeader_t& header,
                                                               const DmReadOptions_t& options, CDmElement** root);
    bool Update(const DmxHeader_t& header, CDmElement* root) const;
    bool Convert(CUtlBuffer& buffer, const DmxHeader_t& header, TextView fileName, DmIdConflictPolicy_t conflict,
                 DmElementHandle_t* root, uint32_t flags);

    std::vector<std::unique_ptr<IDmSerializer>> m_Serializers;
    std::vector<const DmFormat_t*> m_Formats;
    std::vector<const DmLegacyFormat_t*> m_LegacyFormats;
    std::vector<DmElementHandle_t> m_ReadElements;
    bool m_bUnserializing = false;
};
