/*
 * Loads one file, lists what it refers to, then applies a set of renames and reads the file back.
 * The references are gathered before the rewrite, so they show the old names. Each call loads a
 * fresh context but works on the caller's workspace, so a second call sees what the first one
 * wrote.
 */
#include "moving.h"

#include "copyrename/loadcontext.h"

MoveResult MoveFiles(const TestWorkspace& workspace, const char* name,
                     std::initializer_list<std::pair<const char*, const char*>> moves, bool isPreview) {
    CCopyRename_LoadContext context{TextView(name)};
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    CCopyRename_Base& handler = *context.GetRootHandler();

    MoveResult result;
    for (const CCopyRename_Base* child : handler.GetDirectChildren())
        result.references +=
            (child->m_nReferenceKind == EReferenceKind::Optional ? "?" : "") + child->m_sFileName + ' ';
    for (const CCopyRename_Base* file : handler.GetDirectAdditionalFiles())
        result.references += '+' + file->m_sFileName + ' ';

    CopyRenameRequest_t request;
    request.bExecute = !isPreview;
    for (const auto& [from, to] : moves) {
        CopyRenameFileEntry_t& entry = request.entries.emplace_back();
        entry.sourceName = from;
        entry.destinationName = to;
    }
    CopyRenameFileEntry_t file;
    file.sourcePath = file.destinationPath = handler.m_sContentPath;
    CBufferString report;
    // DoFixup runs only if CanFixup agrees. After a refusal there, the content read below is the
    // text as it was before.
    result.success = handler.CanFixup(request, report) && handler.DoFixup(request, file, report);
    result.report = report;
    result.content = workspace.Read(std::string("content/village/") + name);
    return result;
}
