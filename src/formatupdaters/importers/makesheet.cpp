// Sheets of textures: sequences of frames, each with the images that it shows.

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <array>
#include <map>

namespace {

using Words = std::vector<CUtlString>;

// The numbers are stored in the root's packmode attribute and read back by GetPackMode, so a
// change of value changes the data that is produced.
enum PackMode { PACK_FLAT = 1, PACK_RGB_AND_ALPHA = 2 };
// Stored in the mode attribute of a sequence. Flat packing goes with CHANNELS_RGBA alone, rgb+a
// packing with the two others; AddSequence enforces this pairing.
enum ChannelMode { CHANNELS_RGBA, CHANNELS_RGB, CHANNELS_ALPHA }; // of a sequence

// The name and the crop together are the key of m_Images, so one picture with two different crops
// gives two image elements. Four times -1 stands for a frame line that gave no crop.
struct FrameImage {
    std::string name;
    std::array<int32_t, 4> crop{-1, -1, -1, -1};
    // std::map needs an order for its keys; this one compares the name first and then the four
    // crop numbers.
    auto operator<=>(const FrameImage&) const = default;
};

// Turns the lines of a sheet into a tree of elements below one root. ReadLine must be called for
// the lines in order, because options and frames belong to the sequence that was opened last.
// Finish comes after the last line, as gaps in the numbering show only then. When either returns
// false the sheet is to be given up; the reader does not take back the elements that it has made.
class SheetReader {
public:
    explicit SheetReader(const ImportSource& source)
        : m_Root(*CreateElement(source.file, "DmeAmalgamatedTexture", "CDmeAmalgamatedTexture")) {
        m_Root.CreateAttribute("images", DmAttributeType_t::ElementArray);
        m_Root.SetValue("packmode", int(PACK_FLAT));
        m_Root.SetValue("mips", 2);
        for (const char* size : {"width", "height"}) m_Root.SetValue(size, 0); // for the packer
    }
    CDmElement& Root() const { return m_Root; }

    // Returns false when reading must stop. Blank lines and pure comments are counted too, so that
    // the number in messages matches the text.
    bool ReadLine(std::string line) {
        ++m_nLine;
        // The comment goes first, then the rest is lowercased, file names included. Names that
        // differ only in case therefore share one image element, and option names must be compared
        // without regard to case.
        line = LowerText(line.substr(0, line.find("//")));
        Words words = K_SplitString(line, " \t\r");
        if (words.empty()) return true;
        // "ga_frame a.tga b.tga 1" becomes the three words "frame",
        // "a.tga{r=0},a.tga{g=a},a.tga{b=0},b.tga{a=a}" and "1". The long word has neither blanks
        // nor round brackets, so ReadImages takes it as a single name.
        if (words.size() == 4 && words[0] == "ga_frame") { // the alpha of two images as green and alpha
            const std::string &green = words[1], &alpha = words[2];
            words = {"frame", green + "{r=0}," + green + "{g=a}," + green + "{b=0}," + alpha + "{a=a}", words[3]};
        }
        // The prefix test also lets forms such as "sequence-rgb" through; AddSequence judges what
        // follows the prefix. With the wrong number of words the line falls through to SetOption,
        // which does not know it, and so ends as a bad command.
        if (words[0].starts_with("sequence") && words.size() <= 3 && words.size() >= 2) return AddSequence(words);
        if (words[0] == "frame" && words.size() >= 3) return AddFrame(words);
        if (words[0] == "packmode" && words.size() == 2) return SetPackMode(words[1]);
        if (words[0] == "mips" && words.size() == 2) return m_Root.SetValue("mips", K_atoi(words[1])), true;
        return SetOption(words) || Fail("Bad command \"%s\"", line.c_str());
    }

    // Sequences may come in any order, but their numbers must fill 0 to count - 1. As AddSequence
    // refuses duplicates, looking up each number below the count is enough: sequences 0 and 2 make
    // a count of 2, and the lookup of 1 fails.
    bool Finish() {
        for (int i = 0; i < m_Sequences.Count(); ++i)
            if (!m_SequencesByNumber.contains(i)) {
                Warning("ERROR: Sequence %d is missing, total of %d sequences!\n", i, m_Sequences.Count());
                return false;
            }
        return true;
    }

private:
    // The format is argument 2 because the hidden this pointer is argument 1. The result is false
    // in every case, so that callers can report and give up in one return statement.
    [[gnu::format(printf, 2, 3)]] bool Fail(const char* format, ...) const {
        va_list arguments;
        va_start(arguments, format);
        Warning("*** line %d: %s!\n", m_nLine, FormatText(format, arguments).c_str());
        va_end(arguments);
        return false;
    }

