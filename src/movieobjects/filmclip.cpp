/*
 * Keeps what a film clip contains in step when its time is scaled or shifted, and looks after the
 * track group for the clips inside. Bookmarks follow both kinds of change; fades and particle
 * speeds follow only scaling. The group's limit of one track is set when the group changes and
 * again after loading, when an empty group also gets its film track.
 */
#include "movieobjects/filmclip.h"

#include "movieobjects/animationset.h"
#include "movieobjects/camera.h"
#include "movieobjects/channel.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/expressionoperator.h"

#include <unordered_set>

ELEMENT_CLASS(CDmeBookmark, CDmElement)
ELEMENT_CLASS(CDmeBookmarkSet, CDmElement)
ELEMENT_CLASS(CDmeFilmClip, CDmeClip)

// --- Bookmarks ------------------------------------------------------------------------------------------

void CDmeBookmarkSet::ShiftTimes(DmeTime_t offset) {
    // Durations stay, since a shift moves the beginning and the end alike.
    for (int i = 0; i < m_Bookmarks.Count(); ++i)
        if (CDmeBookmark* bookmark = m_Bookmarks.GetElement(i)) bookmark->m_Time = bookmark->m_Time + offset;
}

void CDmeBookmarkSet::ScaleTimes(float scale) {
    for (int i = 0; i < m_Bookmarks.Count(); ++i)
        if (CDmeBookmark* bookmark = m_Bookmarks.GetElement(i)) {
            bookmark->m_Time = bookmark->m_Time * scale;
            bookmark->m_Duration = bookmark->m_Duration * scale;
        }
}

// --- Times ----------------------------------------------------------------------------------------------

// A particle system runs at the speed that a channel writes, perhaps by way of an expression.
static CDmeChannel* FindSpeedChannel(const CDmElement& particleSystem) {
    CDmeChannel* channel = FindChannelForAttribute(particleSystem.GetAttribute("simulationTimeScale"), CHANNEL_WRITES);
    if (!channel) return nullptr;
    const auto* expression = ElementCast<CDmeExpressionOperator>(channel->m_FromElement);
    // Behind an expression, the samples to scale are those of the channel that writes its "value".
    // Only one expression is followed.
    return expression ? FindChannelForAttribute(expression->GetAttribute("value"), CHANNEL_WRITES) : channel;
}

// Nodes of a scene may be of classes that only the game knows, so they are found by their attributes.
static void ScaleParticleSpeeds(CDmElement* scene, float scale) {
    // The list grows while the loop walks it, so the whole scene is covered without recursion. A
    // null scene ends the loop at once.
    CUtlVector<CDmElement*> nodes{scene};
    // Each node is taken once, even with several parents or in a circle. Null counts as visited,
    // so children without an element are never added.
    std::unordered_set<const CDmElement*> visited{scene, nullptr};
    for (int i = 0; i < nodes.Count() && nodes[i]; ++i) {
        if (std::string_view(nodes[i]->GetTypeString()) == "DmeGameParticleSystem")
            if (CDmeChannel* channel = FindSpeedChannel(*nodes[i])) channel->ScaleSampleValues(0, scale);
        for (const DmElementHandle_t child : nodes[i]->GetArray<DmElementHandle_t>("children"))
            if (CDmElement* node = g_pDataModel->GetElement(child); visited.insert(node).second) nodes.push_back(node);
    }
}

void CDmeFilmClip::ScaleContentTimes(float scale) {
    for (int i = 0; i < m_BookmarkSets.Count(); ++i)
        if (CDmeBookmarkSet* bookmarks = m_BookmarkSets.GetElement(i)) bookmarks->ScaleTimes(scale);
    m_FadeIn = m_FadeIn * scale;
    m_FadeOut = m_FadeOut * scale;
    // Speed goes the other way from length: at scale 2 a fade of 1 second lasts 2, and particles
    // run at half speed.
    ScaleParticleSpeeds(m_Scene, 1 / scale);
}

void CDmeFilmClip::ShiftContentTimes(DmeTime_t offset) {
    for (int i = 0; i < m_BookmarkSets.Count(); ++i)
        if (CDmeBookmarkSet* bookmarks = m_BookmarkSets.GetElement(i)) bookmarks->ShiftTimes(offset);
}

// --- The group for film clips inside --------------------------------------------------------------------

void CDmeFilmClip::OnAttributeChanged(CDmAttribute* attribute) {
    if (attribute == m_SubClipTrackGroup.GetAttribute()) {
        if (CDmeTrackGroup* group = m_SubClipTrackGroup) group->m_nMaxTrackCount = 1;
    } else if (attribute->GetOwner() == m_TimeFrame) {
        // The time frame is an element of its own, so its changes are passed on to those who refer
        // to the clip.
        NotifyReferringElements(GetHandle(), attribute);
    }
}

void CDmeFilmClip::OnElementUnserialized() {
    CDmeTrackGroup* group = m_SubClipTrackGroup;
    if (!group) return;
    group->m_nMaxTrackCount = 1;
    // Only an empty group gets a track; loaded tracks stay as they are.
    if (group->m_Tracks.IsEmpty()) group->CreateFilmTrack();
}
