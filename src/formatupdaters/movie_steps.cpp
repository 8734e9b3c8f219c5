/*
 * Holds the tables that order the update steps for each kind of document. The place in a table is
 * the version a step starts from: the entry at index 0 leads from version 1 to 2. Model and
 * session documents share the movie table except for single entries, which Replace exchanges while
 * compiling.
 */
#include "formatupdaters/movie_steps.h"

#include "formatupdaters/editing.h"
#include "formatupdaters/steps.h"

using MovieSteps = std::array<DmUpdateStep_t, 21>;

// SplitStereoControls reads "multi" and "combo", SplitMultilevelControls removes the first and
// RemoveObsoleteControlAttributes the second, so these three have to keep their order.
static constexpr MovieSteps s_MovieSteps{
    ForEachElement<ConvertTimeAttributes>, // from version 1 to 2
    ForEachElement<SplitTransformControls>,
    ForEachElement<SplitStereoControls>,
    ForEachElement<CreateAnimationSetGroups>,
    ForEachElement<MoveLightTransforms>, // from 5 to 6
    ForEachElement<RetypeTransformControls>,
    ForEachElement<BuildJointList>,
    ForEachElement<BuildControlGroups>,
    ForEachElement<SplitMultilevelControls>,
    ForEachElement<RemoveObsoleteControlAttributes>, // from 10 to 11
    ForEachElement<MoveDisplaySetsToAnimationSets>,
    ForEachElement<CreateBookmarkSets>,
    ForEachElement<FlattenAnimationSetGroups>,
    ForEachElement<RemoveEmbeddedConstraintTargets>,
    ForEachElement<RenameVertexStreams>, // from 15 to 16
    ForEachElement<MergeTransformControls>,
    ForEachElement<RemoveProceduralPresets>,
    ForEachElement<ReplaceDisplaySetsWithRigGroups>,
    ForEachElement<AddChannelsClipSkeletons>,
    ForEachElement<AddAnimationPrefixData>, // from 20 to 21
    UpdateModelAxisSystem,
};

// Some formats took other ways from a version to the next.
struct OtherStep {
    // Counted from 1, so 15 exchanges the entry at index 14, RenameVertexStreams in the movie
    // table.
    int fromVersion;
    DmUpdateStep_t step;
};
static constexpr MovieSteps Replace(MovieSteps steps, std::initializer_list<OtherStep> others) {
    // The table came in by value, so the shared one stays as it is. A version outside 1 to 21 does
    // not compile, because the tables must be constant.
    for (const OtherStep& other : others) steps[other.fromVersion - 1] = other.step;
    return steps;
}

constinit const MovieSteps g_MovieSteps = s_MovieSteps;
constinit const MovieSteps g_ModelSteps = Replace(s_MovieSteps, {{21, ConvertAxisSystem}});
constinit const MovieSteps g_SessionSteps =
    Replace(s_MovieSteps, {
                              {15, ForEachElement<MoveSessionSettings>},
                              {19, ForEachElement<ConvertParticleSimulationTimes>},
                              {20, ForEachElement<ConvertLightHueSaturation>},
                              {21, ForEachElement<SetSnapshotExtension>},
                          });

constinit const std::array<DmUpdateStep_t, 3> g_PresetSteps{
    ForEachElement<SplitStereoControls>,
    ForEachElement<CreateAnimationSetGroups>,
    ForEachElement<SplitMultilevelControls>,
};
constinit const std::array<DmUpdateStep_t, 1> g_ParticleSteps{ForEachElement<RenameParticleOperators>};
