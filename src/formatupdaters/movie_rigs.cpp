// Which controls of a character are shown together: display sets once, then the groups of its rig.

#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

// --- Display sets ---------------------------------------------------------------------------------------

void MoveDisplaySetsToAnimationSets(CDmElement& group) {
    if (!IsType(&group, "DmeAnimationSetGroup")) return;
    // A display set does not know its users, so they are found backwards: from the set to the
    // controls that name it, and from those to the animation sets that list them.
    for (CDmElement* displaySet : GetElements(&group, "displaySets")) {
        std::vector<CDmElement*> animationSets; // that use it
        for (const CDmElement* control : GetReferrers(*displaySet, "displaySet"))
            for (CDmElement* owner : GetReferrers(*control, "controls"))
                if (IsType(owner, "DmeAnimationSet") && std::ranges::find(animationSets, owner) == animationSets.end())
                    animationSets.push_back(owner);
        // A display set that no control uses gets into no animation set.
        for (CDmElement* animationSet : animationSets) {
            const CDmElement* own = displaySet;
            // The first user keeps the original. With three users, the second and the third get a
            // copy, and their controls are pointed at it, so that no control names a display set
            // of another animation set.
            if (animationSet != animationSets[0]) { // each has one of its own
                own = displaySet->Copy(DmTraversalDepth_t::MustFollow);
                for (CDmElement* control : GetElements(animationSet, "controls"))
                    if (control->GetValueElement("displaySet") == displaySet)
                        control->SetValue("displaySet", own->GetHandle());
            }
            ElementArray(animationSet, "displaySets", true).AddToTail(own->GetHandle());
        }
    }
    // This comes last because the loop above reads the list.
    group.RemoveAttribute("displaySets");
}

// --- Groups of a rig ------------------------------------------------------------------------------------

// The first below the group whose name is that one, in any case.
static CDmElement* FindGroupBelow(CDmElement& group, const char* name) {
    // The tree includes the group it starts from, which must not be found as its own descendant.
    for (CDmElement* other : GetTree(&group, "children"))
        if (other != &group && K_stricmp_fast(other->GetName(), name) == 0) return other;
    return nullptr;
}

static CDmElement* FindOrCreateGroup(CDmElement& root, const char* name) {
    // An existing group is returned from whatever depth it has, while a new one goes right below
    // the root. Callers that need it at the top have to move it.
    if (CDmElement* group = FindGroupBelow(root, name)) return group;
    CDmElement* group = CreateElement(root, "DmeControlGroup", name);
    ElementArray(&root, "children").AddToTail(group->GetHandle());
    return group;
}

static void MoveGroup(const CDmElement& group, CDmElement& newParent) {
    const std::vector<CDmElement*> parents = GetReferrers(group, "children");
    CDmElement* oldParent = parents.empty() ? nullptr : parents[0];
    ElementArray children(&newParent, "children", true);
    // Both checks come before any change, so a group is not taken from its old parent when the new
    // one cannot hold it.
    if (oldParent == &newParent || !children.IsValid()) return;
    // Added first and removed second, so the group is in at least one list at all times.
    children.AddToTail(group.GetHandle());
    RemoveFromArray(oldParent, "children", group.GetHandle());
}

static void DropControlsWithoutChannels(CDmElement& animationSet) {
    for (const CDmElement* control : GetElements(&animationSet, "controls")) {
        if (!IsType(control, "DmeTransformControl")) continue;
        // One of the two channels is enough to keep the control.
        if (control->GetValueElement("positionChannel") || control->GetValueElement("orientationChannel")) continue;
        RemoveFromArray(&animationSet, "controls", control->GetHandle());
        // Control groups list their controls under the same attribute name, so the control has to
        // leave those lists too.
        for (CDmElement* owner : GetReferrers(*control, "controls"))
            RemoveFromArray(owner, "controls", control->GetHandle());
    }
}

// Moves those of the group's controls that the rig drives.
static void MoveRigControls(const CDmElement& rigElements, CDmElement& root, CDmElement* group, const char* rigGroup,
                            bool transformsOnly) {
    // The controls are collected first and moved later, so the test sees the group as it was and
    // the order among them is kept.
    std::vector<DmElementHandle_t> moved;
    for (const CDmElement* control : GetElements(group, "controls")) {
        if (transformsOnly && !IsType(control, "DmeTransformControl")) continue;
        // The rig drives a control when its element list contains it, which is again looked up
        // from the control.
        const std::vector<CDmElement*> lists = GetReferrers(*control, "elementList");
        if (std::ranges::find(lists, &rigElements) != lists.end()) moved.push_back(control->GetHandle());
    }
    // Leaving here keeps a rig group from being created for nothing.
    if (moved.empty()) return;
    CDmElement* target = FindOrCreateGroup(root, rigGroup);
    ElementArray targetControls(target, "controls", true);
    // The target can be the very group the controls come from; appending and then removing them
    // there would be pointless.
    if (target == group || !targetControls.IsValid()) return;
    for (const DmElementHandle_t control : moved) {
        targetControls.AddToTail(control);
        RemoveFromArray(group, "controls", control);
    }
}

