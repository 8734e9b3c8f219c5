// Files that name no others: images, plain source files, and what nobody knows more of.

#include "copyrename/plain_files.h"
#include "copyrename/create.h"
#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

std::unique_ptr<CCopyRename_Base> CreateBitmapHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Bitmap>(origin);
}
std::unique_ptr<CCopyRename_Base> CreateOtherHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Other>(origin);
}

// An image has no references to rewrite, so it is complete at once and can't fail.
bool CCopyRename_Bitmap::FixupReferences(CReferenceVisitor&) {
    m_nState = ECopyRenameState::Complete;
    return true;
}

// Keep prevents the same file from being moved or copied twice, once from here and once by its own
// handler. An extension that is both handled and additional still follows the action chosen here.
FileOp CCopyRename_Additional::GetFileAction() const {
    const std::string extension = GetFileExtension(m_sFileName);
    // A file with a handler of its own is dealt with there.
    return IsHandledExtension(extension) && !IsAdditionalExtension(extension) ? FileOp::Keep : m_nFileAction.load();
}

bool CCopyRename_Additional::FixupReferences(CReferenceVisitor&) {
    m_nState = ECopyRenameState::Complete;
    return true;
}

bool CCopyRename_Placeholder::FixupReferences(CReferenceVisitor&) {
    m_nState = ECopyRenameState::Complete;
    return true;
}

bool CCopyRename_Other::FixupReferences(CReferenceVisitor& visit) {
    // Only these two extensions get the note; other unknown files pass silently.
    if (const std::string extension = GetFileExtension(m_sFileName); HasExtension("mdl lua", extension))
        visit.Report(
            "<font color = yellow><br>&nbsp;&nbsp;&nbsp;&nbsp;NOTE: No file file reference fixup is performed on ." +
            LowerText(extension) + " files.</font><br>\n");
    // Reached with or without the note: references left as they are don't count as a failure.
    m_nState = ECopyRenameState::Complete;
    return true;
}
