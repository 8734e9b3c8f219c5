/*
 * Moves particle systems from fixed start, end and stop times to animated switches, and brings
 * their snapshot and operator names up to date. ConvertParticleSimulationTimes walks the scene of
 * a film clip. For a system found there, the log that drives its simulation time is read backwards
 * to turn simulation times into clip times, and two Bool channels then take the place of the
 * channel with that log. The old attributes and the old channel must be read before they are
 * removed. The snapshot and operator functions look at a single element and share no state with
 * this.
 */
#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

// --- When particle systems of a scene simulate ----------------------------------------------------------

// The time of the clip at which an animated simulation time has that value.
static DmeTime_t FindClipTime(const LogKeys<float>& keys, DmeTime_t simulationTime) {
    // The log is read from value to time, which counts on values that do not fall from one key to
    // the next. Without keys, or with unequal numbers of times and values, the result is the
    // earliest time there is.
    const int count = keys.values.Count();
    if (count == 0 || count != keys.times.Count()) return {INT32_MIN};
    // The log holds seconds and the argument ticks of a tenth of a millisecond, so 15000 ticks
    // become 1.5.
    const float seconds = float(simulationTime.m_nTicks) * 0.0001f;
    if (seconds < keys.values[0]) return keys.times[0];
    // The search stops at the first key above the wanted value. Where the simulation stands still,
    // as in values 0, 2, 2, 4, a wanted 2 gets the later of the two equal keys.
    int next = 1;
    while (next < count && !(seconds < keys.values[next])) ++next;
    if (next == count) return keys.times[count - 1];
    const float start = keys.values[next - 1], end = keys.values[next];
    const double fraction = start != end ? (seconds - start) / (end - start) : seconds > start;
    // With keys at ticks 0 and 20000 and values 1 and 3, a wanted 1.5 gives a fraction of 0.25 and
    // so tick 5000.
    return {TruncateTo<int32_t>((1 - fraction) * keys.times[next - 1].m_nTicks + fraction * keys.times[next].m_nTicks)};
}

// On from one time up to another.
static void CreateSwitch(CDmElement& clip, const CDmElement& target, const char* attribute, DmeTime_t on,
                         DmeTime_t off) {
    const CDmElement* channel =
        CreateChannel(clip, "Bool", ChannelMode::Play, {&target, attribute, &target, attribute});
    LogKeys<bool> keys(GetSingleLogLayer(channel), true);
    // FindClipTime can return INT32_MIN, which has no tick before it; the clamp keeps it as it is
    // where the subtraction would overflow.
    const auto tickBefore = [](DmeTime_t time) { return DmeTime_t{std::max(time.m_nTicks, INT32_MIN + 1) - 1}; };
    // Either change takes a single tick: on at 1000 and off at 5000 gives keys at 999, 1000, 4999
    // and 5000. Add appends, so the keys have to come in the order of their times.
    keys.Add(tickBefore(on), false);
    keys.Add(on, true);
    keys.Add(tickBefore(off), true);
    keys.Add(off, false);
}

static void ConvertParticleSystem(CDmElement& system) {
    if (system.HasAttribute("simulationTimeScale")) return; // its scene belongs to another clip too
    DmeTime_t start = system.GetValue<DmeTime_t>("startTime"), end = system.GetValue<DmeTime_t>("endTime");
    DmeTime_t stop = system.GetValue<DmeTime_t>("emissionStopTime");
    // This has to happen while all three are still simulation times. A stop outside the span, say
    // -10000 for a span of 0 to 50000, becomes the end, so emission lasts as long as the
    // simulation.
    if (stop < start || stop > end) stop = end;
    system.SetValue("simulating", false);
    system.SetValue("emitting", false);
    // Set even when no channel is found below, because the check at the top takes this attribute
    // as the sign of a converted system.
    system.SetValue("simulationTimeScale", 1.0f);

    CDmElement* channel = FindChannel(system, "simulationTime");
    CDmElement* clip = channel ? FindChannelsClip(*channel) : nullptr;
    if (clip) {
        // Without usable keys the three times go into the switches unchanged.
        if (const LogKeys<float> keys(GetSingleLogLayer(channel)); keys.IsValid())
            for (DmeTime_t* time : {&start, &end, &stop}) *time = FindClipTime(keys, *time);
        if (const CDmElement* timeFrame = clip->GetValueElement("timeFrame"))
            system.SetValue("simulationTimeScale", timeFrame->GetValue<float>("scale", 1));
        // The channel leaves the list of the clip before it is dropped, so that the list keeps no
        // handle to it.
        RemoveFromArray(clip, "channels", channel->GetHandle());
        DropElement(*channel);
        CreateSwitch(*clip, system, "simulating", start, end);
        CreateSwitch(*clip, system, "emitting", start, stop);
    }
    RemoveAttributes(system, {"startTime", "endTime", "emissionStopTime", "simulationTime"});
}

