/*
 * Keeps the parameter values of running graphs and gives the game and editors access to them.
 * FindSlots builds a table from handles to parameters, and AllocateInstanceData then reserves
 * space in the instance data from that table, so the two must run in that order before a value is
 * used. A handle picks its value by type and index; the updater holds only the layout, while the
 * bytes are reached through the CAnimUpdateContext passed to its methods. CAnimParameterInstance
 * adds conversion, permission and clamping on top and hands the result to the updater's SetValue.
 */
#include "animgraph/parameters/parameterlist.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "morv0/parse.h"
#include "schemalib/transfer.h"
#include "schemalib/values.h"

#include <cmath>

#define CLASS_LIST g_AnimParameterClasses
#define CLASS_LIST_FILE "animgraph/parameters/parameterclasses.inc"
#include "schemalib/make_class_list.h"

CLASS(CAnimParamHandleMap, void)
REFLECTED_CLASS(CAnimParameterManagerUpdater, Reflection::Object)

void SaveValue(const AutoResetParam_t& param, KeyValues3& stored, CKV3TransferSaveContext& context) {
    // Stored as an array of two, handle first and value second. LoadValue reads by the same
    // positions, so the order can't change on one side only.
    stored.SetToEmptyArray();
    stored.SetArrayElementCount(2);
    SaveValue(TypeOf<CAnimParamHandle>::type, &param.m_hParam, *stored.GetArrayElement(0), context);
    SaveValue(TypeOf<CAnimVariant>::type, &param.m_value, *stored.GetArrayElement(1), context);
}
void LoadValue(AutoResetParam_t& param, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    // A wrong count is reported and leaves param as it was. The check also keeps the
    // GetArrayElement calls below within the array.
    if (stored.GetArrayElementCount() != 2)
        return context.ReportFormattedError("Expected an array with two elements when loading a CUtlPair.");
    LoadValue(TypeOf<CAnimParamHandle>::type, &param.m_hParam, *stored.GetArrayElement(0), context);
    LoadValue(TypeOf<CAnimVariant>::type, &param.m_value, *stored.GetArrayElement(1), context);
}
void ChangeValue(AutoResetParam_t& param) {
    ++param.m_hParam.m_index;
    ChangeValue(param.m_value);
}

// --- Look-ups -------------------------------------------------------------------------------------------

const CAnimParameterBase* CAnimParameterManagerUpdater::GetParameter(int index) const {
    // Null has two sources: an index outside the list and an entry whose pointer is empty. Loops
    // up to GetCount therefore still check for it.
    return m_parameters.IsValidIndex(index) ? m_parameters[index].Get() : nullptr;
}

const CAnimParameterManagerUpdater::Slot* CAnimParameterManagerUpdater::FindSlot(CAnimParamHandle handle) const {
    if (int(handle.m_type) >= kAnimParamTypeCount) return nullptr;
    const std::vector<Slot>& slots = m_slots[int(handle.m_type)];
    // The indexes of a type may have gaps, which are slots without a parameter. They count as not
    // found, like an index past the end.
    return handle.m_index < slots.size() && slots[handle.m_index].parameter ? &slots[handle.m_index] : nullptr;
}

const CAnimParameterBase* CAnimParameterManagerUpdater::FindParameter(CAnimParamHandle handle) const {
    const Slot* slot = FindSlot(handle);
    return slot ? slot->parameter : nullptr;
}

CAnimParamHandle CAnimParameterManagerUpdater::GetHandle(int index) const {
    return m_indexToHandle.IsValidIndex(index) ? m_indexToHandle[index] : CAnimParamHandle();
}

int CAnimParameterManagerUpdater::FindIndex(AnimParamID id) const {
    // Find gives a place inside the hash table, and Value turns it into a parameter index. The -1
    // for an unknown or invalid ID goes on to GetParameter and GetHandle, which reject it as an
    // index.
    const int slot = id.IsValid() ? m_idToIndexMap.Find(id, HashKey(id)) : -1;
    return slot < 0 ? -1 : m_idToIndexMap.Value(slot);
}

