#pragma once
// Tracks, which hold clips of one type side by side, and groups of them.

#include "movieobjects/clip.h"

class CDmeTrack : public CDmElement {
    FIELDS(CDmeTrack)
    FIELD(CDmMemberElementArray<CDmeClip>, m_Children, {}, .key = "children", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<bool>, m_bCollapsed, true, .key = "collapsed")
    FIELD(CDmMemberVar<bool>, m_bMute, false, .key = "mute")
    FIELD(CDmMemberVar<bool>, m_bSynched, true, .key = "synched")
    FIELD(CDmMemberVar<int32_t>, m_nClipType, int32_t(DmeClipType_t::None), .key = "clipType",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<float>, m_flVolume, 1, .key = "volume")
    FIELD(CDmMemberVar<float>, m_flDisplayScale, 1, .key = "displayScale")
    END_FIELDS

    DmeClipType_t GetClipType() const { return DmeClipType_t(m_nClipType.Get()); }
    void FindClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const; // of any type; appends them

    // The one track of each clip type that is heard; with no element, all are.
    static inline DmElementHandle_t s_SoloTracks[4];

private:
    bool IsSilent() const;
};

class CDmeTrackGroup : public CDmElement {
    FIELDS(CDmeTrackGroup)
    FIELD(CDmMemberElementArray<CDmeTrack>, m_Tracks, {}, .key = "tracks",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<bool>, m_bVisible, true, .key = "visible")
    FIELD(CDmMemberVar<bool>, m_bMute, false, .key = "mute")
    FIELD(CDmMemberVar<float>, m_flDisplayScale, 1, .key = "displayScale")
    FIELD(CDmMemberVar<bool>, m_bMinimized, true, .key = "minimized")
    FIELD(CDmMemberVar<float>, m_flVolume, 1, .key = "volume")
    FIELD(CDmMemberVar<bool>, m_bForceMultiTrack, false, .key = "forcemultitrack")
    END_FIELDS

    int m_nMaxTrackCount = INT32_MAX; // 1 in the group that film clips have for the film clips inside

    void FindClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const; // appends them
    CDmeTrack* FindTrackForClip(const CDmeClip* clip) const; // among the tracks for its type; null when there is none
    CDmeClip* FindOwnerClip() const;                         // null when there is none

    // The track for film clips, which only that one group of a film clip has.
    CDmeTrack* GetFilmTrack() const;
    CDmeTrack* CreateFilmTrack();
};
