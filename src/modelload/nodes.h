#pragma once
// What models are made of: the nodes of a document that aren't disabled.

#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"

template <class Node> CUtlVector<Node*> GetNodes(const CModelDoc& document) {
    return document.GetRootNode()->GetChildrenOfType<Node>(ModelDocDepth::All, FIND_ENABLED);
}

// `What` is "bone", "material" or the like. Not all nodes have names.
inline void WarnOfMissing(CModelDocErrorList& errors, const char* what, const char* missing,
                          const CModelDocNode& user) {
    const char* name = user.GetName();
    errors.ReportWarning(&user,
                         *name ? "There is no %s \"%s\" for %s \"%s\"" : "There is no %s \"%s\" for %s%s",
                         what,
                         missing,
                         user.GetTypeName(),
                         name);
}
