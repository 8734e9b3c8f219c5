// Materials: a block that is named after its shader, with parameters, blocks of parameters for other shaders and a
// block of proxies, which animate parameters. A file may also be a patch of another one.

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <cmath>

// --- Patches --------------------------------------------------------------------------------------------

// Only changes values that are there.
static void ReplaceValues(KeyValues& material, const KeyValues& patch) {
    // Names that the material lacks are passed over. A plain value replaces whatever stands under
    // its name, a block is merged into a block, and a block that meets a plain value changes
    // nothing.
    for (const KeyValues& value : patch.SubKeys()) {
        KeyValues* old = material.FindKey(value.GetName());
        if (old && !value.IsBlock()) *old = value;
        if (old && old->IsBlock() && value.IsBlock()) ReplaceValues(*old, value);
    }
}

// Reads the top block of the file that a patch names. False, after a warning, when the path is
// refused or the file cannot be read.
static bool ReadIncluded(const ImportSource& source, const std::string& name, KeyValues* block) {
    std::string path = name;
    // The path must be relative to the game's files. The test for an empty name comes first
    // because a later one looks at the first character.
    if (name.empty() || K_IsAbsolutePath(name) || IsPathSeparator(name[0]) || !K_RemoveDotSlashes(path)) {
        Warning("%s: \"%s\" is no file of the game\n", source.name.c_str(), name.c_str());
        return false;
    }
    CUtlBuffer text;
    // The included file's own path is passed on as the source name, so that messages about its
    // contents point to it and not to the patch.
    if (g_pFullFileSystem && g_pFullFileSystem->ReadFile(path.c_str(), nullptr, text))
        return ReadTopBlock({text.View(), path, source.file}, block);
    Warning("%s: the material \"%s\" that it patches is missing\n", source.name.c_str(), path.c_str());
    return false;
}

// Each round reads the material that the patch names, changes it and puts it in place of the
// patch. If the result is a patch again, the next round resolves that one. When a file cannot be
// read, the material stays the patch that it was.
static void ApplyPatches(const ImportSource& source, KeyValues& material) {
    constexpr int kMaxPatches = 10;
    for (int i = 0; IsOneOf(material.GetName(), {"patch"}); ++i) {
        // Stops files that include each other in a circle. Ten patches in a row are still
        // resolved; if the tenth leads to yet another patch, the loop gives up.
        if (i == kMaxPatches) return Warning("Infinite recursion in patch file?\n");
        KeyValues included("");
        if (!ReadIncluded(source, material.GetString("include"), &included)) return;
        if (const KeyValues* inserted = material.FindKey("insert"))
            for (const KeyValues& value : inserted->SubKeys())
                if (!value.IsBlock()) {
                    // Unlike "replace", "insert" also adds names that the material lacks. Blocks
                    // below "insert" are skipped.
                    KeyValues* old = included.FindKey(value.GetName());
                    old ? void(*old = value) : void(included.AddSubKey(value));
                }
        // Runs after the insertions, so it also finds names that were just added, and its value
        // wins when both blocks set the same name.
        if (const KeyValues* replaced = material.FindKey("replace")) ReplaceValues(included, *replaced);
        // Comes last because the blocks used above are part of the old material, which this
        // overwrites.
        material = std::move(included);
    }
}

// --- Parameters -----------------------------------------------------------------------------------------

template <class T> static bool Set(CDmElement& element, TextView name, const T& value) {
    // The type of the value decides the type of the attribute. Failure to get one is handed up as
    // false, and ImportParameters then reports the parameter by name.
    CDmAttribute* attribute = element.GetOrCreateAttribute(name, DmValueType<T>::type);
    if (!attribute) return false;
    attribute->SetValue(value);
    attribute->AddFlag(DMATTRIBUTE_MUST_FOLLOW);
    return true;
}

// How a texture is placed: turned and scaled about its centre, then moved.
static KMatrix BuildTextureTransform(const float (&v)[7]) {
    // The order of the seven numbers is that in which ImportParameter scans them.
    const auto [centerX, centerY, scaleX, scaleY, angle, moveX, moveY] = v;
    KMatrix toOrigin, scale, rotation, toPlace;
    toOrigin.BuildTranslation(-centerX, -centerY, 0);
    scale.BuildScale(scaleX, scaleY, 1);
    rotation.BuildRotationZ(angle);
    toPlace.BuildTranslation(centerX + moveX, centerY + moveY, 0);
    // The rightmost matrix acts first. With centre 0.5 0.5, scale 2 2, no turn and no move, the
    // point (1, 0.5) goes to (0.5, 0), then (1, 0), then (1.5, 0.5), while the centre stays where
    // it is.
    return toPlace * rotation * scale * toOrigin;
}

