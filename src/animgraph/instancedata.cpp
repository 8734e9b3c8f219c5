/*
 * Lays out one block of starting values for all records of a graph. The constructor puts the
 * settings in first, so they lie at offset 0, where each instance reads them.
 */
#include "animgraph/instancedata.h"

#include <cstring>

CLASS(CRootMotion, void)
CLASS(PerTickSettings_t, void, .name = "PerTickSettings")

void PerTickSettings_t::SetTimes(float previousTime, float time) {
    // Must come before the new times are stored: with 1.0 and 1.25 held, SetTimes(1.25, 1.5) keeps
    // 0.25 as the last step.
    m_flLastTimeStep = m_flNextAnimTime - m_flPrevAnimTime;
    m_flPrevAnimTime = previousTime;
    m_flNextAnimTime = time;
}

CAnimInstanceDataBuilder::CAnimInstanceDataBuilder(const CAnimUpdateSharedData& graph) : m_Graph(graph) {
    const PerTickSettings_t settings;
    Allocate(&settings, sizeof settings, alignof(PerTickSettings_t), 1);
}

uint32_t CAnimInstanceDataBuilder::Allocate(const void* initial, size_t size, size_t alignment, uint32_t count) {
    // Rounds up to the alignment: 130 bytes used and alignment 8 give offset 136.
    const size_t offset = (m_nSize + alignment - 1) / alignment * alignment;
    m_nSize = offset + size * count;
    m_Blocks.resize((m_nSize + sizeof(AnimInstanceBlock_t) - 1) / sizeof(AnimInstanceBlock_t));
    for (uint32_t i = 0; i < count; ++i) std::memcpy(At(uint32_t(offset + i * size)), initial, size);
    return uint32_t(offset);
}

uint32_t CAnimInstanceDataBuilder::AddNetVarAt(const void* value, AnimNetVarType type, CUtlString name,
                                               AnimNetVarCallback callback, AnimNetVarOptions options) {
    // The value must lie inside the current blocks, as only its distance from their start is kept.
    const auto offset = static_cast<const std::byte*>(value) - reinterpret_cast<const std::byte*>(m_Blocks.data());
    return m_NetVars.Add({std::move(name), type, uint32_t(offset), std::move(callback), options});
}

std::span<const CAnimInstanceDataBuilder::SavedRecord>
CAnimInstanceDataBuilder::GetSavedRecords(const void* owner) const {
    auto found = m_Saved.find(owner);
    if (found == m_Saved.end()) return {};
    return found->second;
}
