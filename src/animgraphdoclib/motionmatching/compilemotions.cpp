// Makes a motion matching node out of its document: plays all motions once, measures them many times a second, and
// builds a database of the measurements for each group.

#include "animgraph/motionmatching/matchingnode.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"
#include "modeldata/model.h"
#include "morv0/threads.h"
#include "motionsample.h"

#include <algorithm>
#include <atomic>
#include <cmath>

// --- Configurations -------------------------------------------------------------------------------------

static constexpr size_t kMaxConfigs = 0xffff;       // that a running graph can count in a group
static constexpr int64_t kMaxGroupFloats = 1 << 28; // a gigabyte

// Spreads the values evenly from minimum to maximum, both included: 0 to 10 with 4 samples gives
// 0, 2.5, 5, 7.5 and 10. A missing parameter has the one value 0, so it adds no combinations and
// the later ones keep their places.
static std::vector<float> GetSampledValues(const CAnimGraphDoc_MotionParameter* parameter) {
    if (!parameter) return {0};
    const float min = parameter->m_flMinValue, max = parameter->m_flMaxValue;
    const int steps = parameter->m_nSamples;
    std::vector<float> values;
    for (int i = 0; i <= steps && values.size() <= kMaxConfigs; ++i)
        values.push_back(steps < 2 ? min : float(i) / float(steps) * (max - min) + min);
    return values;
}

// Every combination of the parameters' values. The last parameter changes fastest. Stops when there are too many.
static std::vector<CMotionGraphConfig> MakeConfigs(const CAnimGraphDoc_MotionParameterManager& parameters) {
    // One empty configuration to start from, which is also the result for a motion without
    // parameters. Values {0, 1} and then {0, 5, 10} turn it into 2 and then 6: (0, 0), (0, 5), (0,
    // 10), (1, 0) and so on.
    std::vector<CMotionGraphConfig> configs(1);
    for (int p = 0; p < std::min(parameters.GetParameterCount(), kMaxMotionParameters); ++p) {
        std::vector<CMotionGraphConfig> combined;
        const std::vector<float> values = GetSampledValues(parameters.m_params[p].Get());
        for (const CMotionGraphConfig& config : configs)
            for (float value : values) {
                // This returns one more than kMaxConfigs, and CompileMotions reports an error when
                // it gets to that one. A list cut off at the limit itself would pass as complete.
                if (combined.size() > kMaxConfigs) return combined;
                combined.push_back(config);
                combined.back().m_paramValues[p] = value;
            }
        configs = std::move(combined);
    }
    return configs;
}

static int CountSamples(float duration, float secondsPerSample) {
    const float count = duration / secondsPerSample;
    // A motion has at least one sample, even when shorter than the interval. Fractions are
    // dropped: 1.1 seconds at 0.25 give 4. The comparisons are also false for NaN and infinity, as
    // from an interval of 0, and 2147483648 is the first float above what an int can hold.
    return count >= 1 && count < 2147483648.0f ? int(count) : 1;
}

