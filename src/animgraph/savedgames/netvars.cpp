/*
 * Keeps some values of a graph instance in step with a store that the host provides. The registry
 * gives each variable a number when records are laid out, and finds it again by bank, type and
 * index or by its offset in the data. A binding tells the store how many there are, then copies
 * values between the instance's bytes and the store in either direction. ReceiveChanges and
 * SendChanges share the instance's CAnimNetVarChanges: it says what to send, and both clear it at
 * their end.
 */
#include "animgraph/savedgames/netvars.h"

#include "animgraph/convars.h"
#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cstring>

// What editors offer for the fields of a game's own classes. Nothing here has one.
#define FIELD_NETWORK_OPTIONS(ROW)                                                                                     \
    ROW(Auto, 0, "Auto") ROW(ForceEnable, 1, "Enable Replication") ROW(ForceDisable, 2, "Disable Replication")
ENUM(FieldNetworkOption, int32_t, FIELD_NETWORK_OPTIONS)
ENUM_ROWS(FieldNetworkOption, FIELD_NETWORK_OPTIONS)

// --- What a compiled graph has --------------------------------------------------------------------------

void CAnimNetVarRegistry::Add(AnimNetVarInfo info) {
    const int bank = info.m_Options.bank == 1;
    std::vector<uint32_t>& numbers = m_Numbers[bank][int(info.m_nType)];
    // A full list drops the variable silently: it gets no number, FindNumberAt answers kNoNetVar
    // for its offset, and CAnimNetVarChanges::Mark ignores that.
    if (numbers.size() >= kMaxCount) return;
    // The number counts all variables, the index only those of the same bank and type. A Float
    // that follows two Bools as the third variable has number 2 and index 0.
    const auto number = uint32_t(m_Vars.size());
    info.m_nIndex = uint16_t(numbers.size());
    numbers.push_back(number);
    if (info.m_Options.readOption1 || info.m_Options.readOption2) m_AlwaysRead[bank].push_back(number);
    m_NumbersAt[info.m_nDataOffset] = number;
    m_Vars.push_back(std::move(info));
}

uint32_t CAnimNetVarRegistry::FindNumberAt(uint32_t dataOffset) const {
    const auto found = m_NumbersAt.find(dataOffset);
    return found == m_NumbersAt.end() ? kNoNetVar : found->second;
}

uint32_t CAnimNetVarRegistry::FindNumber(int bank, AnimNetVarType type, int index) const {
    const std::vector<uint32_t>& numbers = Numbers(bank, type);
    return index >= 0 && size_t(index) < numbers.size() ? numbers[index] : kNoNetVar;
}

// The pointer leads into m_Vars, so it may dangle after another Add.
const AnimNetVarInfo* CAnimNetVarRegistry::FindVar(int bank, AnimNetVarType type, int index) const {
    const uint32_t number = FindNumber(bank, type, index);
    return number == kNoNetVar ? nullptr : &m_Vars[number];
}

// --- The exchange ---------------------------------------------------------------------------------------

namespace {

// Room for the largest type, the 16 bytes of a Quaternion, aligned so that a callback can read the
// value where it lies.
struct NetVarValue {
    alignas(16) std::byte bytes[16] = {};
};

// Zeros of either sign are equal, and what is no number differs from everything.
bool ValuesDiffer(AnimNetVarType type, const void* a, const void* b) {
    // Bool and the integers come before Float in the enum and are compared as bytes. From Float
    // on, the size gives the number of floats: 12 / 4 = 3 for a Vector. A new type has to go on
    // the right side of Float.
    if (type < AnimNetVarType::Float) return std::memcmp(a, b, kAnimNetVarSizes[int(type)]) != 0;
    auto *first = static_cast<const float*>(a), *second = static_cast<const float*>(b);
    return !std::equal(first, first + kAnimNetVarSizes[int(type)] / sizeof(float), second);
}

template <class Function> void ForEachTypeAndBank(Function function) {
    for (int type = 0; type < kAnimNetVarTypeCount; ++type)
        for (int bank = 0; bank < CAnimNetVarRegistry::kBankCount; ++bank) function(AnimNetVarType(type), bank);
}

} // namespace

