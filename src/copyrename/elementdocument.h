#pragma once

#include "copyrename/fixup.h"
#include "datamodel/element.h"
#include "datamodel/light/dmx.h"

// An element file, loaded into the data model while its references are rewritten. A kind of file says where those are.
class CElementDocument : public IReferenceDocument {
public:
    CElementDocument();
    ~CElementDocument() override;
    bool Load(const char* path, CUtlString* error) override;
    bool Save(CUtlBuffer& content, CUtlString* error) override; // in the encoding that it came in

protected:
    std::vector<CDmElement*> GetElements() const; // all of the document, each once

    CDmElement* m_pRoot = nullptr;

private:
    const CDisableUndo m_NoUndo;
    DmFileId_t m_File;
    DmxHeader_t m_Header;
};

// The same for checks and previews, which only ask for the references: without the data model, this takes a fraction of
// the time. Refuses files that are open, old or damaged; then a CElementDocument knows more.
class CListedElementDocument : public IReferenceDocument {
public:
    bool Load(const char* path, CUtlString* error) override;
    bool Save(CUtlBuffer& content, CUtlString* error) override; // always false

protected:
    CDmxContext m_File;
};

// Whether the data model has the file.
bool IsElementFileOpen(TextView path);

template <class Document> std::unique_ptr<IReferenceDocument> NewElementDocument() {
    return std::make_unique<Document>();
}

// For FixupReferences of element files. `list` shows the visitor what the light reader has found, which any worker can
// do. What that reader refuses is listed by the document that would rewrite it, on the main thread.
bool FixupElementFile(CReferenceVisitor& visit, const FixupTexts_t& texts, NewDocumentFn newDocument,
                      const std::function<void(const CDmxContext& file)>& list);
