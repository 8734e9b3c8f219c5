/*
 * Registers the node types of the document root and of the lists below it, and defines what the
 * ones with settings do. Lists without settings differ only in name, icon and the odd trait, so a
 * LIST row is their whole definition. LIST_WITH_SETTINGS ties a type name to a class of lists.h
 * instead. Both kinds are singletons that go directly under RootNode. The functions further down
 * are overrides for saving, display text, validation and the key values of the compiled model.
 */
#include "modeldoc/lists.h"

#include "modeldoc/bone.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"
#include "morv0/kv3text.h"
#include "schemalib/transfer.h"

// --- The root -------------------------------------------------------------------------------------------

MODEL_NODE(RootNode, CModelDocRoot, CModelDocNode, .kind = MODELDOC_SINGLETON, .icon = "root")

void CModelDocRoot::SaveKV3(CKV3TransferSaveContext& context) const {
    // The base class writes the fields, so it must run first: before that there is no
    // importer_notes member to mark.
    CModelDocNode::SaveKV3(context);
    // The member is missing when the notes weren't saved, which is the case while they are
    // unchanged. The flag is added to those already there, so other annotations remain.
    if (KeyValues3* notes = context.CurrentObject()->FindMember("importer_notes"))
        notes->SetAnnotationFlags(notes->GetAnnotationFlags() | KV3_ANNOTATION_MULTILINE);
}

// --- Lists ----------------------------------------------------------------------------------------------

