/*
 * Fills a terrain layer by letting a material render it from other layers, and shows the
 * material's parameters as attributes of the layer. GetShaderAttributes is the centre: inputs,
 * attribute lists, render requests and saving go through it, and it also creates missing stored
 * values and texture inputs. Update sizes the samples first, since MakeRequest copies their
 * dimensions, then renders and marks what changed. In a file, values and inputs share one table,
 * which loading splits again.
 */
#include "mapdoc/terrain/compositelayer.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/kv3elements.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/terrain/compositeattribute.h"
#include "mapdoc/terrain/worldheightlayer.h"
#include "morv0/logging.h"

#include <list>

ENUM_ROWS(TerrainOutputFormat_t, TERRAIN_OUTPUT_FORMATS)
CLASS(CMapTerrainLayerComposite, CMapTerrainLayer, .label = "Composite Layer",
      .metadata = {{"terrain_elemment_graph_category", "Layer Composite Operators"}})

CMapTerrainLayerComposite::CMapTerrainLayerComposite() = default;
// Defined here because m_Attributes owns objects of a class that the header only declares, and
// deleting them needs the whole type.
CMapTerrainLayerComposite::~CMapTerrainLayerComposite() = default;

// --- Modes ----------------------------------------------------------------------------------------------

static constexpr std::string_view kModePrefix = "materials/tools/terrain/composite_";

// An asset counts as a mode when its path has the prefix, it is a kmat of the mod "core", and its
// material has a nonzero "terrain_composite". The name is what follows the prefix:
// "composite_height_mask.kmat" becomes "Height_mask".
CUtlVector<ToolAttrStringChoice_t> FindCompositeModes() {
    CUtlVector<ToolAttrStringChoice_t> modes;
    CUtlVector<IAsset*> assets;
    if (g_pAssetSystem) g_pAssetSystem->GetAllAssets(&assets);
    for (const IAsset* asset : assets) {
        std::string name = asset->GetName();
        int mod = -1;
        if (!name.starts_with(kModePrefix)) continue; // names of assets are in lower case
        if (GetFileExtension(name) != "kmat" || !asset->GetModIndex(&mod) ||
            K_stricmp_fast(g_pAssetSystem->GetModName(mod), "core") != 0)
            continue;
        // Loading comes after the tests of name and mod, so that other assets aren't loaded just
        // to be skipped.
        const CMaterialHandle material = LoadMaterial(name);
        if (GetMaterialInt(material, CUtlStringToken("terrain_composite")) == 0) continue;
        name = StripExtension(name).substr(kModePrefix.size());
        // An empty mode means that the layer has no material, so it can't be a choice.
        if (name.empty()) continue;
        if (name[0] >= 'a' && name[0] <= 'z') name[0] -= 'a' - 'A';
        modes.push_back({name, name, GetMaterialText(material, CUtlStringToken("composite_description"))});
    }
    return modes;
}

const ToolAttrHooks g_CompositeModeChoices{
    .textChoices = [](void*, const ToolAttrPath&, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        choices = FindCompositeModes();
        return true;
    }};

CUtlString CMapTerrainLayerComposite::GetMaterialName() const {
    return m_CompositeMode.IsEmpty() ? "" : std::string(kModePrefix) + m_CompositeMode.Get() + ".kmat";
}

// A name that the user gave comes first, then the mode, then whatever the base class says.
CUtlString CMapTerrainLayerComposite::GetGraphName() const {
    return m_DisplayName.IsEmpty() && !m_CompositeMode.IsEmpty() ? m_CompositeMode : CMapTerrainLayer::GetGraphName();
}

// --- Parameters -----------------------------------------------------------------------------------------

CTerrainInput* CMapTerrainLayerComposite::FindTextureInput(const CUtlString& name) {
    // The pointer leads into m_TextureInputs and is good until an input is added or the list is
    // cleared.
    const auto found = std::ranges::find(m_TextureInputs, name, &CTerrainInput::m_Name);
    return found == m_TextureInputs.end() ? nullptr : &*found;
}

