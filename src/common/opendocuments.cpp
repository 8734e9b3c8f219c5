/*
 * Keeps one table of open documents for the process, keyed by address, with the thread that added
 * each, its path and a callback for its content. A mutex guards the table. Paths go through
 * MakeFullPath before they are stored or compared, so that different spellings of one file can
 * meet. A document has to be added before its path can be set.
 */
#include "common/opendocuments.h"

#include "common/contentpaths.h"
#include "iface/globals.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <thread>

namespace {

struct OpenDocument {
    std::thread::id thread;
    GetDocumentContentFn getContent;
    std::string path;
};

struct OpenDocuments {
    std::mutex mutex;
    std::map<const void*, OpenDocument> documents;
};

// Documents may outlive everything else.
OpenDocuments& GetOpenDocuments() {
    // Never deleted, so a document that is destroyed at exit can still be removed from the table.
    static auto* documents = new OpenDocuments;
    return *documents;
}

std::string MakeFullPath(TextView path) {
    std::string full(path);
    // A path that can't be placed in the content folders stays as given, and an empty one stays
    // empty.
    if (g_pFullFileSystem && !path.empty()) full = MakeAbsoluteFilePath(path, "CONTENT").value_or(full);
    FixSlashes(full);
    return full;
}

} // namespace

void AddOpenDocument(const void* document, GetDocumentContentFn getContent) {
    OpenDocuments& open = GetOpenDocuments();
    const std::lock_guard lock(open.mutex);
    // Adding a document again replaces its entry and clears its path.
    open.documents[document] = {std::this_thread::get_id(), std::move(getContent), ""};
}

void RemoveOpenDocument(const void* document) {
    OpenDocuments& open = GetOpenDocuments();
    const std::lock_guard lock(open.mutex);
    open.documents.erase(document);
}

void SetOpenDocumentPath(const void* document, TextView path) {
    // Made before locking, so that others needn't wait for the file system.
    std::string fullPath = MakeFullPath(path);
    OpenDocuments& open = GetOpenDocuments();
    const std::lock_guard lock(open.mutex);
    if (const auto found = open.documents.find(document); found != open.documents.end())
        found->second.path = std::move(fullPath);
}

std::string GetOpenDocumentPath(const void* document) {
    OpenDocuments& open = GetOpenDocuments();
    const std::lock_guard lock(open.mutex);
    const auto found = open.documents.find(document);
    return found == open.documents.end() ? "" : found->second.path;
}

bool IsDocumentOpen(TextView path) {
    const std::string fullPath = MakeFullPath(path);
    OpenDocuments& open = GetOpenDocuments();
    const std::lock_guard lock(open.mutex);
    // Without the check for empty, "" would match each document that has no file yet.
    return !fullPath.empty() && std::ranges::any_of(open.documents, [&](const auto& document) {
        return K_stricmp_fast(document.second.path, fullPath) == 0;
    });
}

void VisitOpenDocuments(const std::function<void(const std::string&, KeyValues3&)>& visit) {
    // Copies, because the callbacks run after the lock is released: one that calls a function of
    // this table would otherwise lock the same mutex twice.
    std::vector<OpenDocument> own;
    {
        OpenDocuments& open = GetOpenDocuments();
        const std::lock_guard lock(open.mutex);
        for (const auto& [key, document] : open.documents)
            if (document.thread == std::this_thread::get_id()) own.push_back(document);
    }
    for (const OpenDocument& document : own) {
        CKeyValues3Context content;
        document.getContent(*content.Root());
        visit(document.path, *content.Root());
    }
}