// What may stand in a list says so itself, in its .parents.
#define LIST(Type, image, ...)                                                                                         \
    PLAIN_MODEL_NODE(Type, "Node", .kind = MODELDOC_SINGLETON, .parents = {"RootNode"}, .icon = image, ##__VA_ARGS__)

// A row gives the type name and the icon. Further arguments go into the registration as they are,
// as with ScratchArea, whose trait lets it take children that don't name it as a parent.
LIST(AttachmentList, "attachment_list")
LIST(BodyGroupList, "body_group_list")
LIST(BreakPieceList, "break_piece_list")
LIST(ChildDocumentList, "child_document_list")
LIST(ClothProxyMeshList, "cloth_proxy_mesh_list")
LIST(ClothShapeList, "cloth_shape_list")
LIST(DynamicConfigList, "dynamic_config_list")
LIST(GameDataList, "game_data_list")
LIST(HitboxSetList, "hitbox_set_list")
LIST(JiggleBoneList, "jiggle_bone_list")
LIST(LODGroupList, "lod_group_list")
LIST(MaterialGroupList, "material_group_list")
LIST(ModelDataList, "model_data_list")
LIST(ModelModifierList, "model_modifier_list")
LIST(MorphControlList, "morph_control_list")
LIST(MorphRuleList, "morph_rule_list")
LIST(PhysicsBodyMarkupList, "physics_body_markup_list")
LIST(PhysicsJointList, "physics_joint_list")
LIST(PoseParamList, "poseparam_list")
LIST(RenderMeshList, "rendermesh_list")
LIST(ScaleSetList, "bone")
LIST(ScratchArea, "scratch_area", .traits = MODELDOC_ACCEPTS_ANY_CHILD)
LIST(SelectionSetList, "selection_set_list")
LIST(Skeleton, "skeleton")
LIST(TextureGeneratorList, "texture_generator_list")
LIST(KSNAPList, "ksnap_list")
LIST(WeightListList, "weightlist_list")
#define LIST_WITH_SETTINGS(Type, Class, image)                                                                         \
    MODEL_NODE(Type, Class, CModelDocNode, .kind = MODELDOC_SINGLETON, .parents = {"RootNode"}, .icon = image)

LIST_WITH_SETTINGS(AnimationList, CModelDocAnimationList, "animation_list")
LIST_WITH_SETTINGS(BoneMarkupList, CModelDocBoneMarkupList, "bone_markup_list")
LIST_WITH_SETTINGS(PhysicsShapeList, CModelDocPhysicsShapeList, "physics_shape_list")
LIST_WITH_SETTINGS(PrefabList, CModelDocPrefabList, "external_reference_list")
LIST_WITH_SETTINGS(Softbody, CModelDocSoftbody, "cloth_effect_softbody")

bool CModelDocPrefabList::GetDisplayText(CUtlString* text, int) const {
    *text = "Global Prefab List";
    return true;
}

// --- Bone markup ----------------------------------------------------------------------------------------

static constexpr EnumRow kBoneCullTypes[] = {
    {0, "Aggressive", "Aggressive", ""}, {1, "Leaf Only", "Leaf Only", ""}, {2, "None", "None", ""}};
// The rows must stay in the order of the enum's values, since GetCullName uses a value as the
// index of its row.
constinit const EnumInfo enumInfo_BoneCull_t{"BoneCull_t", sizeof(BoneCull_t), kBoneCullTypes, {.anyCase = true}};

static CUtlString GetCullName(BoneCull_t type) {
    // The cast makes a negative value very large, so one comparison covers both ends. 1 gives
    // "Leaf Only", while -1 and 3 give an empty text.
    return size_t(type) < std::size(kBoneCullTypes) ? kBoneCullTypes[size_t(type)].label : "";
}

// A constant from the start, so the field table that points to it doesn't depend on the order in
// which files are initialised.
constinit const char CModelDocBoneMarkupList::kCullHelp[] =
    "Specify the type of culling of the skeleton for animated models.\t\t\t<br><b>NOTE</b>: Models without animations "
    "are always Aggressive.<br>\n\t\t\t<table>\t\t\t<tr>\t\t\t<th align=\"left\"><b>Aggressive</b></th>\t\t\t"
    "<th align=\"left\">Removes any bones which are not skinned or referenced</th>\t\t\t</tr>\t\t\t<tr>\t\t\t"
    "<th align=\"left\"><b>Leaf Only</b></th>\t\t\t<th align=\"left\">Removes any bones which are not skinned or "
    "referenced that have no children</th>\t\t\t</tr>\t\t\t<tr>\t\t\t<th align=\"left\"><b>None</b></th>\t\t\t"
    "<th align=\"left\">Doesn't remove any bones</th>\t\t\t</tr>\t\t\t</table>";

bool CModelDocBoneMarkupList::GetDisplayText(CUtlString* text, int) const {
    // A disabled list shows Aggressive whatever its own setting is. With three children and None
    // chosen, the text ends in ":: None (3)" when enabled and in ":: Disabled (Aggressive) (3)"
    // when not.
    if (IsDisabledInHierarchy())
        text->Format("%s :: Disabled (Aggressive) (%d)", GetTypeName(), GetChildCount());
    else
        text->Format("%s :: %s (%d)", GetTypeName(), GetCullName(m_eBoneCullType).Get(), GetChildCount());
    return true;
}

void CModelDocBoneMarkupList::Validate(CModelDocErrorList& errors, int) const {
    const CModelDoc* document = GetDocument();
    // Gives null for a node outside a document and for a name that no bone has. Neither is an
    // error here.
    const auto* bone = dynamic_cast<CModelDocBone*>(
        document ? document->FindNodeByName(NAMES_BONE, m_PrimaryRootBone.Get()) : nullptr);
    // Only a bone that exists and has a parent is reported: "hand" below "arm" is an error, "arm"
    // at the top isn't.
    if (bone && bone->GetParentBone())
        errors.ReportError(this,
                           "Bone '%s' is specified as the primary root bone, but is not a root level bone.",
                           m_PrimaryRootBone.Get());
}

// --- Cloth ----------------------------------------------------------------------------------------------

void CModelDocSoftbody::WriteModelKeyValues(KeyValues3& keyValues) const {
    // Zero, the default, and negative values write no key, so a softbody with default settings
    // adds nothing to the model.
    if (m_flStiffnessOnRagdoll > 0)
        keyValues.FindOrCreateMember("cloth_stiffness_on_ragdoll")->SetDouble(m_flStiffnessOnRagdoll);
    // Written only when it is on; a missing key stands for off.
    if (m_bSleepEnabled) keyValues.SetMemberBool("cloth_sleep_enabled", true);
}
