/*
 * Describes the entity classes to the schema and does the work behind handles, names and script
 * references. Handles are packed into 24 bits for the network and completed again from the
 * identities in g_pEntitySystem. A new name passes from SetEntityName to the lookup by name and
 * then to the string table, whose index is what other machines get. Code that uses g_pEntitySystem
 * checks it first, as there may be no game.
 */
#include "entity2/entity.h"

#include "morv0/logging.h"
#include "morv0_perproject/logchannels.h"
#include "schemalib/serialize.h"

#include <algorithm>

// The rows are written once and used twice, for the enum itself and for its description, so the
// two can't drift apart.
#define DORMANCY_TYPES(ROW) ROW(ENTITY_NOT_DORMANT, 0) ROW(ENTITY_DORMANT, 1) ROW(ENTITY_SUSPENDED, 2)
ENUM(EntityDormancyType_t, int32_t, DORMANCY_TYPES)
ENUM_ROWS(EntityDormancyType_t, DORMANCY_TYPES)

#define IO_TARGET_TYPES(ROW)                                                                                           \
    ROW(ENTITY_IO_TARGET_INVALID, -1)                                                                                  \
    ROW(ENTITY_IO_TARGET_ENTITYNAME, 2)                                                                                \
    ROW(ENTITY_IO_TARGET_EHANDLE, 6)                                                                                   \
    ROW(ENTITY_IO_TARGET_ENTITYNAME_OR_CLASSNAME, 7)
ENUM(EntityIOTargetType_t, int32_t, IO_TARGET_TYPES)
ENUM_ROWS(EntityIOTargetType_t, IO_TARGET_TYPES)

// The host knows these by name; nothing of ours holds one.
struct CNetworkVarChainer {
    FIELDS(CNetworkVarChainer)
    FIELD(ChangeAccessorFieldPathIndex_t, m_PathIndex, {},
          .metadata = {{"MNetworkDisable"}, {"MNetworkChangeAccessorFieldPathIndex"}})
    END_FIELDS
};
#define EMPTY_CLASS(Class)                                                                                             \
    struct Class {                                                                                                     \
        FIELDS(Class)                                                                                                  \
        END_FIELDS                                                                                                     \
    };                                                                                                                 \
    CLASS(Class, void)
EMPTY_CLASS(EntOutput_t)
EMPTY_CLASS(EntInput_t)

struct CEmptyEntityInstance {
    FIELDS(CEmptyEntityInstance)
    END_FIELDS

protected:
    // Only a derived class can construct one.
    CEmptyEntityInstance() = default;
};
CLASS(CEmptyEntityInstance, void)

CLASS(ChangeAccessorFieldPathIndex_t, void)
CLASS(CVariantDefaultAllocator, void)
CLASS(CNetworkVarChainer, void)
CLASS(EntComponentInfo_t, void)
CLASS(CEntityComponentHelper, void)
CLASS(IHandleEntity, void)
CLASS(CEntityComponent, void)

static void* CopyScriptComponent(const void* from, void* to) {
    // The source comes first here, while the copy functions in CustomFunctions take the target
    // first.
    const auto& source = *static_cast<const CScriptComponent*>(from);
    // Without a target the copy is a new object that the caller owns. The class's own copying also
    // takes the variables, scope and handles, which are not declared fields.
    if (!to) return new CScriptComponent(source);
    return &(*static_cast<CScriptComponent*>(to) = source);
}
CLASS(CScriptComponent, CEntityComponent, .copy = &CopyScriptComponent)
CLASS(CEntityInstance, IHandleEntity,
      .metadata = {{"MNetworkVarNames", "m_pEntity"}, {"MNetworkVarNames", "m_CScriptComponent"}})

