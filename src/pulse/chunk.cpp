/*
 * Registers the types of compiled graph code with the schema and answers questions about that code
 * without changing it. GetLiveRegisters tells which registers matter to a cursor that waits at an
 * instruction. The two text functions render register maps and jump targets as readable
 * descriptions.
 */
#include "pulse/chunk.h"

#include <algorithm>

ENUM_ROWS(PulseInstructionCode_t, PULSE_INSTRUCTION_CODES)
PULSE_INDEX_TYPES(PULSE_INDEX_CLASS)
CLASS(PGDInstruction_t, void)
CLASS(CPulse_RegisterInfo, void)
CLASS(PulseRegisterMap_t, void)
CLASS(CPulse_OutflowConnection, void)
CLASS(CPulse_ResumePoint, CPulse_OutflowConnection)
CLASS(CPulse_Chunk, void)

void SaveValue(const CKV3MemberNameWithStorage& name, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(name.m_Text);
}
void LoadValue(CKV3MemberNameWithStorage& name, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // Assigning a text view runs the constructor, which hashes the text again, so storing the text
    // alone is enough.
    name = TextView(stored.GetString());
}
void ChangeValue(CKV3MemberNameWithStorage& name) { name = TextView(name.m_Text == "Speed" ? "hTarget" : "Speed"); }

std::vector<int> CPulse_Chunk::GetLiveRegisters(int instruction) const {
    std::vector<int> live;
    // IsLiveAt covers straight execution only. A register written at 2 and last read at 6 is dead
    // for a wait at 8, unless a loop leads back to it. An entry found here needs one flag per
    // register.
    const auto again = m_ReadAgain.find(instruction);
    for (int i = 0; i < m_Registers.Count(); ++i)
        if (m_Registers[i].IsLiveAt(instruction) || (again != m_ReadAgain.end() && again->second[size_t(i)]))
            live.push_back(i);
    return live;
}

void AppendRegisterMapText(CBufferString& out, const PulseRegisterMap_t& map) {
    auto append = [&](const char* title, const KeyValues3& registers, bool registerFirst) {
        out.AppendFormat(" %s {", title);
        for (int i = 0; i < registers.GetMemberCount(); ++i) {
            const char* name = registers.GetMemberName(i);
            const int number = registers.GetMember(i)->GetInt();
            out.Append(i ? ", " : " ");
            if (registerFirst)
                out.AppendFormat("R%d->%s", number, name);
            else
                out.AppendFormat("%s->R%d", name, number);
        }
        out.Append(registers.GetMemberCount() ? " }" : "}");
    };
    append("in", map.m_Inparams, true);
    append("out", map.m_Outparams, false);
}

CUtlString DescribeResumeTarget(const CPulse_OutflowConnection& target) {
    // One missing half is enough: chunk 3 with instruction -1 also gives "Terminate()".
    if (target.m_nDestChunk == -1 || target.m_nInstruction == -1) return "Terminate()";
    return CUtlString::CreateFormatted("JumpOrLeap( C%d:I%d )", int(target.m_nDestChunk), target.m_nInstruction);
}
