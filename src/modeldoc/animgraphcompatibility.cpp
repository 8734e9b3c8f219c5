/*
 * Decides whether a model has to do without what an animation graph replaces, and hides the
 * attributes concerned. The answer comes from feature switches, the graph's name in the root and
 * the model's archetype.
 */
#include "modeldoc/animgraphcompatibility.h"

#include "iface/globals.h"
#include "iface/modeldocutils.h"
#include "modeldoc/lists.h"
#include "modeldoc/modeldoc.h"

static const CModelDocRoot* GetRoot(const CModelDoc* document) {
    // Null for a node outside a document, which the caller treats like a model without a graph.
    return document ? dynamic_cast<const CModelDocRoot*>(document->GetRootNode()) : nullptr;
}

bool RequiresAnimGraphCompatibility(const CModelDocNode* node) {
    if (!node || !IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH)) return false;
    // Comes before the look at the root, so forcing works even for nodes without a document.
    if (IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH_FORCE)) return true;
    const CModelDocRoot* root = GetRoot(node->GetDocument());
    if (!IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH_CHECK) || !root || root->m_AnimGraphName.empty()) return false;
    // An archetype with the attribute is exempt. Without the utilities nobody can tell, so the
    // rules apply.
    return !g_pModelDocUtils ||
           !g_pModelDocUtils->GetArchetypeAttribute(root->m_ModelArchetype.Get(), "animgraph_attribute");
}

bool IsModelDocAttributeHidden(const CModelDocNode& node, IBaseToolAttr& attribute) {
    return (attribute.GetMetadata()->GetMemberBool("animgraph_incompatible") &&
            RequiresAnimGraphCompatibility(&node)) ||
           node.IsAttributeHiddenByNode(attribute);
}
