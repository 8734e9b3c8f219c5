#include "copyrename/fixup.h"

#include "copyrename/handlermap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

namespace {

// Says what becomes of the file; `write` answers whether it was saved.
template <class Write> bool Finish(CReferenceVisitor& visit, const FixupTexts_t& texts, Write write) {
    if (texts.unchanged && !visit.HasChanges()) return visit.Report(texts.unchanged), true;
    if (!visit.WritesFile()) return visit.Report(texts.preview), true;
    const bool isSaved = write();
    visit.Report(isSaved ? texts.saved : texts.writeFailed);
    return isSaved;
}

} // namespace

bool FixupFile(CReferenceVisitor& visit, const FixupTexts_t& texts, const RewriteFn& rewrite) {
    visit.Report(texts.begin);
    const char* path = visit.GetPath().c_str();
    std::string content;
    const CCopyRename_Base& handler = visit.m_Handler;
    if (const std::string* unsaved = handler.m_Handlers.FindUnsavedContent(handler.m_sFileName)) {
        content = *unsaved;
    } else {
        CUtlBuffer file;
        if (!g_pFullFileSystem->ReadFile(path, nullptr, file)) return visit.Report(texts.readFailed), false;
        content = file.View();
    }

    CBufferString error;
    const bool isRewritten = rewrite(content, error);
    visit.ReportRemaps();
    visit.m_Report.Append(error);
    return isRewritten && Finish(visit, texts, [&] {
               return g_pFullFileSystem->WriteFile(path, nullptr, CUtlBuffer::Reading(content));
           });
}

bool FixupKV3File(CReferenceVisitor& visit, const FixupTexts_t& texts, const KV3ID_t& format,
                  const RewriteKV3Fn& rewrite) {
    return FixupFile(visit, texts, [&](std::string& content, CBufferString& error) {
        CKeyValues3Context document;
        CUtlString reason;
        if (!LoadKV3(&document, &reason, content, format, visit.GetPath()))
            return visit.ReportTo(error, texts.loadFailed, reason), false;
        rewrite(*document.Root());
        if (visit.IsListing()) return true;
        std::string saved;
        if (!SaveKV3(g_KV3Encoding_Text, format, *document.Root(), &reason, &saved))
            return visit.ReportTo(error, texts.convertFailed, reason), false;
        content = std::move(saved);
        return true;
    });
}

bool FixupDocument(CReferenceVisitor& visit, const FixupTexts_t& texts, NewDocumentFn newDocument) {
    visit.Report(texts.begin);
    const std::unique_ptr<IReferenceDocument> document = newDocument ? newDocument() : nullptr;
    const char* path = visit.GetPath().c_str();
    CUtlString error;
    if (!document || !document->Load(path, &error)) {
        visit.Report(texts.readFailed);
        visit.m_Report.Append(error);
        return false;
    }
    const bool isVisited = document->VisitReferences(visit);
    visit.ReportRemaps();
    const bool isFinished = isVisited && Finish(visit, texts, [&] { return document->Save(path, &error); });
    visit.m_Report.Append(error);
    return isFinished;
}
