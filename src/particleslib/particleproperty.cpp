/*
 * Keeps the effects of one owner together with a record of where their control points belong.
 * Create asks the manager for an effect, enters it here and places control point 0; in each frame
 * the manager calls UpdateControlPoints, which reads places from the host and hands them to the
 * effect. The manager owns the effects. An entry here and the effect's m_pProperty are two ends of
 * one bond, so they have to be made and broken together.
 */
#include "particleslib/particleproperty.h"

#include "iface/globals.h"
#include "morv0/logging.h"
#include "particleslib/convars.h"

#include <ranges>

matrix3x4_t ParticleAttachment_t::GetTransform() const {
    // A full transform takes precedence; the offset counts only without one.
    if (transform) return *transform;
    matrix3x4_t moved;
    moved.SetColumn(3, offset);
    return moved;
}

CParticleProperty::~CParticleProperty() {
    // The manager's Shutdown deletes the effects, and each takes its entry out of here, so an
    // empty list is the sign not to touch the manager.
    if (m_Entries.empty()) return; // the manager may have gone
    const auto lock = m_Manager.Lock();
    for (const Entry& entry : m_Entries | std::views::reverse) {
        CNewParticleEffect& effect = *entry.effect;
        // An effect that starts at 2 when its time is 5 has begun: its particles are all removed,
        // without an end cap. One that starts at 5 when its time is 2 gets the end cap and no
        // removal.
        const bool hasStarted = effect.m_Particles.GetStartTime() <= effect.m_Particles.GetCurrentTime();
        effect.StopEmission(false, hasStarted, false, !hasStarted);
        effect.m_hOwner = 0;
        // Clears the way back to this property, which the effect may outlive until its particles
        // are finished.
        effect.Release();
    }
}

// Null is how the other methods recognize effects that aren't held here. The pointer leads into
// the vector and is valid only until entries are added or erased.
CParticleProperty::Entry* CParticleProperty::FindEntry(const CNewParticleEffect* effect) {
    const auto found = std::ranges::find(m_Entries, effect, &Entry::effect);
    return found == m_Entries.end() ? nullptr : &*found;
}

// --- Effects --------------------------------------------------------------------------------------------

bool CParticleProperty::IsTooFar(const IParticleSystemDefinition& system, uint64_t owner, const Vector& offset) const {
    const float limit = system.GetMaxCreationDistance();
    if (limit <= 0) return false;
    const std::vector<ParticleView_t> views = m_Manager.GetHost()->GetViews();
    const Vector place = m_Manager.GetHost()->GetOwnerOrigin(owner) + offset;
    // One view within reach is enough: with a limit of 100 and views 80 and 200 away, the effect
    // is created, as it is at exactly 100. The test for empty is needed because all_of is true of
    // no views at all.
    return !views.empty() && std::ranges::all_of(views, [&](const ParticleView_t& view) {
        return (place - view.origin).LengthSqr() > limit * limit;
    });
}

CNewParticleEffect* CParticleProperty::Create(const CResourceHandle& definition,
                                              const ParticleAttachment_t& attachment) {
    // The lock is held to the end, so no step meets an effect that has no entry or place yet.
    const auto lock = m_Manager.Lock();
    if (!g_pParticleSystemMgr || !m_Manager.GetHost()) return nullptr;
    CResourceHandle used = definition;
    const IParticleSystemDefinition* system = g_pParticleSystemMgr->GetDefinition(used);
    if (!system) {
        static std::atomic<int> s_nWarningsLeft = 10;
        // The first test keeps the counter from falling forever; the decrement decides between
        // threads. The ten warnings are shared by all properties.
        if (s_nWarningsLeft > 0 && s_nWarningsLeft-- > 0)
            Warning("Attempting to create unknown particle system '%s'\n", definition.GetName());
        constexpr const char* kErrorSystem = "particles/error/error.kpcf";
        // From here on the error system stands in for the missing one, also in the name that the
        // owner is told.
        used = g_pResourceSystem ? g_pResourceSystem->FindOrLoadResource(kErrorSystem, "CParticleProperty") : nullptr;
        system = g_pParticleSystemMgr->GetDefinition(used);
        if (!system) return nullptr;
    }

    const uint64_t owner = m_pOuter ? m_pOuter->GetOwner() : 0;
    if (IsTooFar(*system, owner, attachment.offset)) return nullptr;
    const int batchMode = cl_particle_batch_mode.Get();
    const bool needsNoPlace =
        attachment.type == PARTICLE_ATTACH_ENTITY_ONLY || attachment.type == PARTICLE_ATTACH_NOWHERE;
    // Mode 2 shares any effect, mode 1 only batchable ones. Sharing is limited to attachments
    // without a place, since one effect can't be in two. The caller then gets an effect that
    // others may hold, restarted, and the owner isn't told of a new one.
    if (needsNoPlace && (batchMode == 2 || (batchMode == 1 && system->IsBatchable())))
        for (const Entry& entry : m_Entries)
            if (!entry.effect->IsRemoved() && entry.effect->GetDefinition() == used)
                return entry.effect->Restart(), entry.effect;

    CNewParticleEffect* effect = m_Manager.CreateEffect(owner, used);
    if (!effect) return nullptr;
    effect->m_pProperty = this;
    // The entry has to exist before SetControlPoint, which looks it up and otherwise returns
    // without doing anything.
    m_Entries.push_back({effect, {}});
    SetControlPoint(effect, 0, attachment.type == PARTICLE_ATTACH_FIXED ? 0 : owner, attachment);
    if (m_pOuter) m_pOuter->OnParticleEffectCreated(used.GetName(), effect);
    return effect;
}