// --- Loading --------------------------------------------------------------------------------------------

void CAnimParameterManagerUpdater::FindSlots(IErrorListener& errors) {
    // Old slots must go first, because the FindSlot call below takes a filled slot for a
    // duplicate.
    for (std::vector<Slot>& slots : m_slots) slots.clear();
    for (int i = 0; i < GetCount(); ++i) {
        const CAnimParameterBase* parameter = GetParameter(i);
        const CAnimParamHandle handle = GetHandle(i);
        if (!parameter) continue;
        // A parameter gets no slot when its handle is invalid, is of another type, or was taken by
        // an earlier parameter. The first one keeps the place, since two parameters with one
        // handle would share the same bytes.
        if (!handle.IsValid() || handle.m_type != parameter->GetType() || FindSlot(handle)) {
            K_StringParseError(&errors, "Parameter '%s' has no value of its own", parameter->GetName().Get());
            continue;
        }
        std::vector<Slot>& slots = m_slots[int(handle.m_type)];
        // Handles may come in any order, so the list grows to fit: a first handle with index 3
        // makes four slots, of which 0 to 2 stay empty until their parameters turn up.
        if (slots.size() <= handle.m_index) slots.resize(handle.m_index + 1);
        slots[handle.m_index].parameter = parameter;
    }
    for (int i = 0; i < m_autoResetParams.Count(); ++i) {
        const AutoResetParam_t& param = m_autoResetParams[i];
        // Only an entry whose value has the handle's type is linked, as Write later copies the
        // value's own size. If two entries name one parameter, the later one wins.
        if (FindSlot(param.m_hParam) && param.m_value.GetType() == param.m_hParam.m_type)
            m_slots[int(param.m_hParam.m_type)][param.m_hParam.m_index].autoReset = i;
    }
}

void CAnimParameterManagerUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    // This table and kTypes are indexed by AnimParamType_t and must follow its order. Count stands
    // in the rows where kTypes has nullptr, which are the types that get no storage.
    static constexpr AnimNetVarType kNetVarTypes[kAnimParamTypeCount] = {AnimNetVarType::Count,
                                                                         AnimNetVarType::Bool,
                                                                         AnimNetVarType::UInt8,
                                                                         AnimNetVarType::Int32,
                                                                         AnimNetVarType::Float,
                                                                         AnimNetVarType::Vector,
                                                                         AnimNetVarType::Quaternion,
                                                                         AnimNetVarType::Count};
    static constexpr const TypeInfo* kTypes[kAnimParamTypeCount] = {nullptr,
                                                                    &TypeOf<bool>::type,
                                                                    &TypeOf<uint8_t>::type,
                                                                    &TypeOf<int32_t>::type,
                                                                    &TypeOf<float>::type,
                                                                    &TypeOf<Vector>::type,
                                                                    &TypeOf<Quaternion>::type,
                                                                    nullptr};
    for (int type = 0; type < kAnimParamTypeCount; ++type)
        if (kTypes[type]) {
            // Gaps are counted too, so that a handle's index is also the position of its value:
            // with indexes 0 and 3 in use, four values are reserved.
            const int count = int(m_slots[type].size());
            m_values[type] = {builder.AddValues(*kTypes[type], count), kAnimParamSizes[type] * uint32_t(count)};
        }
    // One flag for each entry, even one that FindSlots didn't link, so that Slot::autoReset can
    // serve as the index.
    m_resetPending = builder.AddArray<bool>(m_autoResetParams.Count());

    for (int type = 0; type < kAnimParamTypeCount; ++type)
        for (size_t i = 0; i < m_slots[type].size(); ++i) {
            const Slot& slot = m_slots[type][i];
            if (!slot.parameter) continue;
            const CAnimParameterBase& parameter = *slot.parameter;
            builder.Distinguish(parameter.GetName(), parameter.m_id.m_id);
            // Values of a type lie side by side: index 2 of a type of 4 bytes starts at byte 8.
            // FindSlots has compared the types, so the default has the size that is copied.
            void* value = builder.Get(m_values[type]).data() + i * kAnimParamSizes[type];
            std::memcpy(value, parameter.GetDefaultValue().GetData(), kAnimParamSizes[type]);

            // Always asks for networking by itself, while Auto needs m_bNetworkingRequested.
            // CanBeNetworked is asked as well, so Never wins over a request.
            const bool isWanted =
                parameter.m_bNetworkingRequested || parameter.m_eNetworkSetting == AnimParamNetworkSetting::Always;
            if (!isWanted || !parameter.CanBeNetworked()) continue;
            builder.AddNetVarAt(value, kNetVarTypes[type], "Parameter:" + parameter.GetName());
            if (slot.autoReset >= 0)
                builder.AddNetVarAt(&builder.Get(m_resetPending)[slot.autoReset],
                                    AnimNetVarType::Bool,
                                    "AutoReset:" + parameter.GetName());
        }
}

