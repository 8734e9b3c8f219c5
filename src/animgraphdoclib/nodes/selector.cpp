/*
 * Lets an animation graph pick one of several inputs by the value of a bool or enum parameter, and
 * compiles that choice for the runtime. The selection source decides which parameter id counts,
 * and that parameter decides how many options there are. The setters pass through RefreshOptions,
 * which gives m_children and m_tags the same size. The two vectors are parallel: an index means
 * the same option in both, and Compile emits them in that order.
 */
#include "animgraph/nodes/selector.h"

#include "animgraphdoclib/attributes.h"
#include "nodehelpers.h"

// One row list feeds both macros below, which keeps the enum's values and their labels in step.
#define SELECTION_SOURCES(ROW) ROW(SelectionSource_Bool, 0, "Bool") ROW(SelectionSource_Enum, 1, "Enum")
ENUM(SelectionSource_t, int32_t, SELECTION_SOURCES)
ENUM_ROWS(SelectionSource_t, SELECTION_SOURCES)

// Shows one of its inputs, its options, by the value of a parameter: one for each value.
class CAnimGraphDoc_SelectorNode final : public CAnimGraphDoc_Node {
public:
    // The field's declared default is empty, so a new node gets its constant of 0.2 here.
    CAnimGraphDoc_SelectorNode() { m_blendDuration.m_flConstValue = 0.2f; }

    FIELDS(CAnimGraphDoc_SelectorNode)
    FIELD(CUtlVector<CAnimGraphDoc_NodeConnection>, m_children, {}, .metadata = {{"MPropertySuppressField"}})
    FIELD(CUtlVector<AnimTagID>, m_tags, {}, .hidden = true) // of each option
    FIELD(SelectionSource_t, m_selectionSource, SelectionSource_t::SelectionSource_Enum, .label = "Selection Source",
          .set = SETTER(SetSelectionSource), .changed = CHANGED(self.RefreshOptions()), .published = "selectionSource")
    FIELD(AnimParamID, m_boolParamID, {}, .label = "Bool Parameter", .set = SETTER(SetBoolParamID),
          .state = STATE(self.IsEnum() ? Hidden : Editable), .changed = CHANGED(self.RefreshOptions()),
          .published = "boolParamID", .metadata = {ChoiceOf("BoolParameter")})
    FIELD(AnimParamID, m_enumParamID, {}, .label = "Enum Parameter", .set = SETTER(SetEnumParamID),
          .state = STATE(self.IsBool() ? Hidden : Editable), .changed = CHANGED(self.RefreshOptions()),
          .published = "enumParamID", .metadata = {ChoiceOf("EnumParameter")})
    FIELD(CFloatAnimValue, m_blendDuration, {}, .label = "Blend Duration", .published = "blendDuration")
    FIELD(SelectorTagBehavior_t, m_tagBehavior, SelectorTagBehavior_t::SelectorTagBehavior_OffWhenFinished,
          .label = "Tag Behavior", .published = "tagBehavior")
    FIELD(bool, m_bResetOnChange, true, .label = "Reset On Change", .published = "bResetOnChange")
    FIELD(bool, m_bSyncCyclesOnChange, false, .label = "Start new option at same cycle",
          .published = "bSyncCyclesOnChange")
    FIELD(CBlendCurve, m_blendCurve, {}, .hidden = true)
    END_FIELDS

    bool IsBool() const { return m_selectionSource == SelectionSource_t::SelectionSource_Bool; }
    // Whatever isn't Bool counts as Enum, so a value outside the table falls back to the enum
    // parameter.
    bool IsEnum() const { return !IsBool(); }
    // The number of options depends on source and parameter, so each of these setters resizes at
    // once. The fields' change hooks call RefreshOptions as well; running it twice gives the same
    // sizes.
    void SetSelectionSource(SelectionSource_t source) { m_selectionSource = source, RefreshOptions(); }
    void SetBoolParamID(AnimParamID id) { m_boolParamID = id, RefreshOptions(); }
    void SetEnumParamID(AnimParamID id) { m_enumParamID = id, RefreshOptions(); }

    CUtlString GetName() const override; // with the parameter's while the user has given none
    int GetInputCount() const override { return m_children.Count(); }
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override {
        return m_children.IsValidIndex(input) ? m_children[input] : CAnimGraphDoc_NodeConnection();
    }
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override {
        // Writes past the end are dropped rather than growing the list, so the options must be
        // refreshed before connections are put in.
        if (m_children.IsValidIndex(input)) m_children[input] = connection;
    }
    CUtlString GetInputName(int input) const override;
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    AnimParamID GetParamID() const { return IsBool() ? m_boolParamID : m_enumParamID; }
    const CAnimParameterBase* FindParameter() const { // null when the document has none of that id
        // A node outside a graph has no parameters to search, which leaves an Enum source with no
        // options.
        return GetGraph() ? GetGraph()->GetParameterManager().GetParameterByID(GetParamID()) : nullptr;
    }
    int RefreshOptions(); // options keep their place, whatever they are called
    int8_t CompileTag(int option, CAnimGraphDoc_CompileContext& context) const;
};

