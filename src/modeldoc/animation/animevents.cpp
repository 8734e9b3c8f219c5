/*
 * Keeps the keys of a game event in step with the class that the game declares for it, and
 * converts its length and fade speeds to frames and back for a timeline. The keys are one shared
 * KeyValues3, and the class that explains them is looked up by name at each use, so it can be
 * null. Edits call MarkModified before they change anything.
 */
#include "modeldoc/animation/animevents.h"

#include "fgdlib/kv3values.h"

#include <algorithm>
#include <cmath>
#include <limits>

MODEL_NODE(AnimEvent, CModelDocAnimEvent, CModelDocAnimMarkupBase, .parents = {"AnimFile", "AnimCrossFade"},
           .excludedParents = {"AnimMarkupTarget"}, .icon = "animevent",
           .description = "A game event occurring at a particular frame in an animation (Footstep, sound, particle "
                          "effect, etc.)",
           .traits = MODELDOC_TRAIT_3)

// --- The class and its keys -----------------------------------------------------------------------------

void CModelDocAnimEvent::SetEventClass(const CUtlString& name) {
    if (m_EventClass == name) return;
    MarkModified();
    // The old class has to be fetched before the name changes, because GetKeyClass looks it up by
    // that name.
    const CFGDClass* former = GetKeyClass();
    m_EventClass = name;
    ChangeGameKeyClass(m_EventKeys, former, GetKeyClass());
}

void CModelDocAnimEvent::SetEventKeyText(const char* key, const char* text) {
    if (!m_EventKeys.FindMember(key)) return;
    MarkModified();
    SetGameKeyText(GetKeyClass(), m_EventKeys, key, text);
}

bool CModelDocAnimEvent::GetEventKeyText(const char* key, CUtlString* text) const {
    return GetGameKeyText(GetKeyClass(), m_EventKeys, key, text);
}

void CModelDocAnimEvent::PostLoad(int) {
    // An event of a class that the game doesn't declare keeps its keys as they were loaded.
    if (const CFGDClass* fgdClass = GetKeyClass()) ApplyClassDefaults(m_EventKeys, *fgdClass);
}

void CModelDocAnimEvent::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CModelDocAnimMarkupBase::GetAttributes(path, attributes);
    AppendGameKeyAttributes(*this, attributes);
}

bool CModelDocAnimEvent::RemoveDynamicAttribute(IBaseToolAttr* attribute) {
    // Names that aren't among the event's keys are left to the base class.
    if (!m_EventKeys.FindMember(attribute->GetName()))
        return CModelDocAnimMarkupBase::RemoveDynamicAttribute(attribute);
    MarkModified();
    MarkDirty(MODELDOC_DYNAMIC_ATTRIBUTES);
    m_EventKeys.RemoveMember(attribute->GetName());
    return true;
}

// With the key that its class calls the most telling.
bool CModelDocAnimEvent::GetDisplayText(CUtlString* text, int) const {
    *text = m_EventClass;
    const CFGDClass* fgdClass = GetKeyClass();
    if (!fgdClass) return true;
    const auto isReported = [](const CFGDVariable* variable) { return variable->m_Metadata.GetMemberBool("report"); };
    // The first variable marked "report" wins. Without one, or without a value for it, the class
    // name stands alone.
    const auto key = std::ranges::find_if(fgdClass->m_Variables, isReported);
    CUtlString value;
    if (key != fgdClass->m_Variables.end() && GetEventKeyText((*key)->m_Name.Get(), &value))
        text->Format("%s: %s", m_EventClass.Get(), value.Get());
    return true;
}

// --- Frames ---------------------------------------------------------------------------------------------

namespace {

constexpr float kDefaultFrameRate = 30;

// Which keys of a class say how long its events last.
struct DurationKeys {
    // Null when the class declares no durations. Callers must test this before Get or Set, which
    // use it unchecked.
    const KeyValues3* roles;
    explicit DurationKeys(const CFGDClass* fgdClass) {
        const CFGDClassHelper* info = FindClassHelper(fgdClass, "duration_info");
        roles = info ? &info->table : nullptr;
    }
    float Get(const KeyValues3& keys, const char* role) const {
        return keys.GetMemberFloat(roles->GetMemberString(role));
    }
    void Set(KeyValues3& keys, const char* role, float value) const {
        const char* key = roles->GetMemberString(role);
        // A class may leave out a role, and then nothing is written for it.
        if (*key) keys.SetMemberFloat(key, value);
    }
};

// A fade speed is the inverse of its seconds, and 0 means no fade in both directions, which avoids
// dividing by zero.
float SecondsOfSpeed(float speed) { return speed > std::numeric_limits<float>::epsilon() ? 1 / speed : 0; }
float SpeedOfFrames(int64_t frames, float frameRate) { return frames > 0 ? frameRate / float(frames) : 0; }
int FrameAfter(int start, float frames) {
    // Limited before the cast, as converting a float that is out of range is undefined. Both
    // limits lie beyond an int, so the clamp below still decides the result.
    const auto rounded = int64_t(std::fmin(std::fmax(frames + 0.5f, -4e9f), 4e9f));
    return int(std::clamp<int64_t>(start + rounded, INT32_MIN, INT32_MAX));
}

} // namespace

int CModelDocAnimEvent::GetMarkupFrames(int* start, int* peak, int* tail, int* end) {
    if (start) *start = m_nFrame;
    const DurationKeys duration(GetKeyClass());
    // Only the start is filled in then, and the others stay untouched.
    if (!duration.roles) return 1;
    const float length = duration.Get(m_EventKeys, "LengthSeconds"), frameRate = GetFrameRate(kDefaultFrameRate);
    // A fade in can't outlast the event, so the peak never passes the tail. At 30 frames a second,
    // an event at frame 10 with length 1, speed in 4 and speed out 2 gives peak 18 (7.5 rounded
    // up), tail 40 and end 55.
    const float timeIn = std::min(SecondsOfSpeed(duration.Get(m_EventKeys, "SpeedIn")), length);
    const float timeOut = SecondsOfSpeed(duration.Get(m_EventKeys, "SpeedOut"));
    if (peak) *peak = FrameAfter(m_nFrame, frameRate * timeIn);
    if (tail) *tail = FrameAfter(m_nFrame, frameRate * length);
    if (end) *end = FrameAfter(m_nFrame, frameRate * (timeOut + length));
    return 4;
}

void CModelDocAnimEvent::SetMarkupFrames(int start, int peak, int tail, int end) {
    if (HasMarkupFrames(start, peak, tail, end)) return;
    MarkModified();
    m_nFrame = start;
    const DurationKeys duration(GetKeyClass());
    if (!duration.roles) return;
    const float frameRate = GetFrameRate(kDefaultFrameRate);
    // The reverse of the sums above: 10, 18, 40 and 55 give length 1, speed in 30 / 8 = 3.75 and
    // speed out 30 / 15 = 2. Differences are taken in 64 bits so that far apart frames don't
    // overflow.
    duration.Set(m_EventKeys, "LengthSeconds", float(int64_t(tail) - start) / frameRate);
    duration.Set(m_EventKeys, "SpeedIn", SpeedOfFrames(int64_t(peak) - start, frameRate));
    duration.Set(m_EventKeys, "SpeedOut", SpeedOfFrames(int64_t(end) - tail, frameRate));
}