void ConvertParticleSimulationTimes(CDmElement& clip) {
    if (!IsType(&clip, "DmeFilmClip")) return;
    for (CDmElement* node : GetTree(clip.GetValueElement("scene"), "children"))
        if (IsType(node, "DmeGameParticleSystem")) ConvertParticleSystem(*node);
}

void SetSnapshotExtension(CDmElement& system) {
    constexpr const char* kFile = "snapshotOverride";
    // An empty name means no override and has to stay empty, so it gets no extension.
    if (!IsType(&system, "DmeGameParticleSystem") || !*GetText(system, kFile)) return;
    system.SetValue(kFile, SetExtension(GetText(system, kFile), "ksnap").c_str());
}

// --- Names of operators ---------------------------------------------------------------------------------

void RenameParticleOperators(CDmElement& particleOperator) {
    // No new name is also an old one, even when case is ignored, so a second run changes nothing.
    static constexpr struct {
        const char *oldName, *newName;
    } kNames[] = {
        {"alpha_fade", "Alpha Fade and Decay"},
        {"alpha_fade_in_random", "Alpha Fade In Random"},
        {"alpha_fade_out_random", "Alpha Fade Out Random"},
        {"basic_movement", "Movement Basic"},
        {"color_fade", "Color Fade"},
        {"controlpoint_light", "Color Light From Control Point"},
        {"Dampen Movement Relative to Control Point", "Movement Dampen Relative to Control Point"},
        {"Distance Between Control Points Scale", "Remap Distance Between Two Control Points to Scalar"},
        {"Distance to Control Points Scale", "Remap Distance to Control Point to Scalar"},
        {"lifespan_decay", "Lifespan Decay"},
        {"lock to bone", "Movement Lock to Bone"},
        {"postion_lock_to_controlpoint", "Movement Lock to Control Point"},
        {"maintain position along path", "Movement Maintain Position Along Path"},
        {"Match Particle Velocities", "Movement Match Particle Velocities"},
        {"Max Velocity", "Movement Max Velocity"},
        {"noise", "Noise Scalar"},
        {"vector noise", "Noise Vector"},
        {"oscillate_scalar", "Oscillate Scalar"},
        {"oscillate_vector", "Oscillate Vector"},
        {"Orient Rotation to 2D Direction", "Rotation Orient to 2D Direction"},
        {"radius_scale", "Radius Scale"},
        {"Random Cull", "Cull Random"},
        {"remap_scalar", "Remap Scalar"},
        {"rotation_movement", "Rotation Basic"},
        {"rotation_spin", "Rotation Spin Roll"},
        {"rotation_spin yaw", "Rotation Spin Yaw"},
        {"alpha_random", "Alpha Random"},
        {"color_random", "Color Random"},
        {"create from parent particles", "Position From Parent Particles"},
        {"Create In Hierarchy", "Position In CP Hierarchy"},
        {"random position along path", "Position Along Path Random"},
        {"random position on model", "Position on Model Random"},
        {"sequential position along path", "Position Along Path Sequential"},
        {"position_offset_random", "Position Modify Offset Random"},
        {"position_warp_random", "Position Modify Warp Random"},
        {"position_within_box", "Position Within Box Random"},
        {"position_within_sphere", "Position Within Sphere Random"},
        {"Inherit Velocity", "Velocity Inherit from Control Point"},
        {"Initial Repulsion Velocity", "Velocity Repulse from World"},
        {"Initial Velocity Noise", "Velocity Noise"},
        {"Initial Scalar Noise", "Remap Noise to Scalar"},
        {"Lifespan from distance to world", "Lifetime from Time to Impact"},
        {"Pre-Age Noise", "Lifetime Pre-Age Noise"},
        {"lifetime_random", "Lifetime Random"},
        {"radius_random", "Radius Random"},
        {"random yaw", "Rotation Yaw Random"},
        {"Randomly Flip Yaw", "Rotation Yaw Flip Random"},
        {"rotation_random", "Rotation Random"},
        {"rotation_speed_random", "Rotation Speed Random"},
        {"sequence_random", "Sequence Random"},
        {"second_sequence_random", "Sequence Two Random"},
        {"trail_length_random", "Trail Length Random"},
        {"velocity_random", "Velocity Random"},
    };
    if (!IsType(&particleOperator, "DmeParticleOperator")) return;
    const char* function = GetText(particleOperator, "functionName");
    for (const auto& [oldName, newName] : kNames) {
        // Whole names are compared, so "rotation_spin" does not catch "rotation_spin yaw". A
        // function that is not in the table keeps its name.
        if (K_stricmp_fast(function, oldName) != 0) continue;
        particleOperator.SetValue("functionName", newName);
        particleOperator.SetName(newName);
        return;
    }
}
