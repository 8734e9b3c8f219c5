// When a motion matching node looks for another motion, and which it takes.

#include "animgraph/graph.h"
#include "animgraph/motionmatching/matchingnode.h"
#include "animgraph/movement/movement.h"
#include "animgraph/updatecontext.h"

#include <algorithm>
#include <cmath>
#include <utility>

template <class Function> void CMotionMatchingUpdateNode::ForEachMetric(Function function) const {
    // The features of all metrics lie one after the other in the order of m_metrics. With 3, 4 and
    // 2 dimensions they begin at 0, 3 and 7.
    int first = 0;
    for (int i = 0; i < m_metrics.Count(); ++i) {
        function(i, *m_metrics[i], first);
        first += m_metrics[i]->GetDimensionCount();
    }
}

// Of one metric.
static std::span<float> GetPart(MotionFeatures& features, const CMotionMetricEvaluator& metric, int first) {
    // The part is a view into the array, so a metric that writes to it changes the features
    // themselves.
    return std::span(features).subspan(size_t(first), size_t(metric.GetDimensionCount()));
}
static FeatureView GetPart(const MotionFeatures& features, const CMotionMetricEvaluator& metric, int first) {
    return std::span(features).subspan(size_t(first), size_t(metric.GetDimensionCount()));
}

int CMotionMatchingUpdateNode::GetFirstFeature(int metric) const {
    // Also the answer for a number that no metric has.
    int result = 0;
    ForEachMetric([&](int i, const CMotionMetricEvaluator&, int first) {
        if (i == metric) result = first;
    });
    return result;
}

// --- When -----------------------------------------------------------------------------------------------

bool CMotionMatchingUpdateNode::ShouldSearch(CAnimUpdateContext& context) const {
    const MotionSelection& selection = GetData(context).m_currentSelection;
    const MotionClip clip = GetClip(selection);
    // Nothing plays, so anything that is found is better.
    if (!clip) return true;
    // Comes before all other reasons, even before a search in every tick: a locked clip stays
    // while the node fades out.
    if (context.IsWaning() && m_bLockClipWhenWaning) return false;
    if (m_bSearchEveryTick) return true;

    // Slow motion is searched as often.
    if (const float interval = m_flSearchInterval * selection.m_playing.m_flSpeed; interval > 0) {
        // Counts whole intervals now and at the last update, so that a search is due when a
        // multiple is crossed, however long the tick was. With 0.2 seconds, going from 0.39 to
        // 0.41 changes the count from 1 to 2. From 0.41 to 0.43 it stays 2 and nothing is due.
        const float intervals = std::trunc(selection.m_playing.m_flSeconds / interval);
        const float before = std::trunc(selection.m_playing.m_flPreviousSeconds / interval);
        if (intervals > 1 && intervals > before) return true;
    }
    // Early enough that the blend into the next motion can be over when this one ends. Loops have
    // no end to prepare for.
    if (m_bSearchWhenClipEnds && !clip.IsLooping() && selection.GetTimeRemaining(clip) <= m_flBlendTime) return true;
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    // A graph without a movement component has no goal that could change.
    return m_bSearchWhenGoalChanges && movement && movement->GetData(context).m_bGoalChanged;
}

// --- Features -------------------------------------------------------------------------------------------

MotionFeatures CMotionMatchingUpdateNode::GetSampleFeatures(ConfigIndex index, int sample) const {
    // All zeros, which is also the answer for a configuration, group or sample that can't be read.
    MotionFeatures features{};
    const CMotionGraphConfig* config = m_dataSet.FindConfig(index);
    if (!config || !m_isGroupValid[index.m_nGroup]) return features;
    const CMotionSearchDB& database = m_dataSet.m_groups[index.m_nGroup].m_searchDB;
    // Samples are counted within a configuration, but the database counts through the whole group.
    // The sum is made in 64 bits, so it can't overflow before the range is checked.
    const int64_t number = int64_t(config->m_nSampleStart) + sample;
    if (number >= 0 && number < database.m_codeIndices.Count()) database.DecodeSample(int(number), features);
    return features;
}

