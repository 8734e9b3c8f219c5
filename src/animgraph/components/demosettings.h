/*
 * Pairs an updater that holds the capture settings with an instance whose properties work the demo
 * manager. Reading bRecord or bPlay asks what is going on now, and assigning them starts or stops
 * it.
 */
#pragma once
// What of a character's animation is recorded.

#include "animgraph/component.h"
#include "animgraph/demo/democapture.h"

class CDemoSettingsComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CDemoSettingsComponentUpdater)
    FIELD(CAnimDemoCaptureSettings, m_settings)
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
};

// Records and plays from the graph's editor.
class CDemoSettingsComponentInstance final : public CAnimComponentInstance {
public:
    using CAnimComponentInstance::CAnimComponentInstance;
    // The reflection code finds these properties by name, so a name changed here must be changed
    // there too.
    FIELDS(CDemoSettingsComponentInstance)
    READ_ONLY_PROP(int32_t, "dataSize", GetDataSize, .label = "Compressed Data Size", .published = "dataSize")
    PROP(bool, "bRecord", IsRecording, SetRecording, .label = "Record Demo Data", .published = "bRecord")
    PROP(bool, "bPlay", IsPlaying, SetPlaying, .label = "Play Demo Data", .published = "bPlay")
    END_FIELDS
    int32_t GetDataSize() const; // in bytes
    bool IsRecording() const;
    bool IsPlaying() const;
    void SetRecording(bool record);
    void SetPlaying(bool play);
};
