/*
 * Updates the parts of models: joint lists, constraint targets, vertex streams, animation clips
 * and axes. The steps for single elements check the type themselves and leave other elements
 * alone. The two for animations share GetAnimations, which returns nothing unless the element is
 * the root of an animation document. The conversion of axes can refuse a document: it takes the
 * source and the default axes from the model source functions, writes an "axisSystem" element in
 * place of the "upAxis" text and then records the source in the export tags.
 */
#include "formatupdaters/model_source.h"
#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"

void BuildJointList(CDmElement& model) {
    // A model without "jointTransforms" keeps whatever "jointList" it has.
    if (!IsType(&model, "DmeModel") || !ElementArray(&model, "jointTransforms").IsValid()) return;
    ElementArray joints(&model, "jointList", true);
    if (!joints.IsValid()) return;
    joints.RemoveAll();
    // A joint or dag refers to its transform, so the owner is found through the referrers. The
    // order of the transforms is kept, and the break takes one owner for each of them even when
    // several share it.
    for (const CDmElement* transform : GetElements(&model, "jointTransforms"))
        for (const CDmElement* owner : GetReferrers(*transform, "transform"))
            if (IsType(owner, "DmeJoint", "DmeDag")) {
                joints.AddToTail(owner->GetHandle());
                break;
            }
    model.RemoveAttribute("jointTransforms");
}

void RemoveEmbeddedConstraintTargets(CDmElement& element) {
    if (IsType(&element, "DmeDag")) element.RemoveAttribute("parentConstraint");
    if (IsType(&element,
               "DmeRigPointConstraintOperator",
               "DmeRigOrientConstraintOperator",
               "DmeRigAimConstraintOperator",
               "DmeRigRotationConstraintOperator",
               "DmeRigParentConstraintOperator",
               "DmeRigIKConstraintOperator"))
        element.RemoveAttribute("embeddedTarget");
}

// --- Streams of vertices --------------------------------------------------------------------------------

// "texcoord$0" for "textureCoordinates", with the same ending for indices; other names as they are.
static std::string GetNewStreamName(std::string_view name) {
    static constexpr struct {
        const char *oldName, *newName;
    } kStreams[] = {
        {"positions", "position$0"},
        {"normals", "normal$0"},
        {"tangents", "tangent$0"},
        {"textureCoordinates", "texcoord$0"},
        {"colors", "color$0"},
        {"jointWeights", "blendweights$0"},
        {"jointIndices", "blendindices$0"},
        {"balance", "balance$0"},
        {"speed", "speed$0"},
        {"wrinkle", "wrinkle$0"},
    };
    // "normalsIndices" matches nothing as a whole, then loses its ending and becomes
    // "normal$0Indices". "jointIndices" is itself in the table and gives "blendindices$0". New
    // names aren't in the table, so a second pass changes nothing.
    for (const char* ending : {"", "Indices"}) {
        if (!EndsWithNoCase(name, ending)) continue;
        const std::string_view stream = name.substr(0, name.size() - strlen(ending));
        for (const auto& [oldName, newName] : kStreams)
            if (K_stricmp_fast(stream, oldName) == 0) return std::string(newName) + ending;
    }
    return std::string(name);
}

void RenameVertexStreams(CDmElement& vertexData) {
    if (!IsType(&vertexData, "DmeVertexData")) return;
    for (CDmAttribute* attribute = vertexData.FirstAttribute(); attribute; attribute = attribute->NextAttribute()) {
        CDmArrayRef<CUtlSymbolLarge> names(attribute);
        // The format lists the streams by name, so its entries have to change along with the
        // attributes they name.
        if (names.IsValid() && std::string_view(attribute->GetName()) == "vertexFormat") {
            for (int i = 0; i < names.Count(); ++i)
                names.Set(i, g_pDataModel->GetSymbol(GetNewStreamName(names[i].String())));
        } else if (const std::string name = GetNewStreamName(attribute->GetName()); name != attribute->GetName()) {
            attribute->SetName(name);
        }
    }
}

// --- The animations of a model document -----------------------------------------------------------------

// None when the element isn't the root of one.
static std::vector<CDmElement*> GetAnimations(const CDmElement& root) {
    const CDmElement* list = root.GetValueElement("animationList");
    std::vector<CDmElement*> clips;
    if (IsType(&root, "DmElement") && IsType(root.GetValueElement("skeleton"), "DmeModel") &&
        IsType(list, "DmeAnimationList"))
        clips = GetElements(list, "animations");
    std::erase_if(clips, [](const CDmElement* clip) { return !IsType(clip, "DmeChannelsClip"); });
    return clips;
}

void AddChannelsClipSkeletons(CDmElement& element) {
    // The skeleton can't be null inside the loop, as GetAnimations returns no clips without one.
    for (CDmElement* clip : GetAnimations(element))
        clip->SetValue("skeleton", element.GetValueElement("skeleton")->GetHandle());
    RenameVertexStreams(element);
}

