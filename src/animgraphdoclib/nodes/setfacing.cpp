/*
 * Defines a node with one child and a facing mode, and compiles it into its runtime form: the
 * child becomes a node index and the settings are copied across. Registration goes through
 * ReflectRequiredComponent with the movement component.
 */
#include "animgraph/nodes/setfacing.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "nodehelpers.h"

// Chooses what the character faces while the child plays.
class CAnimGraphDoc_SetFacingNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SetFacingNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(FacingMode, m_facingMode, {}, .label = "Facing Mode")
    FIELD(bool, m_bResetChild, true, .label = "Reset Child")
    END_FIELDS
    CUtlString GetName() const override; // with the mode while the user has given none
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_SetFacingNode, CAnimGraphDoc_Node, .label = "Set Facing",
                .metadata = {{"Color", 0x405870ff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

CUtlString CAnimGraphDoc_SetFacingNode::GetName() const {
    // A name of "Unnamed" counts as none given.
    if (!m_sName.IsEmpty() && m_sName != "Unnamed") return m_sName;
    const auto rows = enumInfo_FacingMode.rows;
    // Searches the enum's rows by value; a stored mode that has no row gives "Set Facing:
    // Unknown".
    const auto mode = std::ranges::find(rows, int64_t(m_facingMode), &EnumRow::value);
    return CUtlString("Set Facing: ") + (mode == rows.end() ? "Unknown" : mode->label);
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SetFacingNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSetFacingUpdateNode> node(new CSetFacingUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    return node;
}
