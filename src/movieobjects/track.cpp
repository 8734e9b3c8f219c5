/*
 * Searches run from a group down to the clips. The group can drop out as a whole or pass over
 * tracks of other types; each track then tests its clips and appends the matches, so one list can
 * gather several searches. Soloing is state that all tracks share, one handle for each clip type.
 * Whether a group has a film track depends on the clip that refers to it.
 */
#include "movieobjects/track.h"

#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeTrack, CDmElement)
ELEMENT_CLASS(CDmeTrackGroup, CDmElement)

static bool IsWanted(const CDmeClip& clip, const DmeClipSearch_t& search) {
    const DmeTime_t start = clip.GetStartTime(), end = clip.GetEndTime();
    switch (search.rule) {
    case DmeClipSearch_t::AtTime: return search.start.IsInRange(start, end);
    // The end of the search is exclusive, its start is not: for a search from 10 to 20, a clip
    // from 0 to 10 counts and one from 20 to 30 does not.
    case DmeClipSearch_t::Intersecting: return end >= search.start && start < search.end;
    case DmeClipSearch_t::Within: return start >= search.start && end <= search.end;
    }
    return false;
}

bool CDmeTrack::IsSilent() const {
    if (m_bMute) return true;
    // The type is a stored number, so it is checked before it serves as an index into the table.
    if (m_nClipType < 0 || m_nClipType >= int(std::size(s_SoloTracks))) return false;
    const auto* solo = g_pDataModel->GetElement<CDmeTrack>(s_SoloTracks[m_nClipType]);
    return solo && solo != this;
}

void CDmeTrack::FindClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const {
    if ((search.skipHidden && m_bCollapsed) || (search.skipMuted && IsSilent())) return;
    for (int i = 0; i < m_Children.Count(); ++i)
        if (CDmeClip* clip = m_Children.GetElement(i); clip && !(search.skipMuted && clip->m_bMute))
            if (IsWanted(*clip, search)) found.push_back(clip);
}

void CDmeTrackGroup::FindClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const {
    if ((search.skipHidden && (!m_bVisible || m_bMinimized)) || (search.skipMuted && m_bMute)) return;
    for (int i = 0; i < m_Tracks.Count(); ++i)
        if (const CDmeTrack* track = m_Tracks.GetElement(i))
            if (search.type == DmeClipType_t::None || search.type == track->GetClipType())
                track->FindClips(search, found);
}

CDmeTrack* CDmeTrackGroup::FindTrackForClip(const CDmeClip* clip) const {
    for (int i = 0; clip && i < m_Tracks.Count(); ++i)
        if (CDmeTrack* track = m_Tracks.GetElement(i); track && track->GetClipType() == clip->GetClipType())
            if (track->m_Children.Find(clip->GetHandle()) >= 0) return track;
    return nullptr;
}

CDmeClip* CDmeTrackGroup::FindOwnerClip() const {
    CDmeClip* clip = FindReferrer<CDmeClip>(*this, {.attribute = "subClipTrackGroup", .sameFileOnly = true});
    return clip ? clip : FindReferrer<CDmeClip>(*this, {.attribute = "trackGroups", .sameFileOnly = true});
}

CDmeTrack* CDmeTrackGroup::GetFilmTrack() const {
    const CDmeClip* owner = FindOwnerClip();
    // m_nMaxTrackCount decides only while no clip refers to the group.
    const bool isForFilm = owner ? owner->GetSubClipTrackGroup() == this : m_nMaxTrackCount == 1;
    return isForFilm ? m_Tracks.GetElement(0) : nullptr;
}

// Appends without looking for an existing film track, while GetFilmTrack reads only the first
// place. Tracks start collapsed, which would hide the new one from searches with skipHidden.
CDmeTrack* CDmeTrackGroup::CreateFilmTrack() {
    auto* track = g_pDataModel->CreateElement<CDmeTrack>("Film", GetFileId());
    if (!track) return nullptr;
    track->m_nClipType = int32_t(DmeClipType_t::Film);
    track->m_bCollapsed = false;
    m_Tracks.AddToTail(track->GetHandle());
    return track;
}
