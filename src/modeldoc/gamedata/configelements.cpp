// What configurations can do, and the records of compiled models that this becomes.

#include "common/resourcename.h"
#include "iface/globals.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/configurations.h"
#include "modeldoc/nameremap.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "schemalib/serialize.h"

// The types derived from this one differ mainly in the record that their AddConfigElements puts
// into the list. ConfigUserPick and ConfigRandomPick are two types with one class, so a cast can't
// tell them apart and the code asks for the exact type name.
MODEL_NODE(ConfigElement, CModelDocConfigElement, CModelDocBaseConfigNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"SpawnConfig", "ConfigGroup", "BaseConfigElementWithNestedConfigs", "ConfigAttachedModel"})
PLAIN_MODEL_NODE(BaseConfigElementWithNestedConfigs, "ConfigElement", .kind = MODELDOC_ABSTRACT)

// Several types may have one class, which is named after the first.
#define CONFIG_ELEMENT_TYPE(Type, Class, BaseType, image)                                                              \
    static constexpr ModelDocNodeTypeInfo_t modelNodeRow_##Type{.icon = image};                                        \
    MODEL_NODE_TYPE(Type, &Class::s_classInfo, BaseType)
#define CONFIG_ELEMENT(Type, Class, BaseType, image)                                                                   \
    CLASS(Class, CModelDocConfigElement, .name = #Type)                                                                \
    CONFIG_ELEMENT_TYPE(Type, Class, BaseType, image)

CONFIG_ELEMENT(ConfigUserPick, CModelDocConfigElement_Pick, "BaseConfigElementWithNestedConfigs", "config_userpick")
CONFIG_ELEMENT_TYPE(ConfigRandomPick, CModelDocConfigElement_Pick, "BaseConfigElementWithNestedConfigs",
                    "config_randompick")
CONFIG_ELEMENT(ConfigCommand, CModelDocConfigElement_Command, "ConfigElement", "config_command")
CONFIG_ELEMENT(ConfigRandomColor, CModelDocConfigElement_RandomColor, "ConfigElement", "config_randomcolor")
CONFIG_ELEMENT(ConfigSetBodygroup, CModelDocConfigElement_SetBodygroup, "ConfigElement", "config_setbodygroup")
CONFIG_ELEMENT(ConfigSetBodygroupOnAttachedModels, CModelDocConfigElement_SetBodygroupOnAttachedModels, "ConfigElement",
               "config_setbodygroup")
CONFIG_ELEMENT(ConfigSetMaterialGroup, CModelDocConfigElement_SetMaterialGroup, "ConfigElement",
               "config_setmaterialgroup")
CONFIG_ELEMENT(ConfigSetMaterialGroupOnAttachedModels, CModelDocConfigElement_SetMaterialGroupOnAttachedModels,
               "ConfigElement", "config_setmaterialgroup")
CONFIG_ELEMENT(ConfigSetRenderColor, CModelDocConfigElement_SetRenderColor, "ConfigElement", "config_setrendercolor")
ENUM_ROWS(ModelDocAttachmentType_t, MODELDOC_ATTACHMENT_TYPES, .anyCase = true, .fallback = 1)
MODEL_NODE(ConfigAttachedModel, CModelDocConfigElement_AttachedModel, CModelDocConfigElement,
           .features = FEATURE_EDITORCONFIG, .parents = {"EditorDynamicConfig"}, .icon = "config_attachedmodel")

template <class Record> static Record& AddRecord(const CModelDocNode& node, CModelDocBaseConfigNode::Elements& out) {
    // The list owns the record. The returned reference stays good while the list grows, because
    // the list holds pointers and the record itself doesn't move.
    auto record = std::make_unique<Record>();
    record->m_ElementName = node.GetName();
    Record& added = *record;
    out.push_back(std::move(record));
    return added;
}

// --- Picks ----------------------------------------------------------------------------------------------

void CModelDocConfigElement_Pick::AddConfigElements(ModelConfigBuildContext& context, Elements& out) const {
    // A pick adds one record, and its choices are the names of other configs. Each child is built
    // as a config of its own through the context, so the child's elements don't land in this list.
    CUtlVector<CUtlString>& choices = IsExactClass("ConfigUserPick")
                                          ? AddRecord<CModelConfigElement_UserPick>(*this, out).m_Choices
                                          : AddRecord<CModelConfigElement_RandomPick>(*this, out).m_Choices;
    for (const CModelDocBaseConfigNode* node : GetConfigNodes()) {
        // A node that was built before gives the same config again, so several picks can share a
        // choice. Null means that Build has reported an error. If the second of three choices
        // fails, the list reads "a", "", "c", and "c" is still number 2 counted from 0.
        const CModelConfig* config = context.Build(*node);
        choices.push_back(config ? config->m_ConfigName : CUtlString()); // those behind it keep their numbers
    }
}

bool CModelDocConfigElement_Pick::ValidateConfig(ModelConfigValidation& validation) const {
    // A random pick may go without a name. The choices are checked through validation.Validate and
    // not by ValidateConfig directly, because each is a config of its own with its own chain of
    // open references. The check ends at the first choice that fails.
    if (!IsExactClass("ConfigUserPick") || *GetName())
        return std::ranges::all_of(GetConfigNodes(), [&](const auto* node) { return validation.Validate(*node); });
    validation.m_Errors.ReportError(this, "User-picks require a name");
    return false;
}

// --- Simple elements ------------------------------------------------------------------------------------

void CModelDocConfigElement_Command::AddConfigElements(ModelConfigBuildContext& context, Elements& out) const {
    // The record is added before the arguments are parsed, so a command with bad arguments still
    // gives an element beside the error. Empty arguments are no error and skip the parser.
    auto& record = AddRecord<CModelConfigElement_Command>(*this, out);
    record.m_Command = m_Command;
    CUtlString error;
    if (!m_Args.empty() && !LoadKV3Text_NoHeader(&record.m_Args, &error, m_Args))
        context.m_Errors.ReportError(this, "Invalid KV3 syntax for args: %s (%s)", error.Get(), m_Args.Get());
}

// The counterpart of SetGradientText: turns the gradient into key values and these into text. An
// empty result means that one of the two steps failed.
CUtlString CModelDocConfigElement_RandomColor::GetGradientText() const {
    KeyValues3 value;
    std::string text;
    if (!SaveObject(m_Gradient, value) || !::SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, value, nullptr, &text))
        return {};
    return text;
}

