// What console variables let people see of the steps.

#include "animgraph/convars.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/tracequery.h"

// The names follow the order of the colors in kDebugColors, so a change there changes what each
// name shows.
static const auto [green, yellow, orange, cyan, purple, white] = kDebugColors;
static constexpr Color red(255, 0, 0, 255), blue(0, 0, 255, 255);

// Draws the step from the previous placement to the lock. The console variable is a set of bits: 1
// shows the arc, 4 the ground, and 5 both. A foot with a negative index is shown regardless of the
// chosen one.
void CFootStepper::DrawDebug() const {
    constexpr int kArc = 1, kGround = 4;
    const int shown = animgraph_footlock_debug_type.GetOrDefault();
    const bool isChosen =
        m_Settings.m_nFootIndex < 0 || m_Settings.m_nFootIndex == animgraph_footlock_debug_foot_index.GetOrDefault();
    if (!isChosen) return;
    IAnimationDebugRenderer& renderer = *m_Context.m_pVisualization;
    const FootPlacement &from = m_Foot.m_previous, &to = m_Foot.m_lock;
    const auto between = [&](float progress) { return from.position + (to.position - from.position) * progress; };
    const float progress = m_Foot.m_step.m_flProgression;

    if (shown & kArc && m_Node.m_bEnableVerticalCurvedPaths) {
        const float height = GetArcHeight(from, to);
        // The sine lifts the straight way by nothing at both ends and by the full height halfway:
        // with a height of 8, a quarter of the way is 5.7 higher.
        const auto onArc = [&](float t) { return between(t) + Vector(0, 0, std::sin(t * 3.1415927f) * height); };
        const Vector middle = between(0.5f), top = onArc(0.5f);
        for (const FootPlacement* slope : {&from, &to}) {
            renderer.DrawLine(slope->position, slope->position + slope->normal * 20.0f, cyan, "");
            renderer.DrawLine(slope->position, top, yellow, "");
        }
        renderer.DrawLine(middle, middle + Vector(0, 0, 20), white, "");
        renderer.DrawSphere(top, 0.25f, yellow, "Intercept point.");
        renderer.DrawSphere(top, 0.35f, red, "");
        // Clamped, since the sine turns negative just past 1 and would put the foot below the
        // ground line.
        const Vector foot = onArc(std::clamp(progress, 0.0f, 1.0f));
        renderer.DrawSphere(
            foot,
            0.35f,
            green,
            CUtlString::CreateFormatted("Adjusted foot position; offset: %.2f", foot.z - between(progress).z));
        // Dots from 0 to 0.99 of the way trace the curve.
        for (int i = 0; i < 100; ++i) renderer.DrawSphere(onArc(float(i) / 100), 0.05f, {229, 229, 229, 255}, "");
    }
    if (!(shown & kGround)) return;
    renderer.DrawLine(from.position, to.position, white, "");
    renderer.DrawLine(from.position, from.position + from.normal * 20.0f, yellow, "Previous normal");
    renderer.DrawLine(to.position, to.position + to.normal * 20.0f, cyan, "Next step normal");
    renderer.DrawSphere(to.position, 0.25f, purple, "Requested next step");
    // A mix of two unit normals is shorter than 1 unless they agree, so it is normalized before it
    // sets the length of the line.
    const Vector normal = VectorNormalized(from.normal + (to.normal - from.normal) * progress);
    renderer.DrawLine(between(progress), between(progress) + normal * 40.0f, green, "");
}

void CFootStepper::DrawFootBases() const {
    IAnimationDebugRenderer& renderer = *m_Context.m_pVisualization;
    const float length = m_Settings.m_flFootBaseLength * m_Context.GetScale();
    const auto draw = [&](const FootPlacement& placement, Color color) {
        // The position is the toe end of the base, so the middle lies half a foot length back
        // towards the heel.
        const Vector heelToToe = placement.GetHeelToToe(length), middle = placement.position - heelToToe * 0.5f;
        renderer.DrawBox(middle,
                         QuaternionFromForwardUp(VectorNormalized(heelToToe), placement.normal),
                         {length, 0.4f * length, 1},
                         color,
                         "");
        renderer.DrawLine(middle, middle + placement.normal * 6.0f, yellow, "");
    };
    draw(m_Foot.m_previous, red);
    // The lock is drawn only where it differs, or blue would cover red. Comparing the heel-to-toe
    // vectors also finds a foot that turns on the spot.
    if (IsOtherPlace(m_Foot.m_previous.position, m_Foot.m_lock.position) ||
        IsOtherPlace(m_Foot.m_previous.GetHeelToToe(length), m_Foot.m_lock.GetHeelToToe(length)))
        draw(m_Foot.m_lock, blue);
}

// A box that is moved from one place to another, and all that it meets.
static void DrawSweep(IAnimationDebugRenderer& renderer, const Vector& from, const Vector& to, float radius,
                      Color color) {
    // The box encloses the whole way along the axes, with the positions at its underside. From z =
    // 0 down to -30 with a radius of 3 it is 36 high around z = -12, so it reaches from -30 to 6.
    const Vector way = to - from,
                 size(2 * radius + std::abs(way.x), 2 * radius + std::abs(way.y), 2 * radius + std::abs(way.z));
    renderer.DrawBox((from + to) * 0.5f + Vector(0, 0, radius), {}, size, color, "");
}

// Without a hit `ground` is null and the whole way is green. Otherwise green ends at the hit, red
// shows the rest that wasn't reached, and purple the normal of the ground.
void DrawGroundTrace(IAnimationDebugRenderer& renderer, const Vector& from, const Vector& to, float radius,
                     const AnimGraphTraceResult_t* ground) {
    DrawSweep(renderer, from, ground ? ground->m_vPosition : to, radius, green);
    if (!ground) return;
    DrawSweep(renderer, ground->m_vPosition, to, radius, red);
    renderer.DrawLine(ground->m_vPosition, ground->m_vPosition + ground->m_vNormal * 20.0f, purple, "");
}
