/*
 * Declares the film clip and its bookmarks as elements with named attributes. A clip refers to
 * bookmark sets and a set to its bookmarks, and changes of time run down that chain: the clip's
 * protected methods call ShiftTimes or ScaleTimes of each set. The track group for clips inside is
 * flagged for notification, and OnAttributeChanged acts on its changes.
 */
#pragma once
// The clip that carries a scene: its camera, map, film clips inside, and bookmarks.

#include "movieobjects/track.h"

// Only declared here, so code that looks inside a camera or an animation set includes its header
// itself, as filmclip.cpp does.
class CDmeAnimationSet;
class CDmeCamera;
class CDmeDag;
class CDmeOperator;

// Its time moves with the clip's contents; its duration changes only when they are scaled.
class CDmeBookmark : public CDmElement {
    FIELDS(CDmeBookmark)
    FIELD(CDmMemberVar<DmeTime_t>, m_Time, {}, .key = "time")
    FIELD(CDmMemberVar<DmeTime_t>, m_Duration, {}, .key = "duration")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Note, {}, .key = "note")
    END_FIELDS
};

// Entries may be null, and both methods skip those.
class CDmeBookmarkSet : public CDmElement {
    FIELDS(CDmeBookmarkSet)
    FIELD(CDmMemberElementArray<CDmeBookmark>, m_Bookmarks, {}, .key = "bookmarks")
    END_FIELDS

    void ShiftTimes(DmeTime_t offset);
    void ScaleTimes(float scale); // and durations
};

// The fades are lengths, not points in time, so they are scaled with the contents but not shifted.
class CDmeFilmClip : public CDmeClip {
    FIELDS(CDmeFilmClip)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MapName, {}, .key = "mapname")
    FIELD(CDmMemberElement<CDmeCamera>, m_Camera, {}, .key = "camera")
    FIELD(CDmMemberElement<CDmeDag>, m_Scene, {}, .key = "scene")
    FIELD(CDmMemberElement<CDmeDag>, m_GlobalState, {}, .key = "globalState")
    FIELD(CDmMemberVar<DmeTime_t>, m_FadeIn, {}, .key = "fadeIn")
    FIELD(CDmMemberVar<DmeTime_t>, m_FadeOut, {}, .key = "fadeOut")
    FIELD(CDmMemberVar<Color>, m_BackgroundColor, Color(64, 64, 64, 255), .key = "backgroundColor")
    FIELD(CDmMemberElement<CDmeFXClip>, m_BackgroundFXClip, {}, .key = "backgroundFXClip")
    FIELD(CDmMemberElementArray<CDmeOperator>, m_Operators, {}, .key = "operators")
    FIELD(CDmMemberElementArray<CDmeAnimationSet>, m_AnimationSets, {}, .key = "animationSets")
    FIELD(CDmMemberElementArray<CDmeBookmarkSet>, m_BookmarkSets, {}, .key = "bookmarkSets")
    FIELD(CDmMemberVar<int32_t>, m_nActiveBookmarkSet, 0, .key = "activeBookmarkSet")
    FIELD(CDmMemberElement<CDmeTrackGroup>, m_SubClipTrackGroup, {}, .key = "subClipTrackGroup",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<float>, m_flVolume, 1, .key = "volume")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ConCommands, {}, .key = "concommands")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ConVars, {}, .key = "convars")
    END_FIELDS

    DmeClipType_t GetClipType() const override { return DmeClipType_t::Film; }
    // Null when the clip has no such group, so callers must check.
    CDmeTrackGroup* GetSubClipTrackGroup() const override { return m_SubClipTrackGroup; }

    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnElementUnserialized() override;

protected:
    void ScaleContentTimes(float scale) override; // also the speed of the scene's particle systems
    void ShiftContentTimes(DmeTime_t offset) override;
};
