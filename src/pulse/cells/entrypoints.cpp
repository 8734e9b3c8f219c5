/*
 * Registers the classes of the entry cells and produces what can be read about them: a line of
 * description and, for output handlers and methods, a part of the graph's interface. Descriptions
 * all end in Describe, which adds the entry chunk and the register map to a name that its caller
 * has already quoted.
 */
#include "pulse/cells/entrypoints.h"

// Entry cells have no methods to call, but PULSE_CELL takes the domain from a list, so they share
// an empty one.
static constexpr PulseBindingList_t kNoMethods{"BaseDomain", {}};
#define METADATA .metadata = {PULSE_CELL(kNoMethods), {"MPulseCellWithCustomDocNode"}}

CLASS(CPulseCell_Base, void)
CLASS(CPulseCell_BaseFlow, CPulseCell_Base)
CLASS(CPulseCell_BaseValue, CPulseCell_Base)
CLASS(CPulseRuntimeMethodArg, void)
CLASS(CPulseCell_Inflow_BaseEntrypoint, CPulseCell_BaseFlow)
CLASS(CPulseCell_Inflow_EntOutputHandler, CPulseCell_Inflow_BaseEntrypoint, METADATA)
CLASS(CPulseCell_Inflow_EventHandler, CPulseCell_Inflow_BaseEntrypoint, METADATA)
CLASS(CPulseCell_Inflow_GraphHook, CPulseCell_Inflow_BaseEntrypoint, METADATA)
CLASS(CPulseCell_Inflow_Method, CPulseCell_Inflow_BaseEntrypoint, METADATA)

static CUtlString Describe(const CPulseCell_Inflow_BaseEntrypoint& cell, const std::string& quotedName) {
    // A method "Open" that starts at chunk 2 gives "CPulseCell_Inflow_Method 'Open' --> Chunk2: "
    // and then the registers.
    CBufferString text;
    text.Format("%s %s --> Chunk%d: ", cell.GetClassInfo().Name(), quotedName.c_str(), int(cell.m_EntryChunk));
    AppendRegisterMapText(text, cell.m_RegisterMap);
    return std::string(text);
}

CUtlString CPulseCell_Inflow_BaseEntrypoint::DescribeEntry(const char* name) const {
    return Describe(*this, "'" + std::string(name) + "'");
}
CUtlString CPulseCell_Inflow_EntOutputHandler::GetDescription() const {
    // Two quoted names joined by a dot, which is why Describe leaves the quotes to its callers.
    return Describe(*this, "'" + std::string(m_SourceEntity.String()) + "'.'" + m_SourceOutput.String() + "'");
}

void CPulseCell_Inflow_EntOutputHandler::AddInterfaceElement(std::vector<PulseInterfacePart_t>& parts) const {
    parts.push_back({.name = m_TargetInput.String(),
                     .description = m_TargetInput.String(),
                     .kind = PulseInterfacePart_t::OUTPUT_HANDLER,
                     .isPublic = true,
                     .entity = m_SourceEntity.String(),
                     .output = m_SourceOutput.String()});
}

void CPulseCell_Inflow_Method::AddInterfaceElement(std::vector<PulseInterfacePart_t>& parts) const {
    // Methods that aren't public are added too, with isPublic false.
    PulseInterfacePart_t part{.name = m_MethodName.String(),
                              .description = m_Description,
                              .kind = PulseInterfacePart_t::METHOD,
                              .isPublic = m_bIsPublic,
                              .returnType = m_ReturnType};
    // Keeps the order of m_Args.
    for (const CPulseRuntimeMethodArg& arg : m_Args)
        part.arguments.push_back({arg.m_Name.m_Text, arg.m_Description, arg.m_Type});
    parts.push_back(std::move(part));
}
