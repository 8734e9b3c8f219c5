/*
 * Runs the steps that rewriting has in common: read the file, let a callback or a document visit
 * its references, report the remaps, and store the result. FixupKV3File puts parsing and printing
 * into the callback of FixupFile, while FixupDocument loads by itself; both ways end in Finish.
 * That decides between handing over new content, leaving the file alone, a preview and writing.
 */
#include "copyrename/fixup.h"

#include "common/streambuffer.h"
#include "copyrename/handlermap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

namespace {

// Somebody may save a file that stays in its place while it is rewritten, which takes seconds for a large map. 0 for
// others.
int64_t GetLastChange(const CReferenceVisitor& visit) {
    // Since others give 0 both before and after, the comparison in Finish can't stop them.
    return visit.m_File.bEditOnly && visit.WritesFile() ? g_pFullFileSystem->GetFileTime(visit.GetPath().c_str()) : 0;
}

// Says what becomes of the file. `save` puts its new content together, which also takes seconds for a large map.
// `lastChange` is from before it was read.
template <class Save> bool Finish(CReferenceVisitor& visit, const FixupTexts_t& texts, int64_t lastChange, Save save) {
    // Content that is asked for in memory goes there instead of to disk, and stays unset when
    // `save` fails.
    if (visit.m_pNewContent) {
        CUtlBuffer content;
        if (save(content)) visit.m_pNewContent->emplace(content.View());
        return true;
    }
    // Comes before the preview, so that a preview too says when nothing would change.
    if (texts.unchanged && !visit.HasChanges()) return visit.Report(texts.unchanged), true;
    if (!visit.WritesFile()) return visit.Report(texts.preview), true;
    CUtlBuffer content;
    bool isSaved = save(content);
    CUtlStreamBuffer file(visit.GetPath(), nullptr, 0);
    if (isSaved) file.Put(content.Base(), content.Size());
    // The new version lies beside the file by now, and takes its place at once.
    if (GetLastChange(visit) != lastChange) {
        file.Discard();
        visit.Report("<font color=red>&nbsp;&nbsp;ERROR: Somebody has saved {path} meanwhile. Try again.</font><br>\n");
        return false;
    }
    isSaved = isSaved && file.Close();
    visit.Report(isSaved ? texts.saved : texts.writeFailed);
    return isSaved;
}

} // namespace

bool FixupFile(CReferenceVisitor& visit, const FixupTexts_t& texts, const RewriteFn& rewrite) {
    visit.Report(texts.begin);
    const char* path = visit.GetPath().c_str();
    // Must be taken before the content is read: a save between the two then shows up in Finish.
    const int64_t lastChange = GetLastChange(visit);
    std::string content;
    const CCopyRename_Base& handler = visit.m_Handler;
    // Unsaved content goes before the file on disk, which is then not read at all.
    if (const std::string* unsaved = handler.m_Handlers.FindUnsavedContent(handler.m_sFileName)) {
        content = *unsaved;
    } else {
        CUtlBuffer file;
        if (!g_pFullFileSystem->ReadFile(path, nullptr, file)) return visit.Report(texts.readFailed), false;
        content = file.View();
    }

    // Collected apart, so that its lines follow the remaps in the report although `rewrite` runs
    // before these are written.
    CBufferString error;
    const bool isRewritten = rewrite(content, error);
    visit.ReportRemaps();
    visit.m_Report.Append(error);
    return isRewritten && Finish(visit, texts, lastChange, [&](CUtlBuffer& saved) {
               saved = CUtlBuffer::Reading(content);
               return true;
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
        // A listing needs the visit alone, so the tree is not turned back into text.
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
    // Without a document there is nothing to load, and this is reported like a failed read.
    const std::unique_ptr<IReferenceDocument> document = newDocument ? newDocument() : nullptr;
    const char* path = visit.GetPath().c_str();
    const int64_t lastChange = GetLastChange(visit);
    CUtlString error;
    if (!document || !document->Load(path, &error)) {
        visit.Report(texts.readFailed);
        visit.m_Report.Append(error);
        return false;
    }
    const bool isVisited = document->VisitReferences(visit);
    visit.ReportRemaps();
    const bool isFinished =
        isVisited && Finish(visit, texts, lastChange, [&](CUtlBuffer& saved) { return document->Save(saved, &error); });
    // Saving happens inside Finish, so its error can be added only now, behind the line that says
    // it failed.
    visit.m_Report.Append(error);
    return isFinished;
}
