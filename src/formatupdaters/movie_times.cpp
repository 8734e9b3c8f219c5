/*
 * Brings the attributes of one element to newer names and types. A table says, by element type,
 * which attributes are removed, renamed or turned into times, and each call goes through it once
 * from top to bottom. Attributes that belong to curve info are handled after the table.
 */
#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

void ConvertTimeAttributes(CDmElement& element) {
    enum Change { Remove, Rename, ToTime };
    static constexpr struct {
        const char* type;
        Change change;
        // Null except in Rename rows, the only ones that read it.
        const char *attribute, *newName = nullptr;
    } kChanges[] = {
        {"DmeProjectedLight", Remove, "textureFrame"},
        {"DmeProjectedLight", ToTime, "animationTime"},
        {"DmeFilmClip", Remove, "lights"},
        {"DmeFilmClip", ToTime, "fadeIn"},
        {"DmeFilmClip", ToTime, "fadeOut"},
        {"DmeBookmark", ToTime, "time"},
        {"DmeBookmark", ToTime, "duration"},
        {"DmeTimeFrame", Rename, "startTime", "start"},
        {"DmeTimeFrame", Rename, "durationTime", "duration"},
        {"DmeTimeFrame", Rename, "offsetTime", "offset"},
        {"DmeTimeFrame", ToTime, "start"},
        {"DmeTimeFrame", ToTime, "duration"},
        {"DmeTimeFrame", ToTime, "offset"},
        {"DmeTimeSelection", ToTime, "falloff_left"},
        {"DmeTimeSelection", ToTime, "falloff_right"},
        {"DmeTimeSelection", ToTime, "hold_left"},
        {"DmeTimeSelection", ToTime, "hold_right"},
        {"DmeTimeSelection", ToTime, "resampleinterval"},
        {"DmeProceduralPresetSettings", ToTime, "staggerinterval"},
        {"DmeGameParticleSystem", ToTime, "simulationTime"},
        {"DmeGameParticleSystem", ToTime, "startTime"},
        {"DmeGameParticleSystem", ToTime, "emissionStopTime"},
        {"DmeGameParticleSystem", ToTime, "endTime"},
        {"DmeCamera", ToTime, "shutterSpeed"},
    };
    // Touches float and int attributes only, so one that is missing or already a time is left
    // alone.
    const auto makeTime = [&](const char* name) {
        if (element.HasAttribute(name, DmAttributeType_t::Float) || element.HasAttribute(name, DmAttributeType_t::Int))
            element.GetAttribute(name)->ChangeType(DmAttributeType_t::Time);
    };
    // The order of rows counts: "startTime" must have become "start" before the row that turns
    // "start" into a time, or that row finds nothing to convert.
    for (const auto& [type, change, attribute, newName] : kChanges) {
        if (!IsType(&element, type)) continue;
        if (change == Remove) element.RemoveAttribute(attribute);
        if (change == Rename) element.RenameAttribute(attribute, newName);
        if (change == ToTime) makeTime(attribute);
    }
    // Chosen by what FindLogType returns instead of a type name, so it can't be a row of the
    // table.
    if (FindLogType(element, "CurveInfo")) makeTime("rightEdgeTime");
}
