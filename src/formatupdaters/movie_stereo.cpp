// Controls of faces. Once they had a value and a balance between the left and the right side, and some a second value,
// the multilevel. Now each side has a value, and the multilevel is a control of its own.

#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

// --- Two sides ------------------------------------------------------------------------------------------

namespace {

struct Sides {
    float left, right;
};
// At a balance of 0 or 1 one side has the value and the other one is at the centre.
Sides SplitBalance(float value, float balance, float center) {
    // The side that the balance favours keeps the value, and the other one moves towards the
    // centre. A value of 0.8 with a balance of 0.75 around 0 gives 2 * 0.25 * 0.8 = 0.4 on the
    // left and 0.8 on the right.
    if (balance > 0.5f) return {2 * (1 - balance) * (value - center) + center, value};
    // A value of 0.9 with a balance of 0.25 around 0.5 gives 0.9 on the left and 0.5 * 0.4 + 0.5 =
    // 0.7 on the right.
    if (balance < 0.5f) return {value, 2 * balance * (value - center) + center};
    return {value, value};
}

// These go from one extreme to another, with the rest position in the middle.
bool IsBipolar(std::string_view control) {
    static constexpr std::string_view kNames[] = {"TongueWidth",
                                                  "TongueV",
                                                  "TongueH",
                                                  "TongueD",
                                                  "TongueCurl",
                                                  "ScalpD",
                                                  "NostrilFlare",
                                                  "NoseV",
                                                  "LipUpV",
                                                  "LipsV",
                                                  "LipLoV",
                                                  "JawV",
                                                  "JawH",
                                                  "JawD",
                                                  "FoldLipUp",
                                                  "FoldLipLo",
                                                  "CheekH",
                                                  "BrowInV",
                                                  "CloseLid"};
    // Case matters here, unlike in the lookups of controls and groups. A name that is not found
    // gets a centre of 0 from the caller.
    return std::ranges::find(kNames, control) != std::end(kNames);
}

void SetSides(CDmElement& control, const char* leftName, const char* rightName, const Sides& sides) {
    control.SetValue(leftName, sides.left);
    control.SetValue(rightName, sides.right);
}

void SplitPresetBalance(CDmElement& preset) {
    // In these two presets the stored balance is ignored, so both sides get the full value.
    const bool isExtreme = IsOneOf(preset.GetName(), {"zero", "one"});
    for (CDmElement* control : GetElements(&preset, "controlValues")) {
        // A preset can come here twice, by itself and through its animation set. The first pass
        // removes the balance, which makes the second one skip the control.
        if (!control->HasAttribute("balance")) continue;
        // The entries of a preset are told apart by name alone here, so the name has to decide the
        // centre.
        const float center = IsBipolar(control->GetName()) ? 0.5f : 0.0f;
        const float balance = isExtreme ? 0.5f : control->GetValue<float>("balance");
        const Sides sides = SplitBalance(control->GetValue<float>("value"), balance, center);
        RemoveAttributes(*control, {"value", "balance"});
        SetSides(*control, "leftValue", "rightValue", sides);
    }
}

bool SplitCombinationValues(CDmElement& combination) {
    const ElementArray controls(&combination, "controls");
    CDmArrayRef<Vector> values(&combination, "controlValues"), lagged(&combination, "controlValuesLagged");
    if (!controls.IsValid() || !values.IsValid() || !lagged.IsValid())
        return Refuse(combination, "its controls or their values are missing");
    // One index serves all three arrays: the values of a control are at the place it has in the
    // list of controls.
    for (int i = 0; i < controls.Count(); ++i) {
        const CDmElement* control = g_pDataModel->GetElement(controls[i]);
        if (!control || !control->GetValue<bool>("stereo")) continue;
        const CDmArrayRef<CUtlSymbolLarge> rawNames(control->GetAttribute("rawControlNames"));
        if (!rawNames.IsValid()) continue;
        // Two raw controls are the two ends of one range, with the rest position halfway between
        // them.
        const float center = rawNames.Count() == 2 ? 0.5f : 0.0f;
        for (CDmArrayRef<Vector>* array : {&values, &lagged}) {
            // The value arrays may be shorter than the list of controls.
            if (i >= array->Count()) continue;
            const Vector old = (*array)[i];
            const Sides sides = SplitBalance(old.x, old.y, center);
            // x and y change from value and balance to left and right, and z is carried over.
            // Around 0, (0.8, 0.25, 0.1) becomes (0.8, 0.4, 0.1).
            array->Set(i, {sides.left, sides.right, old.z});
        }
    }
    return true;
}

// --- Their animation ------------------------------------------------------------------------------------

// The sides get a key wherever the value or the balance has one.
void MergeLogs(const LogKeys<float>& values, const LogKeys<float>& balances, float defaultValue, float defaultBalance,
               LogKeys<float> left, LogKeys<float> right) {
    int i = 0, j = 0;
    // A merge of two lists sorted by time. Values with keys at 0 and 2000 and balances with a key
    // at 1000 give both sides keys at 0, 1000 and 2000.
    while (i < values.Count() || j < balances.Count()) {
        const bool hasValue = i < values.Count(), hasBalance = j < balances.Count();
        // The earlier of the two next keys. Keys before i and j are thus in the past and those at
        // i and j are not, which is what Interpolate asks for.
        const DmeTime_t time = !hasBalance ? values.times[i]
                               : !hasValue ? balances.times[j]
                                           : std::min(values.times[i], balances.times[j]);
        // A log without keys counts as its default throughout. The default value is also the
        // centre around which the balance works.
        const Sides sides = SplitBalance(
            Interpolate(values, i, time, defaultValue), Interpolate(balances, j, time, defaultBalance), defaultValue);
        // The parameters are copies, but they refer to the arrays of the layers, so the keys end
        // up in the document.
        left.Add(time, sides.left);
        right.Add(time, sides.right);
        // Both indexes advance when the times are equal, which gives one key and not two. At least
        // one of them advances in each round, so the loop ends.
        i += hasValue && values.times[i] == time;
        j += hasBalance && balances.times[j] == time;
    }
}

// The operator that computed both sides from these channels has channels for its results, which take their place.
bool SplitChannels(CDmElement& control, const CDmElement& owner, CDmElement& value, CDmElement& balance,
                   float defaultValue, float defaultBalance) {
    // Of the clips that hold the channel, the one that belongs to the owner.
    CUtlVector<DmReferencePathEntry_t> path;
    CDmElement* clip = nullptr;
    for (CDmElement* holder : GetReferrers(value, "channels", ReferrerFile::Any)) {
        if (!IsType(holder, "DmeChannelsClip") || !holder->FindReferencePath(owner.GetHandle(), path)) continue;
        clip = holder;
        break;
    }
    // Without such a clip there is no animation to convert, and SplitControl has already set the
    // values of the sides.
    if (!clip) return true;
    // The two channels leave the clip here but are not dropped yet: their target, mode and logs
    // are still needed below.
    for (const CDmElement* channel : {&value, &balance}) RemoveFromArray(clip, "channels", channel->GetHandle());

    // The value channel leads to the operator, and the channels that start at its results are
    // those of the two sides. This works only as long as SplitAnimationSet has not dropped the
    // operator.
    const CDmElement* calculator = value.GetValueElement("toElement");
    CDmElement* left = calculator ? FindChannel(*calculator, "result_left", ChannelSide::From) : nullptr;
    CDmElement* right = calculator ? FindChannel(*calculator, "result_right", ChannelSide::From) : nullptr;
    if (!left || !right) return Refuse(control, "the channels of its two sides are missing");
    const int mode = value.GetValue<int32_t>("mode");
    for (CDmElement* channel : {left, right}) {
        const bool isLeft = channel == left;
        control.SetValue(isLeft ? "leftvaluechannel" : "rightvaluechannel", channel->GetHandle());
        // The channel now starts at the control itself and no longer at the operator, and it runs
        // in the mode of the old value channel.
        channel->SetValue("fromElement", control.GetHandle());
        channel->SetValue("fromAttribute", isLeft ? "leftValue" : "rightValue");
        channel->SetValue("mode", mode);
    }

    CDmElement* const layers[] = {
        GetSingleLogLayer(&value), GetSingleLogLayer(&balance), GetSingleLogLayer(left), GetSingleLogLayer(right)};
    // Without exactly one layer in each log there is nothing to merge. The new connections stay,
    // and the old channels are not dropped.
    if (std::ranges::find(layers, nullptr) != std::end(layers)) return true;
    // HasLogTimes also converts the times, so it has to come before the LogKeys in this condition
    // and below. The two logs of the sides are written to and must have usable values as well.
    if (!std::ranges::all_of(layers, HasLogTimes) || !LogKeys<float>(layers[2]).IsValid() ||
        !LogKeys<float>(layers[3]).IsValid())
        return Refuse(control, "a log of its channels has no times or values");
    MergeLogs(LogKeys<float>(layers[0]),
              LogKeys<float>(layers[1]),
              defaultValue,
              defaultBalance,
              LogKeys<float>(layers[2]),
              LogKeys<float>(layers[3]));
    // The layers merged above belong to these channels, so they can go only now.
    DropElement(value);
    DropElement(balance);
    return true;
}

bool SplitControl(CDmElement& control, const CDmElement& owner) {
    // A control without a second value loses the attributes for it, and "multi" itself stays for
    // SplitMultilevelControls.
    if (!control.GetValue<bool>("multi"))
        RemoveAttributes(control, {"multilevel", "defaultMultilevel", "multilevelchannel"});
    // A control without two sides keeps its single value and only loses the balance.
    if (!control.GetValue<bool>("combo")) {
        RemoveAttributes(control, {"balance", "defaultBalance", "balancechannel"});
        return true;
    }
    const float defaultValue = control.GetValue<float>("defaultValue");
    const float defaultBalance = control.GetValue<float>("defaultBalance");
    // The current value is split around the default, so a control at rest stays at rest on both
    // sides.
    const Sides sides =
        SplitBalance(control.GetValue<float>("value"), control.GetValue<float>("balance"), defaultValue);
    // These have to be fetched before the attributes that hold them are removed.
    CDmElement* valueChannel = control.GetValueElement("valuechannel");
    CDmElement* balanceChannel = control.GetValueElement("balancechannel");
    RemoveAttributes(control, {"value", "balance", "defaultValue", "defaultBalance", "valuechannel", "balancechannel"});
    SetSides(control, "leftValue", "rightValue", sides);
    // Around the default itself the balance would cancel out, so the defaults are split around 0.
    // A default of 0.6 with a balance of 0.75 gives 0.3 and 0.6.
    SetSides(control, "defaultLeftValue", "defaultRightValue", SplitBalance(defaultValue, defaultBalance, 0));
    // The channels can be converted only as a pair. If one is missing, the values set above are
    // all there is to do.
    return !valueChannel || !balanceChannel ||
           SplitChannels(control, owner, *valueChannel, *balanceChannel, defaultValue, defaultBalance);
}

bool SplitAnimationSet(CDmElement& animationSet) {
    const std::vector<CDmElement*> owners = GetReferrers(animationSet, "animationSets");
    // The owner is needed to pick the right clip in SplitChannels. A set that nobody lists is left
    // as it is, and of several owners the first one counts.
    if (owners.empty()) return true;
    for (CDmElement* control : GetElements(&animationSet, "controls"))
        if (!SplitControl(*control, *owners[0])) return false;

    // The operators may go only after all controls are split, because SplitChannels finds the
    // channels of the sides through them. Going backwards keeps the indexes valid while entries
    // are removed, and entries without an element go as well.
    ElementArray operators(&animationSet, "operators");
    for (int i = operators.Count() - 1; i >= 0; --i) {
        CDmElement* element = g_pDataModel->GetElement(operators[i]);
        if (element && !IsType(element, "DmeBalanceToStereoCalculatorOperator")) continue;
        operators.Remove(i);
        if (element) DropElement(*element);
    }
    for (const CDmElement* group : GetElements(&animationSet, "presetGroups"))
        for (CDmElement* preset : GetElements(group, "presets")) SplitPresetBalance(*preset);
    return true;
}

} // namespace

