#pragma once
// The compiled code of a Pulse graph: chunks of instructions that work on registers.

#include "mathlib/decl_types.h"
#include "pulse/indices.h"
#include "pulse/symbols.h"
#include "pulse/valuetype.h"
#include "schemalib/platform_types.h"

#include <map>

struct PulseBoundFunction_t;

#define PULSE_INSTRUCTION_CODES(ROW)                                                                                   \
    ROW(INVALID, 0)                                                                                                    \
    ROW(IMMEDIATE_HALT, 1)                                                                                             \
    ROW(RETURN_VOID, 2)                                                                                                \
    ROW(RETURN_VALUE, 3)                                                                                               \
    ROW(NOP, 4)                                                                                                        \
    ROW(JUMP, 5)                                                                                                       \
    ROW(JUMP_COND, 6)                                                                                                  \
    ROW(CHUNK_LEAP, 7)                                                                                                 \
    ROW(CHUNK_LEAP_COND, 8)                                                                                            \
    ROW(PULSE_CALL_SYNC, 9)                                                                                            \
    ROW(PULSE_CALL_ASYNC_FIRE, 10)                                                                                     \
    ROW(CELL_INVOKE, 11)                                                                                               \
    ROW(LIBRARY_INVOKE, 12)                                                                                            \
    ROW(SET_VAR_REG_BOOL, 13)                                                                                          \
    ROW(SET_VAR_REG_INT, 14)                                                                                           \
    ROW(SET_VAR_REG_FLOAT, 15)                                                                                         \
    ROW(SET_VAR_REG_STR, 16)                                                                                           \
    ROW(SET_VAR_REG_EHANDLE, 17)                                                                                       \
    ROW(SET_VAR_REG_SNDEVT_GUID, 18)                                                                                   \
    ROW(SET_VAR_REG_VEC3, 19)                                                                                          \
    ROW(GET_VAR_REG_BOOL, 20)                                                                                          \
    ROW(GET_VAR_REG_INT, 21)                                                                                           \
    ROW(GET_VAR_REG_FLOAT, 22)                                                                                         \
    ROW(GET_VAR_REG_STR, 23)                                                                                           \
    ROW(GET_VAR_REG_EHANDLE, 24)                                                                                       \
    ROW(GET_VAR_REG_SNDEVT_GUID, 25)                                                                                   \
    ROW(GET_VAR_REG_VEC3, 26)                                                                                          \
    ROW(SET_REGISTER_LIT_BOOL, 27)                                                                                     \
    ROW(SET_REGISTER_LIT_INT, 28)                                                                                      \
    ROW(SET_REGISTER_LIT_FLOAT, 29)                                                                                    \
    ROW(SET_REGISTER_LIT_STR, 30)                                                                                      \
    ROW(SET_REGISTER_LIT_INVAL_EHANDLE, 31)                                                                            \
    ROW(SET_REGISTER_LIT_INVAL_SNDEVT_GUID, 32)                                                                        \
    ROW(SET_REGISTER_LIT_VEC3, 33)                                                                                     \
    ROW(SET_REGISTER_DOMAIN_VALUE, 34)                                                                                 \
    ROW(COUNT, 35)
ENUM(PulseInstructionCode_t, int16_t, PULSE_INSTRUCTION_CODES)

// The operands that a code uses, and what it does with them: instructions.cpp.
struct PGDInstruction_t {
    FIELDS(PGDInstruction_t)
    FIELD(PulseInstructionCode_t, m_nCode)
    FIELD(PulseRuntimeVarIndex_t, m_nVar)
    FIELD(PulseRuntimeRegisterIndex_t, m_nReg0)
    FIELD(PulseRuntimeRegisterIndex_t, m_nReg1)
    FIELD(PulseRuntimeRegisterIndex_t, m_nReg2)
    FIELD(PulseRuntimeInvokeIndex_t, m_nInvokeBindingIndex)
    FIELD(PulseRuntimeChunkIndex_t, m_nChunk)
    FIELD(int32_t, m_nDestInstruction)
    FIELD(PulseRuntimeCallInfoIndex_t, m_nCallInfoIndex)
    FIELD(PulseSymbol_t, m_Arg0Name)
    FIELD(PulseSymbol_t, m_Arg1Name)
    FIELD(bool, m_bLiteralBool)
    FIELD(int32_t, m_nLiteralInt)
    FIELD(float, m_flLiteralFloat)
    FIELD(CUtlString, m_LiteralString)
    FIELD(Vector, m_vLiteralVec3)
    END_FIELDS
    const PulseBoundFunction_t* m_pFunction = nullptr; // what an invocation calls, once the graph is prepared
};

