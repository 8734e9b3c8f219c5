/*
 * Declares the nodes from which a model's configurations are put together, and the contexts of the
 * two passes that walk them. Building goes down the tree through AddConfigElements and validation
 * through ValidateConfig; by default a node just passes either call on to the nodes in it. What a
 * pass has to remember, such as the nodes it has handled and the references that are open, is kept
 * in its context and not in the nodes. The reference, the pick and the attached model override
 * both walks, because the nodes in them, or the lack of any, mean something else there.
 */
#pragma once
// Configurations of a model: named lists of what to change on it and to attach to it. A game picks one for an entity.
//
// A configuration becomes records of the compiled model (modeldata/modelconfig.h):
//
//     ModelConfigBuildContext context{errors};
//     CModelConfig* config = context.Build(*node); // null after an error; the context keeps it

#include "mathlib/color.h"
#include "mathlib/colorgradient.h"
#include "mathlib/decl_types.h"
#include "modeldata/modelconfig.h"
#include "modeldoc/node.h"

#include <map>
#include <set>

class CModelDocBaseConfigNode;

// State of one build. It owns the records through m_Configs, so a pointer from Build() is good
// only as long as the context, or whoever takes the record out of it, keeps the record alive. Use
// the same context for configurations that may refer to each other, or a shared target is built
// again in the next one. The error list is held by reference and must outlive the context.
struct ModelConfigBuildContext {
    CModelDocErrorList& m_Errors;
    bool m_bAllowEditorOnly = false;
    std::vector<std::unique_ptr<CModelConfig>> m_Configs = {}; // in the order in which they were made

    // Each node is built once. One without a name gets a generated one.
    CModelConfig* Build(const CModelDocBaseConfigNode& node, const char* name = nullptr);

    // Keyed by the address of the node: the tree must not be changed while the context is in use,
    // or an entry may stand for a node that is gone. The records here aren't owned.
    std::map<const CModelDocNode*, CModelConfig*> m_ByNode = {};
    std::set<CUtlString> m_Names = {};
    int m_nUnnamed = 0;
    // A target that is already in this list when it is about to be followed closes a circle, such
    // as A referring to B and B back to A.
    CUtlVector<const CModelDocNode*> m_OpenReferences = {}; // that are being followed
    int m_nFollowed = 0;                                    // references for the configuration that is being built
};

// Counterpart of the build context that makes no records and gives only an answer and the errors.
// It also goes by the addresses of nodes, so the tree has to stay as it is between calls.
struct ModelConfigValidation {
    CModelDocErrorList& m_Errors;

    // False after the first error. Like when they are built, each is looked at once, and may offer itself in a pick.
    bool Validate(const CModelDocBaseConfigNode& node);

    // Begun is less than done: being in this set says nothing about the outcome, which m_Results
    // keeps for the targets of references.
    std::set<const CModelDocNode*> m_Begun = {};
    CUtlVector<const CModelDocNode*> m_OpenReferences = {};
    // Look things up with find(): operator[] would add a missing node as false, which reads like a
    // failed validation.
    std::map<const CModelDocNode*, bool> m_Results = {}; // of what was referred to
};

// Common base of configurations, references and elements. A type that overrides neither walk is a
// plain container: its elements are those of the nodes in it, one after the other.
class CModelDocBaseConfigNode : public CModelDocNode {
public:
    using Elements = CUtlVector<std::unique_ptr<CModelConfigElement>>;

    FIELDS(CModelDocBaseConfigNode)
    END_FIELDS

    // What it does, in order. Both pass on to the nodes in it, unless a type does something itself.
    virtual void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const;
    // Both walks are const, so an override has to put what it wants to remember into the context.
    // An override that doesn't call on the nodes in it, or on the default, leaves them out.
    virtual bool ValidateConfig(ModelConfigValidation& validation) const; // false after the first error

