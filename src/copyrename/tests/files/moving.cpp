/*
 * Loads a file to the end, notes what it refers to and then rewrites it. The names are gathered
 * before the rewrite and the text is read after it, so the result holds the old references beside
 * the new content.
 */
#include "moving.h"

MoveResult MoveFiles(const TestWorkspace& workspace, const char* name,
                     std::initializer_list<std::pair<const char*, const char*>> moves, bool isPreview) {
    CCopyRename_LoadContext context{TextView(name)};
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    std::string references;
    for (const CCopyRename_Base* child : context.GetRootHandler()->GetDirectChildren())
        references += (child->m_nReferenceKind == EReferenceKind::Optional ? "?" : "") + child->m_sFileName + ' ';
    for (const CCopyRename_Base* file : context.GetRootHandler()->GetDirectAdditionalFiles())
        references += '+' + file->m_sFileName + ' ';
    // The inner MoveFiles only builds the request.
    const RewriteResult result = RewriteReferences(context, name, MoveFiles(context, moves, !isPreview));
    return {result, references, workspace.Read(std::string("content/village/") + name)};
}
