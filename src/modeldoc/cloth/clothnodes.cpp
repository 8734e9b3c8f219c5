/*
 * Registers the nodes for hand-built cloth and implements their editor side: helpers, automatic
 * names, creation wizards and one special case of loading. Cloth nodes answer to reference kinds
 * with their own names, and springs, triangles, quads and hinges store such names to say what they
 * connect. The helpers and wizards are told keys of fields rather than values, so the strings here
 * must match the .key entries in the header.
 */
#include "modeldoc/cloth/clothnodes.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/modeldoc.h"
#include "schemalib/transfer.h"

// A cloth node may be the child of another one, which is how chains are built. It shares the name
// group NAMES_CLOTH_NODE with collision groups and joint locks, so ApplyAutomaticName looks for
// clashes among those too.
MODEL_NODE(ClothNode, CModelDocClothNode, CModelDocTransform, .names = NAMES_CLOTH_NODE,
           .parents = {"Softbody", "ClothVertexMap", "ClothCollisionGroup", "ClothNode"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_node.png",
           .description = "Cloth simulation node.", .traits = MODELDOC_TRAIT_6, .secondParents = {"Softbody"})
PLAIN_MODEL_NODE(ClothCollisionGroup, "Node", .names = NAMES_CLOTH_NODE, .parents = {"Softbody", "ClothCollisionGroup"},
                 .icon = "game:tools/images/modeldoc_editor/outliner_icon_jiggle_bone.png",
                 .description = "Cloth Collision Group - colliders within the group affect only particles within the "
                                "same group.")

CLASS(CModelDocClothElement, CModelDocNode)
MODEL_NODE(ClothSpring, CModelDocClothSpring, CModelDocClothElement,
           .parents = {"Softbody", "ClothVertexMap", "ClothCollisionGroup"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_spring.png",
           .description = "Cloth simulation spring.")
MODEL_NODE(ClothTri, CModelDocClothTri, CModelDocClothElement, .parents = {"Softbody", "ClothCollisionGroup"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_tri2.png",
           .description = "Cloth simulation triad/triangle.")
MODEL_NODE(ClothQuad, CModelDocClothQuad, CModelDocClothElement,
           .parents = {"Softbody", "ClothCollisionGroup", "ClothVertexMap"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_tri.png",
           .description = "Cloth simulation tet/quad.")
MODEL_NODE(ClothStiffHinge, CModelDocClothStiffHinge, CModelDocNode,
           .parents = {"Softbody", "ClothCollisionGroup", "ClothVertexMap"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_stiff_hinge.png",
           .description = "Cloth simulation Kelager Bend constraint (stiff hinge).", .traits = MODELDOC_TRAIT_6)

MODEL_NODE(ClothJointLock, CModelDocClothJointLock, CModelDocNode, .names = NAMES_CLOTH_NODE,
           .parents = {"Softbody", "ClothNode"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_jiggle_bone.png",
           .description = "Cloth Joint Lock.", .traits = MODELDOC_TRAIT_6)
MODEL_NODE(ClothChainAlignment, CModelDocClothChainAlignment, CModelDocNode, .parents = {"Softbody"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_jiggle_bone.png",
           .description = "Cloth Chain Alignment - align joints in a ClothNode chain along X axis, as per animators' "
                          "convention.",
           .traits = MODELDOC_TRAIT_6)
CLASS(ClothVertexMapData, void)
MODEL_NODE(ClothVertexMap, CModelDocClothVertexMap, CModelDocNode, .names = NAMES_CLOTH_VERTEX_MAP,
           .parents = {"Softbody", "ClothVertexMap", "ClothNode", "ClothProxyMeshList"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_vertexmap.png",
           .description = "Cloth Vertex Map.", .traits = MODELDOC_TRAIT_1, .secondParents = {"Softbody"})

// --- Cloth nodes ----------------------------------------------------------------------------------------

static constexpr const char* kAlignmentTexts[] = {
    "Auto-detect", "Align X Along Chain", "Tail End of Rope", "2D Aim", "2D Cross"};
// One text for each value of Alignment_t, in the same order; the two lists have to grow together.
const ToolAttrHooks CModelDocClothNode::kAlignments{.choices = ListChoices<kAlignmentTexts>};

// Makes the node available to pickers that ask for either kind of cloth node. Null for other kinds
// means that this node is no candidate.
const char* CModelDocClothNode::GetReferenceName(int kind) const {
    return kind == REFERENCE_CLOTH_NODE || kind == REFERENCE_CLOTH_NODE_2 ? GetName() : nullptr;
}

void CModelDocClothNode::CreateHelpers(IModelDocHelperFactory& factory) {
    KeyValues3 parameters = HelperParameters(
        R"({ transform = { origin_key = "origin" angles_key = "angles" bone_key = "cloth_node_root_bone" } })");
    AddHelper(factory, "locator_axis", parameters);
    // The value is the key of the field, not its state. It is added after the axis helper was
    // requested, so just the three helpers below are given it.
    parameters.SetMemberString("has_world_collision", "has_world_collision");
    for (const char* kind : {"ClothNodeStatics", "ClothNodeDynamics", "ClothNodeTrajectory"})
        AddHelper(factory, kind, parameters);
}

// Only static nodes get a special label; false leaves the text untouched. Rotation is looked at
// just for static nodes, as its field is hidden for the rest.
bool CModelDocClothNode::GetDisplayText(CUtlString* text, int) const {
    if (m_bIsStatic) *text = m_bAllowRotation ? "ClothNode [static rotating]" : "ClothNode [static]";
    return m_bIsStatic;
}

// Names the node after its bone and appends the first free number if needed. If "tail_clothNode"
// and "tail_clothNode_1" belong to others, the result is "tail_clothNode_2". Without a document
// there is nothing to check against, and the name stays as it is.
void CModelDocClothNode::ApplyAutomaticName() {
    if (!GetDocument()) return;
    const CUtlString base = MakeValidModelDocName(m_ClothNodeRootBone + "_clothNode");
    CUtlString name = base;
    // Captures by reference, so each call tests the current value of name.
    const auto isTaken = [&] {
        const CModelDocNode* holder = GetDocument()->FindNodeByName(NAMES_CLOTH_NODE, name.Get());
        // The node itself does not count as a clash; otherwise, naming it twice would add a number
        // to a name it already holds.
        return holder && holder != this;
    };
    // Formats from base and not from name, or the suffixes would pile up as "_1_2".
    for (int i = 1; isTaken(); ++i) name.Format("%s_%d", base.Get(), i);
    GetDocument()->RenameNode(this, name.Get());
}

// Asks for the bone alone, which is also what ApplyAutomaticName builds the name from.
void CModelDocClothNode::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "cloth_node_root_bone", REFERENCE_BONE, true);
}

// --- Springs, triangles and quads -----------------------------------------------------------------------

void CModelDocClothElement::CreateHelpers(IModelDocHelperFactory& factory) {
    // The count comes from the derived class's constructor, so one helper serves springs,
    // triangles and quads.
    KeyValues3 parameters;
    parameters.SetMemberInt("nodeCount", m_nNodeCount);
    AddHelper(factory, "ClothElement", parameters);
}

// Adds one step that picks as many cloth nodes as the element connects. Just the first key is
// named, so derived classes need their fields to run on from cloth_node_0 without a gap.
void CModelDocClothElement::AddNodePickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // A reference to the parameters of the new step, so finish filling them before adding another
    // step to the list.
    KeyValues3& parameters = AddWizardStep(steps, "Pick Target Cloth Nodes:", "attribute_picker");
    parameters.SetMemberString("target_attribute", "cloth_node_0");
    parameters.SetMemberInt("picks_expected", m_nNodeCount);
    parameters.SetMemberInt("allow_none", 1);
    // The kind that CModelDocClothNode::GetReferenceName answers to.
    parameters.SetMemberInt("pick_type", REFERENCE_CLOTH_NODE);
}

void CModelDocClothStiffHinge::CreateHelpers(IModelDocHelperFactory& factory) {
    // A hinge is not a CModelDocClothElement and has no stored count, so the three is written out;
    // it matches its three node fields.
    AddHelper(factory, "ClothElement", HelperParameters("{ nodeCount = 3 showStatic = false }"));
}

// Order matters: the first pick is the hinge, and the next two are its bases. Each target key is
// listed, and unlike the shared picker step this one does not allow an empty choice.
void CModelDocClothStiffHinge::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    steps.push_back({"multi_attribute_picker", HelperParameters(R"({ wizard_title = "Hinge, Base, Base"
        wizard_prompt = "Pick 3 target cloth nodes" target_attributes = [ "cloth_node_0", "cloth_node_1", "cloth_node_2" ]
        pick_type = 21 allow_none = false })")});
}

// --- Others ---------------------------------------------------------------------------------------------

void CModelDocClothChainAlignment::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // "cloth_base_bone" has to stay equal to the key of m_BaseBone.
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "cloth_base_bone", REFERENCE_BONE, true);
}

// Both keys stand for m_flWeight. A file with a weight of 0.25 and no volumetric_solve ends up
// with 0.25. If volumetric_solve is present, the result of the normal loading is kept.
void CModelDocClothVertexMap::LoadKV3(CKV3TransferLoadContext& context) {
    // Must run first: the base class loads the fields, and the correction below needs the last
    // word.
    CModelDocNode::LoadKV3(context);
    // Files may have only one of the two.
    const KeyValues3* weight = context.CurrentObject()->FindMember("weight");
    if (weight && !context.CurrentObject()->FindMember("volumetric_solve")) m_flWeight = weight->GetFloat();
}
