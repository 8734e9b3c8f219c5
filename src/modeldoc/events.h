#pragma once
// What a model document tells its listeners. A listener hears at once, may change the document, and keeps nothing.

#include "common/toolevents.h"
#include "morv0/containers.h"

class CModelDocNode;
class CModelDocSelectionSet;
struct CModelDocAtomReference;

struct ModelDocEvent_DocumentModifiedFlagChanged_t {
    static constexpr ToolEventID kID{"ModelDocEvent_DocumentModifiedFlagChanged_t"};
    bool modified;
};
struct ModelDocEvent_NodeAddedToDocument_t { // with all below it
    static constexpr ToolEventID kID{"ModelDocEvent_NodeAddedToDocument_t"};
    CModelDocNode* node;
};
struct ModelDocEvent_NodeRemovedFromDocument_t { // for each node, children first
    static constexpr ToolEventID kID{"ModelDocEvent_NodeRemovedFromDocument_t"};
    CModelDocNode* node;
};
struct ModelDocEvent_NodeRenamed_t {
    static constexpr ToolEventID kID{"ModelDocEvent_NodeRenamed_t"};
    CModelDocNode* node;
    const char *oldName, *newName;
};
struct ModelDocEvent_NodesChildListChanged_t {
    static constexpr ToolEventID kID{"ModelDocEvent_NodesChildListChanged_t"};
    CModelDocNode* const* nodes;
    int count;
};
// Both when a set has changed; the second for what is selected in the document.
struct ModelDocSelectionEvent_t {
    CModelDocSelectionSet* set;
    const CUtlOrderedSet<CModelDocAtomReference>*added, *removed;
};
struct ModelDocEvent_SelectionSetModified_t : ModelDocSelectionEvent_t {
    static constexpr ToolEventID kID{"ModelDocEvent_SelectionSetModified_t"};
};
struct ModelDocEvent_SelectionChanged_t : ModelDocSelectionEvent_t {
    static constexpr ToolEventID kID{"ModelDocEvent_SelectionChanged_t"};
};
