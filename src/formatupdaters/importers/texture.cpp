// How a texture is to be compiled: an option with its value on each line.

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

// The text up to the next blank, or between quotation marks; moves behind it. False when a quotation mark is missing.
static bool TakeWord(std::string_view& line, std::string* word) {
    // A line of nothing but blanks gives no position, so the length is used instead and the line
    // becomes empty.
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    const bool isQuoted = line.starts_with('"');
    if (isQuoted) line.remove_prefix(1);
    // A quoted word may contain blanks: from "a b" in quotation marks followed by 1, the word is a
    // b and the line left over starts at the blank before the 1.
    const size_t end = line.find_first_of(isQuoted ? "\"" : " \t");
    *word = line.substr(0, end);
    line.remove_prefix(std::min(end, line.size()));
    if (isQuoted && !line.empty()) line.remove_prefix(1);
    // A word without quotation marks may run to the end of the line; a quoted one needs its
    // closing mark.
    return !isQuoted || end != line.npos;
}

// Appends at once, so these processors stand in the order of their lines and ahead of the mipmap
// processor, which ReadTextureConfiguration adds at the end.
static CDmElement* AddProcessor(CDmElement& root, const char* type, const char* name) {
    CDmElement* processor = CreateElement(root, type, name);
    ElementArray(&root, "processors", true).AddToTail(processor->GetHandle());
    return processor;
}

// Two options add processors of their own; the others set one attribute, on the mipmap processor
// where the row says so and else on the root. An unknown option brings a warning and nothing more.
static void ApplyOption(const std::string& key, const std::string& value, CDmElement& root, CDmElement& mipmaps) {
    enum Kind { Int, Bool, Float, OneOrZero, FilterType };
    static constexpr struct {
        const char* key;
        Kind kind;
        const char* attribute;
        bool isForMipmaps = false;
        int filterType = 0;
    } kOptions[] = {
        {"startframe", Int, "startFrame"},
        {"endframe", Int, "endFrame"},
        {"cubemap", OneOrZero, "textureType"},
        {"volumetexture", Int, "volumeTextureDepth"},
        {"clamps", Bool, "clamps"},
        {"clampt", Bool, "clampt"},
        {"clampu", Bool, "clampu"},
        {"nodebug", Bool, "noDebugOverride"},
        {"pointsample", FilterType, "filterType", false, 4},
        {"trilinear", FilterType, "filterType", false, 2},
        {"anisotropic", FilterType, "filterType", false, 1},
        {"nomip", Bool, "noMip"},
        {"nolod", Bool, "noLod"},
        {"nonice", Bool, "noNiceFiltering", true},
        {"alphatest", Bool, "alphaTestDownsampling", true},
        {"alphatest_threshhold", Float, "alphaTestDownsampleThreshhold", true},
        {"alphatest_hifreq_threshhold", Float, "alphaTestDownsampleHiFreqThreshhold", true},
        {"dxt5", Bool, "hintDxt5Compression"},
        {"nocompress", Bool, "noCompression"},
        {"rendertarget", Bool, "renderTarget"},
    };
    const int number = K_atoi(value);
    if (IsOneOf(key, {"numchannels"}))
        return AddProcessor(root, "DmeTP_ChangeColorChannels", "changeColorChannels")->SetValue("maxChannels", number);
    if (IsOneOf(key, {"pfmscale"}))
        return AddProcessor(root, "DmeTP_ScaleColor", "scaleColor")->SetValue("scale", K_atofloat32(value));
    for (const auto& option : kOptions) {
        if (K_stricmp_fast(key, option.key) != 0) continue;
        CDmElement& element = option.isForMipmaps ? mipmaps : root;
        switch (option.kind) {
        case Int: return element.SetValue(option.attribute, number);
        case Bool: return element.SetValue(option.attribute, number != 0);
        case Float: return element.SetValue(option.attribute, K_atofloat32(value));
        // Other numbers are flattened: "cubemap 5" stores 1.
        case OneOrZero: return element.SetValue(option.attribute, number != 0 ? 1 : 0);
        case FilterType:
            // A zero leaves the filter alone instead of resetting it, so among several filter
            // options the last one that is not zero holds.
            if (number != 0) element.SetValue(option.attribute, option.filterType);
            return;
        }
    }
    Warning("unrecognized option in text file - %s\n", key.c_str());
}

// Null when an option has no value; in that case the elements made so far are not removed here.
CDmElement* ReadTextureConfiguration(const ImportSource& source) {
    CDmElement* root = CreateElement(source.file, "DmePrecompiledTexture", "root");
    root->SetValue("imageFileName", "__unspecified_texture");
    // Created before the options are read, since some of them set its attributes, but put among
    // the processors only at the end. The defaults below give it those attributes even when no
    // option names them.
    CDmElement* mipmaps = CreateElement(*root, "DmeTP_ComputeMipmaps", "computeMipmaps");
    for (const char* option : {"noNiceFiltering", "alphaTestDownsampling"}) mipmaps->SetValue(option, false);
    for (const char* option : {"alphaTestDownsampleThreshhold", "alphaTestDownsampleHiFreqThreshhold"})
        mipmaps->SetValue(option, 0.0f);

    for (const std::string& text : K_SplitString(source.text, "\r\n")) {
        // A comment mark counts inside quotation marks too, and cuts the word there.
        std::string_view line = std::string_view(text).substr(0, text.find('#'));
        line = line.substr(0, line.find("//"));
        std::string key, value;
        // Empty lines and keys with a missing quotation mark are skipped, while a key without a
        // usable value ends the import.
        if (!TakeWord(line, &key) || key.empty()) continue;
        if (!TakeWord(line, &value) || value.empty()) {
            Warning("Error importing txt file! parameter %s has no value\n", key.c_str());
            return nullptr;
        }
        ApplyOption(key, value, *root, *mipmaps);
    }
    // The mipmap processor goes only when both are set; one of them alone keeps it.
    if (root->GetValue<bool>("noMip") && root->GetValue<bool>("noLod"))
        g_pDataModel->DestroyElement(mipmaps->GetHandle());
    else
        ElementArray(root, "processors", true).AddToTail(mipmaps->GetHandle());
    return root;
}