// False when a motion can't be played, or when there is too much of it. The log then says why.
static bool CompileMotions(const CAnimGraphDoc_MotionMatchingNode& node, int groupIndex, int dimensions,
                           CAnimGraphDoc_CompileContext& context, CMotionGraphGroup& group) {
    // The caller has checked that this group isn't null.
    const CAnimGraphDoc_MotionItemGroup& source = *node.m_groups[groupIndex];
    const std::optional<std::string> conditions = source.m_conditions.JoinExpressions(" && ", context, nullptr);
    if (!conditions)
        context.Error(&node,
                      "The motions of group %s never play, since what its conditions ask for doesn't exist",
                      source.m_name.Get());
    // Conditions that can't be met are no reason to stop: the error is logged, and the group is
    // compiled with a script that is false.
    group.m_hIsActiveScript =
        context.AddScriptCode(node, AnimScriptType::ANIMSCRIPT_FUSE_GENERAL, conditions.value_or("false"));
    // Graphs keep the index of their motion in the document, with a null for an empty place.
    // FindBlockedSamples relies on that when it uses one index for both lists.
    group.m_motionGraphs.SetCount(source.m_motions.Count());
    int64_t samples = 0;
    for (int i = 0; i < source.m_motions.Count(); ++i) {
        const CAnimGraphDoc_MotionItem* motion = source.m_motions[i].Get();
        if (!motion) continue;
        const CSmartPtr<CMotionGraph> graph = motion->BuildMotionGraph(context, node);
        if (!graph) return false;
        group.m_motionGraphs[i] = graph;
        std::vector<CMotionGraphConfig> configs = MakeConfigs(motion->m_paramManager);
        // The configurations of a motion lie side by side, so that a start and a count describe
        // them.
        graph->m_nConfigStartIndex = group.m_motionGraphConfigs.Count();
        graph->m_nConfigCount = int(configs.size());
        for (CMotionGraphConfig& config : configs) {
            config.m_flDuration = graph->GetDuration(context.GetModel(), config.m_paramValues);
            config.m_nMotionIndex = {uint16_t(groupIndex), uint16_t(i)};
            // Samples are numbered through the whole group, each configuration starting where the
            // one before ended. These numbers are also the rows of the feature table.
            config.m_nSampleStart = int(samples);
            config.m_nSampleCount = CountSamples(config.m_flDuration, node.m_flSampleRate);
            samples += config.m_nSampleCount;
            // Checked before anything of this configuration is stored, so a huge count never
            // allocates memory. With 32 dimensions, a group can have 8388608 samples. The limit
            // also keeps the sample numbers within an int.
            if (samples * dimensions > kMaxGroupFloats || group.m_motionGraphConfigs.size() >= kMaxConfigs) {
                context.Error(&node,
                              "Group %s has too much motion to search through. Motions with fewer parameters and "
                              "samples, or a longer Sample Rate, make it smaller",
                              source.m_name.Get());
                return false;
            }
            // Has to come before the push below, as the count is then still the index of this
            // configuration. Configurations with 3 and 2 samples give 0, 0, 0, 1, 1.
            group.m_sampleToConfig.insert(
                group.m_sampleToConfig.end(), config.m_nSampleCount, group.m_motionGraphConfigs.Count());
            group.m_motionGraphConfigs.push_back(config);
        }
    }
    return true;
}

// --- Features -------------------------------------------------------------------------------------------

// A metric of the document and the first of its columns.
struct MetricColumns {
    // Neither pointer owns anything: the metric belongs to the document, and the evaluator to the
    // compiled node.
    const CAnimGraphDoc_MotionMetric* metric;
    CMotionMetricEvaluator* evaluator;
};

// Of all samples, one row after the other.
using FeatureTable = std::vector<float>;

static float GetSampleCycle(const CMotionGraphConfig& config, int sample) {
    // The first sample is at 0 and the last at 1: five samples are at 0, 0.25, 0.5, 0.75 and 1. A
    // single one is at 0, which also avoids a division by zero.
    return config.m_nSampleCount > 1 ? float(sample) / float(config.m_nSampleCount - 1) : 0;
}

// Makes one table per group, and one task per configuration that fills its own rows. Tasks never
// share a row, so the workers write without a lock. The tasks point into `data`, which must not
// change meanwhile.
static std::vector<FeatureTable> ComputeFeatures(const CMotionDataSet& data, std::span<const MetricColumns> metrics,
                                                 const CModel& model) {
    struct Task {
        const CMotionGraph* graph;
        const CMotionGraphConfig* config;
        float* rows;
    };
    const size_t dimensions = size_t(data.m_nDimensionCount);
    std::vector<FeatureTable> tables;
    std::vector<Task> tasks;
    for (const CMotionGraphGroup& group : data.m_groups) {
        // Starts as zeros, so columns that belong to no metric stay 0. A group without motions
        // gets an empty table, which keeps tables and groups at the same index.
        FeatureTable& table = tables.emplace_back(group.m_sampleToConfig.size() * dimensions);
        for (const CMotionGraphConfig& config : group.m_motionGraphConfigs)
            tasks.push_back({group.m_motionGraphs[config.m_nMotionIndex.m_nMotion].Get(),
                             &config,
                             table.data() + size_t(config.m_nSampleStart) * dimensions});
    }
    std::atomic<size_t> next = 0;
    ParallelWorkers([&] {
        // Each worker has its own context and reuses it for one task after the other.
        CMotionSampleContext sample(model);
        // The atomic counter gives each task to one worker, and those with short motions simply
        // take more.
        for (size_t i = next++; i < tasks.size(); i = next++) {
            const Task& task = tasks[i];
            sample.SetMotion(*task.graph, *task.config);
            for (int row = 0; row < task.config->m_nSampleCount; ++row)
                for (const auto& [metric, evaluator] : metrics) {
                    // With 8 dimensions and a metric that starts at column 3, row 2 begins 19
                    // floats after the task's first.
                    float* out = task.rows + size_t(row) * dimensions + evaluator->m_nDimensionStartIndex;
                    metric->ComputeFeatures(
                        sample, GetSampleCycle(*task.config, row), {out, size_t(evaluator->GetDimensionCount())});
                }
        }
    });
    return tables;
}

