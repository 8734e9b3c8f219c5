/*
 * Finds the model in a document and works out which tool exported it, in order to tell which way
 * its axes point. GetModelSource goes through its evidence in a fixed order: export tags on the
 * document's root, then on the model, then the model's name, and at last the pattern of element
 * ids. GetDefaultAxisSystem combines that answer with the model's "upAxis" text. Nothing here
 * changes the document, and lookups that find nothing give null, Unknown or no value.
 */
#include "formatupdaters/model_source.h"

#include "formatupdaters/editing.h"

#include <algorithm>
#include <iterator>

const char* GetModelSourceName(DmxModelSource_t source) {
    // The order follows DmxModelSource_t, as the value is used as the index. Values outside the
    // table, negative ones included since the cast makes them huge, give the name of Unknown.
    static constexpr const char* kNames[] = {"DMX_MODEL_SOURCE_UNKNOWN",
                                             "maya",
                                             "modo",
                                             "sketchup",
                                             "Tolmer temp export",
                                             "houdini",
                                             "fbx2dmx",
                                             "xwutils_py"};
    const auto index = size_t(source);
    return kNames[index < std::size(kNames) ? index : 0];
}

// --- Where the model is ---------------------------------------------------------------------------------

static constexpr const char* kModelAttributes[] = {"model", "skeleton"};

CDmElement* FindModel(CDmElement* root) {
    if (IsType(root, "DmeModel")) return root;
    if (IsType(root, "DmElement"))
        for (const char* name : kModelAttributes)
            if (CDmElement* model = root->GetValueElement(name); IsType(model, "DmeModel")) return model;
    return nullptr;
}

CDmElement* FindModelRoot(CDmElement* element) {
    // A non-model counts as the root when FindModel succeeds on it. From a model the search goes
    // backwards through its referrers, those by "model" first.
    if (!IsType(element, "DmeModel")) return FindModel(element) ? element : nullptr;
    for (const char* name : kModelAttributes)
        for (CDmElement* referrer : GetReferrers(*element, name))
            if (IsType(referrer, "DmElement") && FindModel(referrer)) return referrer;
    return nullptr;
}

// --- Who made it ----------------------------------------------------------------------------------------

static DmxModelSource_t FindSourceInTags(const CDmElement& element) {
    static constexpr struct {
        const char* app;
        DmxModelSource_t source;
    } kApps[] = {
        {"maya", DmxModelSource_t::Maya},
        {"modo", DmxModelSource_t::Modo},
        {"sketchup", DmxModelSource_t::SketchUp},
        {"houdini", DmxModelSource_t::Houdini},
        {"fbx2dmx", DmxModelSource_t::Fbx},
        {"dmfbxserializer", DmxModelSource_t::Fbx},
    };
    // The first element attribute with "exporttags" somewhere in its name decides, even when its
    // app is unfamiliar and the answer is Unknown, unless a matching makefile came earlier. Later
    // attributes aren't looked at.
    for (const CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute()) {
        if (attribute->GetType() != DmAttributeType_t::Element) continue;
        const CDmElement* value = attribute->GetValueElement();
        if (value && IsOneOf(attribute->GetName(), {"makefile"}) && IsOneOf(value->GetName(), {"xwUtils.py"}))
            return DmxModelSource_t::XwUtils;
        if (K_stristr_fast(attribute->GetName(), "exporttags") == std::string::npos) continue;
        const char* app = value ? GetText(*value, "app") : "";
        for (const auto& row : kApps)
            if (K_stricmp_fast(app, row.app) == 0) return row.source;
        return StartsWithNoCase(app, "tolmer") ? DmxModelSource_t::Tolmer : DmxModelSource_t::Unknown;
    }
    return DmxModelSource_t::Unknown;
}

// One tool without tags gives elements ids like aaaaaaaa-aaaa-aaaa-aaaa-….
static bool HasRepeatedByteId(const CDmElement* element) {
    const std::array<uint8_t, 16>& id = element->GetId().m_Value;
    // The first ten bytes are the first four groups of the id. Multiples of 0x11 from 0xaa up are
    // 0xaa, 0xbb and so on to 0xff: 0xab leaves a remainder of 1 and 0x99 is too small.
    return id[0] >= 0xaa && id[0] % 0x11 == 0 &&
           std::all_of(id.begin(), id.begin() + 10, [&](uint8_t byte) { return byte == id[0]; });
}

DmxModelSource_t GetModelSource(CDmElement* root) {
    CDmElement* model = FindModel(root);
    if (!model) return DmxModelSource_t::Unknown;
    for (const CDmElement* element : {FindModelRoot(model), model})
        if (const auto source = element ? FindSourceInTags(*element) : DmxModelSource_t::Unknown;
            source != DmxModelSource_t::Unknown)
            return source;
    if (IsOneOf(model->GetName(), {"xwDmxIO SketchUpScene"})) return DmxModelSource_t::SketchUp;
    if (IsOneOf(model->GetName(), {"xwDmxIO houdiniSceneIO"})) return DmxModelSource_t::Houdini;
    constexpr int kLeastIds = 6;
    // Fewer than six such ids leave the source Unknown.
    const bool isSketchUp = std::ranges::count_if(DmWalk(root).Collect(), HasRepeatedByteId) >= kLeastIds;
    return isSketchUp ? DmxModelSource_t::SketchUp : DmxModelSource_t::Unknown;
}

std::optional<AxisSystem> GetDefaultAxisSystem(CDmElement* root) {
    constexpr AxisSystem kYUp{2, 2, 0}, kZUp{3, 1, 0}, kZUpBackwards{3, -2, 0};
    const CDmElement* model = FindModel(root);
    if (!model) return std::nullopt;
    const char up = LowerChar(*GetText(*model, "upAxis"));
    // Y settles it whatever the tool. Below, a Maya model that doesn't say Z still gets Y up,
    // while one from Modo gets Z up.
    if (up == 'y') return kYUp;
    switch (GetModelSource(root)) {
    case DmxModelSource_t::Unknown: return up == 'z' ? std::optional(kZUp) : std::nullopt;
    case DmxModelSource_t::Maya: return up == 'z' ? kZUpBackwards : kYUp;
    case DmxModelSource_t::Modo:
    case DmxModelSource_t::SketchUp:
    case DmxModelSource_t::Tolmer: return kZUp;
    default: return std::nullopt;
    }
}
