#pragma once
// Things that happen at a frame of an animation: footsteps, sounds, effects.

#include "modeldoc/animation/markup.h"
#include "modeldoc/gamekeys.h"
#include "schemalib/platform_types.h"

// The game declares what kinds there are. The header of a class may say which of its keys hold how long the event
// lasts, and how fast it fades in and out, so that a timeline shows it as a range:
//
//     duration_info{ LengthSeconds = "duration" SpeedIn = "fade_in_speed" SpeedOut = "fade_out_speed" }
class CModelDocAnimEvent final : public CModelDocAnimMarkupBase, public IModelDocGameKeys {
public:
    FIELDS(CModelDocAnimEvent)
    FIELD(CUtlString, m_EventClass, {}, .key = "event_class", .label = "Frame", .hidden = true, .editor = EDIT_FRAME,
          .set = SETTER(SetEventClass))
    FIELD(int32_t, m_nFrame, 0, .key = "event_frame", .label = "Frame", .editor = EDIT_FRAME)
    FIELD(KeyValues3, m_EventKeys, KeyValues3(), .key = "event_keys")
    END_FIELDS

    void SetEventClass(const CUtlString& name); // keeps the keys that the new class has, too
    // A key that the event hasn't got isn't made. Getting tells whether its class has such a key.
    void SetEventKeyText(const char* key, const char* text);
    bool GetEventKeyText(const char* key, CUtlString* text) const;

    const CFGDClass* GetKeyClass() const override { return FindModelGameDataClass(m_EventClass.Get()); }
    KeyValues3& GetKeys() override { return m_EventKeys; }

    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    bool RemoveDynamicAttribute(IBaseToolAttr* attribute) override;
    void PostLoad(int childIndex) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    int GetMarkupFrames(int* start, int* peak, int* tail, int* end) override;
    void SetMarkupFrames(int start, int peak, int tail, int end) override;
};
