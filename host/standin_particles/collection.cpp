/*
 * Plays a particle system as a tree: each collection has its own particles and hands control
 * points, steps and stops on to its children. A step moves and ages the living particles, drops
 * the expired, emits new ones and then steps the children; bounds come after that because they
 * include those of the children. If the collection has a scene object, the step ends by giving it
 * a fresh copy of what the whole tree shows. The collections of one definition also form a linked
 * list, which they join and leave by themselves.
 */
#include "standin_particles/collection.h"

#include <cmath>

// Puts itself at the head of the definition's list, so the newest instance comes first.
// m_ppLinkToThis is the address of whichever pointer leads here, the definition's own or the one
// in the instance before, so the destructor needs neither a search nor a special case for the
// head.
ParticleCollection::ParticleCollection(ParticleDefinition& definition, IParticleSystemQuery* query, int seed)
    : m_Definition(definition), m_pQuery(query), m_pNextInstance(std::exchange(definition.firstInstance, this)),
      m_ppLinkToThis(&definition.firstInstance), m_Random(seed) {
    if (m_pNextInstance) m_pNextInstance->m_ppLinkToThis = &m_pNextInstance;
}

ParticleCollection::~ParticleCollection() {
    *m_ppLinkToThis = m_pNextInstance;
    if (m_pNextInstance) m_pNextInstance->m_ppLinkToThis = m_ppLinkToThis;
}

void ParticleCollection::AddChild(std::unique_ptr<ParticleCollection> child) {
    // Has to come before the push, while back() is still the previous sibling.
    if (!m_Children.empty()) m_Children.back()->m_pNextSibling = child.get();
    child->TakePlace(*this);
    m_Children.push_back(std::move(child));
}

// Brings a child that is added late to where its parent is now; later changes reach it through the
// setters.
void ParticleCollection::TakePlace(const ParticleCollection& parent) {
    m_ControlPoints = parent.m_ControlPoints;
    m_UsedControlPoints = parent.m_UsedControlPoints;
    m_Snapshot = parent.m_Snapshot;
    for (const auto& child : m_Children) child->TakePlace(parent);
}

IParticleCollection* ParticleCollection::GetFirstChild() const {
    return m_Children.empty() ? nullptr : m_Children.front().get();
}

// --- Control points -------------------------------------------------------------------------------------

static bool IsControlPoint(int point) { return point >= 0 && point < IParticleCollection::CONTROL_POINT_COUNT; }

void ParticleCollection::SetControlPoint(int point, const Vector& position) {
    if (!IsControlPoint(point)) return;
    m_UsedControlPoints.set(size_t(point));
    // Column 3 holds the position and columns 0 to 2 the axes, so moving a point keeps its
    // orientation.
    m_ControlPoints[size_t(point)].SetColumn(3, position);
    for (const auto& child : m_Children) child->SetControlPoint(point, position);
}

void ParticleCollection::SetControlPointOrientation(int point, const Vector& forward, const Vector& right,
                                                    const Vector& up) {
    if (!IsControlPoint(point)) return;
    matrix3x4_t& transform = m_ControlPoints[size_t(point)];
    transform.SetColumn(0, forward), transform.SetColumn(1, right), transform.SetColumn(2, up);
    for (const auto& child : m_Children) child->SetControlPointOrientation(point, forward, right, up);
}

void ParticleCollection::SetSnapshot(const ParticlePoints_t& points) {
    m_Snapshot.assign(points.positions.begin(), points.positions.end());
    for (const auto& child : m_Children) child->SetSnapshot(points);
}

Vector ParticleCollection::GetControlPointPosition(int point) const {
    return IsControlPoint(point) ? m_ControlPoints[size_t(point)].Position() : Vector();
}

void ParticleCollection::GetControlPointOrientation(int point, Vector* forward, Vector* right, Vector* up) const {
    MatrixGetColumns(IsControlPoint(point) ? m_ControlPoints[size_t(point)] : g_MatrixIdentity, forward, right, up);
}

bool ParticleCollection::UsesControlPoint(int point) const {
    return IsControlPoint(point) && m_UsedControlPoints[size_t(point)];
}

// --- Steps ----------------------------------------------------------------------------------------------

void ParticleCollection::Emit(float seconds) {
    if (!m_bIsEmitting) return;
    // The fraction is carried over: at a rate of 30 a step of 0.05 seconds gives 1.5, so one
    // particle is born and 0.5 waits for the next step.
    m_flUnborn += m_Definition.rate * seconds;
    const auto random = [&](float reach) { return m_Random.RandomFloat(-reach, reach); };
    for (; m_flUnborn >= 1; m_flUnborn -= 1) {
        // At the limit the backlog is dropped; otherwise it would grow and come out as a burst
        // once there is room again.
        if (int(m_Particles.size()) >= m_Definition.maxParticles) return void(m_flUnborn = 0);
        const Vector& half = m_Definition.box * 0.5f;
        const Vector start =
            m_Snapshot.empty() ? Vector() : m_Snapshot[size_t(m_Random.RandomInt(0, int(m_Snapshot.size()) - 1))];
        // The start is relative to control point 0 and goes through its whole transform. The
        // offset within the box is added afterwards, so the box doesn't turn with the point.
        m_Particles.push_back({.position = m_ControlPoints[0].TransformVector(start) +
                                           Vector{random(half.x), random(half.y), random(half.z)},
                               .velocity = m_Definition.velocity,
                               .age = 0,
                               .lifetime = m_Random.RandomFloat(m_Definition.lifetime[0], m_Definition.lifetime[1])});
    }
}