    // --- Options ---

    // Of the current sequence. False when there is no such option.
    bool SetOption(const Words& words) {
        // The spelling here is the name of the attribute that gets written. The line was
        // lowercased before, hence the comparison below that ignores case.
        static constexpr const char* kNumbers[] = {"decalScale",
                                                   "decalDepth",
                                                   "decalScaleVariation",
                                                   "decalStartFadeTime",
                                                   "decalFadeDuration",
                                                   "animationScale",
                                                   "animationLifeSpan",
                                                   "decalModulate"};
        const std::string& option = words[0];
        if (words.size() == 1) {
            if (option != "loop" && option != "clamp" && option != "clamp-extendlastframe") return false;
            // "loop" clears clamp and leaves clampextendlastframe as it was. "clamp" gives true
            // and false, "clamp-extendlastframe" gives true for both.
            Set("clamp", option != "loop");
            if (option != "loop") Set("clampextendlastframe", option != "clamp");
            return true;
        }
        if (words.size() != 2) return false;
        // Both words switch on the same attribute, and the word after them is not looked at.
        if (option == "hcrop" || option == "vcrop") return Set("alphacrop", true);
        if (option == "name") {
            if (CheckSequence("name")) m_pSequence->SetName(words[1]);
            return true;
        }
        for (const char* number : kNumbers)
            if (K_stricmp_fast(option, number) == 0) return Set(number, K_atofloat32(words[1]));
        return false;
    }
    // True means that the option is known, not that it was stored. Without a current sequence
    // there is a warning and reading goes on, whereas false would make ReadLine report a bad
    // command.
    template <class T> bool Set(const char* attribute, const T& value) {
        if (CheckSequence(attribute)) m_pSequence->SetValue(attribute, value);
        return true;
    }
    bool CheckSequence(const char* attribute) const {
        if (!m_pSequence) Warning("Attempting to set %s when there is no current sequence!\n", attribute);
        return m_pSequence;
    }

    int GetPackMode() const { return m_Root.GetValue<int32_t>("packmode"); }
    // "flat" and "rgba" are two names for the same mode.
    bool SetPackMode(const std::string& name) {
        if (name != "flat" && name != "rgba" && name != "rgb+a")
            return Fail("invalid packmode specified, allowed values are 'rgba' or 'rgb+a'");
        const int mode = name == "rgb+a" ? PACK_RGB_AND_ALPHA : PACK_FLAT, count = m_Sequences.Count();
        // Naming the present mode again is harmless at any time. After the first sequence, a
        // change to flat is refused, while a change to rgb+a goes through with a message; the
        // sequences made before it keep CHANNELS_RGBA, which CheckPacking passes over.
        if (count > 0 && mode != GetPackMode()) {
            if (mode == PACK_FLAT) return Fail("incompatible packmode change when %d sequences already defined", count);
            Msg("Warning changing packing mode when %d sequences already defined. This may not be serialized "
                "correctly.\n",
                count);
        }
        m_Root.SetValue("packmode", mode);
        return true;
    }

    // --- Sequences ---

