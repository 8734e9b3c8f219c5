#include "copyrename/fixup.h"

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
    CUtlBuffer file;
    if (!g_pFullFileSystem->ReadFile(path, nullptr, file)) return visit.Report(texts.readFailed), false;
    std::string content(file.View());

    CBufferString error;
    const bool isRewritten = rewrite(content, error);
    visit.ReportRemaps();
    visit.m_Report.Append(error);
    return isRewritten && Finish(visit, texts, [&] {
               return g_pFullFileSystem->WriteFile(path, nullptr, CUtlBuffer::Reading(content));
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
