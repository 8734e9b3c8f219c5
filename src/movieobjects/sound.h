/*
 * Describes sounds as plain data elements that do no work of their own. A common base holds the
 * two names, and two separate kinds extend it: one with playback settings, the other with a
 * script, a source node and a record of replaced sounds.
 */
#pragma once
// What sound clips play.

#include "datamodel/element.h"

// A declaration is enough for the reference to the node below; sound.cpp includes dag.h.
class CDmeDag;

class CDmeSound : public CDmElement {
    FIELDS(CDmeSound)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SoundName, {}, .key = "soundname")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_GameSoundName, {}, .key = "gameSoundName")
    END_FIELDS
};

// Numbers start at 0, volume and pitch included, so whoever creates one has to fill them in.
class CDmeGameSound : public CDmeSound {
    FIELDS(CDmeGameSound)
    FIELD(CDmMemberVar<float>, m_flVolume, 0, .key = "volume")
    FIELD(CDmMemberVar<int32_t>, m_nLevel, 0, .key = "level")
    FIELD(CDmMemberVar<int32_t>, m_nPitch, 0, .key = "pitch")
    FIELD(CDmMemberVar<bool>, m_bStatic, false, .key = "static")
    FIELD(CDmMemberVar<int32_t>, m_nChannel, 0, .key = "channel")
    FIELD(CDmMemberVar<int32_t>, m_nFlags, 0, .key = "flags")
    FIELD(CDmMemberVar<Vector>, m_Origin, {}, .key = "origin")
    FIELD(CDmMemberVar<Vector>, m_Direction, {}, .key = "direction")
    END_FIELDS
};

// A scripted sound event, with the sounds that it replaced: entry i of the last four is one of them.
class CDmeSoundEvent : public CDmeSound {
    // The four arrays are matched by index alone: adding or removing an entry must be done in all
    // four.
    FIELDS(CDmeSoundEvent)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SoundEventScript, {}, .key = "soundEventScript")
    FIELD(CDmMemberElement<CDmeDag>, m_SourceDag, {}, .key = "sourceDag")
    FIELD(CDmMemberVar<int32_t>, m_nRandomSeed, -1, .key = "randomSeed")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ReplacedSoundEvents, {}, .key = "replacedSoundEvents")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ReplacedKsnds, {}, .key = "replacedKsnds")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ReplacedParentField, {}, .key = "replacedParentField")
    FIELD(CDmMemberArray<int32_t>, m_ReplacedParentIndex, {}, .key = "replacedParentIndex")
    END_FIELDS
};
