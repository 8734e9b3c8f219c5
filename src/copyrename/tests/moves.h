#pragma once
// Moving files in a test: which references follow, and what the report says.

#include "copyrename/loadcontext.h"

#include <utility>
#include <vector>

// A request for pairs of old and new names in the mod "village". The files themselves stay where they are.
inline CopyRenameRequest_t MoveFiles(const CCopyRename_LoadContext& context,
                                     const std::vector<std::pair<const char*, const char*>>& files,
                                     bool execute = true) {
    constexpr char kFolder[] = "c:/content/village/";
    CopyRenameRequest_t request;
    request.bExecute = execute;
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

struct RewriteResult {
    bool success;
    std::string report;
};

// Rewrites the references of a file in its place, also when it is one of those that move.
inline RewriteResult RewriteReferences(const CCopyRename_LoadContext& context, const char* name,
                                       const CopyRenameRequest_t& request) {
    CopyRenameFileEntry_t file;
    file.handler = context.FindHandler(name);
    file.sourceName = file.destinationName = name;
    file.sourcePath = file.destinationPath = file.handler->m_sContentPath;
    for (const CopyRenameFileEntry_t& entry : request.entries)
        if (entry.handler == file.handler) file.destinationName = entry.destinationName;
    CBufferString report;
    const bool success = file.handler->CanFixup(request, report) && file.handler->DoFixup(request, file, report);
    return {success, report};
}
