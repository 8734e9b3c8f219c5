/*
 * Implements clips: where they lie in time, which clips they hold, and how scale or offset is
 * taken out of a time frame. Tracks are reached through the film track group, if there is one, and
 * then the other groups. Baking rewrites a clip's own content through the virtual
 * ScaleContentTimes and ShiftContentTimes, corrects the time frames of the clips inside, and may
 * then go on into those. A channels clip passes such changes on to its channels.
 */
#include "movieobjects/clip.h"

#include "movieobjects/channel.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/sound.h"
#include "movieobjects/track.h"

#include <cmath>

ELEMENT_CLASS(CDmeTimeFrame, CDmElement)
ELEMENT_CLASS(CDmeClip, CDmElement)
ELEMENT_CLASS(CDmeChannelsClip, CDmeClip)
ELEMENT_CLASS(CDmeSoundClip, CDmeClip)
ELEMENT_CLASS(CDmeFXClip, CDmeClip)

void CDmeTimeFrame::OnAttributeChanged(CDmAttribute* attribute) { NotifyReferringElements(GetHandle(), attribute); }

DmeTime_t CDmeClip::GetStartTime() const {
    const CDmeTimeFrame* frame = m_TimeFrame;
    return frame ? frame->m_Start.Get() : DmeTime_t();
}

DmeTime_t CDmeClip::GetEndTime() const {
    const CDmeTimeFrame* frame = m_TimeFrame;
    return frame ? frame->m_Start + frame->m_Duration : DmeTime_t();
}

// --- Clips inside ---------------------------------------------------------------------------------------

CDmeTrack* CDmeClip::GetFilmTrack() const {
    const CDmeTrackGroup* group = GetSubClipTrackGroup();
    return group ? group->GetFilmTrack() : nullptr;
}

CUtlVector<CDmeTrackGroup*> CDmeClip::GetAllTrackGroups() const {
    CUtlVector<CDmeTrackGroup*> groups;
    if (CDmeTrackGroup* group = GetSubClipTrackGroup()) groups.push_back(group);
    for (int i = 0; i < m_TrackGroups.Count(); ++i)
        if (CDmeTrackGroup* group = m_TrackGroups.GetElement(i)) groups.push_back(group);
    return groups;
}

CDmeClip::Place CDmeClip::FindTrackForSubClip(const CDmeClip* clip) const {
    for (CDmeTrackGroup* group : GetAllTrackGroups())
        if (CDmeTrack* track = group->FindTrackForClip(clip)) return {group, track};
    return {};
}

void CDmeClip::FindSubClips(const DmeClipSearch_t& search, CUtlVector<CDmeClip*>& found) const {
    for (const CDmeTrackGroup* group : GetAllTrackGroups()) {
        // Film clips are sought only in the film track group and other types only in the other
        // groups; a search without a type goes through both.
        const bool isForFilm = group == GetSubClipTrackGroup();
        if (search.type == DmeClipType_t::None || isForFilm == (search.type == DmeClipType_t::Film))
            group->FindClips(search, found);
    }
}

CUtlVector<CDmeClip*> CDmeClip::GetSubClips() const {
    CUtlVector<CDmeClip*> clips;
    for (const CDmeTrackGroup* group : GetAllTrackGroups())
        for (int i = 0; i < group->m_Tracks.Count(); ++i) {
            const CDmeTrack* track = group->m_Tracks.GetElement(i);
            for (int j = 0; track && j < track->m_Children.Count(); ++j)
                if (CDmeClip* clip = track->m_Children.GetElement(j)) clips.push_back(clip);
        }
    return clips;
}

// --- Changing the time frame ----------------------------------------------------------------------------

void CDmeClip::BakeTimeScale(bool recursive) {
    const CTurn turn(m_bIsInTurn); // a clip may be inside itself
    CDmeTimeFrame* frame = m_TimeFrame;
    const float scale = frame ? frame->m_flScale.Get() : 0;
    // A missing time frame was given scale 0 above, so this test also ensures that frame isn't
    // null below.
    if (!turn || scale == 0 || !std::isfinite(scale)) return;
    frame->m_flScale = 1;
    // Inner time was (t - start + offset) · scale and loses its factor, so the content is divided
    // by it.
    ScaleContentTimes(1 / scale);
    for (CDmeClip* clip : GetSubClips()) {
        if (CDmeTimeFrame* inner = clip->m_TimeFrame) {
            // Dividing the times and multiplying the scale cancel out for what is inside. With a
            // scale of 2, an inner clip with start 1000, duration 400 and scale 1 gets 500, 200
            // and 2.
            inner->m_Start = inner->m_Start / scale;
            inner->m_Duration = std::max(inner->m_Duration / scale, DmeTime_t());
            inner->m_Offset = inner->m_Offset / scale;
            inner->m_flScale = inner->m_flScale * scale;
        }
        // This comes after the inner scale has taken over this clip's factor, so that both are
        // baked together.
        if (recursive) clip->BakeTimeScale(true);
    }
}

void CDmeClip::SetTimeOffsetKeepingSubClips(DmeTime_t offset) {
    CDmeTimeFrame* frame = m_TimeFrame;
    if (!frame) return;
    // The change of offset, measured in inner time. Going from offset 300 to 0 at scale 2 makes it
    // 600, so a clip inside that started at 1000 starts at 400.
    const DmeTime_t earlier = (frame->m_Offset - offset) * frame->m_flScale;
    frame->m_Offset = offset;
    for (const CDmeClip* clip : GetSubClips())
        if (CDmeTimeFrame* inner = clip->m_TimeFrame) inner->m_Start = inner->m_Start - earlier;
}

void CDmeClip::BakeTimeOffset(bool recursive) {
    const CTurn turn(m_bIsInTurn);
    if (!turn) return;
    // The content shifts by the same amount as the clips inside, and has to do so before the next
    // call sets the offset to 0.
    if (const CDmeTimeFrame* frame = m_TimeFrame) ShiftContentTimes(DmeTime_t() - frame->m_Offset * frame->m_flScale);
    SetTimeOffsetKeepingSubClips({});
    if (!recursive) return;
    // Reached even without a time frame, so clips further inside are still baked.
    for (CDmeClip* clip : GetSubClips()) clip->BakeTimeOffset(true);
}

void CDmeChannelsClip::ScaleContentTimes(float scale) {
    // One collection serves all channels of the clip, so each log is given what the earlier ones
    // put there.
    CDmeLog::MovedCurveInfos moved;
    for (int i = 0; i < m_Channels.Count(); ++i)
        if (CDmeChannel* channel = m_Channels.GetElement(i)) channel->ScaleSampleTimes(scale, &moved);
}

void CDmeChannelsClip::ShiftContentTimes(DmeTime_t offset) {
    CDmeLog::MovedCurveInfos moved;
    for (int i = 0; i < m_Channels.Count(); ++i)
        if (CDmeChannel* channel = m_Channels.GetElement(i)) channel->ShiftSampleTimes(offset, &moved);
}