static void* CopyIdentity(const void* from, void* to) {
    // A new identity starts from the default constructor, since the copy constructor is deleted.
    // It has no instance yet, so CopyMembers reports nothing to the network for it.
    auto* copy = to ? static_cast<CEntityIdentity*>(to) : new CEntityIdentity;
    copy->CopyMembers(*static_cast<const CEntityIdentity*>(from));
    return copy;
}
CLASS(CEntityIdentity, void, .metadata = {{"MNetworkVarNames", "m_nameStringableIndex"}}, .copy = &CopyIdentity)
CLASS(CEntityIOOutput, void)

EntComponentInfo_t CScriptComponent::s_EntComponentInfo{
    .m_pName = "ScriptComponent",
    .m_pCPPClassname = "CScriptComponent",
    .m_pNetworkDataReferencedDescription = "CScriptComponentReferenced",
    .m_pNetworkDataReferencedPtrPropDescription = "CScriptComponentReferencedPtr",
    .m_nRuntimeIndex = -1,
    .m_nFlags = 2,
    .m_pBaseClassComponentHelper = nullptr};

CEntityComponentHelper* GetEntityComponentHelpers() {
    // Made at the first call and shared by all components of this class. Nothing sets its m_pNext
    // here, so the list ends with it.
    static struct ScriptComponentHelper final : CEntityComponentHelper {
        ScriptComponentHelper() : CEntityComponentHelper(CScriptComponent::s_EntComponentInfo) {}
        const ClassInfo& GetComponentClass() const override { return CScriptComponent::s_classInfo; }
    } helper;
    return &helper;
}

CUtlSymbolLarge InternEntityText(TextView text) {
    static auto& texts = *new CUtlSymbolTableLarge(TextCase::Ignored); // entities may outlive every static object
    return text.empty() ? CUtlSymbolLarge() : texts.AddString(text);
}

std::shared_ptr<void> HoldScript(void* object, ScriptObject kind) {
    // A shared_ptr with its own deleter calls it for a null object too, hence the check of
    // `script`. The scripts interface is looked up at release and not when the object is taken: by
    // then the game may have gone.
    return {object, [kind](void* script) {
                IEntityScripts* scripts = g_pEntitySystem ? g_pEntitySystem->scripts : nullptr;
                if (!script || !scripts) return; // the game took them with it
                kind == ScriptObject::Scope ? scripts->ReleaseScope(script) : scripts->ReleaseHandle(script);
            }};
}

// --- Handles --------------------------------------------------------------------------------------------

uint32_t EncodeEntityHandle(CEntityHandle handle) {
    // Handles have 15 bits for the index, the network form only 14. Index 1 with serial 0x1234
    // keeps 0x234 of the serial and becomes 0x234 << 14 | 1, or 0x8D0001.
    if (!handle.IsValid() || handle.GetIndex() >= 1 << 14) return NULL_NETWORK_HANDLE;
    return (handle.GetSerial() & 0x3FF) << 14 | handle.GetIndex();
}

CEntityHandle DecodeEntityHandle(uint32_t networkValue) {
    if (networkValue == NULL_NETWORK_HANDLE) return {};
    const uint32_t index = networkValue & 0x3FFF;
    uint32_t serial = networkValue >> 14 & 0x3FF;
    // Without a game, or with an index beyond the list, the ten bits of the serial number are all
    // there is to return.
    if (g_pEntitySystem && !g_pEntitySystem->isShuttingDown && index < g_pEntitySystem->identities.size()) {
        const CEntityIdentity* identity = g_pEntitySystem->identities[index];
        // The identity has to name this very place, or its serial number says nothing about the
        // handle that was sent.
        if (identity && identity->m_Handle.IsValid() && identity->m_Handle.GetIndex() == index) {
            // With the lowest flag set, the serial number counts as one less: 0x1235 is compared
            // as 0x1234.
            const uint32_t current = identity->m_Handle.GetSerial() - (identity->m_flags & 1);
            // Equal low bits are taken for the same entity, so 0x234 becomes 0x1234 again. If they
            // differ, the short number stays, and the handle won't equal that of the entity now in
            // this place.
            if ((current & 0x3FF) == serial) serial = current;
        }
    }
    return {index, serial};
}

