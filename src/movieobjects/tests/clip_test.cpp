/*
 * Checks how clips find the clips inside them and how a clip's time scale and offset can be moved
 * into its contents without changing what is seen or heard. Clips hang in tracks, tracks in groups
 * and groups in a parent clip, and the fixture builds this chain. Baking resets the parent's scale
 * or offset and adjusts starts, durations, offsets, bookmarks, fades and logs instead. Times are
 * whole ticks, so rounding is part of what is expected.
 */
#include "movieobjects/animationset.h"
#include "movieobjects/channel.h"
#include "movieobjects/dag.h"
#include "movieobjects/filmclip.h"
#include "movieobjects_test.h"

class ClipTest : public MovieObjectsTest {
protected:
    CDmeTrackGroup* AddGroup(CDmeClip* parent) {
        auto* group = Create<CDmeTrackGroup>();
        parent->m_TrackGroups.AddToTail(group->GetHandle());
        return group;
    }
    // Puts each clip on a track of its own, whose type is taken from the clip, so that track and
    // clip agree when a search filters by type. Start and duration are in ticks.
    template <class Class = CDmeSoundClip> Class* AddClip(CDmeTrackGroup* group, int start, int duration) {
        auto* clip = Create<Class>();
        clip->m_TimeFrame->m_Start = DmeTime_t{start};
        clip->m_TimeFrame->m_Duration = DmeTime_t{duration};
        auto* track = Create<CDmeTrack>();
        track->m_nClipType = int32_t(clip->GetClipType());
        track->m_Children.AddToTail(clip->GetHandle());
        group->m_Tracks.AddToTail(track->GetHandle());
        return clip;
    }
};

TEST_F(ClipTest, SearchesKnowWhereClipsBeginAndEnd) {
    auto* parent = Create<CDmeClip>();
    CDmeTrackGroup* group = AddGroup(parent);
    CDmeClip* clip = AddClip(group, 100, 100);
    CDmeTrack* track = group->m_Tracks.GetElement(0);
    EXPECT_EQ(parent->FindTrackForSubClip(clip).track, track);
    const auto isFound = [&](DmeClipSearch_t search) {
        CUtlVector<CDmeClip*> found;
        parent->FindSubClips(search, found);
        return found.HasElement(clip);
    };
    using Search = DmeClipSearch_t;
    struct Case {
        Search::Rule rule;
        int start, end;
        bool isFound;
    };
    // The clip lasts from 100 up to 200. AtTime counts the first tick but not the end, so 199
    // finds it and 200 doesn't. Intersecting does count a range that begins at the end, 200, but
    // not one that stops at the start, 100. Within needs the whole clip inside, and a range equal
    // to the clip is enough.
    for (const Case& c : {Case{Search::AtTime, 100, 0, true},
                          Case{Search::AtTime, 199, 0, true},
                          Case{Search::AtTime, 200, 0, false},
                          Case{Search::Intersecting, 200, 300, true},
                          Case{Search::Intersecting, 0, 100, false},
                          Case{Search::Within, 100, 200, true},
                          Case{Search::Within, 101, 200, false}})
        EXPECT_EQ(isFound({.rule = c.rule, .start = {c.start}, .end = {c.end}}), c.isFound) << c.rule << c.start;

    // Tick 150 is in the middle of the clip, so the filters alone decide the result.
    const auto isFoundWith = [&](DmeClipType_t type, bool skipMuted, bool skipHidden) {
        return isFound({Search::AtTime, {150}, {}, type, skipMuted, skipHidden});
    };
    EXPECT_TRUE(isFoundWith(DmeClipType_t::Sound, true, false));
    EXPECT_FALSE(isFoundWith(DmeClipType_t::FX, false, false));
    EXPECT_FALSE(isFoundWith(DmeClipType_t::Film, false, false));
    EXPECT_FALSE(isFoundWith(DmeClipType_t::None, false, true)) << "groups and tracks begin closed";
    group->m_bMinimized = false;
    track->m_bCollapsed = false;
    EXPECT_TRUE(isFoundWith(DmeClipType_t::None, false, true));
    auto* other = Create<CDmeTrack>();
    // A solo track of the same type makes the other tracks count as muted. The table is static and
    // shared by all clips, so the entry has to be cleared again or later searches would still obey
    // it.
    CDmeTrack::s_SoloTracks[int(DmeClipType_t::Sound)] = other->GetHandle();
    EXPECT_FALSE(isFoundWith(DmeClipType_t::None, true, false));
    CDmeTrack::s_SoloTracks[int(DmeClipType_t::Sound)] = {};
    // Muting hides a clip only from searches that ask to skip what is muted.
    clip->m_bMute = true;
    EXPECT_FALSE(isFoundWith(DmeClipType_t::None, true, false));
    EXPECT_TRUE(isFoundWith(DmeClipType_t::None, false, false));
}