bool SplitStereoControls(CDmElement& element) {
    // Layers get their times converted here too. The plain "DmeLogLayer" is asked for separately,
    // as FindLogType gives null for it.
    if (FindLogType(element, "LogLayer") || IsType(&element, "DmeLogLayer"))
        return HasLogTimes(&element) || Refuse(element, "it has no times");
    if (IsType(&element, "DmeCombinationOperator")) return SplitCombinationValues(element);
    if (IsType(&element, "DmePreset")) SplitPresetBalance(element);
    return !IsType(&element, "DmeAnimationSet") || SplitAnimationSet(element);
}

// --- Multilevel -----------------------------------------------------------------------------------------

static bool HasControls(const CDmElement& animationSet) {
    // The attribute must also be an array of elements; one of another type is refused as well.
    return animationSet.HasAttribute("controls", DmAttributeType_t::ElementArray) ||
           Refuse(animationSet, "it has no controls");
}

// Each such control gets a group with its new neighbour.
static void SplitMultilevelGroup(ElementArray& setControls, CDmElement& group) {
    ElementArray controls(&group, "controls");
    for (int i = 0; i < controls.Count(); ++i) {
        CDmElement* control = g_pDataModel->GetElement(controls[i]);
        if (!control) continue;
        CDmElement* channel = control->GetValueElement("multilevelchannel");
        if (control->GetValue<bool>("multi") && channel) {
            const int place = setControls.Find(control->GetHandle());
            // The control also keeps its attributes, so that its own set can still split it.
            if (place < 0) continue; // it belongs to another set
            // The control "JawV" gets a neighbour "multi_JawV", which takes over its second value,
            // the default and the channel.
            CDmElement* level = CreateElement(*control, "DmElement", std::string("multi_") + control->GetName());
            level->SetValue("value", control->GetValue<float>("multilevel"));
            level->SetValue("defaultValue", control->GetValue<float>("defaultMultilevel"));
            level->SetValue("channel", channel->GetHandle());
            channel->SetValue("fromElement", level->GetHandle());
            channel->SetValue("fromAttribute", "value");
            // The pair goes to the front of the set: splitting b in a, b, c gives b, multi_b, a,
            // c. Pairs that are split later come before earlier ones.
            setControls.Remove(place);
            setControls.InsertBefore(0, control->GetHandle());
            setControls.InsertBefore(1, level->GetHandle());
            // The new group becomes a child of the group that held the control, and the control
            // itself moves down into it.
            ElementArray pair(CreateControlGroup(control->GetName(), group), "controls");
            pair.AddToTail(control->GetHandle());
            pair.AddToTail(level->GetHandle());
            // The next control has moved to this index, so the index steps back to meet it.
            controls.Remove(i--);
        }
        // Controls that are not split lose the attributes too, for example when "multi" is set but
        // there is no channel.
        RemoveAttributes(*control, {"multi", "multilevel", "defaultMultilevel", "multilevelchannel"});
    }
}

