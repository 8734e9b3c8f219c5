/*
 * Measures a motion's root path once, as a table of distances between evenly spaced samples, and
 * answers from it how far apart two cycles are or which cycle lies a given distance away. The
 * context ties this table to the current motion and also samples root movement, feet and poses.
 * SetMotion has to come before these.
 */
#include "motionsample.h"

#include "modeldata/model.h"

#include <algorithm>
#include <cmath>

// --- Distances ------------------------------------------------------------------------------------------

static constexpr float kSamplesPerSecond = 30;
static constexpr int kMaxLoops = 100; // a loop that hardly moves would take forever

CSequenceDistanceHelper::CSequenceDistanceHelper(const CMotionGraph& graph, const CMotionGraphConfig& config,
                                                 const CModel& model) {
    auto getDistance = [&](float from, float to) {
        return graph.GetMovement({&model, graph, config, {from, to}}).m_deltaTransform.Position().Length();
    };
    const float samples = std::ceil(config.m_flDuration * kSamplesPerSecond);
    // Leaves the table empty for motions that stay in place, are too short or have a bad duration,
    // NaN included. The queries then return the given cycle or a distance of 0.
    if (!(samples >= 2 && samples <= kMaxMotionSamples) || getDistance(1, 0) == 0) return;
    const float step = 1 / (samples - 1);
    // In a loop, entry 0 is the piece that leads into the start; otherwise it covers nothing. A 1
    // s motion has 30 samples and so 29 pieces.
    float previous = graph.m_bLoop ? -step : 0;
    for (int i = 0; i < int(samples); ++i) {
        const float cycle = float(i) * step;
        m_Distances.push_back(getDistance(previous, cycle));
        previous = cycle;
    }
}

// The first one, before sample 0, is that from the last loop.
float CSequenceDistanceHelper::GetInterval(int end) const {
    const int intervals = GetSampleCount() - 1;
    if (end >= 0 && end <= intervals) return m_Distances[end];
    // Wraps round the loop: with 29 pieces, 30 becomes 1 and -1 becomes 28.
    return m_Distances[(end % intervals + intervals) % intervals];
}

float CSequenceDistanceHelper::GetCycleAtDistance(float cycle, float distance, bool loop) const {
    if (m_Distances.empty()) return cycle;
    const int intervals = GetSampleCount() - 1;
    const bool isForward = distance >= 0;
    const float wanted = std::abs(distance), place = cycle * float(intervals);
    const float border = isForward ? std::ceil(place) : std::floor(place);
    int sample = int(border);

    struct Point {
        float cycle, walked;
    };
    // Walks from sample to sample, then interpolates. With 10 pieces of length 5, cycle 0.25 and
    // distance 12, the walk is at 2.5, 7.5 and 12.5 for cycles 0.3, 0.4 and 0.5; 0.9 of the last
    // piece gives 0.49.
    Point before = {cycle, 0};
    Point now = {border / float(intervals), std::abs(border - place) * GetInterval(int(std::ceil(place)))};
    while (now.walked < wanted) {
        sample += isForward ? 1 : -1;
        if (!loop && (sample < 0 || sample > intervals)) break;
        if (std::abs(sample) > kMaxLoops * intervals) break;
        before = now;
        now.cycle = float(sample) / float(intervals);
        now.walked += GetInterval(isForward ? sample : sample + 1);
    }
    if (!loop) now.cycle = std::clamp(now.cycle, 0.0f, 1.0f);
    if (wanted >= now.walked) return now.cycle;
    if (wanted <= before.walked) return before.cycle;
    // Here `wanted` lies strictly between the two distances, so the divisor is above 0.
    const float t = (wanted - before.walked) / (now.walked - before.walked);
    return before.cycle + t * (now.cycle - before.cycle);
}

float CSequenceDistanceHelper::GetDistanceTo(float cycle) const {
    const float place = cycle * float(GetSampleCount() - 1);
    const int whole = int(place);
    float distance = (place - float(whole)) * GetInterval(whole + 1);
    for (int i = 1; i <= whole; ++i) distance += GetInterval(i);
    return distance;
}

float CSequenceDistanceHelper::GetDistanceBetweenCycles(float from, float to) const {
    if (m_Distances.empty()) return 0;
    // GetDistanceTo rounds towards 0 and needs cycles from 0 on. In a loop, -0.25 to 0.5 becomes
    // 0.75 to 1.5, which is just as far.
    const float loops = std::max(0.0f, std::ceil(-std::min(from, to))); // so that both come after 0
    return GetDistanceTo(to + loops) - GetDistanceTo(from + loops);
}

// --- Motions --------------------------------------------------------------------------------------------

CMotionSampleContext::CMotionSampleContext(const CModel& model)
    : m_Model(model), m_pSkeleton(new CAnimSkeleton(model)) {
    m_Resources.m_pPool = new CAnimPosePool(m_pSkeleton);
}

// Builds the whole distance table anew, so set a motion once and then ask for all its cycles.
void CMotionSampleContext::SetMotion(const CMotionGraph& graph, const CMotionGraphConfig& config) {
    m_pGraph = &graph;
    m_pConfig = &config;
    m_Distances = {graph, config, m_Model};
}

CRootMotion CMotionSampleContext::GetRootMotion(float fromCycle, float toCycle) const {
    return m_pGraph->GetMovement({&m_Model, *m_pGraph, *m_pConfig, {fromCycle, toCycle}});
}

CFootMotionArray CMotionSampleContext::SampleFootMotion(float cycle) const {
    CFootMotionArray feet(m_Model.m_Feet.Count());
    m_pGraph->GetFootMotion({&m_Model, *m_pGraph, *m_pConfig, {cycle, cycle}}, {}, feet);
    return feet;
}

CSmartPtr<CAnimPose> CMotionSampleContext::SamplePose(float cycle) {
    // The recipe is reused, so the operations of the last sample have to go first.
    m_Recipe.Reset();
    const CPoseHandle result =
        m_pGraph->RecordPoseOperations({&m_Model, *m_pGraph, *m_pConfig, {cycle, cycle}}, m_Recipe);
    CPoseEvaluationContext evaluation(m_Recipe, m_Resources, &m_Model);
    CSmartPtr<CAnimPose> pose = evaluation.Execute(result);
    return pose ? pose : evaluation.AllocateBindPose();
}
