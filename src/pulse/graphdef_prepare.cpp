// Checks a graph that comes from a file, so that running it can rely on it, and connects what its instructions call.

#include "pulse/cells/outflows.h"
#include "pulse/graphdef.h"
#include "pulse/instructions.h"
#include "schemalib/class_list.h"
#include "schemalib/values.h"

#include <algorithm>
#include <ranges>

namespace {

// The first problem is kept. `where` is a function, since most graphs have none.
struct Checks {
    const CPulseGraphDef& graph;
    // Empty as long as no check has failed. Prepare copies it to m_PrepareError.
    CUtlString error;

    // A failed check doesn't stop the others. Code that runs after one must still cope with the
    // bad number, which is why the functions below test for null again.
    void Expect(bool condition, auto&& problem) {
        if (!condition && error.empty()) error = std::string(problem());
    }

    // Chunk -1, and an instruction -1 of a chunk, end a cursor.
    bool IsPlace(int chunk, int instruction) const {
        if (chunk == -1) return true;
        const CPulse_Chunk* code = graph.GetChunk(chunk);
        // A chunk of 5 instructions accepts -1 to 4. An empty chunk accepts 0 as well, so that an
        // entry point may lead to it.
        return code && instruction >= -1 && instruction < std::max(code->m_Instructions.Count(), 1);
    }
};

// Calls `use` with each outflow that is a member of the cell, or an element of one.
void ForEachOutflow(const void* object, const ClassInfo& info, auto&& use) {
    // Offsets in `fields` count from the start of their own class, so the object must be converted
    // to its base before the base's fields are read. The cast is there because `operate` takes a
    // pointer that isn't const; the cell isn't changed.
    if (info.base) ForEachOutflow(info.operate(ClassOperation::ToBase, const_cast<void*>(object)), *info.base, use);
    for (const FieldInfo& field : info.fields) {
        const bool isList = field.type->kind == TypeKind::Vector;
        const TypeInfo& type = isList ? *field.type->element : *field.type;
        // The kind is tested first, since `classInfo` is used only for classes. Outflows inside
        // other member classes aren't looked for.
        if (type.kind != TypeKind::Class || !type.classInfo->DerivesFrom(CPulse_OutflowConnection::s_classInfo))
            continue;
        const void* member = static_cast<const char*>(object) + field.offset;
        // A single member is treated like a list of one element.
        for (size_t i = 0, count = isList ? ElementCount(*field.type, member) : 1; i < count; ++i)
            use(*static_cast<const CPulse_OutflowConnection*>(isList ? ElementAt(*field.type, member, i) : member));
    }
}

void CheckCells(Checks& checks) {
    for (int i = 0; i < checks.graph.m_Cells.Count(); ++i) {
        const CPulseCell_Base* cell = checks.graph.GetCell(i);
        if (!cell) continue;
        auto name = [&] { return "cell " + std::to_string(i) + " (" + cell->GetClassInfo().Name() + ")"; };
        auto badPlace = [&] { return name() + " leads to an instruction that doesn't exist"; };
        ForEachOutflow(cell, cell->GetClassInfo(), [&](const CPulse_OutflowConnection& outflow) {
            checks.Expect(checks.IsPlace(outflow.m_nDestChunk, outflow.m_nInstruction), badPlace);
        });
        // An entry point keeps a plain chunk number instead of an outflow, so it needs its own
        // check. Cursors start there at instruction 0.
        if (cell->GetClassInfo().DerivesFrom(CPulseCell_Inflow_BaseEntrypoint::s_classInfo))
            checks.Expect(checks.IsPlace(static_cast<const CPulseCell_Inflow_BaseEntrypoint*>(cell)->m_EntryChunk, 0),
                          badPlace);
    }
}

// The list that has the function, and the function itself; null when there is none.
struct FoundFunction {
    const PulseBindingList_t* list = nullptr;
    const PulseBoundFunction_t* function = nullptr;
};

// The list is returned even when it lacks the name, so callers have to test `function`, not
// `list`.
FoundFunction FindIn(const PulseBindingList_t* list, const char* name) {
    return {list, list ? list->Find(name) : nullptr};
}

// False for instructions that call nothing. A cursor that comes to a missing cell ends there, and calls nothing either.
std::pair<bool, FoundFunction> FindFunction(const CPulseGraphDef& graph, const PGDInstruction_t& instruction,
                                            uint32_t operands) {
    const CPulse_InvokeBinding* binding = graph.GetInvokeBinding(instruction.m_nInvokeBindingIndex);
    // CheckOperands has already reported a binding that is needed but missing. Answering false
    // here also keeps Prepare from reading the name of a null binding for its message.
    if (!binding) return {};
    const char* name = binding->m_FuncName.String();
    if (operands & OPERAND_CELL_FUNCTION) {
        const CPulseCell_Base* cell = graph.GetCell(binding->m_nCellIndex);
        if (!cell) return {};
        return {true, FindIn(FindPulseCellMethods(cell->GetClassInfo()), name)};
    }
    if (!(operands & OPERAND_LIBRARY_FUNCTION)) return {};
    // The library's class stands before the "!". Hosts have some of their own.
    const std::string_view wholeName = name;
    // For "Lib!Func" this looks for classes named "Lib", but asks each library for the whole name.
    // Several classes may share the name; the first that has the function is used. Without a "!"
    // the whole name is taken as the class.
    for (const ClassInfo* library : FindClasses(wholeName.substr(0, wholeName.find('!'))))
        if (const FoundFunction found = FindIn(FindPulseLibrary(*library), name); found.function) return {true, found};
    return {true, {}};
}

void CheckOperands(Checks& checks, int chunk, const PGDInstruction_t& instruction, uint32_t operands, auto&& where) {
    const CPulseGraphDef& graph = checks.graph;
    const int reg = instruction.m_nReg0, variable = instruction.m_nVar, callInfo = instruction.m_nCallInfoIndex;
    const int binding = instruction.m_nInvokeBindingIndex;
    // An instruction number belongs to the chunk that the instruction names, or else to its own. A
    // plain jump to 5 in chunk 2 is therefore checked against the length of chunk 2.
    const int target = operands & OPERAND_CHUNK ? int(instruction.m_nChunk) : chunk;
    // The table is filled for every instruction, even with numbers it doesn't use, and the loop
    // below ignores rows whose operand isn't set. Registers, variables, chunks and call infos may
    // be -1 for none; a binding that is needed may not.
    const struct {
        uint32_t operand;
        const char* name;
        int number;
        bool exists;
    } rows[] = {
        {OPERAND_REGISTER, "register ", reg, reg == -1 || graph.GetChunk(chunk)->m_Registers.IsValidIndex(reg)},
        {OPERAND_VARIABLE, "variable ", variable, variable == -1 || graph.GetVariable(variable)},
        {OPERAND_CHUNK, "chunk ", target, target == -1 || graph.GetChunk(target)},
        {OPERAND_INSTRUCTION,
         "instruction ",
         instruction.m_nDestInstruction,
         checks.IsPlace(target, instruction.m_nDestInstruction)},
        {OPERAND_CALL_INFO, "call info ", callInfo, callInfo == -1 || graph.GetCallInfo(callInfo)},
        {OPERAND_CELL_FUNCTION | OPERAND_LIBRARY_FUNCTION,
         "binding ",
         binding,
         graph.GetInvokeBinding(binding) != nullptr},
    };
    for (const auto& row : rows)
        checks.Expect(row.exists || !(operands & row.operand),
                      [&] { return where() + row.name + std::to_string(row.number) + ", which doesn't exist"; });
}

void CheckLists(Checks& checks, int index, const CPulse_Chunk& chunk) {
    auto name = [&] { return "chunk " + std::to_string(index); };
    const size_t longest =
        std::max({chunk.m_Instructions.size(), chunk.m_Registers.size(), chunk.m_InstructionEditorIDs.size()});
    checks.Expect(longest <= CPulse_Chunk::MAX_COUNT, [&] { return name() + " is too long"; });
    // Later code uses register numbers as positions in this list, so the two must be equal.
    for (int i = 0; i < chunk.m_Registers.Count(); ++i)
        checks.Expect(chunk.m_Registers[i].m_nReg == i,
                      [&] { return "register " + std::to_string(i) + " of " + name() + " has another number"; });
}

// For each instruction of a chunk, those after which a cursor may come to it with the same registers.
std::vector<std::vector<int>> FindWaysTo(const CPulseGraphDef& graph, int chunk) {
    using enum PulseInstructionCode_t;
    // Here and in FindReaders, chunks and bindings are used without a test. Both may run only on a
    // graph that passed all checks.
    const auto& code = graph.GetChunk(chunk)->m_Instructions;
    std::vector<std::vector<int>> ways(code.size());
    for (int i = 0; i < code.Count(); ++i) {
        auto lead = [&](int toChunk, int to) {
            // As size_t, -1 becomes a huge number, so one comparison drops both the end of a
            // cursor and a step past the last instruction. Ways to other chunks are left out,
            // since the registers there are different ones.
            if (toChunk == chunk && size_t(to) < ways.size()) ways[to].push_back(i);
        };
        const PulseInstructionCode_t what = code[i].m_nCode;
        if (what == JUMP || what == JUMP_COND) lead(chunk, code[i].m_nDestInstruction);
        if (what == CHUNK_LEAP || what == CHUNK_LEAP_COND) lead(code[i].m_nChunk, 0);
        if (what == CELL_INVOKE)
            if (const auto* cell = graph.GetCell(graph.GetInvokeBinding(code[i].m_nInvokeBindingIndex)->m_nCellIndex))
                ForEachOutflow(cell, cell->GetClassInfo(), [&](const CPulse_OutflowConnection& outflow) {
                    lead(outflow.m_nDestChunk, outflow.m_nInstruction);
                });
        // All other instructions can go on to the next one. That includes the conditional jumps,
        // which get two ways.
        if (what != JUMP && what != CHUNK_LEAP && what != RETURN_VOID && what != RETURN_VALUE && what != IMMEDIATE_HALT)
            lead(chunk, i + 1);
    }
    // Numbers are added in rising order, so equal ones are neighbours and no sorting is needed. A
    // JUMP_COND at 3 that leads to 4 gives 4 the ways {3, 3}, which become {3}.
    for (std::vector<int>& from : ways) from.erase(std::unique(from.begin(), from.end()), from.end());
    return ways;
}

// For each register of a chunk, the instructions that read it.
std::vector<std::vector<int>> FindReaders(const CPulseGraphDef& graph, const CPulse_Chunk& chunk) {
    std::vector<std::vector<int>> readers(chunk.m_Registers.size());
    for (int i = 0; i < chunk.m_Instructions.Count(); ++i) {
        const PGDInstruction_t& instruction = chunk.m_Instructions[i];
        const PulseInstructionRow_t* row = FindInstructionRow(instruction.m_nCode);
        const uint32_t operands = row ? row->operands : 0;
        auto readAll = [&](const KeyValues3& map) {
            // Numbers are cut to 16 bits with a sign, so a -1 turns into a huge size_t and is
            // skipped like any other number outside the list.
            for (int m = 0; m < map.GetMemberCount(); ++m)
                if (const size_t number = int16_t(map.GetMember(m)->GetInt()); number < readers.size())
                    readers[number].push_back(i);
        };
        const int number = instruction.m_nReg0;
        // The register operand may be the target or a source. It counts as read unless this
        // instruction is the one that writes it.
        if ((operands & OPERAND_REGISTER) && number != -1 && chunk.m_Registers[number].m_nWrittenByInstruction != i)
            readers[number].push_back(i);
        if (operands & (OPERAND_CELL_FUNCTION | OPERAND_LIBRARY_FUNCTION)) {
            const CPulse_InvokeBinding& binding = *graph.GetInvokeBinding(instruction.m_nInvokeBindingIndex);
            readAll(binding.m_RegisterMap.m_Inparams);
            // A cell may read registers that its binding doesn't list, so it is asked for them as
            // well.
            if (const CPulseCell_Base* cell = graph.GetCell(binding.m_nCellIndex)) readAll(cell->GetReadRegisters());
        } else if (const CPulse_CallInfo* call = graph.GetCallInfo(instruction.m_nCallInfoIndex)) {
            readAll(call->m_RegisterMap.m_Inparams);
        }
    }
    return readers;
}

// The compiler tells which instruction reads a register last, in the order of the code. Where that is followed by a way
// back, others may read it again, until it is written anew.
void FindValuesReadAgain(const CPulseGraphDef& graph, int index, CPulse_Chunk& chunk) {
    using enum PulseInstructionCode_t;
    // Cleared before the early return below, so that preparing a graph again leaves no old
    // entries.
    chunk.m_ReadAgain.clear();
    const std::vector<std::vector<int>> ways = FindWaysTo(graph, index);
    const int count = int(ways.size());
    // A way from the same or a later instruction is a way back. Without any in the chunk,
    // m_ReadAgain stays empty.
    auto isLedBackTo = [&](int i) { return std::ranges::any_of(ways[i], [&](int from) { return from >= i; }); };
    if (std::ranges::none_of(std::views::iota(0, count), isLedBackTo)) return;

    const auto canWait = [&](int i) {
        const CPulseCell_BaseYieldingInflow* cell = nullptr;
        return chunk.m_Instructions[i].m_nCode == PULSE_CALL_SYNC ||
               graph.GetYieldingInvokeForInstruction(index, i, &cell);
    };
    std::vector<std::vector<bool>*> readAgain(count); // null: nobody waits there
    // These pointers are kept while more entries are added, so m_ReadAgain must be a container
    // that doesn't move its elements.
    for (int i = 0; i < count; ++i)
        if (canWait(i)) (readAgain[i] = &chunk.m_ReadAgain[i])->resize(chunk.m_Registers.size());
    const std::vector<std::vector<int>> readers = FindReaders(graph, chunk);
    // 64 registers at a time, a bit each: files may have thousands in thousands of instructions.
    for (int first = 0; first < chunk.m_Registers.Count(); first += 64) {
        const int last = std::min(first + 64, chunk.m_Registers.Count());
        // One word for each instruction, with a bit for each register of this group. With 130
        // registers the groups are 0-63, 64-127 and 128-129.
        std::vector<uint64_t> written(count), neededBefore(count), neededAfter(count);
        for (int r = first; r < last; ++r) {
            const uint64_t bit = uint64_t(1) << (r - first);
            const CPulse_RegisterInfo& info = chunk.m_Registers[r];
            if (chunk.GetInstruction(info.m_nWrittenByInstruction)) written[info.m_nWrittenByInstruction] |= bit;
            for (int i : readers[r]) neededBefore[i] |= bit;
            // The host's cells may read registers in ways of their own, up to the last one.
            const int lastRead = std::min(info.m_nLastReadByInstruction, count - 1);
            // With a writer at 3 and a last read at 6, the register is needed before 4, 5 and 6.
            // The clamp lets a register without a writer start at 0 and keeps the + 1 from
            // overflowing.
            for (int i = std::clamp(info.m_nWrittenByInstruction, -1, count) + 1; i <= lastRead; ++i)
                neededBefore[i] |= bit;
        }
        std::vector<int> next;
        for (int i = 0; i < count; ++i)
            if (neededBefore[i]) next.push_back(i);
        // Carries needs backwards along the ways until nothing new turns up. Say 0 writes R0, 1
        // reads it, 2 waits and 3 jumps to 1. The last read is 1, but the need before 1 passes to
        // 3 and then to 2, so R0 is kept while 2 waits. At 0 it stops, because 0 writes R0.
        while (!next.empty()) {
            const int to = next.back();
            next.pop_back();
            for (int from : ways[to]) {
                // If `to` needs bits 110 and `from` writes 010, only 100 is added: what `from`
                // writes replaces the old value. Bits already known are dropped.
                const uint64_t added = neededBefore[to] & ~written[from] & ~neededAfter[from];
                if (!added) continue;
                neededAfter[from] |= added;
                // Earlier instructions are visited again only if this one needs more than before.
                // Bits are added and never removed, so the loop ends.
                if ((neededBefore[from] | added) != neededBefore[from]) next.push_back(from);
                neededBefore[from] |= added;
            }
        }
        for (int i = 0; i < count; ++i)
            for (int r = first; readAgain[i] && r < last; ++r) (*readAgain[i])[r] = neededAfter[i] >> (r - first) & 1;
    }
}

} // namespace