// Brings each column to a mean of 0 and a deviation of 1, over all groups, and tells the evaluator what they were.
static void Normalize(std::span<FeatureTable> tables, size_t dimensions, CMotionMetricEvaluator& evaluator) {
    // Takes three passes over each column, since the deviation needs the mean, and the new values
    // need both. A column with 1 and 3 has mean 2 and deviation 1, and becomes -1 and 1.
    for (int i = 0; i < evaluator.GetDimensionCount(); ++i) {
        auto forEachValue = [&](auto visit) {
            for (FeatureTable& table : tables)
                for (size_t at = size_t(evaluator.m_nDimensionStartIndex + i); at < table.size(); at += dimensions)
                    visit(table[at]);
        };
        double count = 0, sum = 0, squares = 0;
        forEachValue([&](float value) { sum += value, ++count; });
        // Without samples there is nothing to measure, and the division below would be by zero.
        if (count == 0) return;
        const double mean = sum / count;
        forEachValue([&](float value) { squares += (value - mean) * (value - mean); });
        // Both have to be set before NormalizeValue, which is given only the column and the value.
        evaluator.m_means[i] = float(mean);
        evaluator.m_standardDeviations[i] = float(std::sqrt(squares / count));
        forEachValue([&](float& value) { value = evaluator.NormalizeValue(i, value); });
    }
}

// --- Databases ------------------------------------------------------------------------------------------

// A motion whose animation the model doesn't have would be a character that stands still in its bind pose.
static bool HasAnimation(const CMotionNode* node, const CMotionGraphConfig& config, const CModel& model) {
    // Follows a blend down to the sequences that it plays at the values of this configuration.
    // Nodes of other kinds count as having their animation.
    if (auto* sequence = dynamic_cast<const CMotionNodeSequence*>(node))
        return model.IsValidSequence(sequence->m_hSequence);
    auto* blend = dynamic_cast<const CMotionNodeBlend1D*>(node);
    if (!blend) return true;
    bool hasShare = false; // a blend without items has none
    for (const auto& share : blend->FindBlendPair(config.m_paramValues)) {
        // A share without weight isn't seen, so its animation may be missing: at weights 1 and 0,
        // only the first child has to exist.
        if (share.weight == 0) continue;
        if (!share.child || !HasAnimation(share.child, config, model)) return false;
        hasShare = true;
    }
    return hasShare;
}

// Hardly anything follows the end of a motion that doesn't loop.
static bool IsAtEnd(const CMotionGraph& motion, const CMotionGraphConfig& config, int sample) {
    constexpr int kEnd = 2;
    // Of 10 samples, numbers 8 and 9 are at the end. Motions of one or two samples are exempt, or
    // nothing of them could be found.
    return !motion.m_bLoop && config.m_nSampleCount > kEnd && sample >= config.m_nSampleCount - kEnd;
}

static std::vector<bool> FindBlockedSamples(const CMotionGraphGroup& group, const CAnimGraphDoc_MotionItemGroup& source,
                                            const CModel& model) {
    // One flag per sample, in the order of the configurations, which is that of the rows in the
    // group's table.
    std::vector<bool> blocked;
    for (const CMotionGraphConfig& config : group.m_motionGraphConfigs) {
        const CMotionGraph& motion = *group.m_motionGraphs[config.m_nMotionIndex.m_nMotion];
        if (!HasAnimation(motion.m_pRootNode.Get(), config, model)) {
            blocked.insert(blocked.end(), config.m_nSampleCount, true);
            continue;
        }
        // Only motions that exist have configurations, so this one isn't null.
        const auto& spans = source.m_motions[config.m_nMotionIndex.m_nMotion]->m_blockSpans;
        for (int i = 0; i < config.m_nSampleCount; ++i) {
            const float cycle = GetSampleCycle(config, i);
            const bool isInSpan = std::ranges::any_of(spans, [&](const CSmartPtr<CAnimGraphDoc_TagSpan>& span) {
                // Both ends belong to the span. One that starts at 0.25 and lasts 0.5 blocks
                // samples 1, 2 and 3 of five.
                return span && cycle >= span->m_fStartCycle && cycle <= span->m_fStartCycle + span->m_fDuration;
            });
            blocked.push_back(isInSpan || IsAtEnd(motion, config, i));
        }
    }
    return blocked;
}

