// Controls that place something: a position and an orientation, each with a channel of its own. For a while they were
// two controls, "arm - pos" and "arm - rot".

#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

#include <map>
#include <unordered_set>

// --- Splitting ------------------------------------------------------------------------------------------

namespace {

// What differs between the two halves of a control: the ending of its name and the attributes that
// hold its value and its channel. Splitting and merging both read these, so they agree on the
// names.
struct Half {
    const char *suffix, *value, *channel;
};
constexpr Half kPosition{"pos", "valuePosition", "position"};
constexpr Half kOrientation{"rot", "valueOrientation", "orientation"};

// Makes one half from a whole control, which is itself left unchanged. For the base "arm" and
// kPosition the new element is called "arm - pos".
CDmElement* CreateHalf(const CDmElement& animationSet, const CDmElement& control, const std::string& base,
                       const Half& half) {
    // Compares addresses, so callers must pass kPosition or kOrientation itself; a copy of
    // kPosition would count as an orientation.
    const bool isPosition = &half == &kPosition;
    CDmElement* part = CreateElement(animationSet, "DmElement", base + " - " + half.suffix);
    // RetypeTransformControls later recognises the halves by this flag.
    part->SetValue("transform", true);
    part->SetValue("isPosition", isPosition);
    part->SetValue("isOrientation", !isPosition);
    // MergeTransformPair finds the two halves of a control again by this name.
    part->SetValue("baseName", base.c_str());
    if (isPosition)
        part->SetValue(half.value, control.GetValue<Vector>(half.value));
    else
        part->SetValue(half.value, control.GetValue<QuaternionStorage>(half.value));
    // Without a channel the half gets no channel attribute at all. Otherwise the link is set both
    // ways, since the channel has to name the half as its source instead of the whole control.
    if (CDmElement* channel = control.GetValueElement(half.channel)) {
        part->SetValue(half.channel, channel->GetHandle());
        channel->SetValue("fromElement", part->GetHandle());
    }
    return part;
}

CDmElement* AddItem(const CDmElement& animationSet, CDmElement& group, TextView name) {
    CDmElement* item = CreateElement(animationSet, "DmElement", name);
    item->SetValue("isGroup", false);
    ElementArray(&group, "controls", true).AddToTail(item->GetHandle());
    return item;
}

} // namespace

// Works in two passes. The first brings every selection group to the same form, with items instead
// of a list of names; the second looks up the control behind each item and, if it is a transform,
// puts two halves in its place.
void SplitTransformControls(CDmElement& animationSet) {
    ElementArray controls(&animationSet, "controls");
    if (!IsType(&animationSet, "DmeAnimationSet") || !controls.IsValid()) return;
    const std::vector<CDmElement*> groups = GetElements(&animationSet, "selectionGroups");
    for (CDmElement* group : groups) {
        if (group->HasAttribute("selectedControls", DmAttributeType_t::StringArray)) {
            // The names have to become items before their list is removed, as nothing else keeps
            // them.
            for (const CUtlSymbolLarge name : group->GetArray<CUtlSymbolLarge>("selectedControls"))
                AddItem(animationSet, *group, name.String());
            group->RemoveAttribute("selectedControls");
        }
        group->SetValue("isGroup", true);
    }
    for (const CDmElement* group : groups)
        for (CDmElement* item : GetElements(group, "controls")) {
            const CDmElement* control = FindControl(animationSet, item->GetName());
            if (!control || !control->GetValue<bool>("transform")) continue;
            // The item turns from a name into a group: "arm" now holds the items "arm - pos" and
            // "arm - rot". The animation set loses the control "arm" and gets the two halves at
            // the end of its list.
            item->SetValue("isGroup", true);
            controls.Remove(controls.Find(control->GetHandle()));
            for (const Half* half : {&kPosition, &kOrientation}) {
                const CDmElement* part = CreateHalf(animationSet, *control, item->GetName(), *half);
                AddItem(animationSet, *item, part->GetName());
                controls.AddToTail(part->GetHandle());
            }
        }
}

// Applies to halves and to whole controls that were never split, as both carry the "transform"
// flag. MergeTransformPair goes by the type set here.
void RetypeTransformControls(CDmElement& animationSet) {
    if (!IsType(&animationSet, "DmeAnimationSet")) return;
    for (CDmElement* control : GetElements(&animationSet, "controls")) {
        if (!control->GetValue<bool>("transform")) continue;
        RemoveAttributes(*control,
                         {"valueTransform", "valueDeltaRotation", "valuePivot", "pivotOffset", "refOrientation"});
        control->SetType("DmeTransformControl");
    }
}

// --- Groups ---------------------------------------------------------------------------------------------