// --- Values ---------------------------------------------------------------------------------------------

void* CAnimParameterManagerUpdater::GetValueAddress(CAnimUpdateContext& context, CAnimParamHandle handle) const {
    if (!handle.IsValid() || int(handle.m_type) >= kAnimParamTypeCount) return nullptr;
    const std::span<uint8_t> values = context.Get(m_values[int(handle.m_type)]);
    const size_t size = kAnimParamSizes[int(handle.m_type)], offset = size * handle.m_index;
    // The whole value has to fit, not just its first byte: size 4 and index 2 give offset 8 and
    // need 12 bytes. Without the test of size, a type of 0 bytes would pass, as 0 + 0 <= 0 holds.
    return offset + size <= values.size() && size > 0 ? &values[offset] : nullptr;
}

CAnimVariant CAnimParameterManagerUpdater::GetValue(const CAnimUpdateContext& context, CAnimParamHandle handle) const {
    const void* value = GetValueAddress(const_cast<CAnimUpdateContext&>(context), handle);
    return value ? CAnimVariant(handle.m_type, value) : CAnimVariant();
}

static bool IsFinite(const CAnimVariant& value) {
    // Relies on the order of AnimParamType_t: types below ANIMPARAM_FLOAT need no test, and the
    // rest are read as a run of floats, so a Vector of 12 bytes gives three. One NaN or infinity
    // rejects the whole value.
    if (value.GetType() < AnimParamType_t::ANIMPARAM_FLOAT) return true;
    auto* numbers = static_cast<const float*>(value.GetData());
    return std::all_of(numbers, numbers + value.GetSize() / sizeof(float), [](float x) { return std::isfinite(x); });
}

void CAnimParameterManagerUpdater::SetValue(CAnimUpdateContext& context, CAnimParamHandle handle,
                                            const CAnimVariant& value) const {
    // A refused value is dropped without a report, and an int for a float handle isn't converted.
    // The parameter's own bounds are not applied here; CAnimParameterInstance::SetValue does that
    // before it calls.
    const bool isNoOption = value.Is<uint8_t>() && value.Get<uint8_t>() == 255;
    if (value.GetType() == handle.m_type && !isNoOption && IsFinite(value)) Write(context, handle, value);
}

bool CAnimParameterManagerUpdater::IsSent(CAnimUpdateContext& context, CAnimParamHandle handle) const {
    const void* value = GetValueAddress(context, handle);
    return value && context.FindNetVar(value) != kNoNetVar;
}

