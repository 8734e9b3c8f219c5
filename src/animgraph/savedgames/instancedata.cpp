/*
 * Lays out the records of a graph in one run of blocks, and checks and mends such blocks when they
 * come from outside. While records are added, Allocate places them, and Describe feeds a running
 * checksum and lists the values that could be unsound. Finish then writes the checksum into the
 * initial data, which new instances copy. For foreign bytes, IsOfThisLayout has to agree first,
 * since Repair uses the listed offsets without checking them.
 */
#include "animgraph/savedgames/instancedata.h"

#include "morv0/hash.h"

#include <algorithm>
#include <cmath>
#include <cstring>

CLASS(CRootMotion, void)
CLASS(PerTickSettings_t, void, .name = "PerTickSettings")

void PerTickSettings_t::SetTimes(float previousTime, float time) {
    // Must come first, as it needs the old times: an update from 1.0 to 1.1 leaves 0.1 here.
    m_flLastTimeStep = m_flNextAnimTime - m_flPrevAnimTime;
    m_flPrevAnimTime = previousTime;
    m_flNextAnimTime = time;
    m_flTimeSincePose += time - previousTime;
}

void PerTickSettings_t::SetInstanceParam(float seconds) {
    if (seconds > 0 && std::isfinite(seconds)) m_flInstanceParam = seconds;
}

void PerTickSettings_t::KeepRole(const PerTickSettings_t& own) {
    m_bGraphNetworked = own.m_bGraphNetworked;
    m_bIsClient = own.m_bIsClient;
    m_bIsPredicted = own.m_bIsPredicted;
    m_bOverrideAuthority = own.m_bOverrideAuthority;
    m_flInstanceParam = own.m_flInstanceParam;
}

CAnimInstanceDataBuilder::CAnimInstanceDataBuilder(const CAnimUpdateSharedData& graph) : m_Graph(graph) {
    // Being first puts it at offset 0, where Settings, Finish and IsOfThisLayout look for it.
    Add<PerTickSettings_t>();
}

uint32_t CAnimInstanceDataBuilder::Allocate(const TypeInfo& type, int count, const void* initial) {
    // Rounds up to the type's alignment: after 13 bytes, a type aligned to 4 starts at (13 + 3) /
    // 4 * 4 = 16.
    const size_t offset = (m_nSize + type.alignment - 1) / type.alignment * type.alignment;
    m_nSize = offset + size_t(type.size) * size_t(count);
    // Whole blocks, so 130 bytes take two. Growing may move them all, which ends references from
    // an earlier Get; new bytes are 0, which is what a null initial relies on.
    m_Blocks.resize((m_nSize + sizeof(AnimInstanceBlock_t) - 1) / sizeof(AnimInstanceBlock_t));
    for (int i = 0; i < count; ++i) {
        const uint32_t place = uint32_t(offset) + uint32_t(i) * type.size;
        if (initial) std::memcpy(At(place), initial, type.size);
        Describe(type, place);
    }
    return uint32_t(offset);
}

void CAnimInstanceDataBuilder::AddNetVarAt(const void* value, AnimNetVarType type, CUtlString name,
                                           AnimNetVarCallback callback, AnimNetVarOptions options) {
    // The value has to lie within the initial data, as its distance from the start is what is
    // kept.
    const auto offset = static_cast<const std::byte*>(value) - reinterpret_cast<const std::byte*>(m_Blocks.data());
    // Before the next line, which moves the name away.
    Distinguish(name, uint32_t(offset));
    m_NetVars.Add({std::move(name), type, uint32_t(offset), std::move(callback), options});
}

std::span<const CAnimInstanceDataBuilder::SavedRecord>
CAnimInstanceDataBuilder::GetSavedRecords(const void* owner) const {
    auto found = m_Saved.find(owner);
    if (found == m_Saved.end()) return {};
    return found->second;
}

// --- What comes from outside ----------------------------------------------------------------------------------

void CAnimInstanceDataBuilder::Distinguish(std::string_view text, uint32_t number) {
    // The checksum runs on from call to call, so the order of the calls counts as well as their
    // content.
    CRC64_ProcessBuffer(&m_nLayout, text.data(), text.size());
    CRC64_ProcessBuffer(&m_nLayout, &number, sizeof number);
}

