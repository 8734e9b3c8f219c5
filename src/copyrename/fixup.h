#pragma once
// What rewriting has in common for all files: which path counts, reading, reporting and saving. A handler adds a row
// of texts and a walk:
//
//     bool CCopyRename_Sheet::FixupReferences(CReferenceVisitor& visit) {
//         return FixupFile(visit, kSheetTexts, [&](std::string& content, CBufferString& error) {
//             … parse the content and ask `visit` for every reference in it; an error gets a red line …
//             if (!visit.IsListing()) content = …;
//             return true;
//         });
//     }

#include "copyrename/document.h"
#include "morv0/kv3text.h"

#include <functional>

// See CReferenceVisitor::Report for what may stand in braces.
struct FixupTexts_t {
    const char* begin = "";
    const char* readFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to read file.</font><br>\n";
    // For KV3 files; {reason} is what is wrong.
    const char* loadFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to load kv3: {reason}.</font><br>\n";
    const char* convertFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to save kv3: {reason}.</font><br>\n";
    const char* preview = "";
    const char* saved = "";
    const char* writeFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to write fixed-up data {path}</font><br>\n";
    // When set, a file without changes is left alone. Others are always written.
    const char* unchanged = nullptr;
};

// `rewrite` gets the whole file and puts the new content in its place. False with a line in `error` when it can't.
using RewriteFn = std::function<bool(std::string& content, CBufferString& error)>;
bool FixupFile(CReferenceVisitor& visit, const FixupTexts_t& texts, const RewriteFn& rewrite);

// The same for a KV3 file of this format. `rewrite` changes what the tree below the root says.
using RewriteKV3Fn = std::function<void(KeyValues3& root)>;
bool FixupKV3File(CReferenceVisitor& visit, const FixupTexts_t& texts, const KV3ID_t& format,
                  const RewriteKV3Fn& rewrite);

// The same for a document of another library. What that says of an error follows the texts for failures.
bool FixupDocument(CReferenceVisitor& visit, const FixupTexts_t& texts, NewDocumentFn newDocument);