const MotionFeatures& CMotionMatchingUpdateNode::GetCachedFeatures(CAnimUpdateContext& context, ConfigIndex config,
                                                                   int sample) const {
    auto& cache = Data(context).m_featureCache;
    // Between two updates the cycle often stays between the same two samples, so decoding them
    // anew would be wasted.
    auto* entry = std::ranges::find_if(
        cache, [&](const auto& cached) { return cached.m_config == config && cached.m_nSample == sample; });
    if (entry == std::end(cache)) {
        // Replaces the one of the two entries that was used longer ago, and the first if both are
        // equally old.
        entry = &cache[cache[1].m_nLastUse < cache[0].m_nLastUse];
        entry->m_config = config;
        entry->m_nSample = sample;
        entry->m_Features = GetSampleFeatures(config, sample);
    }
    entry->m_nLastUse = context.GetUpdateId();
    // The reference is into the cache, and a later call may overwrite what it refers to.
    return entry->m_Features;
}

MotionFeatures CMotionMatchingUpdateNode::GetCurrentFeatures(CAnimUpdateContext& context) const {
    const MotionMatchingInstanceData& data = GetData(context);
    const ConfigIndex config = data.m_currentSelection.m_nConfigIndex.Get();
    const MotionClip clip = GetClip(data.m_currentSelection);
    if (!clip || !m_bCanSearch) return {};
    // The samples span the cycle from 0 to 1 with both ends included, so the last of 31 is number
    // 30.
    const int last = std::max(clip.m_pConfig->m_nSampleCount - 1, 0);
    // With 31 samples, a cycle of 0.25 gives the place 7.5: halfway between samples 7 and 8.
    const float place = std::clamp(GetCycle(context), 0.0f, 1.0f) * float(last);
    const int sample = std::min(int(place), last);
    // Copied, because the next call may reuse the cache entry.
    MotionFeatures features = GetCachedFeatures(context, config, sample);
    // On the last sample there is no next one to blend with; the one after it belongs to another
    // configuration.
    if (sample < last) {
        const MotionFeatures from = features, &to = GetCachedFeatures(context, config, sample + 1);
        const float t = place - float(sample);
        for (size_t i = 0; i < features.size(); ++i) features[i] = from[i] + (to[i] - from[i]) * t;
        // Some features can't be blended component by component. Their metrics replace the plain
        // result, and for that they need the untouched values of both samples.
        ForEachMetric([&](int i, const CMotionMetricEvaluator& metric, int first) {
            if (m_hasCustomInterpolation[i])
                metric.InterpolateSamples(
                    GetPart(features, metric, first), t, GetPart(from, metric, first), GetPart(to, metric, first));
        });
    }
    // Last, so that what a metric knows of the character itself prevails over what the animation
    // says.
    ForEachMetric([&](int i, const CMotionMetricEvaluator& metric, int first) {
        if (m_hasCustomCurrentValue[i])
            metric.ComputeNormalizedCurrentValue({context, m_dataSet, data}, GetPart(features, metric, first));
    });
    return features;
}

MotionFeatures CMotionMatchingUpdateNode::GetWantedFeatures(CAnimUpdateContext& context,
                                                            const MotionFeatures& current) const {
    // Begins with the current features, so whatever a metric doesn't write costs nothing for going
    // on as before.
    MotionFeatures wanted = current;
    if (!m_bCanSearch) return wanted;
    ForEachMetric([&](int, const CMotionMetricEvaluator& metric, int first) {
        metric.ComputeNormalizedQueryValue({context, m_dataSet, GetData(context)}, GetPart(wanted, metric, first));
    });
    return wanted;
}

CMotionMatchingUpdateNode::Bounds CMotionMatchingUpdateNode::GetBounds(CAnimUpdateContext& context) const {
    Bounds bounds;
    // A component that no metric limits stays open on both sides.
    bounds.lower.fill(-FLT_MAX);
    bounds.upper.fill(FLT_MAX);
    ForEachMetric([&](int, const CMotionMetricEvaluator& metric, int first) {
        const auto lower = GetPart(bounds.lower, metric, first), upper = GetPart(bounds.upper, metric, first);
        metric.GetValueBounds(context, lower, upper);
        // Metrics give bounds in their own units, but the database holds normalized features. Open
        // bounds are left as they are, since scaling would turn them into ordinary numbers or
        // overflow.
        for (int i = 0; i < metric.GetDimensionCount(); ++i)
            for (float* bound : {&lower[i], &upper[i]})
                if (std::abs(*bound) < FLT_MAX) *bound = metric.NormalizeValue(i, *bound);
    });
    return bounds;
}