// While it exists, random numbers are those of a seed. Afterwards they go on as if nothing had been drawn, so that
// new ids never repeat.
class RepeatableRandomNumbers {
public:
    explicit RepeatableRandomNumbers(int seed) { RandomSeed(seed); }
    ~RepeatableRandomNumbers() { RandomSeed(m_nNext); }

private:
    // Drawn from the old sequence, because members are initialized before the constructor's body
    // sets the seed. The destructor continues from this number.
    const int m_nNext = RandomInt(0, 0x7fffffff);
};

// --- The node -------------------------------------------------------------------------------------------

static CSmartPtr<CMotionMatchingUpdateNode> MakeNode(const CAnimGraphDoc_MotionMatchingNode& source) {
    CSmartPtr<CMotionMatchingUpdateNode> node(new CMotionMatchingUpdateNode);
    CopySettings(source, *node);
    // These two have other names in the running node, and are set one by one.
    node->m_bSearchWhenClipEnds = source.m_bSearchWhenMotionEnds;
    node->m_bLockClipWhenWaning = source.m_bLockSelectionWhenWaning;
    return node;
}

// Gives each metric its columns. There are so many in all that they come in fours.
static std::vector<MetricColumns> CompileMetrics(const MotionMetricSource& source, CMotionMatchingUpdateNode& node) {
    std::vector<MetricColumns> metrics;
    for (const CSmartPtr<CAnimGraphDoc_MotionMetric>& metric : source.node.m_metrics) {
        const CSmartPtr<CMotionMetricEvaluator> evaluator = metric ? metric->CreateEvaluator(source) : nullptr;
        if (!evaluator) continue;
        // The weights have one entry per column, so their count is the next free column. Metrics
        // with 3 and 6 values start at 0 and 3.
        evaluator->m_nDimensionStartIndex = node.m_weights.Count();
        node.m_weights.insert(node.m_weights.end(), evaluator->GetDimensionCount(), metric->m_flWeight);
        node.m_metrics.push_back(evaluator);
        metrics.push_back({metric.Get(), evaluator.Get()});
    }
    // Rounded up only after the last metric, so that no gap comes between two of them: 9 columns
    // become 12, and 0 stays 0, which Compile checks for.
    node.m_weights.SetCount((node.m_weights.Count() + 3) / 4 * 4);
    node.m_dataSet.m_nDimensionCount = node.m_weights.Count();
    return metrics;
}

// The steps build on each other: the metrics give the number of columns, which limits how many
// samples CompileMotions accepts; its configurations say what to measure; and the databases are
// built from the normalized features. Null means that there is no node and the log has the reason.
CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_MotionMatchingNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    auto fail = [&](const char* error) {
        context.Error(this, "%s", error);
        return nullptr;
    };
    if (m_metrics.IsEmpty()) return fail("Motion Matching node requires at least one metric to work");
    if (!context.GetModel()) return fail("Motion Matching node requires a model");

    CSmartPtr<CMotionMatchingUpdateNode> node = MakeNode(*this);
    const std::vector<MetricColumns> metrics = CompileMetrics({context, *this}, *node);
    const int dimensions = node->m_dataSet.m_nDimensionCount;
    // Happens although there are metrics, when none of them yields an evaluator.
    if (dimensions == 0) return fail("Motion Matching node requires at least one metric to work");
    if (dimensions > kMaxFeatures) return fail("The metrics of the Motion Matching node have more than 64 values");

    auto& groups = node->m_dataSet.m_groups;
    // Groups keep their index from the document. An empty place there remains a group without
    // motions.
    groups.SetCount(m_groups.Count());
    for (int i = 0; i < groups.Count(); ++i)
        if (m_groups[i] && !CompileMotions(*this, i, dimensions, context, groups[i])) return nullptr;

    std::vector<FeatureTable> tables = ComputeFeatures(node->m_dataSet, metrics, *context.GetModel());
    // The deviation is taken over all groups, so their tables must be complete before the first
    // metric is normalized.
    for (const MetricColumns& metric : metrics) Normalize(tables, size_t(dimensions), *metric.evaluator);

    // Lives until the method returns, so all databases are built under one seed, and the same
    // document gives the same result again.
    const RepeatableRandomNumbers random(m_nRandomSeed);
    for (int i = 0; i < groups.Count(); ++i) {
        if (!m_groups[i]) continue;
        // A group that fails here is reported, but the node is returned all the same and the other
        // groups are still built.
        if (!groups[i].m_searchDB.Build(
                tables[i], dimensions, FindBlockedSamples(groups[i], *m_groups[i], *context.GetModel())))
            context.Error(this, "Group %s has more motion than can be searched", m_groups[i]->m_name.Get());
    }
    return node;
}
