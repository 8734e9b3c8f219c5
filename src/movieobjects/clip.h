#pragma once
// Clips: stretches of a timeline, with other clips on tracks inside.
//
// A clip's time frame places it in its parent: it covers the parent's times from its start up to start + duration, and
// the parent's time t is (t - start + offset) · scale inside. filmclip.h has the clip that carries a scene.

#include "common/dmetime.h"
#include "datamodel/element.h"

class CDmeChannel;
class CDmeSound;
class CDmeTrack;
class CDmeTrackGroup;

enum class DmeClipType_t : int32_t { None = -1, Channels, Sound, FX, Film }; // as tracks store it

class CDmeTimeFrame : public CDmElement {
    FIELDS(CDmeTimeFrame)
    FIELD(CDmMemberVar<DmeTime_t>, m_Start, {}, .key = "start", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<DmeTime_t>, m_Duration, {}, .key = "duration", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<DmeTime_t>, m_Offset, {}, .key = "offset")
    FIELD(CDmMemberVar<float>, m_flScale, 1, .key = "scale")
    END_FIELDS

    void OnAttributeChanged(CDmAttribute* attribute) override; // tells the clip
};

// Which clips a search is for.
struct DmeClipSearch_t {
    enum Rule {
        AtTime,       // that cover the start
        Intersecting, // that begin before the end, and don't end before the start
        Within,       // that lie between both
    };
    Rule rule;
    DmeTime_t start, end;
    DmeClipType_t type = DmeClipType_t::None; // any
    bool skipMuted = false;                   // and what a solo track keeps silent
    bool skipHidden = false;                  // in collapsed tracks and hidden groups
};

class CDmeClip : public CDmElement {
    FIELDS(CDmeClip)
    FIELD(CDmMemberElement<CDmeTimeFrame>, m_TimeFrame, {}, .key = "timeFrame", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberVar<Color>, m_Color, Color(0, 0, 0, 0), .key = "color")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Text, {}, .key = "text")
    FIELD(CDmMemberVar<bool>, m_bMute, false, .key = "mute")
    FIELD(CDmMemberElementArray<CDmeTrackGroup>, m_TrackGroups, {}, .key = "trackGroups",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberVar<float>, m_flDisplayScale, 1, .key = "displayScale")
    END_FIELDS

    virtual DmeClipType_t GetClipType() const { return DmeClipType_t::None; }
    // Which types of clips it can hold: bit n is type n.
    int GetClipTypeMask() const { return GetClipType() == DmeClipType_t::Film ? 15 : 1; }

    DmeTime_t GetStartTime() const; // 0 without a time frame, and so is the end
    DmeTime_t GetEndTime() const;

    // --- Clips inside ---

    // Film clips have a group of their own for the film clips inside; null for all others.
    virtual CDmeTrackGroup* GetSubClipTrackGroup() const { return nullptr; }
    CDmeTrack* GetFilmTrack() const; // of that group

    struct Place {
        CDmeTrackGroup* group = nullptr;
        CDmeTrack* track = nullptr;
    };
    Place FindTrackForSubClip(const CDmeClip* clip) const;
    void FindSubClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const; // appends them

    // --- Changing the time frame. All that is inside keeps its place in the parent's time. ---

    // Makes the scale 1, the offset 0 or another one. Recursively, the clips inside do so as well, but for sounds. A
    // scale of 0 can't be taken out and changes nothing.
    virtual void BakeTimeScale(bool recursive);
    virtual void BakeTimeOffset(bool recursive);
    void SetTimeOffsetKeepingSubClips(DmeTime_t offset); // keys and bookmarks don't keep theirs

protected:
    // What a clip has in its own time beside other clips.
    virtual void ScaleContentTimes(float /*scale*/) {}
    virtual void ShiftContentTimes(DmeTime_t /*offset*/) {}

private:
    CUtlVector<CDmeTrackGroup*> GetAllTrackGroups() const; // that of film clips first
    CUtlVector<CDmeClip*> GetSubClips() const;
    bool m_bIsInTurn = false; // see CTurn
};

class CDmeChannelsClip : public CDmeClip {
    FIELDS(CDmeChannelsClip)
    FIELD(CDmMemberElementArray<CDmeChannel>, m_Channels, {}, .key = "channels")
    END_FIELDS

    DmeClipType_t GetClipType() const override { return DmeClipType_t::Channels; }

protected:
    void ScaleContentTimes(float scale) override;
    void ShiftContentTimes(DmeTime_t offset) override;
};

class CDmeSoundClip : public CDmeClip {
    FIELDS(CDmeSoundClip)
    FIELD(CDmMemberElement<CDmeSound>, m_Sound, {}, .key = "sound")
    FIELD(CDmMemberVar<bool>, m_bShowWave, false, .key = "showwave")
    FIELD(CDmMemberVar<DmeTime_t>, m_FadeIn, {}, .key = "fadeIn")
    FIELD(CDmMemberVar<DmeTime_t>, m_FadeOut, {}, .key = "fadeOut")
    END_FIELDS

    bool m_bRuntimeFlag = false; // for whoever plays the clip; in no document

    DmeClipType_t GetClipType() const override { return DmeClipType_t::Sound; }
    // They are how fast the sound is played, and where it begins.
    void BakeTimeScale(bool) override {}
    void BakeTimeOffset(bool) override {}
};

class CDmeFXClip : public CDmeClip {
    FIELDS(CDmeFXClip)
    END_FIELDS

    DmeClipType_t GetClipType() const override { return DmeClipType_t::FX; }
};