    // The pointers are into the tree and not owned; they go stale when a node is removed.
    CUtlVector<CModelDocBaseConfigNode*> GetConfigNodes() const; // in it and in its folders, without disabled ones
};

// Adds nothing to its base, but gives the dynamic and the spawn configuration a type in common,
// which references and elements don't have.
class CModelDocConfigGroup : public CModelDocBaseConfigNode {
public:
    FIELDS(CModelDocConfigGroup)
    END_FIELDS
};

// Builds as any group does. Validate() is the check of the node itself, which runs in numbered
// passes over the document, and is separate from ValidateConfig(), which walks what a
// configuration leads to.
class CModelDocDynamicConfig : public CModelDocConfigGroup {
public:
    FIELDS(CModelDocDynamicConfig)
    END_FIELDS
    void Validate(CModelDocErrorList& errors, int pass) const override;
};

// Neither walk is overridden here, so the two flags don't change which elements the nodes in it
// give.
class CModelDocSpawnConfig final : public CModelDocConfigGroup {
public:
    FIELDS(CModelDocSpawnConfig)
    FIELD(bool, m_bHideMaterialGroupInTools, false, .key = "hide_materialgroup_in_tools",
          .label = "Hide Materialgroup in Tools")
    FIELD(bool, m_bHideRenderColorInTools, false, .key = "hide_rendercolor_in_tools",
          .label = "Hide Render Color in Tools")
    END_FIELDS
    void Validate(CModelDocErrorList& errors, int pass) const override;
};

// Stands for another configuration.
class CModelDocConfigReference final : public CModelDocBaseConfigNode {
public:
    // The target is kept as a name and not as a pointer, so it is looked up when needed, and
    // nothing here dangles when the other node is deleted.
    FIELDS(CModelDocConfigReference)
    FIELD(CUtlString, m_ConfigReference, {}, .key = "config_reference", .label = "Config", .editor = EDIT_CONFIG)
    END_FIELDS

    const CModelDocBaseConfigNode* FindTarget() const; // null when there is none
    // Replaces the default walk, because the elements come from the target and not from nodes
    // below this one. It is the step that could go round in a circle, which is why both contexts
    // list their open references.
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
    bool ValidateConfig(ModelConfigValidation& validation) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// --- Elements -------------------------------------------------------------------------------------------

class CModelDocConfigElement : public CModelDocBaseConfigNode {
public:
    // Single steps, as opposed to whole configurations. As an element is a config node too, it can
    // hold others, which the pick and the attached model build on.
    FIELDS(CModelDocConfigElement)
    END_FIELDS
};

// One of the configurations in it, chosen by the user or at random.
class CModelDocConfigElement_Pick final : public CModelDocConfigElement {
public:
    // The nodes in it are alternatives. The default walk would add the elements of all of them one
    // after the other, so both walks are overridden.
    FIELDS(CModelDocConfigElement_Pick)
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
    // As a configuration may offer itself in a pick, coming back to a node that has been begun is
    // no error by itself, and going into it again would never end.
    bool ValidateConfig(ModelConfigValidation& validation) const override;
};

// Like the elements after it, except for the attached model, it overrides only the build.
// Validation is the inherited walk over the nodes in it.
class CModelDocConfigElement_Command final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_Command)
    FIELD(CUtlString, m_Command, {}, .key = "command", .label = "Command")
    FIELD(CUtlString, m_Args, {}, .key = "args", .label = "Args") // a KV3 value
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

class CModelDocConfigElement_RandomColor final : public CModelDocConfigElement {
public:
    // The key "gradient" stands here twice. The field holds the gradient that is saved, the
    // property shows the same one as text for the editor and is neither saved nor copied. Text
    // that isn't a gradient is replaced by the present one before it is set, so a typing error
    // changes nothing.
    FIELDS(CModelDocConfigElement_RandomColor)
    FIELD(CColorGradient, m_Gradient, {}, .key = "gradient")
    PROP(CUtlString, "gradient", GetGradientText, SetGradientText, .label = "Gradient",
         .help = "A random color will be selected from this gradient.", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED, .editor = EDIT_GRADIENT,
         .accept = ACCEPT(if (!IsGradientText(value)) value = self.GetGradientText()))
    END_FIELDS