// Empty text counts as readable and leaves the gradient as the caller made it, which for both
// callers here is a default one. Text that can't be read gives a warning and false.
static bool ReadGradient(const CUtlString& text, CColorGradient& gradient) {
    CUtlString error;
    if (text.empty() || LoadObjectFromText(gradient, text, &error)) return true;
    Warning("The gradient can't be read: %s\n", error.Get());
    return false;
}

// Reads the text into a gradient that is thrown away, so asking changes nothing in the node,
// though bad text still prints the warning.
bool CModelDocConfigElement_RandomColor::IsGradientText(const CUtlString& text) {
    CColorGradient gradient;
    return ReadGradient(text, gradient);
}

// Reads into a local gradient first, so that bad text leaves the field as it was. Empty text sets
// the default gradient.
void CModelDocConfigElement_RandomColor::SetGradientText(const CUtlString& text) {
    CColorGradient gradient;
    if (ReadGradient(text, gradient)) Set(&CModelDocConfigElement_RandomColor::m_Gradient, gradient);
}

void CModelDocConfigElement_RandomColor::AddConfigElements(ModelConfigBuildContext&, Elements& out) const {
    AddRecord<CModelConfigElement_RandomColor>(*this, out).m_Gradient = m_Gradient;
}

// Takes any node with m_GroupName and m_nChoice. The element for the model itself and the one for
// attached models thus fill the same two fields and differ in the type of record.
template <class Record> static void AddBodygroupRecord(const auto& node, CModelDocBaseConfigNode::Elements& out) {
    auto& record = AddRecord<Record>(node, out);
    record.m_GroupName = node.m_GroupName;
    record.m_nChoice = node.m_nChoice;
}

void CModelDocConfigElement_SetBodygroup::AddConfigElements(ModelConfigBuildContext&, Elements& out) const {
    AddBodygroupRecord<CModelConfigElement_SetBodygroup>(*this, out);
}

void CModelDocConfigElement_SetBodygroupOnAttachedModels::AddConfigElements(ModelConfigBuildContext&,
                                                                            Elements& out) const {
    AddBodygroupRecord<CModelConfigElement_SetBodygroupOnAttachedModels>(*this, out);
}

void CModelDocConfigElement_SetMaterialGroup::AddConfigElements(ModelConfigBuildContext&, Elements& out) const {
    AddRecord<CModelConfigElement_SetMaterialGroup>(*this, out).m_MaterialGroupName = m_MaterialGroup;
}

// Stores the same as ConfigSetMaterialGroup; the type of the record is what marks it as meant for
// the attached models.
void CModelDocConfigElement_SetMaterialGroupOnAttachedModels::AddConfigElements(ModelConfigBuildContext&,
                                                                                Elements& out) const {
    AddRecord<CModelConfigElement_SetMaterialGroupOnAttachedModels>(*this, out).m_MaterialGroupName = m_MaterialGroup;
}

void CModelDocConfigElement_SetRenderColor::AddConfigElements(ModelConfigBuildContext&, Elements& out) const {
    AddRecord<CModelConfigElement_SetRenderColor>(*this, out).m_Color = m_Color;
}

// --- Attached models ------------------------------------------------------------------------------------

