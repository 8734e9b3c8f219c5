/*
 * Implements what loads and saves share: collecting errors as text and looking up services, along
 * with the path a load keeps and the tables a save fills. ReportError asks the virtual
 * GetContextPath for the place, so a load names the member it stands at while a save has only the
 * context's name. Reporting never stops a transfer; it clears m_bSuccess, and the functions here
 * leave a usable value behind.
 */
#include "schemalib/transfer.h"

void CKV3TransferContextBase::ReportError(const ErrorRecord_t& error) {
    if (error.m_nSeverity == SEVERITY_ERROR) m_bSuccess = false;
    if (!m_ErrorText.empty()) m_ErrorText.Append("\n");
    if (!error.m_File.empty()) {
        m_ErrorText.Append(error.m_File);
        if (error.m_nLine && error.m_nColumn)
            m_ErrorText.AppendFormat("(%d,%d)", error.m_nLine, error.m_nColumn);
        else if (error.m_nLine)
            m_ErrorText.AppendFormat("(%d)", error.m_nLine);
        m_ErrorText.Append(": ");
    } else if (GetContextPath(m_ErrorText)) {
        m_ErrorText.Append(": ");
    }
    m_ErrorText.Append(error.m_Message);
    // Trims the end of the whole text, so a message may end in a line break without leaving an
    // empty line before the next error.
    m_ErrorText.erase(m_ErrorText.find_last_not_of("\t\r\n ") + 1);
}

bool CKV3TransferContextBase::GetContextPath(CBufferString& path) {
    path.Append(m_pContextName);
    return *m_pContextName;
}

void CKV3TransferContextBase::AddInterface(uint32_t id, void* service) {
    for (Slot& slot : m_Interfaces)
        if (slot.id == 0xffffffff) {
            slot = {id, service};
            return;
        }
}

void* CKV3TransferContextBase::FindInterface(uint32_t id) const {
    for (const Slot& slot : m_Interfaces)
        if (slot.id == id) return slot.service;
    return nullptr;
}

void CKV3TransferLoadContext::PushMemberName(const CKV3MemberName& name) {
    // The text is preferred, then the hash, so a name known only by hash 0xbeef appears as
    // {0xbeef} in the path.
    if (*name.GetText())
        m_Path.emplace_back(name.GetText());
    else if (name.GetHash())
        m_Path.emplace_back(name.GetHash());
    else
        m_Path.emplace_back("<empty member name>");
}

bool CKV3TransferLoadContext::GetContextPath(CBufferString& path) {
    bool named = CKV3TransferContextBase::GetContextPath(path);
    if (named && !m_Path.empty()) path.Append(": ");
    for (size_t i = 0; i < m_Path.size(); ++i) {
        if (auto* text = std::get_if<const char*>(&m_Path[i])) {
            // Only names get a dot, and not the first one: "m_Manifests", 2 and "m_nSourceLine"
            // give m_Manifests[2].m_nSourceLine.
            if (i > 0) path.Append(".");
            path.Append(*text);
        } else if (auto* index = std::get_if<int>(&m_Path[i])) {
            path.AppendFormat("[%d]", *index);
        } else {
            path.AppendFormat("{0x%x}", std::get<uint32_t>(m_Path[i]));
        }
    }
    return named || !m_Path.empty();
}

bool CKV3TransferSaveContext::PrepareObjectValue(KeyValues3& value, KV3ObjectKind kind, const char* className) {
    switch (kind) {
    case KV3ObjectKind::Plain: value.SetToEmptyTable(); return true;
    case KV3ObjectKind::Polymorphic:
        value.SetToEmptyTable();
        value.SetMemberString("_class", className);
        return true;
    case KV3ObjectKind::Null: value.SetToNull(); return true;
    }
    ReportFormattedError("Failed to save unsupported class");
    // Whatever the value held before is dropped, so a failed save leaves null and no stale table.
    value.SetToNull();
    return false;
}

KeyValues3& AddSavedMember(CKV3TransferSaveContext& context, const CKV3MemberName& name) {
    bool created;
    // Needs a current table: the caller must have pushed one, as CurrentObject is null otherwise.
    KeyValues3& member = *context.CurrentObject()->FindOrCreateMember(name, &created);
    if (!created) {
        context.ReportFormattedError("Double-save to Member '%s'", name.GetText());
        member.SetToNull();
    }
    return member;
}