// Items name controls, or hold further items.
static void ConvertSelectionItems(const CDmElement& animationSet, CDmElement& root, CDmElement& group) {
    // An old item and the new control group that receives what becomes of it.
    struct Item {
        CDmElement *item, *parent;
    };
    std::vector<Item> waiting{{&group, &root}}; // the next one is at the end
    std::unordered_set<const CDmElement*> known;
    while (!waiting.empty()) {
        // Copied out, because pop_back destroys the entry and the pushes below can move the
        // others.
        const auto [item, parent] = waiting.back();
        waiting.pop_back();
        // A plain item stands for a control by name. The new group refers to the control itself,
        // and a name without a control is left out.
        if (!item->GetValue<bool>("isGroup")) {
            if (const CDmElement* control = FindControl(animationSet, item->GetName()))
                ElementArray(parent, "controls").AddToTail(control->GetHandle());
            continue;
        }
        // Without this a group that contains itself would keep the loop running for ever. A group
        // reached by two ways is converted only the first time, under the parent met first.
        if (!known.insert(item).second) continue; // a group in itself
        CDmElement* converted = CreateControlGroup(item->GetName(), *parent);
        if (item->HasAttribute("treeColor", DmAttributeType_t::Color))
            converted->SetValue("groupColor", item->GetValue<Color>("treeColor"));
        const std::vector<CDmElement*> children = GetElements(item, "controls");
        // Pushed in reverse because the last one in is the first one out: children a, b, c go in
        // as c, b, a and are handled as a, b, c, so the new group keeps their order.
        for (auto child = children.rbegin(); child != children.rend(); ++child) waiting.push_back({*child, converted});
    }
}

// Builds a tree of control groups under one root from the selection groups. These are removed
// last, since the conversion reads them.
void BuildControlGroups(CDmElement& animationSet) {
    if (!IsType(&animationSet, "DmeAnimationSet")) return;
    CDmElement* root = CreateControlGroup("rootGroup", animationSet);
    animationSet.SetValue("rootControlGroup", root->GetHandle());
    for (CDmElement* group : GetElements(&animationSet, "selectionGroups"))
        ConvertSelectionItems(animationSet, *root, *group);
    animationSet.RemoveAttribute("selectionGroups");
}

// --- Merging --------------------------------------------------------------------------------------------

// What a group holds moves up to its parent, which is returned.
static CDmElement* DissolveControlGroup(CDmElement& group, CDmElement* root) {
    // A root of another type can't take anything over, so nothing is moved and the caller gets
    // null.
    if (root && !IsType(root, "DmeControlGroup")) return nullptr;
    CDmElement* parent = FindReferrer(group, "children", "DmeControlGroup");
    // A group that no other control group lists as a child gives its contents to the root.
    if (!parent) parent = root;
    // With no parent, or when the group is the root itself, there is nowhere to move things and
    // the group stays as it is.
    if (!parent || parent == &group) return parent;
    for (const char* name : {"controls", "children"}) {
        ElementArray from(&group, name), to(parent, name);
        // Both lists must exist, or the handles would be cleared from one without having arrived
        // in the other.
        if (!from.IsValid() || !to.IsValid()) continue;
        for (const DmElementHandle_t element : from) to.AddToTail(element);
        from.RemoveAll();
    }
    RemoveFromArray(parent, "children", group.GetHandle());
    return parent;
}

// Takes a control out of every list of these three names before dropping it, so that none keeps a
// handle to it. Null is allowed, as a pair may lack one half.
static void DetachAndDropControl(CDmElement* control) {
    if (!control) return;
    for (const char* name : {"controls", "elementList", "displaySetElements"})
        for (CDmElement* owner : GetReferrers(*control, name)) RemoveFromArray(owner, name, control->GetHandle());
    DropElement(*control);
}

// One that no selection group had named when the others were split.
static void ConvertWholeControl(CDmElement& control) {
    // Only names and a type change here; the control keeps its identity, so lists that refer to it
    // need no update.
    control.RenameAttribute(kPosition.channel, "positionChannel");
    control.RenameAttribute(kOrientation.channel, "orientationChannel");
    if (CDmAttribute* value = control.GetAttribute(kOrientation.value))
        value->ChangeType(DmAttributeType_t::Quaternion);
}