    CUtlString GetGradientText() const;                 // as a KV3 document
    // Static, as it judges a text without a node: the accept hook can ask before anything is
    // changed.
    static bool IsGradientText(const CUtlString& text); // the log says what is wrong
    void SetGradientText(const CUtlString& text);
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

// The group goes by name, the choice by number. The field sets no limits, so the number may be
// negative or larger than the group has choices.
class CModelDocConfigElement_SetBodygroup final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_SetBodygroup)
    FIELD(CUtlString, m_GroupName, {}, .key = "group_name", .label = "Group Name")
    FIELD(int32_t, m_nChoice, 0, .key = "choice", .label = "Choice")
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

// Has the same keys as the element for the model itself, so in a saved document only the class of
// the node tells which models are meant.
class CModelDocConfigElement_SetBodygroupOnAttachedModels final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_SetBodygroupOnAttachedModels)
    FIELD(CUtlString, m_GroupName, {}, .key = "group_name", .label = "Group Name")
    FIELD(int32_t, m_nChoice, 0, .key = "choice", .label = "Choice")
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

class CModelDocConfigElement_SetMaterialGroup final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_SetMaterialGroup)
    FIELD(CUtlString, m_MaterialGroup, {}, .key = "material_group", .label = "Material Group")
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

// Repeats the field of the element above, which is final and can't be derived from. A change to
// the key or the editor of one has to be made in the other to keep them alike.
class CModelDocConfigElement_SetMaterialGroupOnAttachedModels final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_SetMaterialGroupOnAttachedModels)
    FIELD(CUtlString, m_MaterialGroup, {}, .key = "material_group", .label = "Material Group")
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

// The fixed counterpart of the random color. It starts as white with full alpha.
class CModelDocConfigElement_SetRenderColor final : public CModelDocConfigElement {
public:
    FIELDS(CModelDocConfigElement_SetRenderColor)
    FIELD(Color, m_Color, Color(255, 255, 255, 255), .key = "color", .label = "Color")
    END_FIELDS
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
};

// --- Attached models ------------------------------------------------------------------------------------

#define MODELDOC_ATTACHMENT_TYPES(ROW)                                                                                 \
    ROW(root, 0, "Root-Relative")                                                                                      \
    ROW(attach, 1, "Bone or Attachment")                                                                               \
    ROW(bonemerge, 2, "Bonemerged")                                                                                    \
    ROW(bonemergeflex, 3, "Bonemerged With Morphs")
// A new type needs a row with a number of its own; documents and models may hold the old numbers,
// so these stay. IsOffsetUsed() names only root and attach, so a new type has no offsets until it
// is added there.
ENUM(ModelDocAttachmentType_t, int32_t, MODELDOC_ATTACHMENT_TYPES)

// The configurations in it apply to the attached model.
class CModelDocConfigElement_AttachedModel final : public CModelDocConfigElement {
public:
    using Type = ModelDocAttachmentType_t;
    static const ToolAttrHooks kAttachmentsOfModel;

