/*
 * Registers the break piece classes with the text names of their enums, and writes an external
 * piece as one record of the compiled model's break_list. The placement mode runs through all of
 * it: GetPlaces picks the frame in which the offset counts, the helpers show the axis for that
 * frame, and WriteModelKeyValues names a bone or an attachment just in the matching mode. Embedded
 * pieces have no writer here; they reach the list through the external piece that their
 * GenerateData makes.
 */
#include "modeldoc/gamedata/breakpieces.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/gamekeys.h"
#include "modeldoc/placement.h"

static constexpr EnumRow kPlacements[] = {
    {0, "default", "Default"}, {1, "bone", "Place On Bone"}, {2, "attachment", "Place On Attachment"}};
constinit const EnumInfo enumInfo_BreakPiecePlacement_t{
    "BreakPiecePlacement_t", sizeof(BreakPiecePlacement_t), kPlacements, {.anyCase = true}};
// In this table and in kNameModes the position of a row has to equal its number, because
// WriteModelKeyValues uses the enum value as an index into the rows.
static constexpr EnumRow kCollisionGroups[] = {
    {0, "default", "Default"}, {1, "debris", "Debris"}, {2, "interactive", "Interactive"}};
constinit const EnumInfo enumInfo_BreakPieceCollision_t{
    "BreakPieceCollision_t", sizeof(BreakPieceCollision_t), kCollisionGroups, {.anyCase = true}};
static constexpr EnumRow kNameModes[] = {{0, "none", "Default (No Name)"},
                                         {1, "inherit_owner", "Inherit Owner Name"},
                                         {2, "prefix_owner", "Combine Owner + Part Name"}};
constinit const EnumInfo enumInfo_BreakPieceNaming_t{
    "BreakPieceNaming_t", sizeof(BreakPieceNaming_t), kNameModes, {.anyCase = true}};

MODEL_NODE(BreakPiece, CModelDocBaseBreakPiece, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"BreakPieceList", "BreakPiece"})
MODEL_NODE(BreakPieceExternal, CModelDocBreakPieceExternal, CModelDocBaseBreakPiece, .reference = REFERENCE_BREAK_PIECE,
           .parents = {"BreakPieceList"}, .icon = "breakpiece_external",
           .description = "Reference to a separate model to spawn when a physics prop is broken.")

const char* CModelDocBaseBreakPiece::GetReferenceName(int kind) const {
    // Null means that the piece has no name to be referred to by. That holds for a piece below
    // another piece and for one that has no parent yet.
    return GetParent() && GetParent()->IsExactClass("BreakPieceList") ? CModelDocNode::GetReferenceName(kind) : nullptr;
}

ModelDocPlaces_t CModelDocBaseBreakPiece::GetPlaces() {
    // The result holds a pointer to m_vOffset and not a copy, so whoever moves the point changes
    // the field, and the piece has to outlive the result.
    if (IsPlacedOnBone()) return {ModelDocPlacement::OfBone(*this, m_PlacementBone.Get()), {&m_vOffset}};
    if (IsPlacedOnAttachment()) return {ModelDocPlacement::OfAttachment(*this, m_PlacementAttach.Get()), {&m_vOffset}};
    return {.m_Points = {&m_vOffset}};
}

// Adds three axes for the same offset and rotation, each with its own enabled_key. The mode has
// one value at a time, so no two of the keys are true together, and a change of mode needs no new
// helpers.
void CModelDocBreakPieceExternal::CreateHelpers(IModelDocHelperFactory& factory) {
    for (
        const char* parameters : {
            R"({ transform = { origin_key = "offset" angles_key = "offset_rotation" }
                  draw_parent = true enabled_key = "is_placement_mode_default" })",
            R"({ transform = { origin_key = "offset" angles_key = "offset_rotation" attachment_key = "placement_attach" }
                  draw_parent = true enabled_key = "is_placement_mode_attach" })",
            R"({ transform = { origin_key = "offset" angles_key = "offset_rotation" bone_key = "placement_bone" }
                  draw_parent = true enabled_key = "is_placement_mode_bone" })"})
        AddHelper(factory, "locator_axis", HelperParameters(parameters));
}

// Games know some of the members by other names than documents do.
void CModelDocBreakPieceExternal::WriteModelKeyValues(KeyValues3& keyValues) const {
    // Appends to the array, so each piece adds a record of its own behind those already there.
    KeyValues3& record = AppendToArray(keyValues, "break_list");
    record.SetMemberString("piece_name", GetName());
    // The key itself tells the kind of piece: the same path goes under one of the two names.
    record.SetMemberResource(m_bRagdoll ? "ragdoll" : "model", m_Model);
    // Writes the row's text for a choice other than the default. Debris is 1 and becomes "debris";
    // 0 leaves the key out, and so does a number beyond the table, which would otherwise be read
    // past its end.
    const auto writeChoice = [&](const char* name, const EnumInfo& names, auto value) {
        if (int(value) > 0 && int(value) < int(names.rows.size()))
            record.SetMemberString(name, names.rows[int(value)].name);
    };
    writeChoice("collision_group_override", enumInfo_BreakPieceCollision_t, m_nCollisionGroup);
    // Reads x, y and z as an array of three floats, which relies on their lying next to each other
    // in this order. The same goes for the angles.
    record.SetMemberFloatArray("offset", {&m_vOffset.x, 3}, KV3SpecificType::Vector);
    record.SetMemberFloatArray("offset_rotation", {&m_qOffsetRotation.x, 3}, KV3SpecificType::QAngle);
    record.SetMemberFloat("fadetime", m_flFadeTime);
    record.SetMemberFloat("fademindist", m_flFadeMinDist);
    record.SetMemberFloat("fademaxdist", m_flFadeMaxDist);
    writeChoice("name_mode", enumInfo_BreakPieceNaming_t, m_nNameMode);
    record.SetMemberFloat("random_spawn_chance", m_flRandomSpawnChance);
    record.SetMemberBool("suppress_creation_on_death", m_bSuppressCreationOnDeath);
    record.SetMemberBool("is_essential_piece", m_bIsEssentialPiece);
    record.SetMemberBool("can_player_pickup_piece", m_bCanPlayerPickupPiece);
    record.SetMemberBool("inherit_owner_joints", m_bInheritOwnerJoints);
    // The mode decides and not the text, because a name typed for one mode stays in its field
    // after a change to another.
    if (IsPlacedOnBone()) record.SetMemberString("placementbone", m_PlacementBone);
    if (IsPlacedOnAttachment()) record.SetMemberString("placementattachment", m_PlacementAttach);
    if (m_bForceMotionDisabled) record.SetMemberBool("force_motion_disabled", true);
    // -1 stands for no override. A health of 0 is a value like others and is written.
    if (m_nHealthOverride != -1) record.SetMemberInt("health_override", m_nHealthOverride);
}