float CMotionMatchingUpdateNode::ComputeCost(const MotionFeatures& features, const MotionFeatures& wanted) const {
    float cost = 0;
    // The weight is applied before squaring, so twice the weight makes four times the cost. The
    // result is a squared distance; whoever compares it with a threshold takes the root first.
    for (int i = 0; i < std::min(m_weights.Count(), kMaxFeatures); ++i) {
        const float difference = (features[i] - wanted[i]) * m_weights[i];
        cost += difference * difference;
    }
    return cost;
}

// --- Which ----------------------------------------------------------------------------------------------

bool CMotionMatchingUpdateNode::IsOver(const MotionSelection& selection) const {
    const MotionClip clip = GetClip(selection);
    // Less than a sample from the end, the database has nothing further on to offer. A loop is
    // never over.
    return clip && !clip.IsLooping() && selection.GetTimeRemaining(clip) <= m_flSampleRate;
}

// A motion that is over may begin anew, but not go on from shortly before its end, again and again.
SampleRange CMotionMatchingUpdateNode::GetSamplesThatAreOver(CAnimUpdateContext& context, int group) const {
    const MotionSelection& playing = GetData(context).m_currentSelection;
    // For every other group, and while the motion isn't over, the range is empty and leaves out
    // nothing.
    if (playing.m_nConfigIndex.Get().m_nGroup != group || !IsOver(playing)) return {};
    const CMotionGraphConfig& config = *GetClip(playing).m_pConfig;
    // The first sample isn't in the range, so that the motion can begin anew: with a start of 100
    // and 31 samples, it goes from 101 to 131.
    return {config.m_nSampleStart + 1, config.m_nSampleStart + config.m_nSampleCount};
}

static constexpr float kStanding = 10; // units a second

// From that cycle to the end.
static bool Stands(const CAnimUpdateContext& context, const MotionClip& clip, float from) {
    const CRootMotion rest =
        clip.m_pGraph->GetMovement({context.GetModel(), *clip.m_pGraph, *clip.m_pConfig, {from, 1}});
    // Compares the way left with what the standing speed would cover in the time left. From cycle
    // 0.5 of a motion of 2 seconds, up to 10 units count as standing.
    return rest.m_deltaTransform.Position().Length() <= kStanding * (1 - from) * clip.GetDuration();
}

// Whether the character stands still at the end of the motion. A loop that ends like this is an idle.
static bool EndsStanding(const CAnimUpdateContext& context, const MotionClip& clip) {
    constexpr float kEnd = 1 / 30.0f; // seconds
    // Looks at the last thirtieth of a second: in a motion of 1 second from about cycle 0.967. A
    // shorter motion is looked at as a whole, which also avoids dividing by a duration of 0.
    return Stands(context, clip, clip.GetDuration() > kEnd ? 1 - kEnd / clip.GetDuration() : 0);
}

bool CMotionMatchingUpdateNode::HasToRest(CAnimUpdateContext& context) const {
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    // Applies just to nodes that follow a path. Without a movement component nobody is told to
    // rest.
    return m_bFollowsPath && movement && movement->GetPath(context).IsEmpty();
}

