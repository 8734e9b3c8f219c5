/*
 * Compiles the test mix node into its update node, with the fixed amount as timing blend and both
 * inputs compiled as children, and makes the test classes known by name so that files can contain
 * them.
 */
#include "testnodes.h"

#include "animgraphdoclib/compilecontext.h"

REFLECTED_CLASS(CTestMixUpdateNode, CBinaryUpdateNode)
REFLECTED_CLASS(CTestMixNode, CAnimGraphDoc_Node, .label = "Mix", .metadata = {{"Color", 0x87413bff}})
REFLECTED_CLASS(CTestSpeedComponent, CAnimGraphDoc_Component, .label = "Speed Component")

CSmartPtr<CAnimUpdateNodeBase> CTestMixNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CTestMixUpdateNode> node(new CTestMixUpdateNode);
    node->m_flTimingBlend = m_flAmount;
    node->m_pChild1 = context.CompileInput(m_baseInput, *this, "Mix node is missing a child.\n\n");
    node->m_pChild2 = context.CompileInput(m_addedInput, *this, "Mix node is missing a child.\n\n");
    return node;
}

void RegisterTestClasses() {
    // Static, as the rows point into this array and both have to outlast the call.
    static const ClassInfo* const infos[] = {&CTestMixNode::s_classInfo, &CTestSpeedComponent::s_classInfo};
    static const ClassListRow rows[] = {{"CTestMixNode", &infos[0]}, {"CTestSpeedComponent", &infos[1]}};
    RegisterClasses({rows, {}});
}
