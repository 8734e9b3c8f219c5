/*
 * Holds the rules for an entity's keys and for its numbered attributes. EntityKeyValueStore looks
 * in the opposite table before it creates anything, so a name stays on one side. CAttributeDict
 * guards its map with a mutex, and the save operations work on a copy of it and on Insert.
 */
#include "entity2/keyvalues.h"

#include "morv0/logging.h"

KeyValues3* EntityKeyValueStore::FindOrCreateKey(const CKV3MemberName& key, const char* attributeName) {
    if (m_nLocks > 0) return nullptr;
    // The attribute's name only picks the table and fills the warning; the search itself goes by
    // `key`.
    KeyValues3 &wanted = attributeName ? m_Attributes : m_Keys, &other = attributeName ? m_Keys : m_Attributes;
    if (!other.FindMember(key)) return wanted.FindOrCreateMember(key);
    if (attributeName)
        Warning("Attempted to set non-attribute value %s as if it was an attribute!\n", attributeName);
    else
        Warning("Attempted to set attribute %s as if it was a non-attribute key!\n", key.GetText());
    return nullptr;
}

// --- The dictionary -------------------------------------------------------------------------------------

static constexpr uint32_t Identity(uint32_t key) { return key & 0x07FFFFFF; }

void CAttributeDict::Insert(uint32_t key, uint32_t value) {
    if (key >= 0xFFFFFFFE) return;
    std::lock_guard lock(m_Mutex);
    // Key 0x10000005 and key 5 share place 5, and the later one replaces the earlier. The full key
    // is kept beside the value, since its high bits tell whether the value is a text.
    m_Pairs[Identity(key)] = {key, value};
}

bool CAttributeDict::Find(uint32_t key, uint32_t* value) const {
    std::lock_guard lock(m_Mutex);
    auto found = m_Pairs.find(Identity(key));
    // If nothing is found, `*value` keeps what the caller had in it.
    if (found != m_Pairs.end()) *value = found->second.second;
    return found != m_Pairs.end();
}

std::map<uint32_t, std::pair<uint32_t, uint32_t>> CAttributeDict::GetPairs() const {
    std::lock_guard lock(m_Mutex);
    // A copy, so callers can walk it without the lock.
    return m_Pairs;
}

namespace {

struct CAttributeDictSaveDataOps final : ISaveRestoreOps {
    using Field = std::unique_ptr<CAttributeDict>;
    static Field& Get(const SaveRestoreFieldInfo_t& info) { return *static_cast<Field*>(info.field); }

    void Save(const SaveRestoreFieldInfo_t& info, ISave& save) override {
        if (!Get(info)) return;
        // One copy serves for the count and the rows, so they agree even if another thread inserts
        // meanwhile.
        const auto pairs = Get(info)->GetPairs();
        save.WriteInt(int32_t(pairs.size()));
        save.StartBlock();
        for (const auto& [identity, pair] : pairs) {
            const auto [key, value] = pair;
            save.WriteInt(int32_t(key));
            if (CAttributeDict::IsTextKey(key)) {
                // The number stands for a text in this save only. The text itself is written, and
                // Restore gets a new number for it.
                const char* text = save.GetString(value);
                save.WriteField("attrib", FIELDTYPE_STRING, &text);
            } else {
                save.WriteInt(int32_t(value));
            }
        }
        save.EndBlock();
    }

    void Restore(const SaveRestoreFieldInfo_t& info, IRestore& restore) override {
        const int32_t count = restore.ReadInt();
        restore.StartBlock();
        for (int32_t i = 0; i < count; ++i) {
            const auto key = uint32_t(restore.ReadInt());
            uint32_t value;
            if (CAttributeDict::IsTextKey(key)) {
                const char* text = "";
                restore.ReadField("attrib", FIELDTYPE_STRING, &text);
                value = restore.AddString(text);
            } else {
                value = uint32_t(restore.ReadInt());
            }
            // Made with the first pair, so a count of zero leaves the member null. Pairs already
            // there stay unless a restored key takes their place.
            if (!Get(info)) Get(info) = std::make_unique<CAttributeDict>();
            Get(info)->Insert(key, value);
        }
        restore.EndBlock();
    }

    bool IsEmpty(const SaveRestoreFieldInfo_t& info) override { return !Get(info) || Get(info)->GetPairs().empty(); }
    void MakeEmpty(const SaveRestoreFieldInfo_t& info) override { Get(info).reset(); }
} s_AttributeDictSaveOps;

} // namespace

ISaveRestoreOps& GetAttributeDictSaveOps() { return s_AttributeDictSaveOps; }