// Holds only references, so the context, the store and the graph's layout must outlive the
// binding.
CAnimNetVarBinding::CAnimNetVarBinding(CAnimUpdateContext& context, IAnimNetVarStore& store)
    : m_Context(context), m_Store(store), m_Registry(context.GetGraph().GetInstanceLayout()->m_NetVars) {}

void CAnimNetVarBinding::RegisterWithStore() {
    ForEachTypeAndBank([&](AnimNetVarType type, int bank) {
        // The store's count is read before SetVarCount raises it, since it tells which values the
        // store already has. With 2 known of 5, only indices 2, 3 and 4 are sent; the first two
        // keep what the store holds.
        const int count = m_Registry.GetVarCount(bank, type), known = m_Store.GetVarCount(bank, type);
        m_Store.SetVarCount(bank, type, count);
        for (int i = std::max(known, 0); i < count; ++i) SendVar(m_Registry.FindNumber(bank, type, i));
    });
    m_Store.FinishRegistration();
}

bool CAnimNetVarBinding::IsLayoutCompatible() const {
    bool isCompatible = true;
    ForEachTypeAndBank([&](AnimNetVarType type, int bank) {
        // Counts must be equal, not just large enough. After the first mismatch the store isn't
        // asked again.
        isCompatible = isCompatible && m_Store.GetVarCount(bank, type) == m_Registry.GetVarCount(bank, type);
    });
    return isCompatible;
}

bool CAnimNetVarBinding::GetVarNameByTypeName(const char* typeName, int index, CUtlString& name) const {
    bool found = false;
    ForEachTypeAndBank([&](AnimNetVarType type, int bank) {
        // Letter case doesn't matter, and the first bank and type with that name wins. Without a
        // match, the caller's string stays as it was.
        if (found || !typeName || K_stricmp_fast(m_Store.GetTypeName(bank, type), typeName) != 0) return;
        const AnimNetVarInfo* var = m_Registry.FindVar(bank, type, index);
        name = var ? var->m_name : CUtlString();
        found = true;
    });
    return found;
}

bool CAnimNetVarBinding::ReadVar(uint32_t number) {
    const AnimNetVarInfo& var = m_Registry.GetVars()[number];
    NetVarValue received;
    m_Store.GetVar(var.m_Options.bank,
                   var.m_nType,
                   var.m_nIndex,
                   var.m_Options.readOption1,
                   var.m_Options.readOption2,
                   received.bytes);
    std::byte* own = m_Context.GetInstanceData().GetBytes().data() + var.m_nDataOffset;
    // An unchanged value ends here, so a callback runs only for a real difference.
    if (!ValuesDiffer(var.m_nType, own, received.bytes)) return false;
    // With a callback, storing the value is the callback's job: the instance's bytes still hold
    // the old one when it runs.
    if (var.m_callback)
        var.m_callback(m_Context, received.bytes);
    else
        std::memcpy(own, received.bytes, kAnimNetVarSizes[int(var.m_nType)]);
    return true;
}

void CAnimNetVarBinding::SendVar(uint32_t number) {
    const AnimNetVarInfo& var = m_Registry.GetVars()[number];
    NetVarValue value;
    std::memcpy(value.bytes,
                m_Context.GetInstanceData().GetBytes().data() + var.m_nDataOffset,
                kAnimNetVarSizes[int(var.m_nType)]);
    m_Store.SetVar(var.m_Options.bank, var.m_nType, var.m_nIndex, value.bytes);
}

