// What belongs to a film clip: the animation sets of its scene and its bookmarks, for a while in groups.

#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

// Gives a clip one group per animation set, with the set's name, its bookmarks and the set itself.
// CreateBookmarkSets has to run before FlattenAnimationSetGroups, which removes
// "animationSetGroups", the way to the bookmarks of the groups. Preset groups just lose their
// remap.
void CreateAnimationSetGroups(CDmElement& element) {
    if (IsType(&element, "DmePresetGroup")) {
        if (CDmElement* remap = element.GetValueElement("presetRemap")) DropElement(*remap);
        element.RemoveAttribute("presetRemap");
    }
    // A clip without the array, such as one already grouped, is left as it is; an empty array
    // still leads to an empty "animationSetGroups".
    if (!IsType(&element, "DmeFilmClip") || !ElementArray(&element, "animationSets").IsValid()) return;
    ElementArray groups(&element, "animationSetGroups", true);
    for (CDmElement* animationSet : GetElements(&element, "animationSets")) {
        CDmElement* group = CreateElement(*animationSet, "DmeAnimationSetGroup", animationSet->GetName());
        groups.AddToTail(group->GetHandle());
        // The bookmarks are copied before the attribute is removed from the set below.
        ElementArray(group, "bookmarks", true).CopyArray(animationSet->GetArray<DmElementHandle_t>("bookmarks"));
        ElementArray(group, "animationSets", true).AddToTail(animationSet->GetHandle());
        group->CreateAttribute("children", DmAttributeType_t::ElementArray);
        animationSet->RemoveAttribute("bookmarks");
    }
    element.RemoveAttribute("animationSets");
}

// The groups of a clip with those inside them.
static std::vector<CDmElement*> GetGroups(const CDmElement& clip) {
    std::vector<CDmElement*> groups;
    for (CDmElement* group : GetElements(&clip, "animationSetGroups"))
        for (CDmElement* inner : GetTree(group, "children")) groups.push_back(inner);
    return groups;
}

// Appends a set with the owner's bookmarks to the clip. The owner keeps its own array, so the
// caller has to remove it afterwards. The owner may be the clip itself.
static void MoveBookmarksToSet(CDmElement& clip, CDmElement& owner, const char* name) {
    CDmElement* set = CreateElement(clip, "DmeBookmarkSet", name);
    ElementArray(set, "bookmarks", true).CopyArray(owner.GetArray<DmElementHandle_t>("bookmarks"));
    ElementArray(&clip, "bookmarkSets", true).AddToTail(set->GetHandle());
}

void CreateBookmarkSets(CDmElement& clip) {
    if (!IsType(&clip, "DmeFilmClip")) return;
    clip.SetValue("activeBookmarkSet", 0);
    // This set is made even without bookmarks and comes before those of the groups, so that index
    // 0 above means it when the clip had no sets yet. With two groups of 0 and 3 bookmarks the
    // clip gets two sets: this one and that of the second group.
    MoveBookmarksToSet(clip, clip, "default set");
    clip.RemoveAttribute("bookmarks");
    for (CDmElement* group : GetGroups(clip)) {
        if (!group->GetArray<DmElementHandle_t>("bookmarks").empty())
            MoveBookmarksToSet(clip, *group, group->GetName());
        group->RemoveAttribute("bookmarks");
    }
}

// Lists the sets of nested groups as well, group by group, behind whatever "animationSets" already
// holds.
void FlattenAnimationSetGroups(CDmElement& clip) {
    if (!IsType(&clip, "DmeFilmClip")) return;
    ElementArray animationSets(&clip, "animationSets", true);
    for (const CDmElement* group : GetGroups(clip))
        for (const CDmElement* animationSet : GetElements(group, "animationSets"))
            animationSets.AddToTail(animationSet->GetHandle());
    clip.RemoveAttribute("animationSetGroups");
}

// --- The settings of a session --------------------------------------------------------------------------

template <class T> static void AddDefault(CDmElement& settings, const char* name, const T& value) {
    // An attribute that exists keeps its value, whatever its type. The type of a new one follows
    // from T, so 1.0f and 1 aren't interchangeable in the calls.
    if (!settings.HasAttribute(name)) settings.SetValue(name, value);
}

void MoveSessionSettings(CDmElement& settings) {
    if (std::string_view(settings.GetName()) != "sessionSettings") return;
    settings.RemoveAttribute("manipulatorSettings");
    CDmElement* render = settings.GetValueElement("renderSettings");
    if (!render) return;
    // Both are looked up before RemoveAttributes takes away the attributes that lead to them. The
    // session then holds their handles, or an empty handle for a missing one.
    CDmElement* movie = render->GetValueElement("MovieSettings");
    const CDmElement* poster = render->GetValueElement("PosterSettings");
    settings.SetValue("movieSettings", movie ? movie->GetHandle() : DmElementHandle_t());
    settings.SetValue("posterSettings", poster ? poster->GetHandle() : DmElementHandle_t());
    RemoveAttributes(*render,
                     {"MovieSettings",
                      "PosterSettings",
                      "syncEngineFramerate",
                      "showFocalPlane",
                      "showCameraFrustum",
                      "showViewTargets",
                      "StereoFlip"});
    static constexpr std::pair<const char*, int> kRenderDefaults[] = {{"ambientOcclusionMode", 0},
                                                                      {"showAmbientOcclusion", 0},
                                                                      {"drawGameRenderablesMask", 216},
                                                                      {"drawToolRenderablesMask", 15}};
    for (const auto& [name, value] : kRenderDefaults) AddDefault(*render, name, value);
    AddDefault(*render, "toneMapScale", 1.0f);
    // Without movie settings there is nothing to complete; they aren't created here.
    if (!movie) return;
    RemoveAttributes(*movie,
                     {"shutterSpeed", "framerate", "nLayoffState", "startTime", "endTime", "renderOnlySelectedClips"});
    for (const char* target : {"videoTarget", "audioTarget"}) AddDefault(*movie, target, 2);
    for (const char* option : {"stereoscopic", "stereoSingleFile", "clearDecals"}) AddDefault(*movie, option, false);
    AddDefault(*movie, "width", 1280);
    AddDefault(*movie, "height", 720);
    AddDefault(*movie, "filename", CUtlSymbolLarge());
}
