#pragma once
// The steps that bring movie documents up to date; movie_steps.cpp has their order. Most look at one element at a time.

#include "datamodel/element.h"

// movie_times.cpp
void ConvertTimeAttributes(CDmElement& element); // from seconds to ticks

// movie_lights.cpp
void MoveLightTransforms(CDmElement& light);       // into an element of their own
void ConvertLightHueSaturation(CDmElement& light); // into a colour, animation included

// movie_transforms.cpp: controls of a position and an orientation, and how controls are grouped
void SplitTransformControls(CDmElement& animationSet);
void RetypeTransformControls(CDmElement& animationSet);
void BuildControlGroups(CDmElement& animationSet);
void MergeTransformControls(CDmElement& animationSetOrPreset);

// movie_stereo.cpp: controls of faces, whose two sides were one value and a balance
bool SplitStereoControls(CDmElement& element);
bool SplitMultilevelControls(CDmElement& animationSetOrPreset);
bool RemoveObsoleteControlAttributes(CDmElement& animationSet);
void RemoveProceduralPresets(CDmElement& animationSetOrPreset);

// movie_rigs.cpp: which controls are shown together
void MoveDisplaySetsToAnimationSets(CDmElement& group);
void ReplaceDisplaySetsWithRigGroups(CDmElement& element);

// movie_clips.cpp: what belongs to a film clip, and the settings of a session
void CreateAnimationSetGroups(CDmElement& clipOrPresetGroup);
void CreateBookmarkSets(CDmElement& clip);
void FlattenAnimationSetGroups(CDmElement& clip);
void MoveSessionSettings(CDmElement& settings);

// movie_particles.cpp
void ConvertParticleSimulationTimes(CDmElement& clip);
void SetSnapshotExtension(CDmElement& particleSystem);
void RenameParticleOperators(CDmElement& particleOperator);

// movie_models.cpp
void BuildJointList(CDmElement& model);
void RemoveEmbeddedConstraintTargets(CDmElement& element);
void RenameVertexStreams(CDmElement& vertexData);
void AddChannelsClipSkeletons(CDmElement& element);
void AddAnimationPrefixData(CDmElement& root);
bool UpdateModelAxisSystem(CDmElement* root); // in documents that may be about something else
bool ConvertAxisSystem(CDmElement* root);     // in model documents
