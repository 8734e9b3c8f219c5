#pragma once
// One pass over the references of a document, for listing and for rewriting alike:
//
//     if (std::optional<CUtlString> newName = visit(node.GetModelName())) node.SetModelName(*newName);
//
// While references are listed every one becomes a child and the answer is always empty, so that a handler needs
// only this one walk.

#include "copyrename/handler.h"

#include <map>
#include <optional>
#include <unordered_map>

// For thousands of files, each of which looks for entries of the request: their names stay as they are until its index
// is reset. Otherwise they are compared for each file. A copy that gets other entries needs an index of its own.
void FixRenameIndex(const CopyRenameRequest_t& request);

class CReferenceVisitor {
public:
    // `isCheck`: nothing is written, whatever the request says.
    CReferenceVisitor(CCopyRename_Base& handler, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& file,
                      CBufferString& report, bool isCheck = false);

    // The text that takes the reference's place; nothing when it stays. "ref://" before a name is kept, and so is
    // the "_c" of a compiled file. `optional`: the file can do without the other one.
    std::optional<CUtlString> operator()(TextView reference, bool optional = false);

    // The same for a name that counts from the file's own folder. The answer is a whole name.
    std::optional<CUtlString> VisitNeighbor(TextView reference);
    // The same for a plain source file, which may lie beside the file and be named without its folder.
    std::optional<CUtlString> VisitSourceFile(TextView reference);

    // The entry that moves the source file which a scene names, or null. See ResolveDCCFilePath for the path.
    const CopyRenameFileEntry_t* FindMovedFile(TextView path) const;

    bool IsListing() const { return m_Request.bListOnly; }                // nothing is saved
    bool WritesFile() const { return m_Request.bExecute && !m_bIsCheck; } // else it is a check, a preview or a listing
    bool HasChanges() const { return m_bReferencesChanged; }              // some reference got a new text
    void NoteChange() { m_bReferencesChanged = true; }                    // for changes that the handler made by itself

    // The file to read, and when WritesFile() also to write: it was copied or moved there before.
    const CUtlString& GetPath() const { return WritesFile() ? m_File.destinationPath : m_File.sourcePath; }

    // Appends a text. In it {path} stands for the file's new path, {source} for its handler's and {name} for its name.
    void Report(std::string_view text) { ReportTo(m_Report, text); }
    void ReportTo(CBufferString& out, std::string_view text, std::string_view reason = {}) const; // {reason}
    // Appends which references were rewritten since the last time.
    void ReportRemaps();

    // For a check that wants to know it: the content that the file would have.
    std::optional<std::string>* m_pNewContent = nullptr;

    CCopyRename_Base& m_Handler;
    const CopyRenameRequest_t& m_Request;
    const CopyRenameFileEntry_t& m_File; // of the handler's own file
    CBufferString& m_Report;

private:
    std::optional<CUtlString> FindNewName(TextView reference, bool isRelative);
    const CUtlString* FindKnownName(TextView reference); // the file that is meant, or null
    const CUtlString* FindRelativeName(TextView reference);

    std::unordered_map<std::string, CUtlString> m_KnownNames; // what the file refers to, by GetAssetNameKey
    std::map<std::string, int, NoCaseLess> m_RemapReport;     // lines, and how often each came up
    const bool m_bIsCheck;
    bool m_bReferencesChanged = false;
};
