/*
 * Registers console variables and commands by name, ignoring letter case, and hands out handles
 * that are indexes into vectors. A variable may be referred to before it is defined: both
 * registrations meet in one entry, which counts its users and goes away with the last. Removed
 * entries leave their index unused, so other handles keep their meaning. One mutex guards these
 * tables.
 */
#include "standin/cvar.h"

#include "morv0/strings.h"
#include "morv0/text.h"

#include <cstring>
#include <iterator>
#include <map>
#include <mutex>
#include <vector>

namespace {

constexpr int kSlots = 4;
constexpr size_t kValueSizes[] = {1, 2, 2, 4, 4, 8, 8, 4, 8, sizeof(CUtlString), 4, 8, 12, 16, 12};
static_assert(std::size(kValueSizes) == EConVarType_Count);
// The strings of all slots are constructed inside the raw value bytes, so they have to fit there.
static_assert(sizeof(CUtlString) * kSlots <= sizeof(ConVarData::values));

struct Variable {
    ConVarData data{};
    bool defined = false; // else only referred to, by name and type
    int users = 0;
};

CUtlString* TextValue(ConVarData& data, int slot) { return reinterpret_cast<CUtlString*>(data.values) + slot; }

void SetDefault(ConVarData& data, const ConVarValueDescription_t& value) {
    for (int slot = 0; slot < kSlots; ++slot) {
        if (data.type == EConVarType_String) {
            const char* text;
            // A string's default is stored as a pointer to characters, so the pointer itself is
            // copied out of the bytes first.
            memcpy(&text, value.defaultValue, sizeof text);
            *TextValue(data, slot) = text;
        } else {
            // Slots lie packed by the size of the type: with 4-byte values, slot 2 starts at byte
            // 8.
            memcpy(data.values + slot * kValueSizes[data.type], value.defaultValue, kValueSizes[data.type]);
        }
    }
}

class EngineCVar final : public IEngineCVar {
public:
    ~EngineCVar() {
        for (auto& variable : m_Variables) Destroy(variable);
    }

    int GetSlotCount(int) override { return kSlots; }

    void AddConVar(const ConVarRegistration_t& record, int, uint32_t* handle, ConVarData** data) override {
        std::lock_guard lock(m_Mutex);
        *handle = INVALID_CONVAR_HANDLE;
        const ConVarValueDescription_t& value = record.value;
        if (value.type < 0 || value.type >= EConVarType_Count) return;

        auto [found, isNew] = m_VariablesByName.try_emplace(record.name, uint32_t(m_Variables.size()));
        if (isNew) {
            auto& variable = m_Variables.emplace_back(std::make_unique<Variable>());
            variable->data.type = value.type;
            // SetDefault assigns to these strings, which needs living objects; Destroy ends them
            // by hand.
            if (value.type == EConVarType_String)
                for (int slot = 0; slot < kSlots; ++slot) new (TextValue(variable->data, slot)) CUtlString;
        }
        Variable& variable = *m_Variables[found->second];
        // Refuses another type or a second definition, before the user is counted. The handle
        // stays invalid then, and *data is untouched.
        if (variable.data.type != value.type || (variable.defined && value.hasDefault)) return;
        if (isNew || value.hasDefault) {
            variable.data.name = record.name;
            variable.data.help = record.help ? record.help : "";
            variable.data.flags = record.flags;
        }
        if (value.hasDefault) {
            variable.defined = true;
            SetDefault(variable.data, value);
        }
        ++variable.users;
        *handle = found->second;
        *data = &variable.data;
    }

    void RemoveConVar(uint32_t handle) override {
        std::lock_guard lock(m_Mutex);
        // The count drops only for a handle that passed both tests before it.
        if (handle >= m_Variables.size() || !m_Variables[handle] || --m_Variables[handle]->users > 0) return;
        // Must come before Destroy, since the name is read from the variable.
        m_VariablesByName.erase(m_VariablesByName.find(std::string_view(m_Variables[handle]->data.name)));
        Destroy(m_Variables[handle]);
    }

    ConVarData* GetConVarData(uint32_t handle, int16_t type) override {
        std::lock_guard lock(m_Mutex);
        if (handle >= m_Variables.size() || !m_Variables[handle]) return nullptr;
        ConVarData& data = m_Variables[handle]->data;
        return data.type == type ? &data : nullptr;
    }

    uint16_t* AddConCommand(uint16_t* result, const ConCommandRegistration_t& record, int) override {
        std::lock_guard lock(m_Mutex);
        // The limit is tested first, so a full table doesn't enter the name. A name already taken
        // gets the invalid handle.
        bool isNew = m_Commands.size() < INVALID_CONCOMMAND_HANDLE &&
                     m_CommandsByName.try_emplace(record.name, uint16_t(m_Commands.size())).second;
        *result = isNew ? uint16_t(m_Commands.size()) : INVALID_CONCOMMAND_HANDLE;
        if (isNew) m_Commands.push_back(record.name);
        return result;
    }

    void RemoveConCommand(uint16_t handle) override {
        std::lock_guard lock(m_Mutex);
        // The vector keeps its entry; the name can be registered again, under a new handle.
        if (handle < m_Commands.size()) m_CommandsByName.erase(m_Commands[handle]);
    }

private:
    static void Destroy(std::unique_ptr<Variable>& variable) {
        if (variable && variable->data.type == EConVarType_String)
            for (int slot = 0; slot < kSlots; ++slot) TextValue(variable->data, slot)->~CUtlString();
        variable.reset();
    }

    std::mutex m_Mutex;
    // Each variable has its own allocation, so pointers given out survive growth of the vector.
    std::vector<std::unique_ptr<Variable>> m_Variables; // by handle
    std::map<std::string, uint32_t, NoCaseLess> m_VariablesByName;
    std::vector<std::string> m_Commands; // by handle
    std::map<std::string, uint16_t, NoCaseLess> m_CommandsByName;
};

} // namespace

std::shared_ptr<IEngineCVar> MakeEngineCVar(StandInHost&) { return std::make_shared<EngineCVar>(); }