// "[ 1 0.5 0 ]", or "{ 255 128 0 }" for the same in bytes.
static bool ImportVector(const ImportSource& source, CDmElement& element, TextView name, const std::string& text) {
    // The caller has seen an opening bracket, so start is valid. Either closing bracket ends the
    // vector, whichever opened it. Without one, end is the length of the text: that brings a
    // warning, and the rest of the text is still read.
    const size_t start = text.find_first_of("[{"), end = std::min(text.find_first_of("]}", start), text.size());
    if (end == text.size())
        Warning("Warning in .KMT file (%s): no ']' or '}' found in vector key \"%s\".\n"
                "Did you forget to surround the vector with \"s?\n",
                source.name.c_str(),
                std::string(name).c_str());
    const std::string inner = text.substr(start + 1, end - start - 1);
    const size_t words = K_SplitString(inner, " \t\r\n").size();
    float v[16];
    const size_t count = ScanFloats(inner, v);
    // Fewer numbers than words means that a word was not a number, as in "[ 1 x 0 ]". A full array
    // is let through, since further words then had no room.
    if (count == 0 || (count < words && count < std::size(v))) {
        Warning("Error in .KMT file: error parsing vector element \"%s\" in \"%s\"\n",
                std::string(name).c_str(),
                source.name.c_str());
        return false;
    }
    // Braces hold bytes: "{ 255 128 0 }" becomes about 1, 0.502 and 0. Sixteen numbers in braces
    // are not made a matrix; they end in the default case below, which keeps the original text.
    if (text[start] == '{')
        for (float& component : std::span(v, count)) component *= 0.003921569f;
    else if (count == 16) {
        KMatrix matrix;
        std::copy(std::begin(v), std::end(v), &matrix.m[0][0]);
        return Set(element, name, matrix);
    }
    switch (count) {
    case 1: return Set(element, name, v[0]);
    case 2: return Set(element, name, Vector2D{v[0], v[1]});
    case 3: return Set(element, name, Vector{v[0], v[1], v[2]});
    case 4: return Set(element, name, Vector4D{v[0], v[1], v[2], v[3]});
    default: return Set(element, name, g_pDataModel->GetSymbol(text)); // more than a vector can hold
    }
}

// Settles the type by trying from the most specific form to the least: numbers already typed by
// the parser, then brackets, then a texture transform, and finally plain text. Names are
// lowercased.
static bool ImportParameter(const ImportSource& source, CDmElement& element, const KeyValues& key) {
    const std::string name = LowerText(key.GetName()), text = key.GetString();
    const size_t start = text.find_first_not_of(" \t");
    float v[7];
    if (key.GetDataType() == KeyValues::TYPE_INT) return Set(element, name, int32_t(key.GetInt()));
    if (key.GetDataType() == KeyValues::TYPE_FLOAT) return Set(element, name, key.GetFloat());
    if (start != text.npos && (text[start] == '[' || text[start] == '{'))
        return ImportVector(source, element, name, text);
    // Counts as a transform only when all seven numbers are found. A text that stops after the
    // scale yields four and is kept as a string. A blank in the format matches any run of white
    // space, or none.
    if (K_sscanf(text.c_str(),
                 " center %f %f scale %f %f rotate %f translate %f %f",
                 &v[0],
                 &v[1],
                 &v[2],
                 &v[3],
                 &v[4],
                 &v[5],
                 &v[6]) == 7)
        return Set(element, name, BuildTextureTransform(v));
    return Set(element, name, g_pDataModel->GetSymbol(text));
}

// Stops at the first parameter that fails. Blocks are left to ReadMaterial.
static bool ImportParameters(const ImportSource& source, CDmElement& element, const KeyValues& block) {
    for (const KeyValues& key : block.SubKeys())
        if (!key.IsBlock() && !ImportParameter(source, element, key)) {
            Warning("Error importing kmt shader parameter %s\n", key.GetName());
            return false;
        }
    return true;
}

// --- Reading --------------------------------------------------------------------------------------------

static CDmElement* AddChild(CDmElement& root, const char* array, const KeyValues& block, const char* editorType) {
    // A fallback gets no shader attribute of its own here; the name of its element carries the
    // shader, and AddBlocks falls back to that name when writing.
    CDmElement* child = CreateElement(root, "DmElement", block.GetName());
    child->SetValue("editorType", editorType);
    ElementArray(&root, array).AddToTail(child->GetHandle());
    return child;
}

static void ImportProxies(CDmElement& root, const KeyValues& proxies) {
    for (const KeyValues& block : proxies.SubKeys()) {
        // Loose values between the proxies are passed over.
        if (!block.IsBlock()) continue;
        CDmElement* proxy = AddChild(root, "proxies", block, "kmtProxy");
        proxy->SetValue("proxyType", block.GetName());
        // Other than shader parameters, these keep the case of their names, and texts in brackets
        // stay texts.
        for (const KeyValues& key : block.SubKeys()) {
            if (key.IsBlock())
                Warning("Unhandled proxy keyvalues type (proxy %s var %s)\n", block.GetName(), key.GetName());
            else if (key.GetDataType() == KeyValues::TYPE_INT)
                proxy->SetValue(key.GetName(), int32_t(key.GetInt()));
            else if (key.GetDataType() == KeyValues::TYPE_FLOAT)
                proxy->SetValue(key.GetName(), key.GetFloat());
            else
                proxy->SetValue(key.GetName(), key.GetString());
        }
    }
}