// Also the option 255, which nobody may set.
void CAnimParameterManagerUpdater::Write(CAnimUpdateContext& context, CAnimParamHandle handle,
                                         const CAnimVariant& value) const {
    // The number of bytes copied is the value's, so it must have the handle's type. SetValue and
    // RestoreValues compare the types themselves; for ApplyAutoReset, FindSlots has done so.
    void* place = GetValueAddress(context, handle);
    if (!place) return;
    std::memcpy(place, value.GetData(), value.GetSize());
    MarkChanged(context, handle);
}

// Needed after each write through GetValueAddress; Write calls it itself. Besides announcing the
// change it cancels a waiting reset, because a value written between two updates must survive the
// start of the next one.
void CAnimParameterManagerUpdater::MarkChanged(CAnimUpdateContext& context, CAnimParamHandle handle) const {
    const Slot* slot = FindSlot(handle);
    if (!slot) return;
    context.MarkChanged(GetValueAddress(context, handle));
    if (slot->autoReset >= 0) SetResetPending(context, slot->autoReset, false);
}

// The flag is announced as changed like a value, since AllocateInstanceData may have given it a
// net var of its own.
void CAnimParameterManagerUpdater::SetResetPending(CAnimUpdateContext& context, int entry, bool pending) const {
    context.Get(m_resetPending)[entry] = pending;
    context.MarkChanged(&context.Get(m_resetPending)[entry]);
}

// With a reset value of 0, a parameter that ends an update at 1 is flagged, and ApplyAutoReset
// writes the 0 when the next one starts. If the game writes 2 in between, the flag is lowered and
// the 2 stays for that update.
void CAnimParameterManagerUpdater::MarkAutoResetParameters(CAnimUpdateContext& context) const {
    for (int i = 0; i < m_autoResetParams.Count(); ++i) {
        const AutoResetParam_t& param = m_autoResetParams[i];
        const Slot* slot = FindSlot(param.m_hParam);
        // Comparing autoReset with i passes over an entry that a later one for the same parameter
        // has replaced.
        if (slot && slot->autoReset == i && GetValue(context, param.m_hParam) != param.m_value)
            SetResetPending(context, i, true);
    }
}

void CAnimParameterManagerUpdater::ApplyAutoReset(CAnimUpdateContext& context) const {
    for (int i = 0; i < m_autoResetParams.Count(); ++i) {
        const auto& [handle, value] = m_autoResetParams[i];
        // Write also lowers the flag, by way of MarkChanged, so the reset happens once. SetValue
        // would not do here, as it refuses the option 255, which may be the value to return to.
        if (context.Get(m_resetPending)[i]) Write(context, handle, value);
    }
}

namespace {

// One parameter's record in a saved game. m_data has room for a Quaternion of four floats; a
// smaller value leaves the remaining bytes zero.
struct SavedValue_t {
    uint32_t m_id = 0;
    uint8_t m_type = 0;
    uint8_t m_data[16] = {};
    bool m_bResetPending = false;
};
// Describes SavedValue_t by offset and size, so a changed member needs its row changed too.
constexpr SaveRestoreField_t kSavedValueFields[] = {
    {FIELDTYPE_UINT32, "m_id", offsetof(SavedValue_t, m_id), sizeof(uint32_t)},
    {FIELDTYPE_UINT8, "m_nType", offsetof(SavedValue_t, m_type), 1},
    {FIELDTYPE_UINT8, "m_data", offsetof(SavedValue_t, m_data), 1, 16},
    {FIELDTYPE_BOOLEAN, "m_bResetPending", offsetof(SavedValue_t, m_bResetPending), 1},
};

} // namespace