void AddAnimationPrefixData(CDmElement& root) {
    const std::vector<CDmElement*> clips = GetAnimations(root);
    if (clips.empty()) return;
    const CDmElement& clip = *clips[0];
    // What can be read of a document without the rest of it.
    CDmAttribute* attribute = root.GetOrCreateAttribute("$prefix_attribute$", DmAttributeType_t::Element);
    if (!attribute) return;
    CDmElement* prefix = attribute->GetValueElement();
    if (!prefix) {
        prefix = CreateElement(root, "$prefix_element$", "");
        attribute->SetValue(prefix->GetHandle());
    }
    // Stored as a float though the clip has an integer, and not set when the clip has no rate. The
    // duration below is set in either case, to zero without a time frame.
    if (clip.HasAttribute("frameRate")) prefix->SetValue("anim_frameRate", float(clip.GetValue<int32_t>("frameRate")));
    const CDmElement* timeFrame = clip.GetValueElement("timeFrame");
    prefix->SetValue("anim_duration", timeFrame ? timeFrame->GetValue<DmeTime_t>("duration") : DmeTime_t());
}

// --- Axes -----------------------------------------------------------------------------------------------

static void UpdateExportTags(CDmElement& root, DmxModelSource_t source) {
    // Takes the first attribute with this text in its name, such as "myExportTags", and renames
    // it; a new one is made when there is none.
    CDmAttribute* attribute = root.FirstAttribute();
    while (attribute && K_stristr_fast(attribute->GetName(), "exporttags") == std::string::npos)
        attribute = attribute->NextAttribute();
    if (attribute)
        attribute->SetName("exportTags");
    else
        attribute = root.CreateAttribute("exportTags", DmAttributeType_t::Element);
    if (attribute->GetType() != DmAttributeType_t::Element) return;
    CDmElement* tags = attribute->GetValueElement();
    if (!tags) {
        tags = CreateElement(root, "DmeExportTags", "exportTags");
        attribute->SetValue(tags->GetHandle());
    }
    tags->SetName("exportTags");
    // An unknown source leaves an app that is already there. A known one gets its standard name:
    // "dmfbxserializer" becomes "fbx2dmx".
    if (source != DmxModelSource_t::Unknown) tags->SetValue("app", GetModelSourceName(source));
}

bool ConvertAxisSystem(CDmElement* root) {
    // FindModel looks inside a "DmElement", so the type has to be changed first.
    if (IsType(root, "DmeElement")) root->SetType("DmElement");
    CDmElement* model = FindModel(root);
    if (!model) return true;
    const DmxModelSource_t source = GetModelSource(root);
    // The default axes depend on "upAxis", which is removed below, so they have to be read now.
    const std::optional<AxisSystem> defaultAxes = GetDefaultAxisSystem(root);
    if (!defaultAxes)
        return Refuse(*model,
                      IsOneOf(GetText(*model, "upAxis"), {"Z"}) ? "nothing says which of its axes points forward"
                                                                : "nothing says which of its axes points up");

    AxisSystem axes = *defaultAxes;
    const CDmElement* old = model->GetValueElement("axisSystem");
    if (old && IsOneOf(old->GetTypeString(), {"DmeAxisSystem"})) {
        // This tool wrote the axes of another convention when Y pointed up.
        const bool isWrong = source == DmxModelSource_t::Maya && IsOneOf(GetText(*model, "upAxis"), {"Y"}) &&
                             old->GetValue<int32_t>("upAxis") == 3 && old->GetValue<int32_t>("forwardParity") == 1;
        // Attributes that the old element lacks fall back to the default axes.
        axes = isWrong ? AxisSystem{3, -2, 0}
                       : AxisSystem{old->GetValue<int32_t>("upAxis", axes.upAxis),
                                    old->GetValue<int32_t>("forwardParity", axes.forwardParity),
                                    old->GetValue<int32_t>("coordSys", axes.coordSys)};
    }
    if (model->HasAttribute("upAxis", DmAttributeType_t::String)) model->RemoveAttribute("upAxis");
    CDmElement* axisSystem = CreateElement(*model, "DmeAxisSystem", "axisSystem");
    axisSystem->SetValue("upAxis", axes.upAxis);
    axisSystem->SetValue("forwardParity", axes.forwardParity);
    axisSystem->SetValue("coordSys", axes.coordSys);
    model->SetValue("axisSystem", axisSystem->GetHandle());
    // The root given may be the model itself; when no document root refers to it, no tags are
    // written.
    if (CDmElement* documentRoot = FindModelRoot(root)) UpdateExportTags(*documentRoot, source);
    return true;
}

// Without a model this leaves the root untouched, whereas ConvertAxisSystem may change its type
// before it looks for one.
bool UpdateModelAxisSystem(CDmElement* root) { return !FindModel(root) || ConvertAxisSystem(root); }