const ToolAttrHooks CModelDocConfigElement_AttachedModel::kAttachmentsOfModel{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        // The static_cast isn't checked, so the hooks may be used just on attributes of objects
        // that are a CModelDocAtom. The dynamic_cast then sorts out other nodes, for which the
        // result is false. The choices are those of the model named in m_ModelName, not of the
        // document being edited.
        const auto* node =
            dynamic_cast<const CModelDocConfigElement_AttachedModel*>(static_cast<CModelDocAtom*>(path.m_pObject));
        return node && GetAttachmentChoices(node->m_ModelName.Get(), choices);
    }};

void CModelDocConfigElement_AttachedModel::AddConfigElements(ModelConfigBuildContext& context, Elements& out) const {
    auto& record = AddRecord<CModelConfigElement_AttachedModel>(*this, out);
    record.m_InstanceName = GetName();
    record.m_EntityClass = m_EntityClass;
    record.m_bAcceptParentMaterialDrivenDecals = m_bAcceptParentMaterialDrivenDecals;
    record.m_BodygroupOnOtherModels = m_BodygroupOnOtherModels;
    record.m_MaterialGroupOnOtherModels = m_MaterialGroupOnOtherModels;
    record.m_bUserSpecifiedColor = m_bUserSpecifiedColor;
    record.m_bUserSpecifiedMaterialGroup = m_bUserSpecifiedMaterialGroup;
    record.m_AttachmentName = m_AttachPointName;
    // Values that were typed in earlier stay in the fields while HasChildOffset or HasOffset is
    // false. These tests keep them out of the record.
    if (HasChildOffset()) record.m_LocalAttachmentOffsetName = m_LocalAttachPointOffsetName;
    if (HasOffset()) {
        record.m_vOffset = m_vRelativeOrigin;
        record.m_aAngOffset = m_aRelativeAngles;
    }
    // The binding stays unset without a resource system, and for a name that is empty, can't be
    // parsed or isn't of type kmdl. None of this is reported here, and the element is added all
    // the same. The order of the tests matters, as model has to be set before its type is asked.
    CResourceName model;
    if (g_pResourceSystem && !m_ModelName.empty() && model.Set(m_ModelName) &&
        model.HasResourceType(ResourceType("kmdl")))
        record.m_hModel = g_pResourceSystem->GetResourceBinding(model.Get()); // whoever attaches it loads it

    using enum ModelConfigAttachmentType_t;
    // Other types keep the value that the record starts with. The flex variant has no value of its
    // own: bonemerge gives BONEMERGE with the flag false, bonemergeflex gives BONEMERGE with the
    // flag true.
    if (m_AttachmentType == Type::attach) record.m_AttachmentType = MODEL_CONFIG_ATTACHMENT_BONE_OR_ATTACHMENT;
    if (m_AttachmentType == Type::bonemerge || m_AttachmentType == Type::bonemergeflex)
        record.m_AttachmentType = MODEL_CONFIG_ATTACHMENT_BONEMERGE;
    record.m_bBoneMergeFlex = m_AttachmentType == Type::bonemergeflex;
    // The base version collects the children, here into the record's own list and not into out, so
    // that they belong to this attached model.
    CModelDocConfigElement::AddConfigElements(context, record.m_NestedElements);
}

bool CModelDocConfigElement_AttachedModel::ValidateConfig(ModelConfigValidation& validation) const {
    // A name is needed just when the user may choose the color or the material group. The error
    // ends the check, and the children of such a node aren't looked at.
    if (*GetName() || (!m_bUserSpecifiedColor && !m_bUserSpecifiedMaterialGroup))
        return CModelDocConfigElement::ValidateConfig(validation);
    validation.m_Errors.ReportError(this, "User-specified color/materialgroup requires a node name");
    return false;
}

// The attachment may be a bone, too.
bool CModelDocConfigElement_AttachedModel::RemapReferences(const CModelDocNameRemapTable& table) {
    // Called first, with its result kept aside. Were it the left side of the || below, a change
    // made there would skip the attach point.
    const bool any = CModelDocConfigElement::RemapReferences(table);
    // A name that an attachment of this document has means that attachment and is left alone here.
    // Any other name may be a bone's and goes through the table.
    return (!FindAttachment(GetDocument(), m_AttachPointName.Get()) && table.RemapString(m_AttachPointName, this)) ||
           any;
}

// The axis can be moved while additional_offset_is_relevant is true. It starts from the attach
// point and shows the relative origin and angles.
void CModelDocConfigElement_AttachedModel::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory,
              "locator_axis",
              HelperParameters(R"({ transform = { attachment_key = "attach_point" origin_key = "relative_origin"
                  angles_key = "relative_angles" } draw_parent = true
                  enabled_key = "additional_offset_is_relevant" })"));
}

bool CModelDocConfigElement_AttachedModel::GetDisplayText(CUtlString* text, int) const {
    // False means that the node has no special text, which is so when it has a name or no model
    // file. An unnamed node with "models/crate.kmdl" shows its type name followed by "::
    // crate.kmdl".
    const std::string file = K_UnqualifiedFileName(m_ModelName);
    if (*GetName() || file.empty()) return false;
    text->Format("%s :: %s", GetTypeName(), file.c_str());
    return true;
}