// Attributes are refreshed before pointers to inputs are collected, since the refresh may add
// inputs and so move the existing ones.
void CMapTerrainLayerComposite::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    // This is asked each frame: a material that isn't there isn't looked for again.
    if (m_AttributesOf != GetMaterialName() || !m_Attributes.empty()) GetShaderAttributes();
    // When no attribute comes from the material, as without a renderer, nothing tells which inputs
    // it uses, so all of them are given. Otherwise leftovers are dropped: with textures A and B in
    // the material and a stored input C, the result is A and B.
    const bool isMaterialKnown =
        std::ranges::any_of(m_Attributes, [](const auto& attribute) { return attribute->IsOfMaterial(); });
    for (CTerrainInput& input : m_TextureInputs)
        if (!isMaterialKnown || std::ranges::any_of(m_Attributes, [&](const auto& attribute) {
                return attribute->IsOfMaterial() && attribute->IsTexture() &&
                       attribute->GetParameter().name == input.m_Name;
            }))
            inputs.push_back(&input);
}

void CMapTerrainLayerComposite::GetStoredInputs(CUtlVector<CTerrainInput*>& inputs) {
    for (CTerrainInput& input : m_TextureInputs) inputs.push_back(&input);
}

// Attributes stay where they are while the material does, since one of them may be what changes the layer.
std::vector<CCompositeAttribute*> CMapTerrainLayerComposite::GetShaderAttributes() {
    const CUtlString material = GetMaterialName();
    // An empty list is asked for again even if the material is the same. Clearing destroys the old
    // attributes, so pointers from earlier calls end with a change of material.
    if (m_AttributesOf != material || m_Attributes.empty()) {
        m_Attributes.clear();
        // Noted even if no parameters are found, which is how GetInputs knows that this material
        // has been tried.
        m_AttributesOf = material;
        if (g_pTerrainCompositor && !material.IsEmpty())
            for (CompositeParameter_t& parameter : g_pTerrainCompositor->GetParameters(material.Get())) {
                // Stored, so that the map stays as it is when the material gets other defaults.
                if (parameter.type != CompositeParameter_t::TEXTURE && !m_ShaderValues.FindMember(parameter.name.Get()))
                    *m_ShaderValues.FindOrCreateMember(parameter.name.Get()) = parameter.defaultValue;
                m_Attributes.push_back(std::make_unique<CCompositeAttribute>(std::move(parameter)));
            }
    }
    // Names are compared without regard to case or type, so a stored "strength" adds nothing
    // beside a parameter "Strength".
    const auto addMissing = [this](const CUtlString& name, CompositeParameter_t::Type type) {
        const bool isThere = std::ranges::any_of(
            m_Attributes, [&](const auto& attribute) { return !K_stricmp_fast(attribute->GetName(), name); });
        if (!isThere) m_Attributes.push_back(std::make_unique<CCompositeAttribute>(name, type));
    };
    // Done at each call, since values and inputs can arrive after the list was built. A stored
    // value doesn't say what type its parameter had, hence UNKNOWN.
    for (int i = 0; i < m_ShaderValues.GetMemberCount(); ++i)
        addMissing(m_ShaderValues.GetMemberName(i), CompositeParameter_t::UNKNOWN);
    for (const CTerrainInput& input : m_TextureInputs) addMissing(input.m_Name, CompositeParameter_t::TEXTURE);
    // The other direction: a texture of a new material gets an unconnected input, so that there is
    // something to connect and to save.
    for (const auto& attribute : m_Attributes)
        if (attribute->IsTexture() && !FindTextureInput(attribute->GetName()))
            m_TextureInputs.push_back(CTerrainInput(attribute->GetName()));

    std::vector<CCompositeAttribute*> shown; // a value without a parameter may have been removed
    // An attribute whose value was removed stays in m_Attributes and is just left out here.
    // Deleting it could destroy the object whose RemoveValue is still running.
    for (const auto& attribute : m_Attributes)
        if (attribute->GetParameter().type != CompositeParameter_t::UNKNOWN ||
            m_ShaderValues.FindMember(attribute->GetName()))
            shown.push_back(attribute.get());
    return shown;
}

