// The text of a graph for people who look for errors in it.

#include "morv0/logging.h"
#include "pulse/graphdef.h"
#include "pulse/instructions.h"

// Writes a readable listing of a graph to the log. Dump goes through the graph's lists in order
// and prints entries under their index, so a number such as C2, V5 or Cell7 in an instruction's
// text can be looked up in the matching list. The Describe functions build the parts of those
// lines, and instructions take theirs from a template in the instruction table. Null call infos,
// bindings and cells get a placeholder text, so a graph with gaps can still be listed. Nothing in
// the graph is changed.
static CUtlString DescribeCall(const CPulse_CallInfo* callInfo) {
    if (!callInfo) return "no call info";
    return CUtlString::CreateFormatted("NodeID %d port '%s' called from C%d:I%d",
                                       int(callInfo->m_nEditorNodeID),
                                       callInfo->m_PortName.String(),
                                       int(callInfo->m_nSrcChunk),
                                       callInfo->m_nSrcInstruction);
}

// Gives the quoted function name followed by the register map. Both the list of bindings and the
// instructions' `$b` use it, so the two texts match and can be searched for.
static CUtlString DescribeBinding(const CPulse_InvokeBinding* binding) {
    if (!binding) return "no binding";
    CBufferString text;
    text.Format("'%s'", binding->m_FuncName.String());
    AppendRegisterMapText(text, binding->m_RegisterMap);
    return std::string(text);
}

// The index comes from the binding and the rest from the cell. A binding to cell 7 where there is
// none gives "Cell7 [eid=-1] NULL CELL"; a null binding gives -1 for both numbers.
static CUtlString DescribeCell(const CPulseGraphDef& graph, const CPulse_InvokeBinding* binding) {
    const CPulseCell_Base* cell = binding ? graph.GetCell(binding->m_nCellIndex) : nullptr;
    return CUtlString::CreateFormatted("Cell%d [eid=%d] %s",
                                       binding ? int(binding->m_nCellIndex) : -1,
                                       cell ? int(cell->m_nEditorNodeID) : -1,
                                       cell ? cell->GetClassInfo().Name() : "NULL CELL");
}

// The text of the instruction's row with its operands.
static std::string DescribeInstruction(const CPulseGraphDef& graph, const PGDInstruction_t& instruction) {
    const PulseInstructionRow_t* row = FindInstructionRow(instruction.m_nCode);
    // An unknown code is shown by its number, and the listing goes on with the next instruction.
    if (!row) return CUtlString::CreateFormatted("[***INVALID INSTRUCTION %d***]", int(instruction.m_nCode));
    CBufferString text;
    // The row's text is a template: plain characters are copied, and `$` with a letter is replaced
    // by an operand. A text "$R = $i" with register 3 and literal 7 becomes "R3 = 7".
    for (const char* c = row->text; *c; ++c) {
        if (*c != '$') {
            text.push_back(*c);
            continue;
        }
        const Vector& v = instruction.m_vLiteralVec3;
        // Steps from the `$` to its letter; the loop's own step then passes the letter. A letter
        // without a case adds nothing.
        switch (*++c) {
        case 'R': text.AppendFormat("R%d", int(instruction.m_nReg0)); break;
        case 'V': text.AppendFormat("V%d", int(instruction.m_nVar)); break;
        case 'n': text.Append(graph.GetVariableName(instruction.m_nVar)); break;
        case 'C': text.AppendFormat("C%d", int(instruction.m_nChunk)); break;
        case 'I': text.AppendFormat("I%d", instruction.m_nDestInstruction); break;
        case 'c': text.Append(DescribeCall(graph.GetCallInfo(instruction.m_nCallInfoIndex))); break;
        case 'm': text.Append(DescribeCell(graph, graph.GetInvokeBinding(instruction.m_nInvokeBindingIndex))); break;
        case 'b': text.Append(DescribeBinding(graph.GetInvokeBinding(instruction.m_nInvokeBindingIndex))); break;
        case 't': text.Append(instruction.m_bLiteralBool ? "true" : "false"); break;
        case 'i': text.AppendFormat("%d", instruction.m_nLiteralInt); break;
        case 'f': text.AppendFormat("%g", instruction.m_flLiteralFloat); break;
        case 's': text.Append(instruction.m_LiteralString); break;
        case 'v': text.AppendFormat("%g, %g, %g", v.x, v.y, v.z); break;
        }
    }
    return text;
}

