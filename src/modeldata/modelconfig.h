/*
 * Declares the elements that make up a model configuration, with their data described by schema
 * macros. An element can be asked for three things: to apply itself, to tell what it changes, and
 * to list what users may choose. Each has its own context, which is handed on to nested elements
 * and to the configurations that picks refer to by name. The list owns its configurations, and
 * these own their elements.
 */
#pragma once
// The configurations of a model: named lists of what to change and attach. modelconfigapply.h applies them.

#include "common/resourcehandle.h"
#include "mathlib/colorgradient.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"
#include "schemalib/platform_types.h"

// Defined in modelconfigapply.cpp. They occur here only as references, so declarations are enough.
struct ModelConfigAffectedContext_t;
struct ModelConfigApplyContext_t;
struct ModelConfigOptionContext_t;

// The base of whatever a configuration can hold. Elements stay const while they are visited; all
// that changes is in the context.
class CModelConfigElement {
public:
    // Virtual because elements are owned, and deleted, through pointers to this class.
    virtual ~CModelConfigElement() = default;
    FIELDS(CModelConfigElement)
    FIELD(CUtlString, m_ElementName)
    FIELD(CUtlVector<std::unique_ptr<CModelConfigElement>>, m_NestedElements) // null where a file had none that we know
    END_ROOT

    // For modelconfigapply.cpp. `key` is what choices for this element are kept under.
    virtual void Apply(ModelConfigApplyContext_t& context, const std::string& key) const = 0;
    // This and the next one go on to the nested elements by default. An element that changes the
    // model itself or leads to another configuration has to override this one for the change to be
    // reported.
    virtual void CollectAffectedState(ModelConfigAffectedContext_t& context, const std::string& key) const;
    virtual void CollectUserOptions(ModelConfigOptionContext_t& context, const std::string& key) const;
};

// --- What a configuration can do ------------------------------------------------------------------------

#define MODEL_CONFIG_ELEMENT void Apply(ModelConfigApplyContext_t& context, const std::string& key) const override;
// For elements that report a change, or that keep the changes of nested elements out of the
// report.
#define MODEL_CONFIG_ELEMENT_WITH_EFFECT                                                                               \
    MODEL_CONFIG_ELEMENT                                                                                               \
    void CollectAffectedState(ModelConfigAffectedContext_t& context, const std::string& key) const override;
// For elements that offer a choice, or that hide the choices behind them.
#define MODEL_CONFIG_ELEMENT_WITH_OPTIONS                                                                              \
    MODEL_CONFIG_ELEMENT_WITH_EFFECT                                                                                   \
    void CollectUserOptions(ModelConfigOptionContext_t& context, const std::string& key) const override;

#define MODEL_CONFIG_ATTACHMENT_TYPES(ROW)                                                                             \
    ROW(MODEL_CONFIG_ATTACHMENT_INVALID, -1)                                                                           \
    ROW(MODEL_CONFIG_ATTACHMENT_BONE_OR_ATTACHMENT, 0)                                                                 \
    ROW(MODEL_CONFIG_ATTACHMENT_ROOT_RELATIVE, 1)                                                                      \
    ROW(MODEL_CONFIG_ATTACHMENT_BONEMERGE, 2)                                                                          \
    ROW(MODEL_CONFIG_ATTACHMENT_COUNT, 3)
ENUM(ModelConfigAttachmentType_t, int32_t, MODEL_CONFIG_ATTACHMENT_TYPES)

// Nested elements act on the attached model.
class CModelConfigElement_AttachedModel : public CModelConfigElement {
    // Applying it adds an entry to the result, which nested elements then act on. With
    // m_bUserSpecifiedColor and m_bUserSpecifiedMaterialGroup, colour and material group come from
    // the state, under keys made from m_ElementName and not from m_InstanceName.
    FIELDS(CModelConfigElement_AttachedModel)
    FIELD(CUtlString, m_InstanceName)
    FIELD(CUtlString, m_EntityClass)
    FIELD(CStrongHandle<InfoForResourceTypeCModel>, m_hModel)
    FIELD(Vector, m_vOffset)
    FIELD(QAngle, m_aAngOffset)
    FIELD(CUtlString, m_AttachmentName)
    FIELD(CUtlString, m_LocalAttachmentOffsetName)
    FIELD(ModelConfigAttachmentType_t, m_AttachmentType,
          ModelConfigAttachmentType_t::MODEL_CONFIG_ATTACHMENT_ROOT_RELATIVE)
    FIELD(bool, m_bBoneMergeFlex)
    FIELD(bool, m_bUserSpecifiedColor)
    FIELD(bool, m_bUserSpecifiedMaterialGroup)
    FIELD(bool, m_bAcceptParentMaterialDrivenDecals)
    FIELD(CUtlString, m_BodygroupOnOtherModels)
    FIELD(CUtlString, m_MaterialGroupOnOtherModels)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_OPTIONS
};