// What is most like a run is a run, also when nothing is wanted after it. So who has nowhere to go chooses from the
// motions that come to rest, and stays where the last one of them has brought him.
CMotionMatchingUpdateNode::Candidate CMotionMatchingUpdateNode::FindBestSample(CAnimUpdateContext& context,
                                                                               const MotionFeatures& wanted) const {
    const Bounds bounds = GetBounds(context);
    // The arrays have room for the most features possible, while the database compares no more
    // than the data set has.
    const size_t count = size_t(m_dataSet.m_nDimensionCount);
    auto view = [count](const MotionFeatures& features) { return FeatureView(features).first(count); };
    const MotionSelection& playing = GetData(context).m_currentSelection;
    const MotionClip clip = GetClip(playing);
    const bool mayGoOn = clip && IsGroupActive(context, playing.m_nConfigIndex.Get().m_nGroup);
    // The playing motion rests if it ends standing, whether it has got there yet or not. It has
    // stopped if there was also movement on the way, which tells a stop from an idle that stands
    // throughout.
    const bool rests = mayGoOn && EndsStanding(context, clip), hasStopped = rests && !Stands(context, clip, 0);
    // Searches all active groups for the cheapest sample. The first flag admits only motions that
    // come to rest, the second lifts the ban on the tail of a motion that is over.
    const auto find = [&](bool mustRest, bool withThoseThatAreOver) {
        Candidate best;
        for (int i = 0; i < m_dataSet.m_groups.Count(); ++i) {
            const CMotionGraphGroup& group = m_dataSet.m_groups[i];
            // A group is passed over if it is switched off, unusable or without samples.
            if (!IsGroupActive(context, i) || !m_isGroupValid[i] || group.m_searchDB.IsEmpty()) continue;
            const SampleRange over = withThoseThatAreOver ? SampleRange() : GetSamplesThatAreOver(context, i);
            // Remembers the last configuration that was asked about and its answer, because
            // EndsStanding samples root motion and would otherwise run for every sample.
            int asked = -1; // many samples of a configuration come one after the other
            bool comesToRest = false;
            const auto isLeftOut = [&](int sample) {
                if (over.Contains(sample)) return true;
                if (!mustRest) return false;
                // The range begins one after the first sample, so asking for the next number
                // covers the first one too. Without this, a character that has just stopped could
                // play the same stop again.
                if (hasStopped && over.Contains(sample + 1)) return true; // it doesn't begin anew
                if (const int config = group.GetConfigOfSample(sample); std::exchange(asked, config) != config) {
                    const MotionClip other = m_dataSet.FindClip({uint16_t(i), uint16_t(config)});
                    comesToRest = other && EndsStanding(context, other);
                }
                return !comesToRest;
            };
            const MotionSearchResult_t found = group.m_searchDB.FindNearestSample(
                view(wanted), m_weights, view(bounds.lower), view(bounds.upper), isLeftOut);
            // Written so that a distance that isn't a number is refused as well. On a tie the
            // earlier group wins.
            if (found.m_nSample < 0 || !(found.m_flDistance < best.cost)) continue;
            const int config = group.GetConfigOfSample(found.m_nSample);
            // The database counts samples through the group, a candidate from the start of its
            // configuration.
            best = {{uint16_t(i), uint16_t(config)},
                    found.m_nSample - group.m_motionGraphConfigs[config].m_nSampleStart,
                    found.m_flDistance};
        }
        return best;
    };
    if (HasToRest(context)) {
        Candidate best = find(true, false);
        // If what plays doesn't come to rest, the switch must happen even when going on would cost
        // less. SearchAndSelect skips its comparison then.
        best.isForced = !rests;
        // If nothing was found but the playing motion rests, the candidate without a sample goes
        // back, and the caller keeps what plays. If it doesn't rest, the ordinary search below
        // decides.
        if (best.sample >= 0 || rests) return best;
    }
    const Candidate best = find(false, false);
    // Only when nothing else is left may a motion that is over be entered again near its end.
    return best.sample < 0 && IsOver(playing) ? find(false, true) : best;
}

// At the end of a stop, a character without a way ahead stands well, unless something else fits about as well.
bool CMotionMatchingUpdateNode::MayStandAtEnd(CAnimUpdateContext& context, const MotionFeatures& current,
                                              const MotionFeatures& wanted, const Candidate& other) const {
    const MotionSelection& selection = GetData(context).m_currentSelection;
    // Concerns motions that have run out. Before that, the usual comparison of costs decides.
    if (!IsOver(selection) || !IsGroupActive(context, selection.m_nConfigIndex.Get().m_nGroup)) return false;
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    // Without a movement component there is no way ahead either, so the character may stand.
    if (movement && !movement->GetPath(context).IsEmpty()) return false;
    constexpr float kAsWell = 0.5f; // of how much motions usually differ
    // Costs are squared, so the roots are compared. If standing costs 4 and the other 9, then 2.5
    // is less than 3 and he stays. If the other costs 5, its root is about 2.24 and he moves on.
    return EndsStanding(context, GetClip(selection)) &&
           std::sqrt(ComputeCost(current, wanted)) + kAsWell < std::sqrt(other.cost);
}

