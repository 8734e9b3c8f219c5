/*
 * Moves values from a source attribute to a target, directly or through a log of keys over time.
 * Operate picks the path by mode: pass copies, record adds a key at the current time and then
 * plays, and play evaluates the log into the target. Source and target are looked up by name each
 * time, and that lookup may create or replace the log, so the order of these calls matters. The
 * current time must be set before recording or playing. Further functions move or scale the keys,
 * and find the channels attached to an attribute or element.
 */
#include "movieobjects/channel.h"

#include "movieobjects/attributereference.h"
#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeChannel, CDmeOperator)

// --- Source, target and log -----------------------------------------------------------------------------

static CDmAttribute* FindAttribute(const CDmElement* element, CUtlSymbolLarge name) {
    return element && name.IsValid() ? element->GetAttribute(name) : nullptr;
}

// The new log is created with the channel's own file id, so it belongs to the same file as the
// channel.
void CDmeChannel::SetNewLog(DmAttributeType_t type) { m_Log = CreateLogForAttributeType(type, GetFileId()); }

// Looking up the source can change m_Log, so a log pointer read before this call may be out of
// date after it.
LogAttribute_t CDmeChannel::GetSource() {
    CDmAttribute* source = FindAttribute(m_FromElement, m_FromAttribute);
    if (!source) return {};
    // A log holds single values, so an array source counts as the type of its elements.
    const DmAttributeType_t type = IsArrayType(source->GetType()) ? ValueTypeOf(source->GetType()) : source->GetType();
    const CDmeLog* log = m_Log;
    // Keys of another type go only when new ones are about to take their place.
    if (!log || (log->GetDataType() != type && (log->IsEmpty() || m_nMode == CHANNEL_RECORD))) SetNewLog(type);
    return {source, m_nFromIndex};
}

LogAttribute_t CDmeChannel::GetTarget() {
    CDmAttribute* target = FindAttribute(m_ToElement, m_ToAttribute);
    if (!target) return {};
    // The target decides the log's type only when there is no log yet. Callers that want the
    // source to decide must call GetSource first.
    if (!m_Log) SetNewLog(target->GetType());
    return {target, m_nToIndex};
}

CDmeLog* CDmeChannel::GetLog() {
    // This can still return null, when there is neither a log nor a source to make one for.
    if (!m_Log) GetSource();
    return m_Log;
}

void CDmeChannel::SetOutput(const CDmElement* element, TextView attribute, int index) {
    m_ToElement = element;
    m_ToAttribute = g_pDataModel->GetSymbol(attribute);
    m_nToIndex = index;
}

// --- As an operator -------------------------------------------------------------------------------------

bool CDmeChannel::IsDirty() {
    // Playing depends on m_CurrentTime, a plain member whose changes mark no attribute, so a
    // playing channel always counts as dirty.
    if (CDmeOperator::IsDirty() || m_nMode == CHANNEL_PLAY) return true;
    if (m_nMode != CHANNEL_PASS && m_nMode != CHANNEL_RECORD) return false;
    const CDmAttribute* source = GetSource().attribute;
    return source && source->IsFlagSet(DMATTRIBUTE_CHANGED_FOR_OPERATORS);
}

void CDmeChannel::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    // A playing channel takes its value from the log, so the source is not reported as an input.
    if (m_nMode == CHANNEL_OFF || m_nMode == CHANNEL_PLAY) return;
    if (CDmAttribute* source = GetSource().attribute) attributes.push_back(source);
}

void CDmeChannel::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    if (m_nMode == CHANNEL_OFF) return;
    CDmAttribute* target = GetTarget().attribute;
    // With one attribute on both sides, a passing or recording channel would seem to depend on
    // itself, so no output is reported. When playing, the source is no input and the target is
    // reported even then.
    if (m_nMode != CHANNEL_PLAY && GetSource().attribute == target) return;
    if (target) attributes.push_back(target);
}

void CDmeChannel::Operate() {
    switch (m_nMode) {
    case CHANNEL_PASS: return Pass();
    case CHANNEL_RECORD: return Record();
    case CHANNEL_PLAY: return Play();
    }
}

void CDmeChannel::Pass() {
    // The source is looked up first, so that a log created here gets the source's type and not the
    // target's.
    const LogAttribute_t source = GetSource(), target = GetTarget();
    // Attributes are compared without their indices, so nothing is copied between two places of
    // the same array.
    if (source.attribute == target.attribute) return;
    DmAttributeType_t type = DmAttributeType_t::Unknown;
    const void* value = GetAttributeValueAt(source.attribute, source.index, type);
    SetAttributeValueAt(target.attribute, target.index, type, value);
}

void CDmeChannel::Record() {
    const LogAttribute_t source = GetSource();
    // Read after GetSource, which in record mode replaces a log of another type.
    CDmeLog* log = m_Log;
    if (!source.attribute || !log) return;
    // Recording begins anew without a start time, or when time is at or before the start, as after
    // a jump back. With a start of 5000, a call at 6000 continues and one at 4000 makes 4000 the
    // new start.
    const bool beginsNow = m_RecordStartTime == kInvalidTime || m_CurrentTime <= m_RecordStartTime;
    if (beginsNow) m_RecordStartTime = m_CurrentTime;
    // What was there before stays until the recording begins. Later keys are the recording's own.
    const DmeTime_t end = beginsNow ? m_CurrentTime - DmeTime_t{1} : m_RecordStartTime;
    const std::span<const DmeTime_t> times =
        log->GetTopLayer() ? log->GetTopLayer()->GetKeyTimes() : std::span<const DmeTime_t>();
    // With a first key at 0 and a recording that begins at 5000, end is 4999, so a key there holds
    // the old value right before the new key at 5000. Without an earlier key there is nothing to
    // hold. When continuing, a key is added at the start only if the last key lies before it.
    if (!times.empty() && (beginsNow ? times.front() : times.back()) < end) log->AppendKeyWithCurrentValue(end);
    log->AppendKeyFromAttribute(m_CurrentTime, source, 0);
    // The target gets its value from the log, so it shows what was recorded.
    Play();
}