TEST_F(ClipTest, BakedScaleMovesToWhatIsInside) {
    auto* parent = Create<CDmeClip>();
    CDmeTrackGroup* group = AddGroup(parent);
    CDmeTimeFrame* inner = AddClip(group, 10000, 5001)->m_TimeFrame;
    inner->m_Offset = DmeTime_t{3};
    parent->m_TimeFrame->m_flScale = 2;
    // Starts, durations and offsets are divided by the parent's scale of 2 and halves are rounded
    // up: 10000 becomes 5000, 5001 becomes 2501 and 3 becomes 2. The scale itself is multiplied
    // into the inner clip, 1 * 2 = 2.
    parent->BakeTimeScale(false);
    EXPECT_EQ(parent->m_TimeFrame->m_flScale, 1);
    EXPECT_EQ(inner->m_Start->m_nTicks, 5000);
    EXPECT_EQ(inner->m_Duration->m_nTicks, 2501);
    EXPECT_EQ(inner->m_Offset->m_nTicks, 2);
    EXPECT_EQ(inner->m_flScale, 2);

    // Times can't be divided by a scale of 0, so baking must leave the contents as they are.
    parent->m_TimeFrame->m_flScale = 0;
    parent->BakeTimeScale(true);
    EXPECT_EQ(inner->m_Start->m_nTicks, 5000);
    // The clip is now its own descendant. There is nothing to compare after the last call: a
    // recursive bake passes if it comes to an end.
    group->m_Tracks.GetElement(0)->m_Children.AddToTail(parent->GetHandle()); // inside itself
    parent->m_TimeFrame->m_flScale = 2;
    parent->BakeTimeScale(true);
}

TEST_F(ClipTest, BakedOffsetMovesWhatIsInside) {
    auto* parent = Create<CDmeClip>();
    CDmeSoundClip* sound = AddClip(AddGroup(parent), 1000, 10);
    parent->m_TimeFrame->m_Offset = DmeTime_t{100};
    parent->m_TimeFrame->m_flScale = 0.5f;
    sound->m_TimeFrame->m_Offset = DmeTime_t{7};
    // The offset counts in the parent's time, so it is scaled before it is taken from the start:
    // 1000 - 100 * 0.5 = 950. Only the start moves; the sound's own offset stays 7.
    parent->BakeTimeOffset(true);
    EXPECT_EQ(sound->GetStartTime().m_nTicks, 950);
    EXPECT_EQ(parent->m_TimeFrame->m_Offset->m_nTicks, 0);
    EXPECT_EQ(sound->m_TimeFrame->m_Offset->m_nTicks, 7) << "where the sound begins";
    // Works the other way round: the offset grows from 0 to 100, and the start moves by 100 * 0.5
    // back to 1000.
    parent->SetTimeOffsetKeepingSubClips(DmeTime_t{100});
    EXPECT_EQ(sound->GetStartTime().m_nTicks, 1000);
}

// At half speed, a voice begins one second into its wave.
TEST_F(ClipTest, SoundsGoOnPlayingTheSame) {
    // The contents have nothing further inside, so both ways of baking must agree.
    for (const bool recursive : {false, true}) {
        auto* shot = Create<CDmeClip>();
        shot->m_TimeFrame->m_flScale = 0.5f;
        CDmeTimeFrame* voice = AddClip(AddGroup(shot), 10000, 20000)->m_TimeFrame;
        voice->m_Offset = DmeTime_t{10000};
        shot->BakeTimeScale(recursive);
        EXPECT_EQ(voice->m_Start->m_nTicks, 20000);
        // What counts is the place in the wave, offset times scale. The voice now has the scale
        // 0.5, so its offset has to double to 20000 for the product to stay 10000.
        EXPECT_EQ((voice->m_Offset * voice->m_flScale).m_nTicks, 10000);
        EXPECT_EQ(voice->m_flScale, 0.5f);
    }
}

// Two channels whose curves share where they end.
TEST_F(ClipTest, TheEndOfCurvesMovesAlong) {
    auto* clip = Create<CDmeChannelsClip>();
    clip->m_TimeFrame->m_flScale = 0.5f;
    CDmeFloatCurveInfo* info = nullptr;
    for (int i = 0; i < 2; ++i) {
        auto* channel = Create<CDmeChannel>();
        CDmeLog* log = CreateLogForAttributeType(DmAttributeType_t::Float, m_File);
        channel->m_Log = log;
        // The first log makes the info and the second takes over the same element, so both
        // channels lead to it.
        if (info) log->SetCurveInfo(info);
        info = ElementCast<CDmeFloatCurveInfo>(log->GetOrCreateCurveInfo());
        clip->m_Channels.AddToTail(channel->GetHandle());
    }
    info->m_RightEdgeTime = DmeTime_t{40000};
    clip->BakeTimeScale(false);
    // 40000 / 0.5 = 80000. Scaling the shared info once for each channel would give 160000.
    EXPECT_EQ(info->m_RightEdgeTime->m_nTicks, 80000);
}