    bool AddSequence(const Words& words) {
        constexpr int kMaxSequences = 1024;
        static constexpr std::pair<std::string_view, int> kModes[] = {
            {"", CHANNELS_RGBA}, {"-rgba", CHANNELS_RGBA}, {"-rgb", CHANNELS_RGB}, {"-a", CHANNELS_ALPHA}};
        const int number = K_atoi(words[1]);
        // A number that differs from the position only brings a warning. A sheet may start with
        // sequence 1 as long as 0 follows later, which Finish checks.
        if (number != m_Sequences.Count())
            Warning("Sequence %d out of order (@position %d).\n", number, m_Sequences.Count());
        // Accepts 0 to 1023; negative numbers get the same message as those that are too large.
        if (number < 0 || number >= kMaxSequences) {
            Warning("ERROR: Sequence number %d is too big!\n", number);
            return false;
        }
        // A second sequence of the same number would replace the first in the map while the array
        // grew by two, and the count that Finish relies on would no longer match.
        if (m_SequencesByNumber.contains(number)) {
            Warning("ERROR: Sequence %d already specified!\n", number);
            return false;
        }

        // What is left of the first word: "sequence-rgb" gives "-rgb", and a plain "sequence"
        // gives the empty text, which the table maps to CHANNELS_RGBA.
        const std::string type = words[0].substr(strlen("sequence"));
        const auto* mode = std::ranges::find(kModes, type, &std::pair<std::string_view, int>::first);
        if (mode == std::end(kModes))
            return Fail("invalid sequence type '%s', allowed 'sequence-rgba' or 'sequence-rgb' or 'sequence-a'",
                        words[0].c_str());
        const bool isFlat = GetPackMode() == PACK_FLAT;
        // Both sides must agree. Flat with "-rgb" compares true with false and fails; rgb+a with
        // "-a" compares false with false and passes.
        if (isFlat != (mode->second == CHANNELS_RGBA))
            return Fail("invalid sequence type '%s', packing '%s' allows only %s",
                        type.c_str(),
                        isFlat ? "flat" : "rgb+a",
                        isFlat ? "'sequence-rgba'" : "'sequence-rgb' and 'sequence-a'");

        // Made only after the checks above, so a refused line leaves neither a half-filled element
        // nor a changed current sequence.
        m_pSequence = CreateElement(m_Root, "DmeSheetSequence", "CDmeSheetSequence");
        m_pSequence->SetValue("sequencenumber", number);
        // The values that hold until an option line says otherwise; a sequence clamps unless
        // "loop" follows.
        m_pSequence->SetValue("clamp", true);
        m_pSequence->SetValue("clampextendlastframe", false);
        m_pSequence->SetValue("mode", mode->second);
        m_pSequence->CreateAttribute("frames", DmAttributeType_t::ElementArray);
        if (words.size() == 3 && words[2] == "alphacrop") m_pSequence->SetValue("alphacrop", true);
        // The map and the array must grow together: the array's count is the next expected number,
        // and Finish looks up that many numbers in the map.
        m_SequencesByNumber[number] = m_pSequence;
        m_Sequences.AddToTail(m_pSequence->GetHandle());
        return true;
    }

    // --- Frames ---

    bool AddFrame(Words words) {
        if (!m_pSequence) return Fail("Trying to add a frame when there is no current sequence");
        // Accepted but stored nowhere. The test for four words makes sure that a command, an image
        // and a time remain, since the last word is then read as the time.
        if (words.size() >= 4 && words.back() == "noalphacrop") words.pop_back();
        std::vector<FrameImage> images;
        // The images are read before the frame is created, so bad crop values leave no frame
        // behind.
        if (!ReadImages(words, images))
            return Fail("Improper number of values for crop coordinates. Need 4 in the format of ( xstart, ystart, "
                        "xend, yend )");
        CDmElement* frame = CreateElement(m_Root, "DmeSheetSequenceFrame", "CDmeSheetSequenceFrame");
        frame->SetValue("displaytime", K_atofloat32(words.back()));
        ElementArray frameImages(frame, "sheetimages", true);
        for (const FrameImage& image : images) {
            CDmElement& element = GetOrCreateImage(image);
            frameImages.AddToTail(element.GetHandle());
            // Compares the current sequence with those that used the image before; the next line
            // then enters the current one for later frames to be compared with.
            CheckPacking(element);
            ElementArray(&element, "mapsequences", true).AddToTail(m_pSequence->GetHandle());
        }
        ElementArray(m_pSequence, "frames").AddToTail(frame->GetHandle());
        return true;
    }

    // The words between the command and the time: names, each perhaps followed by four numbers in round brackets.
    static bool ReadImages(const Words& words, std::vector<FrameImage>& images) {
        // The words are joined again because a crop may have been split at its blanks: "a.tga( 0,
        // 0, 64, 64 )" arrives as several words. The blank behind each word also ensures that the
        // search for the end of a name finds something.
        std::string text;
        for (size_t i = 1; i + 1 < words.size(); ++i) text += words[i] + " ";
        std::string_view rest = text;
        while (!rest.empty()) {
            const size_t nameEnd = rest.find_first_of(" (");
            FrameImage image{std::string(rest.substr(0, nameEnd))};
            if (rest[nameEnd] == '(') {
                const size_t cropEnd = rest.find(')');
                // The bracket must touch its name. After "a.tga (" the name has already been taken
                // at the blank, so the bracket stands behind an empty name and the line is
                // refused.
                if (cropEnd == rest.npos || image.name.empty()) return false;
                const Words numbers = K_SplitString(rest.substr(nameEnd + 1, cropEnd - nameEnd - 1), ", ");
                if (numbers.size() != image.crop.size()) return false;
                std::ranges::transform(numbers, image.crop.begin(), [](const CUtlString& n) { return K_atoi(n); });
                rest.remove_prefix(cropEnd);
            } else {
                rest.remove_prefix(nameEnd);
            }
            // Steps over the blank or the closing bracket at which the text now begins.
            rest.remove_prefix(1);
            // The blank after a closing bracket, for one, yields an empty name, which is no image.
            if (!image.name.empty()) images.push_back(image);
        }
        return true;
    }

