/*
 * Registers the nodes that describe morph controls and the rules between them, and names pairs of
 * controls. Most of it is data: a rule list takes the various lists, and each list takes its own
 * kind of entry through the parents given here. The code at the end supplies the name prompt for a
 * new control and a readable name for a pair that has none.
 */
#include "modeldoc/animation/morphs.h"

#include "modeldoc/editorsupport.h"

// Of the types here, this one alone has a name set and a reference kind.
MODEL_NODE(MorphControl, CModelDocMorphControl, CModelDocNode, .names = NAMES_MORPH_CONTROL,
           .reference = REFERENCE_MORPH_CONTROL, .parents = {"MorphControlList"}, .icon = "morph_control",
           .description = "Input morph control for a specific delta", .traits = MODELDOC_TRAIT_1)
MODEL_NODE(MorphRule, CModelDocMorphRule, CModelDocNode, .parents = {"MorphRuleList"}, .icon = "morph_rule",
           .description = "Morph rule")
MODEL_NODE(MorphParams, CModelDocMorphParams, CModelDocNode, .parents = {"RenderMesh", "RenderMeshFile"},
           .icon = "morph_params", .description = "Input morph params")

PLAIN_MODEL_NODE(MorphCombinationShapeList, "Node", .parents = {"MorphRuleList"},
                 .icon = "morph_combination_shape_list", .description = "A list of morph combination shapes")
MODEL_NODE(MorphCombinationShape, CModelDocMorphCombinationShape, CModelDocNode,
           .parents = {"MorphCombinationShapeList"}, .icon = "morph_combination_shape",
           .description = "A shape which is applied as a corrective shape when the referenced shapes are active, "
                          "referenced shapes are separated by double underscores, i.e. '__'")

PLAIN_MODEL_NODE(MorphControlPairList, "Node", .parents = {"MorphRuleList"}, .icon = "morph_control_pair_list",
                 .description = "A list of pairs of morph controls")
MODEL_NODE(MorphControlPair, CModelDocMorphControlPair, CModelDocNode, .parents = {"MorphControlPairList"},
           .icon = "morph_control_pair",
           .description = "Two morph controls which should be grouped into a single control")

PLAIN_MODEL_NODE(MorphStereoControlList, "Node", .parents = {"MorphRuleList"}, .icon = "morph_stereo_control_list",
                 .description = "A list morphs controls which should be split into right_ and left_ stereo controls if "
                                "a balance map is present")
MODEL_NODE(MorphStereoControl, CModelDocMorphStereoControl, CModelDocNode, .parents = {"MorphStereoControlList"},
           .icon = "morph_stereo_control",
           .description = "A morph control which should be split into right_ and left_ stereo controls if a balance "
                          "map is present")

PLAIN_MODEL_NODE(MorphIncrementalControlList, "Node", .parents = {"MorphRuleList"},
                 .icon = "morph_incremental_control_list",
                 .description = "A list morph controls which control a set of weighted shapes")
PLAIN_MODEL_NODE(MorphIncrementalControl, "Node", .parents = {"MorphIncrementalControlList"},
                 .icon = "morph_incremental_control",
                 .description = "A morph control which controls a set of weighted shapes", .traits = MODELDOC_TRAIT_1)
MODEL_NODE(MorphIncrementalShape, CModelDocMorphIncrementalShape, CModelDocNode, .parents = {"MorphIncrementalControl"},
           .icon = "morph_incremental_shape", .description = "A morph Shape which Shapes a set of weighted shapes")

ENUM_ROWS(MorphFalloff_t, MORPH_FALLOFFS, .anyCase = true)
PLAIN_MODEL_NODE(MorphDominanceList, "Node", .parents = {"MorphRuleList"}, .icon = "morph_dominance_list",
                 .description = "A list morph dominators")
MODEL_NODE(MorphDominator, CModelDocMorphDominator, CModelDocNode, .parents = {"MorphDominanceList"},
           .icon = "morph_dominator", .description = "A morph dominator", .traits = MODELDOC_TRAIT_1)
MODEL_NODE(MorphSuppressedShape, CModelDocMorphSuppressedShape, CModelDocNode, .parents = {"MorphDominator"},
           .icon = "morph_suppressed_shape", .description = "A morph Shape which Shapes a set of weighted shapes..")

void CModelDocMorphControl::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // A control is asked for its name and nothing else.
    AddWizardStep(steps, "New morph control name:", "name_prompt");
}

CUtlString CModelDocMorphControlPair::BuildPairName() const {
    // A name given by the user wins over the built one.
    if (*GetName()) return GetName();
    // A copy, since the prefix is cut off below and the node itself must stay as it is.
    CUtlString second = m_sMaxMorphShape;
    // When both shapes are on the same side, the side is said once: left_smile and left_frown
    // become left_smileAndFrown. With left_smile and right_smile nothing is cut, and the result is
    // left_smileAndright_smile.
    for (const std::string_view side : {"left_", "right_"}) {
        // Case is ignored, so Left_ matches too, and the first shape keeps its prefix as it was
        // written.
        if (!StartsWithNoCase(m_sMinMorphShape, side) || !StartsWithNoCase(second, side)) continue;
        second.erase(0, side.size());
        // A second shape that is nothing but the prefix is empty by now and has no first letter to
        // change.
        if (!second.empty()) second[0] = UpperChar(second[0]);
        break;
    }
    // Empty shape names are not treated specially; with both empty the result is just "And".
    return m_sMinMorphShape + "And" + second;
}

bool CModelDocMorphControlPair::GetDisplayText(CUtlString* text, int) const {
    // For a named pair the text is left untouched and false is returned.
    if (*GetName()) return false;
    // An unnamed pair shows its type and the built name, such as MorphControlPair
    // left_smileAndFrown.
    text->Format("%s %s", GetTypeName(), BuildPairName().Get());
    return true;
}