// Replaces the two halves of a control with one new element. It is called for each control in
// turn, so the first half to come up does the work for both.
static void MergeTransformPair(CDmElement& control, CDmElement& animationSet) {
    if (!IsType(&control, "DmeTransformControl")) return;
    // Only halves made by CreateHalf are given a base name in this code; a control without one is
    // already whole.
    if (!control.HasAttribute("baseName")) return ConvertWholeControl(control);
    CDmElement* group = FindReferrer(control, "controls", "DmeControlGroup");
    // The partner is looked for among the controls of the same group, or in the whole animation
    // set if no group holds this control.
    const std::vector<CDmElement*> controls = GetElements(group ? group : &animationSet, "controls");
    CDmElement *position = nullptr, *orientation = nullptr;
    for (CDmElement* other : controls) {
        if (!IsOneOf(GetText(*other, "baseName"), {GetText(control, "baseName")})) continue;
        // A half is told by its channel attribute, not by "isPosition".
        if (other->HasAttribute(kPosition.channel, DmAttributeType_t::Element))
            position = other;
        else if (other->HasAttribute(kOrientation.channel, DmAttributeType_t::Element))
            orientation = other;
        if (position && orientation) break;
    }
    // This is where the second half of a merged pair ends up: it is no longer in the lists, so the
    // search doesn't find it. Going on would create another control of the same name.
    if (&control != position && &control != orientation) return;

    CDmElement* merged = CreateElement(control, "DmeTransformControl", GetText(control, "baseName"));
    // Takes a channel over from a half. The attribute is written even without a channel, then with
    // an empty handle, and an existing channel is pointed at the new control because its old
    // source is about to be dropped.
    const auto moveChannel = [&](const CDmElement* half, const char* oldName, const char* newName) {
        CDmElement* channel = half ? half->GetValueElement(oldName) : nullptr;
        merged->SetValue(newName, channel ? channel->GetHandle() : DmElementHandle_t());
        if (channel) channel->SetValue("fromElement", merged->GetHandle());
    };
    moveChannel(position, kPosition.channel, "positionChannel");
    moveChannel(orientation, kOrientation.channel, "orientationChannel");
    // A missing half leaves a default value, so the merged control has both values in any case.
    merged->SetValue(kPosition.value, position ? position->GetValue<Vector>(kPosition.value) : Vector());
    merged->SetValue(kOrientation.value,
                     orientation ? orientation->GetValue<QuaternionStorage>(kOrientation.value) : QuaternionStorage());
    if (const CDmElement* displaySet = control.GetValueElement("displaySet"))
        merged->SetValue("displaySet", displaySet->GetHandle());

    ElementArray(&animationSet, "controls").AddToTail(merged->GetHandle());
    // The lists are found through their references to the old half, so this must come before the
    // halves are detached.
    for (CDmElement* list : GetReferrers(control, "elementList"))
        if (IsType(list, "DmeRigAnimSetElements") && list->GetValueElement("animationSet") == &animationSet)
            ElementArray(list, "elementList").AddToTail(merged->GetHandle());
    for (CDmElement* rig : GetReferrers(control, "displaySetElements"))
        if (IsType(rig, "DmeRig")) ElementArray(rig, "displaySetElements").AddToTail(merged->GetHandle());
    // Their own group goes, but not one that holds other controls as well.
    const auto isHalf = [&](const CDmElement* other) { return other == position || other == orientation; };
    // A group "arm" with nothing but "arm - pos" and "arm - rot" dissolves, and the merged "arm"
    // goes into its parent. With a third control in it the group stays and takes "arm" itself.
    if (group && std::ranges::all_of(controls, isHalf))
        group = DissolveControlGroup(*group, animationSet.GetValueElement("rootControlGroup"));
    ElementArray(group, "controls").AddToTail(merged->GetHandle());
    // Last, because the values, channels and referrers above are all read from the halves.
    DetachAndDropControl(position);
    DetachAndDropControl(orientation);
}

// Joins the preset's values by name, as the controls are joined: "arm - pos" and "arm - rot"
// become one value "arm" with both attributes.
static void MergePresetValues(CDmElement& preset) {
    ElementArray controlValues(&preset, "controlValues");
    if (!controlValues.IsValid()) return;
    std::vector<DmElementHandle_t> merged;
    // Ignores case, so halves spelled differently still meet; the first one's spelling names the
    // result.
    std::map<std::string, CDmElement*, NoCaseLess> mergedByName;
    for (const CDmElement* value : GetElements(&preset, "controlValues")) {
        const bool hasPosition = value->HasAttribute(kPosition.value);
        const Half& half = hasPosition ? kPosition : kOrientation;
        const std::string_view name = value->GetName();
        const size_t end = name.find(std::string(" - ") + half.suffix);
        // The two tests are equal when a value has both attributes or neither, so it isn't a half.
        // It is kept unchanged, as is one whose name lacks the ending for its kind.
        if (hasPosition == value->HasAttribute(kOrientation.value) || end == name.npos) {
            merged.push_back(value->GetHandle());
            continue;
        }
        // A reference into the map: a new name starts as null, and the element assigned below is
        // there for the other half to find. It joins the result only once, in the place of the
        // first half.
        CDmElement*& whole = mergedByName[std::string(name.substr(0, end))];
        if (!whole) {
            whole = CreateElement(preset, "DmElement", name.substr(0, end));
            merged.push_back(whole->GetHandle());
        }
        if (hasPosition)
            whole->SetValue(half.value, value->GetValue<Vector>(half.value));
        else
            whole->SetValue(half.value, value->GetValue<QuaternionStorage>(half.value));
    }
    // Replaces the whole list at once, which drops the halves from it and keeps the order
    // collected above.
    controlValues.CopyArray(merged);
}

// A control and its preset values are merged in separate calls, for different elements. They still
// match by name, because both end up with what stood before " - pos" or " - rot".
void MergeTransformControls(CDmElement& element) {
    if (IsType(&element, "DmePreset")) MergePresetValues(element);
    if (!IsType(&element, "DmeAnimationSet")) return;
    // The second half of a control has left its group when its turn comes.
    for (CDmElement* control : GetElements(&element, "controls")) MergeTransformPair(*control, element);
}