float CMotionMatchingUpdateNode::GetCostOfGoingOn(CAnimUpdateContext& context, const MotionFeatures& current,
                                                  const MotionFeatures& wanted) const {
    const MotionSelection& selection = GetData(context).m_currentSelection;
    const MotionClip clip = GetClip(selection);
    // FLT_MAX says that going on is impossible, not just expensive: the caller then takes the
    // candidate without comparing.
    if (!clip || !IsGroupActive(context, selection.m_nConfigIndex.Get().m_nGroup)) return FLT_MAX;
    // A loop can't run out, and neither the end nor the reach below means anything for it.
    if (clip.IsLooping()) return ComputeCost(current, wanted);
    if (IsOver(selection)) return FLT_MAX;
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    if (m_bGoalAssist && movement && !movement->GetPath(context).IsEmpty()) {
        const float goal = movement->GetGoalDistanceInModel(context);
        // Close to the goal, a motion whose remaining way and tolerance fall short of it is given
        // up, so that one that gets there can be found. With 50 units left to go, a remaining way
        // of 30 and a tolerance of 10 aren't enough.
        const float reach = GetMotionToCycleEnd(context, -1).Position().Length() + m_flGoalAssistTolerance;
        if (goal <= m_flGoalAssistDistance && reach < goal) return FLT_MAX;
    }
    return ComputeCost(current, wanted);
}

// Loops don't end by themselves.
bool CMotionMatchingUpdateNode::MayGoOn(CAnimUpdateContext& context, const MotionFeatures& current) const {
    // A motion that doesn't loop may go on, as it ends anyway. For a loop, one metric that objects
    // is enough.
    bool mayGoOn = true;
    if (GetClip(GetData(context).m_currentSelection).IsLooping())
        ForEachMetric([&](int, const CMotionMetricEvaluator& metric, int first) {
            mayGoOn = mayGoOn && metric.MayLoop(context, GetPart(current, metric, first));
        });
    return mayGoOn;
}

MotionSelection CMotionMatchingUpdateNode::MakeSelection(CAnimUpdateContext& context,
                                                         const Candidate& candidate) const {
    // The candidate must come from a search, as the configuration is dereferenced without a check.
    const CMotionGraphConfig& config = *m_dataSet.FindConfig(candidate.config);
    // The reverse of how GetCurrentFeatures gets from a cycle to a sample: sample 15 of 31 is at
    // 15 / 30, or 0.5. A single sample stands for the start, and there is no division by 0.
    const float cycle = config.m_nSampleCount > 1 ? float(candidate.sample) / float(config.m_nSampleCount - 1) : 0;
    MotionSelection selection;
    selection.m_nSample = candidate.sample;
    context.Set(selection.m_nConfigIndex.m_index, NetVarConfigIndex::Pack(candidate.config));
    // Both clocks run at the time scale of the moment, so motion and blend slow down together.
    for (CAnimProgress* progress : {&selection.m_playing, &selection.m_blend})
        context.Set(progress->m_flSpeed, context.GetTimeScale());
    // The motion starts at the sample's place in seconds, but the blend at its beginning.
    selection.m_playing.Start(context, cycle * config.m_flDuration);
    selection.m_blend.Start(context);
    return selection;
}