void CAnimParameterManagerUpdater::SaveValues(CAnimUpdateContext& context, ISave& save) const {
    save.StartNamedBlock("ParamList");
    // RestoreValues reads this many records, so the loop writes one for each entry, even for an
    // empty one.
    save.WriteInt(GetCount());
    for (int i = 0; i < GetCount(); ++i) {
        const CAnimParameterBase* parameter = GetParameter(i);
        const CAnimVariant value = GetValue(context, GetHandle(i));
        // The ID identifies the record, not the index or handle, so that it can be matched after
        // parameters have moved within the graph.
        SavedValue_t saved{parameter ? parameter->m_id.m_id : AnimParamID().m_id, uint8_t(value.GetType())};
        std::memcpy(saved.m_data, value.GetData(), value.GetSize());
        const Slot* slot = FindSlot(GetHandle(i));
        saved.m_bResetPending = slot && slot->autoReset >= 0 && context.Get(m_resetPending)[slot->autoReset];
        save.WriteFields("Param", &saved, kSavedValueFields, int(std::size(kSavedValueFields)));
    }
    save.EndBlock();
}

void CAnimParameterManagerUpdater::RestoreValues(CAnimUpdateContext& context, IRestore& restore) const {
    if (!restore.EnterBlock("ParamList")) return;
    const int count = restore.ReadInt();
    SavedValue_t saved;
    for (int i = 0;
         i < count && restore.ReadFields("Param", &saved, kSavedValueFields, int(std::size(kSavedValueFields)));
         ++i) {
        const CAnimParamHandle handle = GetHandle(AnimParamID(saved.m_id)); // the graph may have changed since
        const CAnimVariant value(handle.m_type, saved.m_data);
        // The saved bytes were just read as the parameter's present type, which makes sense only
        // if the saved type is the same. A parameter that changed from int to float keeps its
        // current value.
        if (saved.m_type != uint8_t(handle.m_type) || !IsFinite(value)) continue;
        Write(context, handle, value);
        // Must follow Write, which lowers the flag; in the other order a saved reset would be
        // lost.
        const Slot* slot = FindSlot(handle);
        if (slot && slot->autoReset >= 0) SetResetPending(context, slot->autoReset, saved.m_bResetPending);
    }
    restore.EndBlock();
}

// --- For the game and for editors -----------------------------------------------------------------------

static void ReflectInstance(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CAnimParameterInstance::GetName));
    type.AddAttribute(Attribute::ObjectGroup(&CAnimParameterInstance::GetGroup));
    type.AddAttribute(Attribute::ObjectColor(&CAnimParameterInstance::GetTypeColor));
    type.AddAttribute(Attribute::UI::Font({.color = &CAnimParameterInstance::GetDisplayColor}));
    // FindField looks for the name that PROP gives the property in the header, so the two have to
    // be renamed together.
    Reflection::CField& value = *type.FindField("value");
    value.AddAttribute(Attribute::UI::AnimGraph::EditParameterValue(&CAnimParameterInstance::GetParameter));
    value.AddAttribute(Attribute::UI::Embed());
    value.AddAttribute(Attribute::UI::AutoRefresh());
}
CLASS(IAnimParameterInstance, Reflection::Object)
CLASS(IEnumAnimParameterInstance, void)
REFLECTED_CLASS(CAnimParameterInstance, IAnimParameterInstance, .reflect = ReflectInstance)
REFLECTED_CLASS(CEnumAnimParameterInstance, CAnimParameterInstance,
                .bases = BASES(CEnumAnimParameterInstance, CAnimParameterInstance, IEnumAnimParameterInstance))

static void ReflectList(Reflection::CTypeInfo& type) {
    type.FindField("parameters")
        ->AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_icon_parameter.png"}));
}
CLASS(IAnimParameterListInstance, Reflection::Object)
CLASS(CAnimParameterListInstance, IAnimParameterListInstance, .reflect = ReflectList)

CAnimParameterInstance::CAnimParameterInstance(const CAnimParameterBase& parameter, CAnimParamHandle handle,
                                               CAnimUpdateContext& context)
    : m_Parameter(parameter), m_hParam(handle), m_pContext(&context) {}
CAnimParameterInstance::~CAnimParameterInstance() = default;

CAnimVariant CAnimParameterInstance::GetValue() const { return m_pContext->GetParameterValue(m_hParam); }