static bool IsEmptyGroup(CDmElement* group) {
    // The whole subtree counts: a group with empty subgroups is empty, while one control at any
    // depth keeps it.
    return std::ranges::all_of(GetTree(group, "children"), [](const CDmElement* part) {
        return part->GetArray<DmElementHandle_t>("controls").empty();
    });
}

static void SortRigControls(CDmElement& rigElements) {
    // Transform controls that the rig drives go from the first group to the second.
    static constexpr struct {
        const char *group, *rigGroup;
    } kRigGroups[] = {{"Body", "RigBody"}, {"Arms", "RigArms"}, {"Legs", "RigLegs"}, {"Root", "RigRoot"}};
    // The flag says whether controls of the hidden group can still be snapped to.
    static constexpr struct {
        const char* group;
        bool isSnappable;
    } kHiddenGroups[] = {
        {"Arms", true},
        {"Legs", true},
        {"Body", true},
        {"Root", true},
        {"Other", true},
        {"Unknown", true},
        {"Attachments", true},
        {"RigHelpers", false},
        {"RigConstraints", false},
    };
    static constexpr struct {
        const char *oldName, *newName;
    } kFingers[] = {{"Fingers_R", "RightFingers"}, {"Fingers_L", "LeftFingers"}};

    CDmElement* animationSet = rigElements.GetValueElement("animationSet");
    if (!IsType(animationSet, "DmeAnimationSet")) return;
    // This comes before the sorting, so that controls without channels do not bring rig groups
    // into being.
    DropControlsWithoutChannels(*animationSet);
    CDmElement* root = animationSet->GetValueElement("rootControlGroup");
    if (!root) return;

    // Controls that lie directly in the root group move whatever their type. From the body groups
    // below only transform controls move, and the others stay to be hidden with their group.
    MoveRigControls(rigElements, *root, root, "RigHelpers", false);
    for (const auto& [group, rigGroup] : kRigGroups)
        MoveRigControls(rigElements, *root, FindGroupBelow(*root, group), rigGroup, true);

    if (CDmElement* arms = FindGroupBelow(*root, "Arms")) {
        CDmElement* fingers = FindOrCreateGroup(*root, "Fingers");
        // An existing "Fingers" group may lie deeper, even below "Arms", which is hidden further
        // down. At the top it stays visible.
        MoveGroup(*fingers, *root);
        for (const auto& [oldName, newName] : kFingers)
            for (CDmElement* hand : GetElements(arms, "children")) {
                if (K_stricmp_fast(hand->GetName(), oldName) != 0) continue;
                hand->SetName(newName);
                // "Fingers_R" below "Arms" thus becomes "RightFingers" below "Fingers" before
                // "Arms" is hidden.
                MoveGroup(*hand, *fingers);
                // Only the first group of that name moves.
                break;
            }
    }
    // Hiding has to follow the moves, since what the rig took over is no longer in these groups by
    // now.
    for (const auto& [name, isSnappable] : kHiddenGroups)
        if (CDmElement* group = FindGroupBelow(*root, name)) {
            group->SetValue("visible", false);
            group->SetValue("snappable", isSnappable);
        }
    // The rig elements list these names whether or not the groups were found above.
    CDmArrayRef<CUtlSymbolLarge> hiddenGroups(&rigElements, "hiddenGroups", true);
    for (const char* name : {"Body", "Arms", "Legs", "Root", "Other", "Unknown"})
        hiddenGroups.AddToTail(g_pDataModel->GetSymbol(name));

    for (CDmElement* group : GetElements(root, "children")) {
        group->SetValue("groupColor", Color{0, 128, 255, 255});
        group->SetValue("controlColor", Color{200, 200, 200, 255});
        // Emptiness can be judged only after all moves: a "Body" group whose controls all went to
        // "RigBody" leaves the root here.
        if (IsEmptyGroup(group)) RemoveFromArray(root, "children", group->GetHandle());
    }
}

void ReplaceDisplaySetsWithRigGroups(CDmElement& element) {
    // The step meets elements of all types, and each one gives up its own end of the links to
    // display sets: the set itself, the list of an animation set, the list of a rig, and the
    // reference that a control holds.
    if (IsType(&element, "DmeControlDisplaySet")) {
        DropElement(element);
    } else if (IsType(&element, "DmeAnimationSet")) {
        element.RemoveAttribute("displaySets");
    } else if (IsType(&element, "DmeRig")) {
        // The old attribute marks a rig that still has to be sorted. It is removed afterwards, so
        // a second run does not sort again.
        if (element.HasAttribute("displaySetElements"))
            for (CDmElement* rigElements : GetElements(&element, "animSetList")) SortRigControls(*rigElements);
        element.RemoveAttribute("displaySetElements");
    } else {
        element.RemoveAttribute("displaySet");
    }
}