// One of several other configurations.
class CModelConfigElement_UserPick : public CModelConfigElement {
    // The choices are names of configurations. The state keeps the chosen name as text, and the
    // first choice holds if that text isn't in the list.
    FIELDS(CModelConfigElement_UserPick)
    FIELD(CUtlVector<CUtlString>, m_Choices)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_OPTIONS
};

// The state keeps the index of what was drawn, so applying again with that state gives the same
// choice. Reordering m_Choices changes what a kept index means.
class CModelConfigElement_RandomPick : public CModelConfigElement {
    FIELDS(CModelConfigElement_RandomPick)
    FIELD(CUtlVector<CUtlString>, m_Choices)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_OPTIONS
};

// When several are applied to the same model, the last one wins.
class CModelConfigElement_SetMaterialGroup : public CModelConfigElement {
    FIELDS(CModelConfigElement_SetMaterialGroup)
    FIELD(CUtlString, m_MaterialGroupName)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_EFFECT
};

// Only adds the name to a list of the model that is being configured. It isn't reported as a
// change to that model.
class CModelConfigElement_SetMaterialGroupOnAttachedModels : public CModelConfigElement {
    FIELDS(CModelConfigElement_SetMaterialGroupOnAttachedModels)
    FIELD(CUtlString, m_MaterialGroupName)
    END_FIELDS
    MODEL_CONFIG_ELEMENT
};

class CModelConfigElement_SetRenderColor : public CModelConfigElement {
    FIELDS(CModelConfigElement_SetRenderColor)
    FIELD(Color, m_Color, Color(255, 255, 255, 255))
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_EFFECT
};

// Draws a new colour each time it is applied. Unlike a random pick, it keeps nothing in the state.
class CModelConfigElement_RandomColor : public CModelConfigElement {
    FIELDS(CModelConfigElement_RandomColor)
    FIELD(CColorGradient, m_Gradient)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_EFFECT
};

// Its change is reported for m_GroupName alone, not for body groups as a whole.
class CModelConfigElement_SetBodygroup : public CModelConfigElement {
    FIELDS(CModelConfigElement_SetBodygroup)
    FIELD(CUtlString, m_GroupName)
    FIELD(int32_t, m_nChoice)
    END_FIELDS
    MODEL_CONFIG_ELEMENT_WITH_EFFECT
};

class CModelConfigElement_SetBodygroupOnAttachedModels : public CModelConfigElement {
    FIELDS(CModelConfigElement_SetBodygroupOnAttachedModels)
    FIELD(CUtlString, m_GroupName)
    FIELD(int32_t, m_nChoice)
    END_FIELDS
    MODEL_CONFIG_ELEMENT
};

// Applying it doesn't run the command. The result gets a pointer to this element, so the
// configurations must outlive the result.
class CModelConfigElement_Command : public CModelConfigElement {
    FIELDS(CModelConfigElement_Command)
    FIELD(CUtlString, m_Command)
    FIELD(KeyValues3, m_Args)
    END_FIELDS
    MODEL_CONFIG_ELEMENT
};

// --- Configurations -------------------------------------------------------------------------------------

struct CModelConfig {
    // Configurations are looked up by m_ConfigName, ignoring case. Of two with one name, the first
    // is used.
    FIELDS(CModelConfig)
    FIELD(CUtlString, m_ConfigName)
    FIELD(CUtlVector<std::unique_ptr<CModelConfigElement>>, m_Elements)
    FIELD(bool, m_bTopLevel)
    END_FIELDS
};

struct CModelConfigList {
    // Entries of m_Configs may be null; the lookup passes over them.
    FIELDS(CModelConfigList)
    FIELD(bool, m_bHideMaterialGroupInTools)
    FIELD(bool, m_bHideRenderColorInTools)
    FIELD(CUtlVector<std::unique_ptr<CModelConfig>>, m_Configs)
    END_FIELDS
};
