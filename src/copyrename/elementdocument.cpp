#include "copyrename/elementdocument.h"

#include "datamodel/element.h"
#include "formatupdaters/formats.h"

CElementDocument::CElementDocument() {
    // Nobody may have needed element documents before; once they are set up, these do nothing.
    g_pDataModel->Init();
    InstallDocumentFormats();
}

CElementDocument::~CElementDocument() { g_pDataModel->RemoveFileId(m_File); }

bool CElementDocument::Load(const char* path, CUtlString*) {
    m_File = g_pDataModel->RestoreFromFile(path, nullptr, "", &m_pRoot, DmIdConflictPolicy_t::AllNewIds, &m_Header);
    return m_File && m_pRoot;
}

bool CElementDocument::Save(const char* path, CUtlString*) {
    return g_pDataModel->SaveToFile(path, nullptr, m_Header.encoding, m_Header.format, m_pRoot);
}