void CMotionMatchingUpdateNode::SearchAndSelect(CAnimUpdateContext& context) const {
    // Without a sample rate or usable search data, whatever plays goes on.
    if (m_flSampleRate <= 0 || !m_bCanSearch) return;
    const std::span<bool> active = context.Get(m_activeGroups);
    for (int i = 0; i < m_dataSet.m_groups.Count(); ++i) {
        const AnimScriptHandle script = m_dataSet.m_groups[i].m_hIsActiveScript;
        // A group without a script is active. The flags are renewed before the costs and the
        // search below ask which groups are active.
        active[i] = script == AnimScriptHandle() || context.GetScriptRunner().Evaluate(script) != 0;
    }

    // Both are computed while the old motion is still selected, and the wanted features build on
    // the current ones.
    const MotionFeatures current = GetCurrentFeatures(context), wanted = GetWantedFeatures(context, current);
    const float costOfGoingOn = GetCostOfGoingOn(context, current, wanted);
    const Candidate candidate = FindBestSample(context, wanted);
    // Leaves everything as it is, including the change count, so the playing motion simply goes
    // on.
    if (candidate.sample < 0 || MayStandAtEnd(context, current, wanted, candidate)) return;

    MotionMatchingInstanceData& data = Data(context);
    const MotionSelection selection = MakeSelection(context, candidate);
    // Skipped when going on is impossible or a rest is demanded: neither the threshold nor the
    // check for the same place may hold the switch up then.
    if (costOfGoingOn < FLT_MAX && !candidate.isForced) {
        // The candidate must be better by a margin, or the node would flicker between motions that
        // fit alike. With a threshold of 0.3, costs of 4 against 5 are 2.3 against 2.24, and the
        // old motion stays.
        const bool isBetter = std::sqrt(candidate.cost) + m_flSelectionThreshold < std::sqrt(costOfGoingOn);
        // Even a candidate that isn't better is taken if a metric forbids the loop to go on.
        if (!isBetter && MayGoOn(context, current)) return;
        // The zero times tell when each motion would have been at its beginning. Their difference
        // is how far apart the two playbacks are, however far either has come.
        float shift = selection.m_playing.m_flZeroTime - data.m_currentSelection.m_playing.m_flZeroTime;
        if (const MotionClip clip = GetClip(selection); clip.IsLooping() && clip.GetDuration() > 0) {
            const float speed = selection.m_playing.m_flSpeed; // the same place in another loop is the same place
            // Brings the shift to half a loop at most in either direction. In a loop of 2 seconds
            // at speed 1, a shift of 1.9 becomes -0.1. The duration is divided by the speed
            // because a slower loop takes longer to come round.
            shift = std::remainder(shift, speed != 0 ? clip.GetDuration() / speed : clip.GetDuration());
        }
        // Jumping by a moment within the same motion would start a blend for nothing. This must be
        // asked before Select replaces the current selection.
        if (candidate.config == data.m_currentSelection.m_nConfigIndex.Get() &&
            std::abs(shift) < m_flReselectionTimeWindow)
            return;
    }
    // From here on the current selection is the new one, and the corrections below are stored in
    // it.
    Select(context, selection);
    if (m_bEnableRotationCorrection)
        data.m_currentSelection.m_correction =
            GetRotationCorrection(context, GetSampleFeatures(candidate.config, candidate.sample), wanted);
    // Needs the new motion as the current selection and the old one as the previous, so it can't
    // come before Select.
    data.m_currentSelection.m_vecVelocityCorrection = GetVelocityCorrection(context);
    data.m_nSelectionUpdateId = context.GetUpdateId();
    // Wraps from 255 to 0, so a reader should look for a different value and not for a greater
    // one.
    context.Set(data.m_nSelectionChangeCount, uint8_t(data.m_nSelectionChangeCount + 1));
}

// --- Corrections ----------------------------------------------------------------------------------------

// The one that is over first. Those over a distance are taken as shorter than those over a time.
RotationCorrection_t CMotionMatchingUpdateNode::GetRotationCorrection(CAnimUpdateContext& context,
                                                                      const MotionFeatures& selected,
                                                                      const MotionFeatures& wanted) const {
    RotationCorrection_t best;
    ForEachMetric([&](int, const CMotionMetricEvaluator& metric, int first) {
        // Each metric compares its own part of the chosen sample with the same part of the wanted
        // features, and says what turn is missing and over what time or distance to make it.
        const RotationCorrection_t correction = metric.ComputeCorrectionFromNormalized(
            {context, m_dataSet, GetData(context)}, GetPart(selected, metric, first), GetPart(wanted, metric, first));
        const bool hasDistance = correction.m_flDistance > 0;
        const float length = hasDistance ? correction.m_flDistance : correction.m_flTime;
        const float bestLength = hasDistance ? best.m_flDistance : best.m_flTime;
        if (length > 0 && (length < bestLength || bestLength == -1)) best = correction;
    });
    return best;
}

// How much faster the character is than the new motion.
Vector CMotionMatchingUpdateNode::GetVelocityCorrection(CAnimUpdateContext& context) const {
    const MotionMatchingInstanceData& data = GetData(context);
    // The first motion has nothing to blend from, so it begins at its own velocity.
    if (!GetClip(data.m_previousSelection)) return {};
    const MotionClip clip = GetClip(data.m_currentSelection);
    // Without a new motion to subtract, the whole velocity is the difference.
    if (!clip) return data.m_vecVelocity;
    const CRootMotion motion = clip.m_pGraph->GetMovement(GetSample(context, data.m_currentSelection, clip));
    // The motion's velocity is in model space and is turned into the world first. If the character
    // moves at 200 and the motion at 150 in the same direction, 50 remain, which GetMovementInfo
    // fades out during the blend after multiplying by the playback speed.
    return data.m_vecVelocity - QuaternionRotate(data.m_transform.orientation, motion.m_vVelocityMS);
}