void CAnimInstanceDataBuilder::Describe(const TypeInfo& type, uint32_t offset) {
    Distinguish({}, offset);
    Distinguish({}, uint32_t(type.kind));
    const auto add = [&](const TypeInfo& of, uint32_t count) {
        // Extends the last run if this value follows it directly: 3 floats at 16 end at 28, so a
        // float at 28 makes it 4. Types are compared by address, which keeps moments out of runs
        // of plain floats, as Repair treats them differently.
        if (!m_Values.empty() && m_Values.back().type == &of &&
            m_Values.back().offset + m_Values.back().count * of.size == offset)
            m_Values.back().count += count;
        else
            m_Values.push_back({&of, offset, count});
    };
    switch (type.kind) {
    case TypeKind::Bool:
    case TypeKind::Enum:
    case TypeKind::Float32: return add(type, 1);
    case TypeKind::Floats: return add(TypeOf<float>::type, type.size / sizeof(float));
    case TypeKind::Array:
        for (uint32_t i = 0; i < type.count; ++i) Describe(*type.element, offset + i * type.element->size);
        return;
    case TypeKind::Class:
        for (const FieldInfo& field : type.classInfo->fields) {
            Distinguish(field.name, field.offset);
            Describe(*field.type, offset + field.offset);
        }
        return;
    default: return; // any bytes are a number
    }
}

// Anything described after this would change the checksum, and the stored one would no longer
// match.
void CAnimInstanceDataBuilder::Finish() { Get(CAnimInstanceRecord<PerTickSettings_t>{0}).m_nLayout = m_nLayout; }

bool CAnimInstanceDataBuilder::IsOfThisLayout(std::span<const std::byte> data) const {
    PerTickSettings_t settings;
    // The size comes first, as it also ensures that the bytes read next are there. They are copied
    // because a span of bytes promises no alignment.
    if (data.size() != m_Blocks.size() * sizeof(AnimInstanceBlock_t)) return false;
    std::memcpy(&settings.m_nLayout, &data[offsetof(PerTickSettings_t, m_nLayout)], sizeof settings.m_nLayout);
    return settings.m_nLayout == m_nLayout;
}

// Describe lists only floats, bools and enumerations, so what is left at the end has rows to
// compare with.
static bool IsSound(const TypeInfo& type, const std::byte* value) {
    if (type.kind == TypeKind::Float32) return std::isfinite(*reinterpret_cast<const float*>(value));
    if (type.kind == TypeKind::Bool) return uint8_t(*value) <= 1;
    return std::ranges::any_of(type.enumInfo->rows, [&](const EnumRow& row) {
        return std::memcmp(&row.value, value, type.size) == 0; // the lowest bytes come first
    });
}

// What has never happened did so before all clocks, and stays there.
static void Move(std::byte* moment, const std::byte* initial, float seconds) {
    // With an initial value of -1, a time of -1 stays, while 50 shifted by -40 becomes 10. An
    // initial value of 0 or more marks nothing, so such moments are shifted every time.
    AnimMoment_t& time = *reinterpret_cast<AnimMoment_t*>(moment);
    const float never = *reinterpret_cast<const AnimMoment_t*>(initial);
    if (never >= 0 || time != never) time.m_flSeconds += seconds;
}

void CAnimInstanceDataBuilder::Repair(CAnimUpdateInstanceData& data, float clockShift) const {
    const std::span<std::byte> bytes = data.GetBytes();
    auto* initial = reinterpret_cast<const std::byte*>(m_Blocks.data());
    for (const Values& values : m_Values)
        for (uint32_t i = 0; i < values.count; ++i) {
            const uint32_t offset = values.offset + i * values.type->size;
            // A mended value is taken as it is: an initial moment isn't shifted.
            if (!IsSound(*values.type, &bytes[offset]))
                std::memcpy(&bytes[offset], &initial[offset], values.type->size);
            else if (values.type == &TypeOf<AnimMoment_t>::type)
                Move(&bytes[offset], &initial[offset], clockShift);
        }
}