void CMapTerrainLayerComposite::OnMemberChanged(const void* member) {
    CMapTerrainLayer::OnMemberChanged(member);
    // Members are told apart by address. Another mode means another material and so another list
    // of attributes, which listeners have to fetch again.
    const CMapDoc* document = member == &m_CompositeMode ? GetMapDoc() : nullptr;
    if (document) document->FireEvent(kMapNodeAttributeListChanged, this);
}

void CMapTerrainLayerComposite::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CMapTerrainLayer::GetAttributes(path, attributes);
    for (CCompositeAttribute* attribute : GetShaderAttributes()) attributes.push_back(attribute);
}

void CMapTerrainLayerComposite::GetPropertyNames(CUtlVector<CUtlString>& names) {
    CMapTerrainLayer::GetPropertyNames(names);
    for (CCompositeAttribute* attribute : GetShaderAttributes()) names.push_back(attribute->GetName());
}

IBaseToolAttr* CMapTerrainLayerComposite::FindAttribute(const char* name) {
    // The layer's own attributes win over a parameter of the same name.
    if (IBaseToolAttr* attribute = CMapTerrainLayer::FindAttribute(name)) return attribute;
    for (CCompositeAttribute* attribute : GetShaderAttributes())
        if (!K_stricmp_fast(attribute->GetName(), name)) return attribute;
    return nullptr;
}

// --- Updates --------------------------------------------------------------------------------------------

CompositeRequest_t CMapTerrainLayerComposite::MakeRequest() {
    // Width, height and channels are those of m_Samples at this moment, so SetSampleSpacing has to
    // come before.
    CompositeRequest_t request{.material = GetMaterialName(),
                               .width = m_Samples.width,
                               .height = m_Samples.height,
                               .channels = m_Samples.channels,
                               .halfHeight = m_Samples.halfHeight,
                               .terrainSize = m_Samples.terrainSize,
                               .textures = {},
                               .values = {}};
    for (const CCompositeAttribute* attribute : GetShaderAttributes()) {
        if (!attribute->IsOfMaterial()) continue; // another mode has left it
        if (attribute->IsTexture()) {
            const CTerrainInput* input = FindTextureInput(attribute->GetParameter().name);
            const CMapTerrainLayer* layer = input ? input->FindLayer(*this) : nullptr;
            const bool hasSamples = layer && layer->GetSamples().Count() > 0; // some have them only after a frame
            // Points at the source layer's samples without copying them, so the request must be
            // used before that layer changes. A source without samples is passed like an
            // unconnected one.
            request.textures.push_back({attribute->GetParameter().name, hasSamples ? &layer->GetSamples() : nullptr});
        } else if (attribute->GetParameter().type != CompositeParameter_t::UNKNOWN) {
            request.values.push_back(attribute->GetShaderValue(m_ShaderValues));
        }
    }
    return request;
}

// Materials know nothing of holes, and would mix the number that stands for one with the heights around it. So they get
// sources without holes, and another time with them, to tell where their result depends on one.
static bool RenderWithHoles(const CompositeRequest_t& request, std::span<float> samples) {
    // Written as a negation so that NaN counts as a hole too, since its comparisons are false. A
    // height of 512 isn't one, infinity is.
    const auto isHole = [](float value) { return !(std::abs(value) < 1e30f); };
    CompositeRequest_t filled = request;
    // A list, because its elements stay in place when more are added. In a vector, the pointers
    // already put into the textures could dangle.
    std::list<TerrainSamples_t> sources;
    for (CompositeRequest_t::Texture& texture : filled.textures)
        if (texture.samples && std::ranges::any_of(texture.samples->values, isHole)) {
            texture.samples = &sources.emplace_back(*texture.samples);
            std::ranges::replace_if(sources.back().values, isHole, 0.0f);
        }
    // Empty when no source has holes, and then one rendering is enough.
    std::vector<float> mixed(sources.empty() ? 0 : samples.size());
    // The result with holes goes to a separate buffer, so a failure in either call leaves the
    // caller's samples as they were.
    if (!mixed.empty() && !g_pTerrainCompositor->Render(request, mixed)) return false;
    if (!g_pTerrainCompositor->Render(filled, samples)) return false;
    // A large number stays large when mixed: 1e32 with a weight of 0.1 gives about 1e31, still a
    // hole. With a weight of 0.001 it gives 1e29, and the sample keeps the height from the filled
    // sources.
    for (size_t i = 0; i < mixed.size(); ++i)
        if (isHole(mixed[i])) samples[i] = CMapTerrainLayerWorldHeight::kNothing;
    return true;
}

