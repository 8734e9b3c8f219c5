/*
 * Registers the clip classes for reflection and looks up clip data in the manager's hash table,
 * which owns the objects, so callers get borrowed pointers.
 */
#include "animgraphdoclib/clipdata.h"

#include "reflection/attributes.h"

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::FriendlyName("Animation Clip"));
    type.AddAttribute(Attribute::Icon({"game:tools/images/model_editor/hierarchy_animation.png"}));
    type.AddAttribute(Attribute::ObjectName(&CAnimGraphDoc_ClipData::GetClipName));
}
REFLECTED_CLASS(CAnimGraphDoc_ClipData, Reflection::Object, .label = "Clip Data",
                .bases = BASES(CAnimGraphDoc_ClipData, Reflection::Object, IAnimGraphDoc_TagSpanContainer),
                KEEPS_STORED_FORM(CAnimGraphDoc_ClipData), .reflect = Reflect)
REFLECTED_CLASS(CAnimGraphDoc_ClipDataManager, Reflection::Object, .label = "Clip Data Manager",
                .storesClassName = true)

CAnimGraphDoc_ClipData* CAnimGraphDoc_ClipDataManager::FindClipData(std::string_view clipName) const {
    // A negative slot means the name isn't in the table. An entry that holds null gives null as
    // well, so callers can't tell the two cases apart.
    const int slot = m_itemTable.Find(clipName, HashString(clipName));
    return slot < 0 ? nullptr : m_itemTable.Value(slot).Get();
}

CUtlVector<CAnimGraphDoc_ClipData*> CAnimGraphDoc_ClipDataManager::GetAllClipData() const {
    CUtlVector<CAnimGraphDoc_ClipData*> clips;
    // Walks the raw slots, of which some are free, so the order is the table's and not that of
    // names.
    for (int slot = 0; slot < m_itemTable.SlotCount(); ++slot)
        if (m_itemTable.IsOccupied(slot) && m_itemTable.Value(slot)) clips.push_back(m_itemTable.Value(slot).Get());
    return clips;
}