void CDmeChannel::Play() {
    const LogAttribute_t target = GetTarget();
    const CDmeLog* log = GetLog();
    if (!target.attribute || !log) return;
    // An empty log without a default value has nothing to play, so the source is copied instead.
    // GetSource is tested last because it may replace an empty log; the log pointer isn't used
    // after that.
    if (log->IsEmpty() && !log->m_bUseDefaultValue && GetSource().attribute)
        Pass();
    else
        log->GetValueToAttribute(m_CurrentTime, target);
}

// --- Samples --------------------------------------------------------------------------------------------

// The log's keys as a curve editor shows them may be in a log of their own, and are in arrays beside it.
static CDmeLog* GetEditedLog(const CDmElement* curve, const CDmeLog* own) {
    auto* log = curve ? curve->GetValueElement<CDmeLog>("editLog") : nullptr;
    // When the editor shows the channel's own log, null keeps the callers from changing its keys
    // twice.
    return log == own ? nullptr : log;
}

template <class Change> static void ChangeCurveTimes(CDmElement* curve, const char* kind, Change&& change) {
    // A curve has one array per component, with the number at the end of the name: keysTime_0 to
    // keysTime_3.
    for (int component = 0; component < 4; ++component) {
        CDmArrayRef<DmeTime_t> times(curve, kind + std::to_string(component));
        for (int i = 0; i < times.Count(); ++i) times.Set(i, change(times[i]));
    }
}

void CDmeChannel::ShiftSampleTimes(DmeTime_t offset, CDmeLog::MovedCurveInfos* moved) {
    CDmeLog::MovedCurveInfos own;
    // The same collection goes to both logs, and CDmeChannelsClip shares one among all its
    // channels. The local one serves callers that have none.
    if (!moved) moved = &own;
    if (CDmeLog* log = m_Log) log->ShiftTimes(offset, moved);
    CDmElement* curve = GetValueElement("graphCurve");
    if (!curve) return;
    if (CDmeLog* log = GetEditedLog(curve, m_Log)) log->ShiftTimes(offset, moved);
    // Those of the tangents count from their key.
    ChangeCurveTimes(curve, "keysTime_", [&](DmeTime_t time) { return time + offset; });
}

void CDmeChannel::ScaleSampleTimes(float scale, CDmeLog::MovedCurveInfos* moved) {
    CDmeLog::MovedCurveInfos own;
    if (!moved) moved = &own;
    if (CDmeLog* log = m_Log) log->ScaleTimes(scale, moved);
    CDmElement* curve = GetValueElement("graphCurve");
    if (!curve) return;
    if (CDmeLog* log = GetEditedLog(curve, m_Log)) log->ScaleTimes(scale, moved);
    // Tangent times are distances from their key, so they scale along with it. With a scale of 2,
    // a key at 1000 with an out time of 200 becomes 2000 and 400, and the tangent's end moves from
    // 1200 to 2400.
    for (const char* kind : {"keysTime_", "keysInTime_", "keysOutTime_"})
        ChangeCurveTimes(curve, kind, [&](DmeTime_t time) { return time * scale; });
}

void CDmeChannel::ScaleSampleValues(float offset, float scale) {
    const CDmeLog* log = GetLog();
    auto* layer = log ? ElementCast<CDmeFloatLogLayer>(log->GetTopLayer()) : nullptr;
    // Only the top layer changes. With a scale of 3 and an offset of 1, a value of 2 becomes 7.
    // For a log of another type the layer is null and the loop doesn't run.
    for (int key = 0; layer && key < layer->GetKeyCount(); ++key)
        layer->SetKeyValue(key, layer->GetKeyValue(key) * scale + offset);
}

// --- Finding channels -----------------------------------------------------------------------------------

CDmeChannel* FindChannelForAttribute(const CDmAttribute* attribute, int sides) {
    if (!attribute) return nullptr;
    // Only channels that refer to the owner can match, but they may do so for another attribute or
    // on the other side, so each is compared in full.
    for (CDmeChannel* channel : FindReferrers<CDmeChannel>(*attribute->GetOwner())) {
        const auto is = [&](const CDmElement* element, CUtlSymbolLarge name) {
            return FindAttribute(element, name) == attribute;
        };
        // The sides are bits and can be combined. The order of the channels decides first: one
        // that reads the attribute is returned before a later one that writes it.
        if (sides & CHANNEL_WRITES && is(channel->m_ToElement, channel->m_ToAttribute)) return channel;
        if (sides & CHANNEL_READS && is(channel->m_FromElement, channel->m_FromAttribute)) return channel;
    }
    return nullptr;
}

CDmeChannel* FindChannelTargetingElement(const CDmElement* element, TextView attribute) {
    if (!element) return nullptr;
    for (CDmeChannel* channel : FindReferrers<CDmeChannel>(*element)) {
        // Channels that only read from the element refer to it as well and are passed over.
        if (channel->m_ToElement != element) continue;
        if (attribute.empty()) return channel;
        const CDmAttribute* target = FindAttribute(element, channel->m_ToAttribute);
        if (target && K_stricmp_fast(target->GetName(), attribute) == 0) return channel;
    }
    return nullptr;
}
