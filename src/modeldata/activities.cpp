/*
 * Turns the activity and event names kept in a model into the animation system's numbers, and
 * draws a sequence to play for an activity. GetActivity asks the host by name and stores the
 * answer in the sequence; LookupActivity and SelectWeightedSequence both get their numbers through
 * it. Selection scores the modifiers of the matching sequences, keeps those that share the highest
 * score and draws one of them by weight.
 */
#include "modeldata/activities.h"

#include "iface/animationsystem.h"
#include "iface/globals.h"
#include "modeldata/model.h"
#include "morv0/keyvalues.h"
#include "morv0/random.h"

#include <algorithm>
#include <atomic>
#include <cmath>

int ISequence::GetActivity() const {
    const std::atomic_ref known(m_nActivity); // threads that ask at the same time get the same answer
    if (known != kUnknown) return known;
    // This -1 isn't stored, so a sequence that is asked before the animation system exists is
    // looked up again next time.
    if (!g_pAnimationSystem || GetActivities().empty() || GetActivities()[0].m_sName.empty()) return -1;
    const char* name = GetActivities()[0].m_sName.Get();
    int activity = g_pAnimationSystem->FindActivity(name);
    if (activity == -1) activity = g_pAnimationSystem->RegisterActivity(name);
    known = activity;
    return activity;
}

int CModel::LookupActivity(std::string_view name) const {
    for (const CSmartPtr<ISequence>& sequence : m_Sequences) {
        const auto activities = sequence->GetActivities();
        // Entry 0 is the activity itself and the rest are its modifiers, so one entry is compared.
        // The first sequence that shows the activity decides.
        if (!activities.empty() && K_stricmp_fast(activities[0].m_sName, name) == 0) return sequence->GetActivity();
    }
    return -1;
}

void ResolveSequenceEvents(std::span<SequenceEvent_t> events) {
    for (SequenceEvent_t& event : events) {
        int id = -1;
        event.m_nType = kUnknownEventType;
        if (g_pAnimationSystem) {
            id = g_pAnimationSystem->FindEvent(event.m_sName.Get());
            if (id != -1)
                event.m_nType = g_pAnimationSystem->GetEventType(id);
            else
                id = g_pAnimationSystem->RegisterEvent(event.m_sName.Get(), kUnknownEventType);
        }
        event.m_nId = uint32_t(id);
    }
}

// --- Choosing a sequence --------------------------------------------------------------------------------

ActivityModifierWeights_t LoadActivityModifierWeights() {
    ActivityModifierWeights_t weights;
    KeyValues file("");
    const char* path = "scripts/activity_modifier_weights.txt";
    // Without a readable file the map stays empty, and Score then counts 10 for each modifier.
    if (!g_pFullFileSystem || !file.LoadFromFile(g_pFullFileSystem, path, "MOD") || file.SubKeys().empty())
        return weights;
    for (const KeyValues& key : file.SubKeys().front().SubKeys()) weights.try_emplace(key.GetName(), key.GetInt());
    return weights;
}

const ActivityModifierWeights_t& GetActivityModifierWeights() {
    static const ActivityModifierWeights_t weights = LoadActivityModifierWeights();
    return weights;
}

// 1, and more for each of the sequence's modifiers. 0 unless each of them is asked for once.
static int Score(std::span<const SequenceActivity_t> modifiers, std::span<const CUtlString> wanted,
                 const ActivityModifierWeights_t& weights) {
    // With "injured" listed at 25 and "crouch" not listed, a sequence that has both scores 1 + 25
    // + 10 = 36.
    int score = 1;
    for (const SequenceActivity_t& modifier : modifiers) {
        const auto isWanted = [&](const CUtlString& name) { return K_stricmp_fast(name, modifier.m_sName) == 0; };
        if (std::ranges::count_if(wanted, isWanted) != 1) return 0;
        const auto weight = weights.find(*std::ranges::find_if(wanted, isWanted));
        score += weight != weights.end() ? weight->second : 10;
    }
    return score;
}

int SelectWeightedSequence(const CModel& model, int activity, std::span<const CUtlString> modifiers,
                           const ActivityModifierWeights_t& weights) {
    struct Candidate {
        int sequence, weight;
    };
    std::vector<Candidate> candidates;
    // Starting at 1 drops the sequences that Score gave 0, while one without modifiers still
    // qualifies.
    int best = 1;
    int64_t totalWeight = 0;
    // A model with one sequence also plays it for activities that nobody knows.
    const bool isOnlyOne = model.m_Sequences.Count() == 1;
    for (int i = 0; i < model.m_Sequences.Count() && (activity >= 0 || isOnlyOne); ++i) {
        const ISequence& sequence = *model.m_Sequences[i];
        if (sequence.GetActivity() != activity) continue;
        const auto activities = sequence.GetActivities();
        const int score = Score(activities.empty() ? activities : activities.subspan(1), modifiers, weights);
        if (score < best) continue;
        // Scores of 1, 11, 11 and 1 in turn leave the two in the middle.
        if (score > best) candidates.clear(), totalWeight = 0;
        best = score;
        const float weight = activities.empty() ? 0 : std::abs(activities[0].m_flWeight);
        // Weights under 1 and NaN count as 1, so a candidate can be drawn whatever its data says;
        // the cap keeps the conversion to int in range.
        candidates.push_back({i, weight >= 1 ? int(std::min(weight, 1e6f)) : 1});
        totalWeight += candidates.back().weight;
    }
    if (candidates.empty()) return -1;
    // Weights 1 and 3 give a draw from 0 to 3: 0 takes the first candidate, 1 to 3 the second.
    int64_t drawn = RandomInt(0, int(std::min<int64_t>(totalWeight, INT32_MAX) - 1));
    for (const Candidate& candidate : candidates)
        if ((drawn -= candidate.weight) < 0) return candidate.sequence;
    return candidates.back().sequence;
}