CUtlString EntityHandleToString(uint32_t networkValue) {
    if (networkValue == NULL_NETWORK_HANDLE) return "NULL";
    // The number shown depends on what is known here: serial 0x1234 prints as 4660 if the entity
    // is found, else as 564, its low ten bits.
    const CEntityHandle handle = DecodeEntityHandle(networkValue);
    return CUtlString::CreateFormatted("%d (s/n %d)", int(handle.GetIndex()), int(handle.GetSerial()));
}

// --- Names ----------------------------------------------------------------------------------------------

static void RemoveFromNames(CEntitySystem& entities, const CEntityIdentity& identity) {
    // The map compares pointers, not letters. That works because equal names are interned to one
    // address.
    auto found = entities.handlesByName.find(identity.m_name.m_pText);
    if (found == entities.handlesByName.end()) return;
    std::erase(found->second, identity.m_Handle);
    // An emptied list goes too, so a name without entities leaves no entry behind.
    if (found->second.empty()) entities.handlesByName.erase(found);
}

static void AddToNames(CEntitySystem& entities, const CEntityIdentity& identity) {
    if (!identity.m_name.IsValid()) return;
    std::vector<CEntityHandle>& handles = entities.handlesByName[identity.m_name.m_pText];
    // A forced call, or one after the flags have changed, may find the handle already listed.
    if (std::ranges::find(handles, identity.m_Handle) == handles.end()) handles.push_back(identity.m_Handle);
}

void CEntityIdentity::SetNameIndex(int32_t index) {
    if (index == m_nameStringableIndex) return;
    // The instance is told before the write, while the old index is still in place. An index that
    // stays the same is not reported.
    if (m_pInstance)
        m_pInstance->NetworkStateChanged(offsetof(CEntityIdentity, m_nameStringableIndex), m_PathIndex.m_Value);
    m_nameStringableIndex = index;
}

void CEntityIdentity::CopyMembers(const CEntityIdentity& other) {
    // Has to come before CopyClass, which would write the index silently; SetNameIndex would then
    // see no difference and report nothing.
    SetNameIndex(other.m_nameStringableIndex);
    CopyClass(this, &other, s_classInfo);
}

void CEntityIdentity::SetEntityName(CUtlSymbolLarge name, bool force) {
    if (name == m_name && !force) return;
    // Either of the bits 0x4000 and 0x800 keeps an identity out of the lookup by name. Both steps
    // below are then left out, so an entry made before the bit was set stays.
    constexpr uint32_t notFoundByName = 0x4800;
    CEntitySystem* entities = g_pEntitySystem;
    const bool isFound = entities && !(m_flags & notFoundByName);
    // The old entry is found through m_name, so it has to go before the new name is stored.
    if (isFound) RemoveFromNames(*entities, *this);
    m_name = name;
    if (isFound) AddToNames(*entities, *this);

    // From here on it is about other machines only; the local name and lookup are already done.
    if (!entities || !entities->sendsNames) return;
    // No name is index -1 and needs no string table. For other names a missing table leaves the
    // old index as it is, with a warning.
    if (!name.IsValid())
        SetNameIndex(-1);
    else if (entities->nameStrings)
        SetNameIndex(entities->nameStrings->AddString(name.String()));
    else
        LoggingSystem_Log(LOG_ENTITY_SYSTEM,
                          LogSeverity::Warning,
                          "CEntityIdentity::SetEntityName called, but there is no entity name string table pointer!\n");
}

void OnEntityIdentityNameChanged(CEntityIdentity& identity, int32_t newIndex) {
    // A negative or unused index, or a missing table, ends as the null symbol and clears the name.
    // The index itself is not stored here: SetEntityName gets one from the table by the text.
    const bool known = newIndex >= 0 && g_pEntitySystem && g_pEntitySystem->nameStrings;
    identity.SetEntityName(InternEntityText(known ? g_pEntitySystem->nameStrings->GetString(newIndex) : nullptr));
}