// Keeps a name with its hash, to find the member of a table that has it.
struct CKV3MemberNameWithStorage {
    CKV3MemberNameWithStorage(TextView text = {}) : m_Text(text), m_nHash(MurmurHash2LowerCase(text)) {}
    operator CKV3MemberName() const { return {m_nHash, m_Text.c_str()}; }
    bool operator==(const CKV3MemberNameWithStorage&) const = default;

    CUtlString m_Text;
    uint32_t m_nHash;
};
void ChangeValue(CKV3MemberNameWithStorage& name);
CUSTOM_TYPE(CKV3MemberNameWithStorage)

struct CPulse_RegisterInfo {
    FIELDS(CPulse_RegisterInfo)
    FIELD(PulseRuntimeRegisterIndex_t, m_nReg) // its place in the chunk's list
    FIELD(CPulseValueFullType, m_Type)
    FIELD(CKV3MemberNameWithStorage, m_OriginName) // of the port or parameter whose value it carries
    FIELD(int32_t, m_nWrittenByInstruction, -1)
    FIELD(int32_t, m_nLastReadByInstruction, -1)
    END_FIELDS

    // Whether its value matters to a cursor that stands at the instruction, and goes on without a loop.
    bool IsLiveAt(int instruction) const {
        return instruction > m_nWrittenByInstruction &&
               (m_nLastReadByInstruction == -1 || instruction <= m_nLastReadByInstruction);
    }
};

// Tables that give the number of a register for each parameter.
struct PulseRegisterMap_t {
    FIELDS(PulseRegisterMap_t)
    FIELD(KeyValues3, m_Inparams)
    FIELD(KeyValues3, m_Outparams)
    END_FIELDS
};

// Where a cursor goes on when it leaves a cell.
struct CPulse_OutflowConnection {
    FIELDS(CPulse_OutflowConnection)
    FIELD(PulseSymbol_t, m_SourceOutflowName)
    FIELD(PulseRuntimeChunkIndex_t, m_nDestChunk)
    FIELD(int32_t, m_nInstruction, -1)
    END_FIELDS
};
struct CPulse_ResumePoint : CPulse_OutflowConnection {
    FIELDS(CPulse_ResumePoint)
    END_FIELDS
};

struct CPulse_Chunk {
    static constexpr int MAX_COUNT = 32767; // of each list

    FIELDS(CPulse_Chunk)
    FIELD(CUtlVector<PGDInstruction_t>, m_Instructions)
    FIELD(CUtlVector<CPulse_RegisterInfo>, m_Registers)
    FIELD(CUtlVector<PulseDocNodeID_t>, m_InstructionEditorIDs) // the editor node behind each instruction
    END_FIELDS

    const PGDInstruction_t* GetInstruction(int index) const { // null when there is none
        return m_Instructions.IsValidIndex(index) ? &m_Instructions[index] : nullptr;
    }
    int GetEditorID(int instruction) const {
        return m_InstructionEditorIDs.IsValidIndex(instruction) ? int(m_InstructionEditorIDs[instruction]) : -1;
    }
    // The registers whose values matter to a cursor that waits at the instruction.
    std::vector<int> GetLiveRegisters(int instruction) const;

    // For instructions where cursors can wait: whether a loop leads back to each of the registers. Preparing the graph
    // sets them.
    std::map<int, std::vector<bool>> m_ReadAgain;
};

// Appends " in { R1->a, R2->b } out {}".
void AppendRegisterMapText(CBufferString& out, const PulseRegisterMap_t& map);
// "JumpOrLeap( C3:I12 )", or "Terminate()".
CUtlString DescribeResumeTarget(const CPulse_OutflowConnection& target);