TEST_F(ClipTest, FilmClipsTakeTheirOwnTimesAlong) {
    auto* film = Create<CDmeFilmClip>();
    film->m_FadeIn = DmeTime_t{50};
    auto* bookmarks = Create<CDmeBookmarkSet>();
    auto* bookmark = Create<CDmeBookmark>();
    bookmark->m_Time = DmeTime_t{1000};
    bookmark->m_Duration = DmeTime_t{300};
    bookmarks->m_Bookmarks.AddToTail(bookmark->GetHandle());
    film->m_BookmarkSets.AddToTail(bookmarks->GetHandle());

    // A particle system, whose class only the game has, with a channel for its speed.
    film->m_Scene = Create<CDmeDag>();
    // Made by the name of its type, since there is no class to create it with; the element is used
    // through the plain base class and its attributes.
    CDmElement* particles =
        g_pDataModel->GetElement(g_pDataModel->CreateElement("DmeGameParticleSystem", "smoke", m_File));
    particles->SetValue("simulationTimeScale", 1.0f);
    CUtlVector<DmElementHandle_t> children{particles->GetHandle()};
    film->m_Scene->m_Children.SwapArray(children); // as documents are read
    auto* channel = Create<CDmeChannel>();
    channel->SetOutput(particles, "simulationTimeScale");
    auto* speed = ElementCast<CDmeFloatLog>(CreateLogForAttributeType(DmAttributeType_t::Float, m_File));
    channel->m_Log = speed;
    // A single key gives the speed 3 at all times, which makes the change of the values easy to
    // see.
    ElementCast<CDmeFloatLogLayer>(speed->GetTopLayer())->AppendKey({0}, 3);

    film->m_TimeFrame->m_flScale = 0.5f;
    // Times are divided by 0.5 and so double, while the speed of the particles is multiplied by
    // it: 3 * 0.5 = 1.5. The logs of the scene therefore need their values changed, not only the
    // times of their keys.
    film->BakeTimeScale(false);
    EXPECT_EQ(bookmark->m_Time->m_nTicks, 2000);
    EXPECT_EQ(bookmark->m_Duration->m_nTicks, 600);
    EXPECT_EQ(film->m_FadeIn->m_nTicks, 100);
    EXPECT_FLOAT_EQ(speed->GetValue({0}), 1.5f);
    // The scale is 1 after the bake above, so the offset counts in full: 2000 - 20 = 1980.
    film->m_TimeFrame->m_Offset = DmeTime_t{20};
    film->BakeTimeOffset(false);
    EXPECT_EQ(bookmark->m_Time->m_nTicks, 1980);
}

TEST_F(ClipTest, FilmClipsInsideHaveATrackOfTheirOwn) {
    auto* film = Create<CDmeFilmClip>();
    film->m_SubClipTrackGroup = Create<CDmeTrackGroup>();
    EXPECT_FALSE(film->GetFilmTrack());
    // Finishing the read is what adds the missing track, so before this pair of calls the group
    // has none.
    film->BeginUnserialization(); // as if a document had brought the empty group
    film->FinishUnserialization();
    ASSERT_TRUE(film->GetFilmTrack());
    EXPECT_STREQ(film->GetFilmTrack()->GetName(), "Film");
    EXPECT_FALSE(film->GetFilmTrack()->m_bCollapsed);

    auto* shot = Create<CDmeFilmClip>();
    shot->m_TimeFrame->m_Duration = DmeTime_t{10};
    film->GetFilmTrack()->m_Children.AddToTail(shot->GetHandle());
    // A film clip in an ordinary group, outside the film track. A search for the type Film doesn't
    // see it, but one without a type does.
    CDmeClip* misplaced = AddClip<CDmeFilmClip>(AddGroup(film), 0, 10);
    CUtlVector<CDmeClip*> found;
    film->FindSubClips({.rule = DmeClipSearch_t::AtTime, .start = {0}, .end = {}, .type = DmeClipType_t::Film}, found);
    EXPECT_EQ(found, (CUtlVector<CDmeClip*>{shot}));
    film->FindSubClips({.rule = DmeClipSearch_t::AtTime, .start = {0}, .end = {}}, found);
    // Searches append to the list and don't clear it: the first shot is left from the search
    // before, and the second search adds the shot and the misplaced clip.
    EXPECT_EQ(found, (CUtlVector<CDmeClip*>{shot, shot, misplaced}));
}

TEST_F(ClipTest, ControlsAreFoundByName) {
    auto* set = Create<CDmeAnimationSet>();
    EXPECT_TRUE(set->m_RootControlGroup);
    CDmElement *jaw = Create<CDmElement>("Jaw"), *second = Create<CDmElement>("jaw");
    // Both names are the same when case is ignored. The first in the list wins, and the second
    // takes its place once the first is removed, so a lookup must follow changes to the list.
    for (const CDmElement* control : {jaw, second}) set->m_Controls.AddToTail(control->GetHandle());
    EXPECT_EQ(set->FindControl("JAW"), jaw);
    set->m_Controls.Remove(0);
    EXPECT_EQ(set->FindControl("JAW"), second);
}