    // Frames that name the same picture with the same crop share one element, so the images array
    // lists it once.
    CDmElement& GetOrCreateImage(const FrameImage& image) {
        // A reference to the map's slot: a new key starts as null, and the assignment below fills
        // the slot itself.
        CDmElement*& element = m_Images[image];
        if (element) return *element;
        static constexpr const char* kCrop[] = {"srcCropXStart", "srcCropYStart", "srcCropXEnd", "srcCropYEnd"};
        element = CreateElement(m_Root, "DmeSheetImage", image.name);
        for (const char* place : {"xcoord", "ycoord"}) element->SetValue(place, 0); // for the packer
        for (int i = 0; i < 4; ++i) element->SetValue(kCrop[i], image.crop[i]);
        ElementArray(&m_Root, "images").AddToTail(element->GetHandle());
        return *element;
    }

    // Warns about the first clash and lets the import go on. If sequence 0 of type "sequence-rgb"
    // and sequence 1 of type "sequence-a" use the same image, the message names 0 and 1. Two
    // sequences of the same type may share it.
    void CheckPacking(const CDmElement& image) const {
        if (GetPackMode() != PACK_RGB_AND_ALPHA) return;
        for (const CDmElement* sequence : GetElements(&image, "mapsequences")) {
            const int mode = sequence->GetValue<int32_t>("mode");
            if (mode == CHANNELS_RGBA || mode == m_pSequence->GetValue<int32_t>("mode")) continue;
            Warning("*** line %d: 'rgb+a' packing cannot pack image '%s' belonging to sequences %d and %d!\n",
                    m_nLine,
                    image.GetName(),
                    sequence->GetValue<int32_t>("sequencenumber"),
                    m_pSequence->GetValue<int32_t>("sequencenumber"));
            return;
        }
    }

    // Must stay declared before m_Sequences, whose initializer uses it; members are initialized in
    // the order of declaration.
    CDmElement& m_Root;
    ElementArray m_Sequences{&m_Root, "sequences", true};
    std::map<int, CDmElement*> m_SequencesByNumber;
    std::map<FrameImage, CDmElement*> m_Images;
    CDmElement* m_pSequence = nullptr; // the current one
    // Counted up at the start of ReadLine, so the first line has number 1.
    int m_nLine = 0;
};

} // namespace

// Returns null as soon as a line, the numbering or the settings fail. The reader merely refers to
// the root element, so the returned pointer outlasts it.
CDmElement* ReadMakeSheet(const ImportSource& source) {
    SheetReader reader(source);
    CUtlBuffer text = CUtlBuffer::Reading(source.text);
    for (std::string line; text.GetLine(&line);)
        if (!reader.ReadLine(line)) return nullptr;
    if (!reader.Finish()) return nullptr;

    // How the sheet is compiled stands in a file beside it.
    const std::string settingsPath = SetExtension(source.name, "txt");
    CUtlBuffer settings;
    // The settings are optional, but a file that exists must be readable and correct, or the whole
    // sheet fails. For "sparks.mks" the file is "sparks.txt".
    if (g_pFullFileSystem && g_pFullFileSystem->FileExists(settingsPath.c_str())) {
        const CDmElement* compileSettings = g_pFullFileSystem->ReadFile(settingsPath.c_str(), nullptr, settings)
                                                ? ReadTextureConfiguration({settings.View(), settingsPath, source.file})
                                                : nullptr;
        if (!compileSettings) {
            Warning("Error reading texture compile settings file \"%s\"!\n", settingsPath.c_str());
            return nullptr;
        }
        reader.Root().SetValue("textureCompileSettings", compileSettings->GetHandle());
    }
    return &reader.Root();
}