// Plain parameters go onto the root, while blocks become children in one of the two arrays. Null
// is returned when the top block or a parameter of the root cannot be read; a bad parameter in a
// fallback ends that fallback's import only.
CDmElement* ReadMaterial(const ImportSource& source) {
    KeyValues material("");
    if (!ReadTopBlock(source, &material)) return nullptr;
    // Has to come before anything is taken from the material, as its name, which becomes the
    // shader, is "patch" until then.
    ApplyPatches(source, material);
    CDmElement* root = CreateElement(source.file, "DmElement", "KMT");
    root->SetValue("editorType", "kmt");
    // Both arrays are created up front, so they exist even in a material without blocks.
    for (const char* array : {"proxies", "fallbacks"}) root->CreateAttribute(array, DmAttributeType_t::ElementArray);
    root->SetValue("shader", material.GetName());
    if (!ImportParameters(source, *root, material)) return nullptr;
    for (const KeyValues& block : material.SubKeys()) {
        if (!block.IsBlock()) continue;
        if (IsOneOf(block.GetName(), {"Proxies"}))
            ImportProxies(*root, block);
        else
            ImportParameters(source, *AddChild(*root, "fallbacks", block, "kmtFallback"), block);
    }
    return root;
}

// --- Writing --------------------------------------------------------------------------------------------

static std::string JoinNumbers(const char* open, std::span<const float> numbers, const char* close) {
    // A blank goes before each number and before the closing bracket: 1, 0.5 and 0 give "[ 1 0.5 0
    // ]", the form that ImportVector reads.
    std::string text = open;
    for (const float number : numbers) text += " " + NumberToString(number);
    return text + " " + close;
}

// Gives the text of one attribute. A type with no text form is reported and gives false, which
// makes WriteMaterial fail as a whole.
static bool GetParameterText(const CDmAttribute& attribute, std::string* text) {
    using enum DmAttributeType_t;
    // Views the value as a plain row of floats, the length taken from its size: three for a
    // Vector, sixteen for a matrix. It therefore suits only types that consist of nothing but
    // floats.
    const auto floats = [&]<class T>(const T& value) {
        return JoinNumbers("[", {reinterpret_cast<const float*>(&value), sizeof(T) / sizeof(float)}, "]");
    };
    switch (attribute.GetType()) {
    case Int:
    case Bool: *text = std::to_string(attribute.GetValue<int32_t>()); return true;
    case Float: *text = ToFloatText(NumberToString(attribute.GetValue<float>())); return true;
    case String: *text = attribute.GetValue<CUtlSymbolLarge>().String(); return true;
    case Vector2: *text = floats(attribute.GetValue<Vector2D>()); return true;
    case Vector3: *text = floats(attribute.GetValue<Vector>()); return true;
    case Vector4: *text = floats(attribute.GetValue<Vector4D>()); return true;
    case Matrix: *text = floats(attribute.GetValue<KMatrix>()); return true;
    case Color: {
        // Written as bytes in braces and without the alpha. Read again, such a text becomes a
        // vector with components from 0 to 1, not a colour.
        const ::Color color = attribute.GetValue<::Color>();
        *text = JoinNumbers("{", std::array<float, 3>{float(color.r), float(color.g), float(color.b)}, "}");
        return true;
    }
    default:
        Warning("Attempted to serialize an unsupported shader parameter type %s (%s)\n",
                attribute.GetName(),
                attribute.GetTypeString());
        return false;
    }
}

static bool FillBlock(const CDmElement& element, KeyValues& block) {
    for (const CDmAttribute* attribute : GetAttributes(element)) {
        // These say what the element is.
        if (IsOneOf(attribute->GetName(), {"editorType", "shader", "proxyType"})) continue;
        std::string text;
        // The arrays of fallbacks and proxies are written as blocks by AddBlocks.
        if (attribute->GetType() == DmAttributeType_t::ElementArray) continue;
        if (!GetParameterText(*attribute, &text)) return false;
        block.AddSubKey(KeyValues(attribute->GetName(), KeyValues::TYPE_STRING, text));
    }
    return true;
}

// The name of a block comes from the type attribute, or from the element's own name when that is
// empty. The block is added to the parent first and then filled in place.
static bool AddBlocks(const CDmElement& root, const char* array, const char* typeAttribute, KeyValues& parent) {
    for (const CDmElement* child : GetElements(&root, array)) {
        const char* type = GetText(*child, typeAttribute);
        if (!FillBlock(*child, *parent.AddSubKey(KeyValues(*type ? type : child->GetName())))) return false;
    }
    return true;
}

// The reverse of ReadMaterial: parameters, then fallbacks, then proxies. The first attribute or
// child that cannot be written ends the work before the text is touched.
bool WriteMaterial(const CDmElement& root, std::string* text) {
    KeyValues material(GetText(root, "shader")), proxies("Proxies");
    if (!FillBlock(root, material) || !AddBlocks(root, "fallbacks", "shader", material) ||
        !AddBlocks(root, "proxies", "proxyType", proxies))
        return false;
    // Collected apart from the material so that the block can be left out when there are no
    // proxies.
    if (!proxies.SubKeys().empty()) material.AddSubKey(std::move(proxies));
    return SaveKeyValues(material, text);
}