void CPulseGraphDef::Dump() const {
    Msg("== PulseGraphDef ==\n");
    Msg("Domain: %s\n", m_DomainIdentifier.String());
    Msg("Parent Map: %s\n", m_ParentMapName.IsValid() ? m_ParentMapName.String() : "<none>");

    Msg("%d Cells:\n", m_Cells.Count());
    // Empty places are printed too, so the numbers stay those that bindings use for cells.
    for (int i = 0; i < m_Cells.Count(); ++i)
        if (const CPulseCell_Base* cell = GetCell(i))
            Msg("  Cell%d EditorID:%d [%s]: %s\n",
                i,
                int(cell->m_nEditorNodeID),
                cell->GetClassInfo().Name(),
                cell->GetDescription().c_str());
        else
            Msg("  Cell%d - NULL\n", i);

    Msg("%d Vars:\n", m_Vars.Count());
    for (int i = 0; i < m_Vars.Count(); ++i)
        Msg("  V%d: '%s' (%s)\n", i, m_Vars[i].m_Name.String(), m_Vars[i].m_Type.ToString().c_str());

    Msg("%d PublicOutputs:\n", m_PublicOutputs.Count());
    for (int i = 0; i < m_PublicOutputs.Count(); ++i)
        Msg("  Output%d: '%s' (%s)\n", i, m_PublicOutputs[i].m_Name.String(), m_PublicOutputs[i].m_Description.c_str());

    Msg("%d OutputConnections:\n", m_OutputConnections.Count());
    // A missing connection gets no line, so the printed numbers may have gaps while the count
    // above includes it.
    for (int i = 0; i < m_OutputConnections.Count(); ++i)
        if (const CPulse_OutputConnection* connection = Get(m_OutputConnections, i))
            Msg("  Output Connection %d: '%s' -> '%s' : %s( %s )\n",
                i,
                connection->m_SourceOutput.String(),
                connection->m_TargetEntity.String(),
                connection->m_TargetInput.String(),
                connection->m_Param.String());

    Msg("%d CallInfos:\n", m_CallInfos.Count());
    for (int i = 0; i < m_CallInfos.Count(); ++i) Msg("  CallInfo%d: %s\n", i, DescribeCall(GetCallInfo(i)).c_str());

    Msg("%d InvokeBindings:\n", m_InvokeBindings.Count());
    for (int i = 0; i < m_InvokeBindings.Count(); ++i) {
        const CPulse_InvokeBinding* binding = GetInvokeBinding(i);
        const CUtlString text = DescribeBinding(binding);
        // Cell index -1 marks a function of a library rather than a method of a cell.
        if (binding && binding->m_nCellIndex != -1)
            Msg("  Invoke%d: Cell%d %s\n", i, int(binding->m_nCellIndex), text.c_str());
        else
            Msg("  Invoke%d: LibraryFunc %s\n", i, text.c_str());
    }

    Msg("%d Chunks:\n", m_Chunks.Count());
    for (int c = 0; c < m_Chunks.Count(); ++c) {
        // One shared empty chunk stands in for a null one, which then prints as a heading with 0
        // registers and no instructions.
        static const CPulse_Chunk none;
        const CPulse_Chunk& chunk = m_Chunks[c] ? *m_Chunks[c] : none;
        const int registers = chunk.m_Registers.Count();
        // The bytes are those of the register values themselves, one KeyValues3 each, without what
        // they may point to.
        Msg("[ Chunk%d - %d register(s) %d byte(s) ]\n", c, registers, registers * int(sizeof(KeyValues3)));
        for (int i = 0; i < chunk.m_Instructions.Count(); ++i)
            Msg("  C%d:I%d {ID=%-3d} %s\n",
                c,
                i,
                chunk.GetEditorID(i),
                DescribeInstruction(*this, chunk.m_Instructions[i]).c_str());
        Msg("\n");
    }
}