bool SplitMultilevelControls(CDmElement& element) {
    if (IsType(&element, "DmeAnimationSet")) {
        if (!HasControls(element)) return false;
        ElementArray controls(&element, "controls");
        for (CDmElement* group : GetTree(element.GetValueElement("rootControlGroup"), "children", true))
            SplitMultilevelGroup(controls, *group);
    }
    if (!IsType(&element, "DmePreset")) return true;
    ElementArray values(&element, "controlValues");
    for (int i = 0; i < values.Count(); ++i) {
        CDmElement* value = g_pDataModel->GetElement(values[i]);
        if (!value || !value->HasAttribute("multilevel", DmAttributeType_t::Float)) continue;
        CDmElement* level = CreateElement(*value, "DmElement", std::string("multi_") + value->GetName());
        level->SetValue("value", value->GetValue<float>("multilevel"));
        // The level goes right behind its value, and the index moves onto it, so the loop does not
        // look at it: a, b becomes a, multi_a, b.
        values.InsertBefore(++i, level->GetHandle());
        value->RemoveAttribute("multilevel");
    }
    return true;
}

// --- What is left over ----------------------------------------------------------------------------------

bool RemoveObsoleteControlAttributes(CDmElement& animationSet) {
    if (!IsType(&animationSet, "DmeAnimationSet")) return true;
    if (!HasControls(animationSet)) return false;
    for (CDmElement* control : GetElements(&animationSet, "controls")) {
        // Controls of faces have "combo", even if it is false. One without it is treated as a
        // transform control, which keeps the half that its flags name.
        if (!control->HasAttribute("combo")) {
            if (control->GetValue<bool>("transform") && !control->HasAttribute("isPosition")) {
                control->RemoveAttribute("transform"); // it was never split, and keeps both
                continue;
            }
            if (!control->GetValue<bool>("isPosition")) RemoveAttributes(*control, {"position", "valuePosition"});
            if (!control->GetValue<bool>("isOrientation"))
                RemoveAttributes(*control, {"orientation", "valueOrientation"});
            RemoveAttributes(*control, {"transform", "isPosition", "isOrientation"});
            continue;
        }
        if (control->GetValue<bool>("combo")) {
            const float left = control->GetValue<float>("defaultLeftValue");
            const float right = control->GetValue<float>("defaultRightValue");
            // The sides keep values of their own but share one default from now on, the mean: 0.3
            // and 0.6 give 0.45.
            control->SetValue("defaultValue", (left + right) * 0.5f);
            RemoveAttributes(*control, {"value", "channel"});
        } else {
            // A control with a single value has no use for the attributes of the sides.
            RemoveAttributes(*control, {"rightValue", "leftValue", "rightvaluechannel", "leftvaluechannel"});
        }
        // The defaults of the sides go only here, because the mean above is made from them.
        RemoveAttributes(*control, {"combo", "defaultLeftValue", "defaultRightValue"});
    }
    return true;
}

void RemoveProceduralPresets(CDmElement& element) {
    if (IsType(&element, "DmePreset")) element.RemoveAttribute("procedural");
    if (!IsType(&element, "DmeAnimationSet")) return;
    ElementArray groups(&element, "presetGroups");
    // Backwards, so that a removal does not shift the entries still to come.
    for (int i = groups.Count() - 1; i >= 0; --i) {
        const std::string_view name = g_pDataModel->GetElementName(groups[i]);
        // Just these two spellings are meant, and entries without an element go along with them.
        if (!g_pDataModel->GetElement(groups[i]) || name == "procedural" || name == "Procedural") groups.Remove(i);
    }
}