// Asks the store what changed since the last serial and reads those variables, bank 1 before bank
// 0. Everything is read instead when the caller, the convar, freshly loaded data or the store asks
// for it.
void CAnimNetVarBinding::ReceiveChanges(bool all) {
    CAnimNetVarChanges& own = m_Context.GetInstanceData().m_NetVarChanges;
    all = all || own.m_bAll || animgraph_force_full_network_updates.GetOrDefault();
    m_Store.SetUpdateTimes(m_Context.GetPreviousTime(), m_Context.GetTime());
    const std::span<const AnimNetVarInfo> vars = m_Registry.GetVars();
    uint32_t newSerial = m_nChangeSerial;
    for (int bank : {1, 0}) {
        std::vector<AnimNetVarChange_t> changes;
        // Both banks are asked from the same old serial. The one that bank 0 returns is kept.
        newSerial = m_nChangeSerial;
        // GetChanges stands before `all` so that it is called even in a full update; otherwise the
        // serial wouldn't advance.
        const bool readAll = m_Store.GetChanges(bank, changes, newSerial) || all;

        // In the order of their registration, which callbacks may rely on.
        std::vector<uint32_t> numbers;
        if (readAll) {
            for (uint32_t i = 0; i < vars.size(); ++i)
                if (vars[i].m_Options.bank == bank) numbers.push_back(i);
        } else {
            const std::span<const uint32_t> always = m_Registry.GetAlwaysRead(bank);
            numbers.assign(always.begin(), always.end());
            for (const AnimNetVarChange_t& change : changes) {
                // The store may name a variable that this graph doesn't have; it is skipped.
                const uint32_t number = m_Registry.FindNumber(bank, change.m_nType, change.m_nIndex);
                if (number != kNoNetVar) numbers.push_back(number);
            }
            // A variable that is always read may also have changed. Always 2 and 5 with changes 5
            // and 3 become 2, 3, 5, so none is read twice.
            std::ranges::sort(numbers);
            numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        }
        for (uint32_t number : numbers) ReadVar(number);
    }
    m_nChangeSerial = newSerial;
    own.Clear(); // what was received isn't sent back
}

// Sends all variables, or just the marked ones when the optimization is on and nothing asks for
// more.
void CAnimNetVarBinding::SendChanges(bool all) {
    CAnimNetVarChanges& changes = m_Context.GetInstanceData().m_NetVarChanges;
    if (all || changes.m_bAll || !animgraph_enable_dirty_netvar_optimization.GetOrDefault()) {
        ForEachTypeAndBank([&](AnimNetVarType type, int bank) {
            for (int i = 0; i < m_Registry.GetVarCount(bank, type); ++i) SendVar(m_Registry.FindNumber(bank, type, i));
        });
    } else {
        const std::span<const uint32_t> numbers = changes.GetNumbers();
        // The latest change goes first: marked as 4, 1, 7, they are sent as 7, 1, 4.
        std::for_each(numbers.rbegin(), numbers.rend(), [&](uint32_t number) { SendVar(number); });
    }
    // Checked after sending, when store and instance should agree. What still differs was written
    // without being marked, past CAnimUpdateContext::Set.
    if (animgraph_verify_dirty_netvar_optimization.GetOrDefault()) ReportUnsentValues();
    changes.Clear();
}

bool CAnimNetVarBinding::DiffersFromStore(uint32_t number) const {
    const AnimNetVarInfo& var = m_Registry.GetVars()[number];
    NetVarValue sent;
    m_Store.GetVar(var.m_Options.bank,
                   var.m_nType,
                   var.m_nIndex,
                   var.m_Options.readOption1,
                   var.m_Options.readOption2,
                   sent.bytes);
    return ValuesDiffer(var.m_nType, m_Context.GetInstanceData().GetBytes().data() + var.m_nDataOffset, sent.bytes);
}

void CAnimNetVarBinding::ReportUnsentValues() const {
    for (uint32_t i = 0; i < m_Registry.GetVars().size(); ++i)
        if (DiffersFromStore(i))
            Warning("%s: the network variable %s has changed without being sent\n",
                    m_Context.GetModelHandle().GetName(),
                    m_Registry.GetVars()[i].m_name.Get());
}
