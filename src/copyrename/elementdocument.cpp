#include "copyrename/elementdocument.h"

#include "datamodel/framework.h"
#include "datamodel/graph.h"
#include "formatupdaters/datamodeltier.h"
#include "morv0/logging.h"

#include <QString>

namespace {

// The data model says in warnings why it can't do something. The report repeats them.
class WarningScope : public ILoggingListener {
public:
    WarningScope() {
        LoggingSystem_PushLoggingState(true, false);
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~WarningScope() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t& context, const char* message) override {
        if (context.severity >= LogSeverity::Warning) m_Text += QString::fromUtf8(message);
    }
    CUtlString GetReport() const {
        const QString lines = m_Text.trimmed().toHtmlEscaped().replace("\n", "<br>\n&nbsp;&nbsp;");
        return "<font color=red>&nbsp;&nbsp;" + lines.toStdString() + "</font><br>\n";
    }

private:
    QString m_Text;
};

} // namespace

bool IsElementFileOpen(TextView path) {
    const DmFileId_t file = g_pDataModel->FindFileId(path);
    return file && g_pDataModel->IsFileLoaded(file);
}

CElementDocument::CElementDocument() { InitDataModelTier(); }

CElementDocument::~CElementDocument() {
    g_pDataModel->RemoveFileId(m_File);
    g_pDmElementFramework->BeginEdit(); // so that it forgets the document's changes
}

bool CElementDocument::Load(const char* path, CUtlString* error) {
    // An editor in this process would lose its document, and the next save there would bring the old references back.
    if (IsElementFileOpen(path)) {
        *error = "<font color=red>&nbsp;&nbsp;The file is open in an editor. Close it and try again.</font><br>\n";
        return false;
    }
    const WarningScope warnings;
    // Only references may change. Elements of today's classes would lose values of other types, and gain attributes.
    const bool werePlain = g_pDataModel->IsDefaultFactoryForAllTypes();
    g_pDataModel->SetDefaultFactoryForAllTypes(true);
    // Other files may refer to elements by their ids. These are saved as they were, whatever else is open.
    m_File = g_pDataModel->RestoreFromFile(path, nullptr, "", &m_pRoot, DmIdConflictPolicy_t::NewId, &m_Header);
    g_pDataModel->SetDefaultFactoryForAllTypes(werePlain);
    if (m_File && m_pRoot) return true;
    *error = warnings.GetReport();
    return false;
}

bool CElementDocument::Save(CUtlBuffer& content, CUtlString* error) {
    const WarningScope warnings;
    content.SetBufferType(!g_pDataModel->FindSerializer(m_Header.encoding)->IsBinary(), false);
    // An old document may have had another format when it was read.
    const char* format = g_pDataModel->GetFileFormat(m_File);
    if (g_pDataModel->Serialize(content, m_Header.encoding, format, m_pRoot->GetHandle())) return true;
    *error = warnings.GetReport();
    return false;
}

bool CListedElementDocument::Load(const char* path, CUtlString*) {
    const WarningScope warnings; // which come again from whoever is asked instead
    InitDataModelTier();         // which knows the formats
    return !IsElementFileOpen(path) && g_pDataModel->IsFileFormatCurrent(path, nullptr) &&
           UnserializeDMX(path, nullptr, &m_File, DmxContents::References) && m_File.GetRoot();
}

bool CListedElementDocument::Save(CUtlBuffer&, CUtlString*) { return false; }

bool FixupElementFile(CReferenceVisitor& visit, const FixupTexts_t& texts, NewDocumentFn newDocument,
                      const std::function<void(const CDmxContext& file)>& list) {
    if (visit.IsListing()) {
        CDmxContext file;
        if (UnserializeDMX(visit.GetPath().c_str(), nullptr, &file, DmxContents::References)) return list(file), true;
        if (!ThreadInMainThread()) return false;
    }
    return FixupDocument(visit, texts, newDocument);
}

std::vector<CDmElement*> CElementDocument::GetElements() const {
    return DmWalk(m_pRoot, {.sameFileOnly = true}).Collect();
}
