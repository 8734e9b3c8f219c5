/*
 * Builds a move request and runs one file's handler against it. RewriteReferences matches the
 * entries by handler pointer, so the request has to come from the same context, and the file's
 * handler has to exist there already.
 */
#include "moves.h"

CopyRenameRequest_t MoveFiles(CCopyRename_LoadContext& context,
                              std::initializer_list<std::pair<const char*, const char*>> files) {
    constexpr char kFolder[] = "c:/content/village/";
    CopyRenameRequest_t request;
    request.bExecute = true;
    for (const auto& [from, to] : files) {
        CopyRenameFileEntry_t& entry = request.entries.emplace_back();
        entry.sourceName = from;
        entry.destinationName = to;
        entry.sourcePath = kFolder + entry.sourceName;
        entry.destinationPath = kFolder + entry.destinationName;
        entry.handler = context.FindHandler(from);
    }
    return request;
}

std::string RewriteReferences(CCopyRename_LoadContext& context, const char* name, const CopyRenameRequest_t& request) {
    CopyRenameFileEntry_t file;
    file.handler = context.FindHandler(name);
    file.sourceName = file.destinationName = name;
    file.sourcePath = file.destinationPath = file.handler->m_sContentPath;
    // If the file itself is among the moves it gets its new name, yet both paths stay at the old
    // place, so the text is rewritten there.
    for (const CopyRenameFileEntry_t& entry : request.entries)
        if (entry.handler == file.handler) file.destinationName = entry.destinationName;
    CBufferString report;
    if (!file.handler->DoFixup(request, file, report)) return "";
    return report;
}