void ParticleCollection::Move(Particle& particle, float seconds) const {
    const Vector target = particle.position + particle.velocity * seconds;
    Vector hit, normal;
    if (m_Definition.bounce > 0 && m_pQuery && m_pQuery->TraceLine(particle.position, target, &hit, &normal)) {
        // Takes away the speed along the normal and gives back a part of it: falling at -10 onto a
        // level floor with a bounce of 0.5 ends at -10 + 1.5 * 10 = 5.
        particle.velocity -= normal * ((1 + m_Definition.bounce) * DotProduct(particle.velocity, normal));
        particle.position = hit + normal * 0.01f; // so that it doesn't slip through in the next step
    } else {
        particle.position = target;
    }
}

void ParticleCollection::Simulate(float seconds) {
    m_flTime += seconds;
    for (Particle& particle : m_Particles) {
        const float push = m_Definition.turbulence * seconds;
        particle.velocity.z += m_Definition.gravity * seconds;
        // Held at zero, since a drag of 2 over a step of one second would give -1 and turn the
        // velocity round.
        particle.velocity *= std::max(0.0f, 1 - m_Definition.drag * seconds);
        if (push > 0)
            for (int axis = 0; axis < 3; ++axis) particle.velocity[axis] += m_Random.RandomFloat(-push, push);
        Move(particle, seconds);
        particle.age += seconds;
    }
    // Comes before Emit, so that the expired make room under the limit and the new ones, at age 0,
    // first move in the next step. What remains has an age below its lifetime.
    std::erase_if(m_Particles, [](const Particle& particle) { return particle.age >= particle.lifetime; });
    Emit(seconds);
    for (const auto& child : m_Children) child->Simulate(seconds);
    RecomputeBounds();
    if (!m_pSceneObject) return;
    std::vector<ParticleSceneObject::Spot> spots;
    CollectSpots(spots);
    m_pSceneObject->SetSpots(std::move(spots));
}

void ParticleCollection::Restart() {
    m_Particles.clear();
    // Control points, snapshot and the state of the random numbers stay, so the system plays again
    // in the same place but not with the same particles.
    m_flTime = m_flUnborn = 0;
    m_bIsEmitting = true;
    for (const auto& child : m_Children) child->Restart();
}

void ParticleCollection::StopEmission(bool isInfiniteOnly, bool removesAll, bool wakesOnStop, bool playsEndCap) {
    m_bIsEmitting = false;
    if (removesAll) m_Particles.clear();
    for (const auto& child : m_Children) child->StopEmission(isInfiniteOnly, removesAll, wakesOnStop, playsEndCap);
}

bool ParticleCollection::IsEmitting() const {
    // A system whose rate or limit is 0 doesn't count as emitting, or IsFinished would wait for it
    // until someone stops it.
    return (m_bIsEmitting && m_Definition.rate > 0 && m_Definition.maxParticles > 0) ||
           std::ranges::any_of(m_Children, &ParticleCollection::IsEmitting);
}

int ParticleCollection::GetParticleCount(bool withChildren) const {
    int count = int(m_Particles.size());
    if (withChildren)
        for (const auto& child : m_Children) count += child->GetParticleCount(true);
    return count;
}

// --- What is seen ---------------------------------------------------------------------------------------

float ParticleCollection::GetRadius(const Particle& particle) const {
    return std::lerp(m_Definition.radius[0], m_Definition.radius[1], particle.age / particle.lifetime);
}

void ParticleCollection::RecomputeBounds() {
    m_Bounds.Clear();
    for (const Particle& particle : m_Particles) {
        const float radius = GetRadius(particle);
        const Vector reach(radius, radius, radius);
        m_Bounds.AddBox(particle.position - reach, particle.position + reach);
    }
    for (const auto& child : m_Children)
        if (child->m_Bounds.IsValid()) m_Bounds.AddBox(child->m_Bounds);
}

void ParticleCollection::CollectSpots(std::vector<ParticleSceneObject::Spot>& spots) const {
    for (const Particle& particle : m_Particles) {
        const float left = m_Definition.fadesOut ? 1 - particle.age / particle.lifetime : 1;
        Color color = m_Definition.isAdditive ? Color{255, 170, 70, 255} : Color{200, 200, 200, 255};
        // Without fading alpha stays at 160; with it, a particle at half its lifetime has 80.
        color.a = uint8_t(160 * left);
        spots.push_back({particle.position, GetRadius(particle), color});
    }
    for (const auto& child : m_Children) child->CollectSpots(spots);
}
