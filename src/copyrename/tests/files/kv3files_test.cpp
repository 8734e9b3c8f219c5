/*
 * Checks how the references inside KV3 text documents are found and rewritten when the files that
 * they name move. Each test writes one document into a workspace and passes it to MoveFiles, which
 * loads it, applies a list of moves and hands back the references, the report and the text
 * afterwards. One test runs four kinds of files first as a preview and then for real. The other
 * uses text that can't be loaded and expects it to stay untouched.
 */
#include "moving.h"

#include "morv0/kv3text.h"
#include "morv0/text.h"

#include <gtest/gtest.h>

namespace {

// Puts a KV3 header with the identifiers of the encoding and the format before the body and wraps
// the body in braces. The closing brace follows the body directly, so a body has to end with a
// line break or be empty.
std::string Document(const KV3ID_t& format, std::string_view body) {
    std::string text = "<!-- kv3 encoding:text:version{";
    text.append(g_KV3Encoding_Text.identifier).append("} format:").append(format.name).append(":version{");
    return text.append(format.identifier).append("} -->\n{\n").append(body).append("}\n");
}

TEST(KV3Files, EachKindKnowsItsReferences) {
    // The particle system shows that the place of a value decides. "OLD\\b.txt" in the file is
    // unescaped, put in lower case and listed as old/b.txt, while the plain "old" beside it is no
    // reference and stays. The same word behind resource_name: is one and becomes "new".
    const struct {
        const char* name;
        const KV3ID_t& format;
        // In shop.kdata, {images}/icons/a.svg is listed as orrelane/images/icons/a.ksvg, and its
        // new name is turned back into {images}/hud/b.svg. The ending _c is left out of the listed
        // name but kept in the text.
        const char *before, *after, *references;
    } cases[] = {
        {"fire.kpcf",
         g_KV3Format_ParticleSystem,
         "\t// the flame\n\tm_material = resource:\"old.kmat\"\n\tm_texts = [ \"OLD\\\\b.txt\", \"old\" ]\n"
         "\tm_previewModel = \"old.kmdl\"\n\tm_name = resource_name:\"old\"\n\tm_size = [ 1, 2, 3 ]\n",
         "\t// the flame\n\tm_material = resource:\"new.kmat\"\n\tm_texts = [\n\t\t\"new/b.txt\",\n\t\t\"old\",\n\t]\n"
         "\tm_previewModel = \"new.kmdl\"\n\tm_name = resource_name:\"new\"\n\tm_size = [ 1, 2, 3 ]\n",
         "old.kmat old/b.txt ?old.kmdl old "},
        {"fence.ksmart",
         g_KV3Format_SmartProp,
         "\tm_sModelName = \"old.kmdl\"\n\tm_note = \"old/b.txt\"\n\tm_sSmartProp = resource_name:\"old\"\n",
         "\tm_sModelName = \"new.kmdl\"\n\tm_note = \"old/b.txt\"\n\tm_sSmartProp = resource_name:\"new.ksmart\"\n",
         "old.kmdl old.ksmart "},
        {"shop.kdata",
         g_KV3Format_Generic,
         "\ticon = orrelane:\"file://{images}/icons/a.svg\"\n\tpage = orrelane:\"file://{resources}/old.xml\"\n"
         "\tplain = orrelane:\"icons/a.svg\"\n\tmodel = \"old.kmdl_c\"\n\tname = \"old_c\"\n"
         "\tgraph = resource:\"old.kpulse_c\"\n",
         "\ticon = orrelane:\"file://{images}/hud/b.svg\"\n\tpage = orrelane:\"file://{resources}/new.xml\"\n"
         "\tplain = orrelane:\"icons/a.svg\"\n\tmodel = \"new.kmdl_c\"\n\tname = \"old_c\"\n"
         "\tgraph = resource:\"new.kpulse_c\"\n",
         "orrelane/images/icons/a.ksvg orrelane/old.xml icons/a.svg old.kmdl old.kpulse "},
        {"noon.kpost",
         g_KV3Format_Generic,
         "\tm_layers = [\n\t\t{\n\t\t\tm_fileName = resource:\"old.kmat\"\n\t\t\tm_name = \"old.kmdl\"\n\t\t},\n\t]\n",
         "\tm_layers = [\n\t\t{\n\t\t\tm_fileName = \"new.kmat\"\n\t\t\tm_name = \"old.kmdl\"\n\t\t},\n\t]\n",
         "old.kmat "},
    };
    for (const auto& c : cases) {
        const std::string path = std::string("content/village/") + c.name;
        const TestWorkspace workspace{{path, Document(c.format, c.before)}};
        const auto move = [&](bool isPreview) {
            // All cases share these moves, so each document also shows which of its values must
            // not follow them.
            return MoveFiles(workspace,
                             c.name,
                             {{"old.kmat", "new.kmat"},
                              {"old.kmdl", "new.kmdl"},
                              {"old.ksmart", "new.ksmart"},
                              {"old.kpulse", "new.kpulse"},
                              {"old/b.txt", "new/b.txt"},
                              {"old", "new"},
                              {"orrelane/images/icons/a.ksvg", "orrelane/images/hud/b.ksvg"},
                              {"orrelane/old.xml", "orrelane/new.xml"}},
                             isPreview);
        };
        // The preview has to come first: it leaves the file alone, so the real run still starts
        // from the same text.
        const MoveResult preview = move(true), result = move(false);
        EXPECT_EQ(preview.references, c.references) << c.name;
        EXPECT_EQ(preview.content, Document(c.format, c.before));
        EXPECT_NE(preview.report.find("PREVIEW: File saved KV3: c:/" + path), std::string::npos) << preview.report;
        EXPECT_EQ(result.content, Document(c.format, c.after));
        const std::string kind = UpperText(GetFileExtension(c.name));
        EXPECT_TRUE(result.report.starts_with("&nbsp;&nbsp;Fixing up references in " + kind + " file:<br>c:/" + path));
    }
}

TEST(KV3Files, WhatCantBeReadStaysAsItIs) {
    const std::string otherFormat = Document(g_KV3Format_SmartProp, "");
    // The first text breaks off after a brace and has no header. The second is well formed, but
    // its header names the smart prop format, which a .kpcf file must not have.
    for (const std::string& content : {std::string("{"), otherFormat}) {
        const TestWorkspace workspace{{"content/village/fire.kpcf", content}};
        const MoveResult result = MoveFiles(workspace, "fire.kpcf", {{"a.kmat", "b.kmat"}});
        EXPECT_FALSE(result.success);
        EXPECT_NE(result.report.find("<font color=red>&nbsp;&nbsp;ERROR: Failed to load kv3: "), std::string::npos);
        EXPECT_EQ(result.content, content);
    }
}

} // namespace