    // What is shown depends on m_AttachmentType and the two switches for offsets, so these three
    // mark the shown attributes as dirty; otherwise the editor would go on showing the former set.
    // Hiding a field doesn't clear it: an origin that was typed in for root is still there after a
    // change to bonemerge, so ask HasOffset() before using it.
    FIELDS(CModelDocConfigElement_AttachedModel)
    FIELD(CUtlString, m_ModelName, {}, .key = "model_name", .label = "Model", .editor = EDIT_RESOURCE,
          .editorArgument = "kmdl")
    FIELD(CUtlString, m_EntityClass, {}, .key = "entity_class", .label = "Entity Class Override")
    FIELD(Type, m_AttachmentType, Type::root, .key = "attachment_type", .label = "Attachment Type",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(CUtlString, m_AttachPointName, {}, .key = "attach_point", .label = "Attachment Name",
          .editor = EDIT_ATTACHMENT, .state = STATE(self.m_AttachmentType == Type::attach ? Editable : Hidden))
    FIELD(bool, m_bUseLocalAttachPointOffset, false, .key = "use_local_attach_point_offset",
          .label = "Use Child Offset Attachment", .dirty = MODELDOC_SHOWN_ATTRIBUTES,
          .state = STATE(self.m_AttachmentType == Type::attach ? Editable : Hidden))
    FIELD(CUtlString, m_LocalAttachPointOffsetName, {}, .key = "local_attach_point_offset",
          .label = "Child Offset Attachment Name", .editor = EDIT_CHOICES,
          .state = STATE(self.HasChildOffset() ? Editable : Hidden), .hooks = &kAttachmentsOfModel)
    FIELD(bool, m_bUseAdditionalOffset, false, .key = "use_additional_offset", .label = "Offset From Attachment",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = STATE(self.m_AttachmentType == Type::attach ? Editable : Hidden))
    FIELD(Vector, m_vRelativeOrigin, {}, .key = "relative_origin", .label = "Offset Origin",
          .state = STATE(self.HasOffset() ? Editable : Hidden))
    FIELD(QAngle, m_aRelativeAngles, {}, .key = "relative_angles", .label = "Offset Angles",
          .state = STATE(self.HasOffset() ? Editable : Hidden))
    FIELD(bool, m_bUserSpecifiedColor, false, .key = "user_specified_color", .label = "User-Specified Color")
    FIELD(bool, m_bUserSpecifiedMaterialGroup, false, .key = "user_specified_materialgroup",
          .label = "User-Specified MaterialGroup")
    FIELD(bool, m_bAcceptParentMaterialDrivenDecals, false, .key = "accept_parent_materialdriven_decals",
          .label = "Accept Parent Material-Driven Decals")
    // For the helper in the viewport.
    PROP(bool, "additional_offset_is_relevant", HasOffset, KeepDerived, .label = "", .notStored = true,
         .flags = TOOLATTR_INVISIBLE | TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED, .state = STATE(ReadOnly))
    FIELD(CUtlString, m_BodygroupOnOtherModels, {}, .key = "set_bodygroup_on_other_models",
          .label = "Set Bodygroup On Other Models")
    FIELD(CUtlString, m_MaterialGroupOnOtherModels, {}, .key = "set_materialgroup_on_other_models",
          .label = "Set Material Group On Other Models")
    END_FIELDS

    bool HasOffset() const { return IsOffsetUsed(m_bUseAdditionalOffset); }
    // Goes by the switch for the child's attachment, where HasOffset() goes by the one for the
    // additional offset. Both can be true at once.
    bool HasChildOffset() const { return IsOffsetUsed(m_bUseLocalAttachPointOffset); }

    // The elements of the nodes in it are meant for the attached model, so they can't go into
    // "out" beside those of the parent, as the default would have it.
    void AddConfigElements(ModelConfigBuildContext& context, Elements& out) const override;
    bool ValidateConfig(ModelConfigValidation& validation) const override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

private:
    // One rule for both offsets. Root ignores the switch, attach follows it, and the bonemerged
    // types have no offset, as their bones take the place of the parent's. So root with false
    // gives true, attach with false gives false, and bonemerge with true gives false.
    bool IsOffsetUsed(bool wanted) const {
        return m_AttachmentType == Type::root || (m_AttachmentType == Type::attach && wanted);
    }
    // Setter for a property that is worked out from other fields: there is nothing to store, so
    // the value is dropped.
    void KeepDerived(bool) {}
};