bool CAnimParameterInstance::IsWritable() const {
    // The override setting of the context opens parameters that the game may otherwise not write.
    // The graph's own permission plays no part.
    return m_Parameter.m_bGameWritable || m_pContext->GetSettings().m_bOverrideAuthority;
}

static CAnimVariant FindOption(const CAnimParameterBase& parameter, const CAnimVariant& value) {
    auto* options = dynamic_cast<const CEnumAnimParameter*>(&parameter);
    return options && value.Is<CUtlStringToken>() ? options->FindOptionByToken(value.Get<CUtlStringToken>()) : value;
}

CAnimVariant CAnimParameterInstance::GetClampedValue(const CAnimVariant& value) const {
    // For a parameter that isn't writable, the value comes back with its token resolved but
    // without clamping.
    const CAnimVariant found = FindOption(m_Parameter, value);
    return IsWritable() ? m_Parameter.ClampValue(found) : found;
}

void CAnimParameterInstance::SetValue(const CAnimVariant& value) {
    // The input is brought to the parameter's own type first: a token becomes an option, and for
    // an enum the int32_t 2 becomes the uint8_t 2.
    CAnimVariant found = FindOption(m_Parameter, value);
    const bool isOption = m_Parameter.GetType() == AnimParamType_t::ANIMPARAM_ENUM;
    if (isOption && found.Is<int32_t>()) found = uint8_t(found.Get<int32_t>());
    // Has to come before ClampValue, which reads the value as the parameter's type.
    if (found.GetType() != m_Parameter.GetType() || !IsWritable()) return;
    m_pContext->GetGraph().m_pParamListUpdater->SetValue(*m_pContext, m_hParam, m_Parameter.ClampValue(found));
}

Color CAnimParameterInstance::GetTypeColor() const {
    // ReflectType in parameters.cpp attaches this colour to the parameter's class; opaque black
    // serves a class without one.
    const auto* color = m_Parameter.GetTypeInfo().FindAttribute<Attribute::Color>();
    return color ? color->m_Value : Color{0, 0, 0, 255};
}

CAnimParameterListInstance::CAnimParameterListInstance(CAnimUpdateContext& context) {
    const CAnimParameterManagerUpdater* parameters = context.GetGraph().m_pParamListUpdater.Get();
    for (int i = 0; parameters && i < parameters->GetCount(); ++i) {
        const CAnimParameterBase* parameter = parameters->GetParameter(i);
        const CAnimParamHandle handle = parameters->GetHandle(i);
        if (!parameter)
            m_parameters.push_back(nullptr); // places are those of the graph
        else if (parameter->GetType() == AnimParamType_t::ANIMPARAM_ENUM)
            m_parameters.push_back(new CEnumAnimParameterInstance(*parameter, handle, context));
        else
            m_parameters.push_back(new CAnimParameterInstance(*parameter, handle, context));
        if (!parameter) continue;
        // emplace keeps what is there, so of two parameters with one name token the first is
        // found. The maps hold plain pointers and m_parameters owns the instances, so an entry
        // removed there must leave the maps too.
        m_ByName.emplace(parameter->GetNameToken().m_nHashCode, m_parameters.back().Get());
        m_ByID.emplace(parameter->m_id.m_id, m_parameters.back().Get());
    }
}

static CAnimParameterInstance* FindIn(const std::unordered_map<uint32_t, CAnimParameterInstance*>& all, uint32_t key) {
    const auto found = all.find(key);
    return found == all.end() ? nullptr : found->second;
}
CAnimParameterInstance* CAnimParameterListInstance::FindParameterByName(CUtlStringToken name) const {
    return FindIn(m_ByName, name.m_nHashCode);
}
CAnimParameterInstance* CAnimParameterListInstance::FindParameterByID(AnimParamID id) const {
    return FindIn(m_ByID, id.m_id);
}