void CParticleProperty::ReplaceParticleEffect(CNewParticleEffect* old, CNewParticleEffect* effect) {
    const auto lock = m_Manager.Lock();
    Entry* entry = FindEntry(old);
    if (!entry) return;
    // The old effect loses its property, so its destructor won't erase the entry, which passes to
    // the new effect with its control points.
    old->Release();
    entry->effect = effect;
    effect->m_pProperty = this;
    // This may be in the middle of a step, so the host isn't asked for places.
    for (const ParticleControlPoint_t& point : entry->points) {
        // The places are those last read or fixed; a point without one only gets its entity.
        effect->SetControlPointEntity(point.point, point.entity);
        ApplyPlace(*effect, point, &point == entry->points.data());
    }
}

// Takes no lock itself: the effect's destructor calls it, and the manager deletes effects under
// its lock.
void CParticleProperty::RemoveParticleEffect(CNewParticleEffect* effect) {
    Entry* entry = FindEntry(effect);
    if (!entry) return;
    effect->m_pProperty = nullptr;
    m_Entries.erase(m_Entries.begin() + (entry - m_Entries.data()));
    // The owner is told last, when the entry is gone but the effect can still be used.
    if (m_pOuter) m_pOuter->OnParticleEffectRemoved(effect);
}

// --- Control points -------------------------------------------------------------------------------------

// False: it is where it was.
bool CParticleProperty::ReadPlace(const CNewParticleEffect& effect, ParticleControlPoint_t& point) const {
    const int type = point.attachment.type;
    if (type == PARTICLE_ATTACH_FIXED || type == PARTICLE_ATTACH_ENTITY_ONLY || !point.entity) return false;
    const std::optional<matrix3x4_t> place =
        m_Manager.GetHost()->GetControlPointTransform(effect.GetDefinition(), point);
    // Without an answer from the host, the last known place stays.
    if (place) point.place = place;
    return place.has_value();
}

void CParticleProperty::ApplyPlace(CNewParticleEffect& effect, const ParticleControlPoint_t& point, bool isFirst) {
    const IParticleSystemDefinition* system = g_pParticleSystemMgr->GetDefinition(effect.GetDefinition());
    // Such a definition overrides the place of the entry's first record, and the sort origin stays
    // as it was. Create sets control point 0 before any other, so that record comes first.
    if (isFirst && system && system->UsesFixedControlPointZero()) {
        matrix3x4_t fixed;
        fixed.SetColumn(1, {0, -1, 0});
        effect.SetControlPoint(point.point, fixed);
    } else if (point.place) {
        effect.SetControlPoint(point.point, *point.place);
        // Each placed point overwrites this, so the last one applied decides.
        effect.m_vSortOrigin = point.place->Position();
    }
}

void CParticleProperty::SetControlPoint(CNewParticleEffect* effect, int point, uint64_t entity,
                                        const ParticleAttachment_t& attachment) {
    const auto lock = m_Manager.Lock();
    Entry* entry = FindEntry(effect);
    if (!entry) return;
    if (point < 0 || point >= IParticleCollection::CONTROL_POINT_COUNT) {
        // One warning for the whole run, whichever effect or point it concerns.
        static std::atomic<bool> s_bWarned = false;
        if (!s_bWarned.exchange(true))
            Warning("CParticleProperty::SetControlPoint: Out of range control point %d in %s\n",
                    point,
                    effect->GetDefinition().GetName());
        return;
    }
    // Each control point has one record at most; setting it again changes the attachment but keeps
    // its position in the list.
    auto record = std::ranges::find(entry->points, point, &ParticleControlPoint_t::point);
    if (record == entry->points.end()) record = entry->points.emplace(record);
    record->point = point;
    record->attachment = attachment;
    record->entity = attachment.type == PARTICLE_ATTACH_FIXED ? 0 : entity;
    if (attachment.type == PARTICLE_ATTACH_FIXED) record->place = attachment.GetTransform();
    // The result is ignored: a fixed place has just been stored and must be applied although
    // nothing was read.
    ReadPlace(*effect, *record);
    effect->SetControlPointEntity(point, record->entity);
    ApplyPlace(*effect, *record, record == entry->points.begin());
}

void CParticleProperty::ClearControlPoint(CNewParticleEffect* effect, int point) {
    const auto lock = m_Manager.Lock();
    Entry* entry = FindEntry(effect);
    if (!entry) return;
    // With its record gone, UpdateControlPoints no longer moves the point. One that was never set,
    // or is cleared twice, is left alone.
    const bool wasSet = std::erase_if(entry->points, [&](const auto& record) { return record.point == point; }) > 0;
    if (!wasSet) return;
    effect->SetControlPointEntity(point, 0);
    effect->SetControlPoint(point, g_MatrixIdentity);
}

void CParticleProperty::UpdateControlPoints(CNewParticleEffect* effect) {
    const auto lock = m_Manager.Lock();
    Entry* entry = FindEntry(effect);
    if (!entry) return;
    // Only places that were just read are passed on; fixed ones were applied when they were set.
    for (ParticleControlPoint_t& point : entry->points)
        if (ReadPlace(*effect, point)) ApplyPlace(*effect, point, &point == entry->points.data());
}