static void Reflect(Reflection::CTypeInfo& type) {
    using Attribute::UI::AnimGraph::EditParameter;
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.FindField("selectionSource")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("boolParamID")->AddAttribute(EditParameter({AnimParamType_t::ANIMPARAM_BOOL, 6}));
    // Hidden takes the opposite predicate: the bool parameter disappears while the source is Enum,
    // in agreement with the field's STATE above.
    type.FindField("boolParamID")->AddAttribute(Attribute::UI::Hidden(&CAnimGraphDoc_SelectorNode::IsEnum));
    type.FindField("enumParamID")->AddAttribute(EditParameter({AnimParamType_t::ANIMPARAM_ENUM, 6}));
    type.FindField("enumParamID")->AddAttribute(Attribute::UI::Hidden(&CAnimGraphDoc_SelectorNode::IsBool));
}
REFLECTED_CLASS(CAnimGraphDoc_SelectorNode, CAnimGraphDoc_Node, .label = "Selector",
                .metadata = {{"Color", 0x255b92ff}, {"MPropertyExtendedEditor", "SelectorPropertiesEditor"}},
                .reflect = Reflect)

// --- Options --------------------------------------------------------------------------------------------

int CAnimGraphDoc_SelectorNode::RefreshOptions() {
    // A dynamic_cast of null gives null, so a missing parameter and one that isn't an enum end the
    // same way.
    const auto* parameter = dynamic_cast<const CEnumAnimParameter*>(FindParameter());
    // Bool has two options whatever the parameter. An enum with 5 values gives 5; going from there
    // to Bool keeps options 0 and 1 and drops the other three with their connections and tags. An
    // Enum source without a parameter drops them all.
    const int count = IsBool() ? 2 : parameter ? parameter->m_enumOptions.Count() : 0;
    m_children.resize(count);
    m_tags.resize(count);
    return 2;
}

CUtlString CAnimGraphDoc_SelectorNode::GetInputName(int input) const {
    if (IsBool()) return input == 0 ? "False" : "True";
    const auto* parameter = dynamic_cast<const CEnumAnimParameter*>(FindParameter());
    return parameter && parameter->m_enumOptions.IsValidIndex(input) ? parameter->m_enumOptions[input] : "Unknown";
}

CUtlString CAnimGraphDoc_SelectorNode::GetName() const {
    const bool isNamed = !m_sName.IsEmpty() && m_sName != "Unnamed";
    const CAnimParameterBase* parameter = FindParameter();
    return isNamed || !parameter ? CAnimGraphDoc_Node::GetName() : "Selector: " + parameter->GetName();
}

// --- Compiling ------------------------------------------------------------------------------------------

int8_t CAnimGraphDoc_SelectorNode::CompileTag(int option, CAnimGraphDoc_CompileContext& context) const {
    // -1 means the option has no tag, which is not an error. The index check covers an m_tags that
    // is shorter than m_children.
    if (!m_tags.IsValidIndex(option) || !m_tags[option].IsValid()) return -1;
    const int tag = context.GetTagIndex(m_tags[option]);
    if (tag < 0) context.Error(this, "Node has reference to missing tag");
    // The result is a signed byte: 127 still fits, while 128 is reported below and becomes -1. A
    // missing tag, already reported, leaves here too with its negative index.
    if (tag <= INT8_MAX) return int8_t(tag);
    context.Error(this, "The tag of option %s is not among the first 128 of the graph", GetInputName(option).Get());
    return -1;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SelectorNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSelectorUpdateNode> node(new CSelectorUpdateNode);
    // Errors here don't stop the compile, so the options below are still compiled and can report
    // their own.
    if (!GetParamID().IsValid()) context.Error(this, "Selector does not have a valid enum set");
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) context.CheckParameterNetworked(GetParamID());
    node->m_hParameter = context.GetParamHandle(GetParamID());
    if (!node->m_hParameter.IsValid()) context.Error(this, "Missing Parameter");

    const AnimGraphDocFloat_t blendTime = context.CompileFloatValue(m_blendDuration, *this);
    node->m_flBlendTime.m_constValue = blendTime.m_flConstant;
    node->m_flBlendTime.m_hParam = blendTime.m_hParam;
    CopySettings(*this, *node);
    node->m_eTagBehavior = m_tagBehavior;
    for (int option = 0; option < m_children.Count(); ++option) {
        // Each pass appends one child and one tag, which keeps the two runtime lists aligned.
        node->m_children.emplace_back().m_nodeIndex = context.CompileChildNode(m_children[option]);
        node->m_tags.push_back(CompileTag(option, context));
    }
    return node;
}