void CMapTerrainLayerComposite::Update(TerrainUpdateRecord_t& record) {
    // The format's number is the count of channels, so Color gives 3. A number outside the list is
    // brought into range: 0 becomes 1 and 7 becomes 4.
    const bool isNewForm = SetSampleSpacing(m_flSampleSpacing, std::clamp(int(m_OutputFormat), 1, 4));
    // Starts as zeros, which is what the layer holds when there is no renderer or the material
    // can't be drawn.
    std::vector<float> samples(m_Samples.values.size());
    if (!g_pTerrainCompositor) {
        static bool s_bWarned = false;
        if (!std::exchange(s_bWarned, true))
            Warning("Composite layers of terrains stay empty: they need a program that renders.\n");
    } else if (!RenderWithHoles(MakeRequest(), samples)) {
        Warning("Terrain layer \"%s\": %s can't be drawn.\n", GetName(), GetMaterialName().Get());
    }
    // An equal result of the same form isn't marked as a change.
    if (samples == m_Samples.values && !isNewForm) return;
    m_Samples.values = std::move(samples);
    // Source regions are enough only when nothing but the content of the sources changed. A new
    // form, a change of the layer itself or other sources can alter any sample.
    const bool isEverywhere = isNewForm || record.changedItself || record.readsOtherLayers;
    MarkChanged(record, isEverywhere ? std::vector{GetWholeRegion()} : record.GetSourceRegions());
}

// --- Files ----------------------------------------------------------------------------------------------

static constexpr const char* kShaderAttributes = "shaderAttributes";

void CMapTerrainLayerComposite::PreSaveToFile() {
    CMapTerrainLayer::PreSaveToFile();
    GetShaderAttributes(); // which adds the values of a new mode
    // A copy, so that the entries for inputs don't end up among the layer's values.
    KeyValues3 stored = m_ShaderValues;
    for (const CTerrainInput& input : m_TextureInputs) {
        KeyValues3& source = *stored.FindOrCreateMember(input.m_Name.Get());
        // The member may be new or hold a value of the same name, and has to be a table before
        // members are added. Its "sourceNode" is what loading recognizes an input by.
        source.SetToEmptyTable();
        source.FindOrCreateMember("sourceNode")->SetInt(input.m_nSourceNodeID);
        source.FindOrCreateMember("sourceOutput")->SetString(input.m_SourceOutputName.Get());
    }
    StoreKV3ToAttribute(stored, kShaderAttributes, *this);
}

void CMapTerrainLayerComposite::PostSaveToFile() {
    CMapTerrainLayer::PostSaveToFile();
    // The attribute exists just for the file. In memory, m_ShaderValues and m_TextureInputs hold
    // the data.
    RemoveAttributeWithElements(*this, kShaderAttributes);
}

void CMapTerrainLayerComposite::PostLoadFromFile() {
    CMapTerrainLayer::PostLoadFromFile();
    KeyValues3 stored;
    // Without the attribute, values and inputs keep what they have.
    if (!LoadAttributeToKV3(*this, kShaderAttributes, stored)) return;
    RemoveAttributeWithElements(*this, kShaderAttributes);
    m_ShaderValues = KeyValues3(KV3BasicType::Table);
    m_TextureInputs.clear();
    for (int i = 0; i < stored.GetMemberCount(); ++i) {
        const KeyValues3& member = *stored.GetMember(i);
        const char* name = stored.GetMemberName(i);
        // A member with "sourceNode" is an input, anything else a value, whether or not the
        // present material knows its name.
        if (!member.FindMember("sourceNode")) {
            *m_ShaderValues.FindOrCreateMember(name) = member;
            continue;
        }
        CTerrainInput& input = m_TextureInputs.emplace_back(name);
        // Negative IDs in a file become 0.
        input.m_nSourceNodeID = std::max(member.GetMemberInt("sourceNode"), 0);
        input.m_SourceOutputName = member.GetMemberString("sourceOutput");
    }
}