// Saved states find their cells by the editor's nodes, which keep their numbers when the graph changes.
void CPulseGraphDef::PrepareCells() {
    m_StatefulCells.clear();
    std::map<int, int> timesUsed;
    for (const auto& cell : m_Cells) {
        if (!cell) continue;
        cell->Prepare();
        if (!cell->GetInstanceStateBinding()) continue;
        // Cells that share a node are told apart by their order in m_Cells: with node 12 they are
        // named "12", "12_1", "12_2". Changing that order changes which saved state each of them
        // finds.
        const int node = cell->m_nEditorNodeID, copy = timesUsed[node]++;
        cell->m_InstanceStateName = TextView(std::to_string(node) + (copy ? "_" + std::to_string(copy) : ""));
        // Taken before the cell is added, so it is the cell's own position in m_StatefulCells.
        // Prepare checks afterwards that the count fits into 16 bits.
        cell->m_nInstanceStateOffset = uint16_t(m_StatefulCells.size());
        m_StatefulCells.push_back(cell.get());
    }
}

// Numbers the cells with state, checks cells and chunks, and resolves each called function. Only a
// graph without errors goes on to the search for values read again.
void CPulseGraphDef::Prepare() {
    Checks checks{*this, {}};
    PrepareCells();
    checks.Expect(m_StatefulCells.size() < 0xFFFF, [] { return "it has too many cells"; });
    CheckCells(checks);

    m_UsedDomains.clear();
    for (int c = 0; c < m_Chunks.Count(); ++c) {
        if (!m_Chunks[c]) continue;
        CheckLists(checks, c, *m_Chunks[c]);
        for (int i = 0; i < m_Chunks[c]->m_Instructions.Count(); ++i) {
            PGDInstruction_t& instruction = m_Chunks[c]->m_Instructions[i];
            const PulseInstructionRow_t* row = FindInstructionRow(instruction.m_nCode);
            // An unknown code has no known operands, so it is passed over here without an error.
            if (!row) continue;
            auto where = [&] {
                return "instruction " + std::to_string(i) + " of chunk " + std::to_string(c) + " refers to ";
            };
            CheckOperands(checks, c, instruction, row->operands, where);

            const auto [isCalled, found] = FindFunction(*this, instruction, row->operands);
            // The name can be read without a test, since FindFunction answers true only when the
            // binding exists.
            checks.Expect(found.function || !isCalled, [&] {
                const char* name = GetInvokeBinding(instruction.m_nInvokeBindingIndex)->m_FuncName.String();
                return where() + "the function '" + name + "', which doesn't exist";
            });
            // Null for instructions that call nothing, which also removes a pointer from an
            // earlier run.
            instruction.m_pFunction = found.function;
            // Compares the text of the names, so each domain is listed once, in the order of first
            // use.
            if (found.function && !std::ranges::count(m_UsedDomains, std::string_view(found.list->domain)))
                m_UsedDomains.push_back(found.list->domain);
        }
    }
    m_PrepareError = checks.error;
    if (!m_PrepareError.empty()) return;
    for (int c = 0; c < m_Chunks.Count(); ++c)
        if (m_Chunks[c]) FindValuesReadAgain(*this, c, *m_Chunks[c]);
}
