/*
 * Declares the settings of the document root and of five lists as tables of fields. One FIELD
 * entry makes the member and gives its default, the key it is saved under and what the editor
 * shows. Saved documents hold the keys, so renaming one cuts off the values stored under the old
 * name, while a label can change freely. The overrides, apart from the small setter of the root,
 * are defined in lists.cpp, where the classes also get their type names.
 */
#pragma once
// The root of a model document, and the lists below it that have settings of their own. Lists without settings are rows
// of lists.cpp.

#include "modeldoc/node.h"

class CModelDocRoot final : public CModelDocNode {
public:
    // The first three are hidden in the editor. The notes are saved only when changed, so SaveKV3
    // has to cope with their absence.
    FIELDS(CModelDocRoot)
    FIELD(CUtlString, m_ModelArchetype, {}, .key = "model_archetype", .label = "Archetype", .hidden = true)
    FIELD(CUtlString, m_PrimaryAssociatedEntity, {}, .key = "primary_associated_entity",
          .label = "Primary Associated Entity", .hidden = true)
    FIELD(CUtlString, m_AnimGraphName, {}, .key = "anim_graph_name", .label = "Anim Graph Name", .hidden = true)
    FIELD(CUtlString, m_ImporterNotes, {}, .key = "importer_notes", .flags = TOOLATTR_SAVED_WHEN_CHANGED)
    END_FIELDS

    void SetAnimGraphName(const char* name) { Set(&CModelDocRoot::m_AnimGraphName, name); }
    // Marks the saved importer notes as multiline text, on top of what the base class writes.
    void SaveKV3(CKV3TransferSaveContext& context) const override;
};

class CModelDocAnimationList final : public CModelDocNode {
public:
    FIELDS(CModelDocAnimationList)
    FIELD(CUtlString, m_sDefaultRootBoneName, {}, .key = "default_root_bone_name", .label = "Default Root Bone Name",
          .editor = EDIT_BONE)
    END_FIELDS
};

// The values are also row numbers of the table in lists.cpp, so a new one needs a row at the same
// place. Zero is the default of the field below.
enum class BoneCull_t : int32_t { Aggressive, LeafOnly, None };
ENUM_INFO(BoneCull_t)

class CModelDocBoneMarkupList final : public CModelDocNode {
public:
    static const char kCullHelp[];

    // The root bone is kept as a name, not as a link to a node, so it may name a bone that doesn't
    // exist.
    FIELDS(CModelDocBoneMarkupList)
    FIELD(BoneCull_t, m_eBoneCullType, {}, .key = "bone_cull_type", .label = "Bone Cull Type", .help = kCullHelp)
    FIELD(CUtlString, m_PrimaryRootBone, {}, .key = "primary_root_bone", .label = "Primary Root Bone",
          .help = "If the model has multiple root level bones, the primary root bone can be specified here, which will "
                  "ensure the specified bone is the first bone in the skeleton.",
          .editor = EDIT_BONE)
    END_FIELDS

    void Validate(CModelDocErrorList& errors, int pass) const override;
    // The text is the same for every column.
    bool GetDisplayText(CUtlString* text, int column) const override;
};

class CModelDocPhysicsShapeList final : public CModelDocNode {
public:
    FIELDS(CModelDocPhysicsShapeList)
    FIELD(bool, m_bLeaveBodyCollisionUnmodified, false, .key = "leave_body_collision_unmodified",
          .label = "Leave Body Collision Unmodified")
    END_FIELDS
};

// Has no fields of its own; the class exists for its display text.
class CModelDocPrefabList final : public CModelDocNode {
public:
    FIELDS(CModelDocPrefabList)
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

class CModelDocSoftbody final : public CModelDocNode {
public:
    // The compiled model gets the stiffness under another key than the document,
    // "cloth_stiffness_on_ragdoll", but the sleep setting under the same one.
    FIELDS(CModelDocSoftbody)
    FIELD(float, m_flStiffnessOnRagdoll, 0, .key = "stiffness_on_ragdoll", .label = "Stiffness on Ragdoll")
    FIELD(bool, m_bSleepEnabled, false, .key = "cloth_sleep_enabled", .label = "Cloth Sleep Enabled")
    FIELD(bool, m_bPerBoneScaleEnabled, false, .key = "cloth_per_bone_scale_enabled",
          .label = "Cloth Per-Bone Constraint Scale")
    END_FIELDS

    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};
