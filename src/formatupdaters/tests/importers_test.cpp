/*
 * Checks the importers that turn foreign text formats into element trees, and the writers that
 * turn some of those trees back into text. Most tests hand a table of texts to ExpectImports,
 * which reads each one with the named importer and compares the whole tree with the expected
 * document. A text that can't be read leaves a document without a root, and a tree that can't be
 * written gives an empty string. Tests whose input refers to other files first build a
 * TestWorkspace and call FillGlobals, and only then import.
 */
#include "documents.h"
#include "standin/testworkspace.h"

struct ImportCase {
    const char *text, *document;
};
// Both sides are compared as normalized text, so the layout of the expected documents is free, but
// the order of attributes and elements counts.
static void ExpectImports(const char* importer, std::span<const ImportCase> cases) {
    for (const auto& [text, after] : cases) {
        SCOPED_TRACE(text);
        EXPECT_EQ(Document(text, importer).Text(), Normalized(after));
    }
}
// A refused text has no root; the null pointer becomes false.
static bool CanRead(const char* importer, const std::string& text) { return Document(text, importer).Root(); }

TEST(Importers, KeyValuesKeepTheirTypesAndOrder) {
    // A value's type comes from its look: 3 is an int, 0.5 and 1.0 are floats, two or three
    // numbers form a vector, while 12abc and a row of five numbers stay strings. Keys become lower
    // case, and a key called name is stored as _name because name already holds the block's own
    // name. Blocks that share a name stay separate, but repeated keys, compared without case, are
    // gathered in one string_array at the place of the first: OnOpen and onopen give onopen with
    // "a,Fire" and 2.
    static constexpr ImportCase kCases[] = {
        {R"(Top { Count 3 size 0.5 Place "1 2 3" Name x Inner { a 12abc b "1 2 3 4 5" c 1.0 d "1 2" } } Top { })",
         R"(
            DmElement {
                name string root
                subkeys element_array [
                    DmElement {
                        name string Top count int 3 size float 0.5 place vector3 "1 2 3" _name string x
                        subkeys element_array [
                            DmElement {
                                name string Inner a string 12abc b string "1 2 3 4 5" c float 1 d vector2 "1 2"
                            }
                        ]
                    },
                    DmElement {name string Top}
                ]
            })"},
        {R"(Top { OnOpen "a,Fire" size 1 onopen 2 Name x name y })",
         R"(
            DmElement {
                name string root
                subkeys element_array [
                    DmElement {
                        name string Top onopen string_array ["a,Fire", 2] size int 1 _name string_array [x, y]
                    }
                ]
            })"},
    };
    ExpectImports("keyvalues", kCases);
    // The text has to come back byte for byte. It holds the cases where that could fail: _name
    // must become name again, the float needs its ".0" or it would be read as an int the next
    // time, and the array must be split into two "on" lines.
    const std::string text = "\"Top\"\n{\n\t\"name\"\t\"x\"\n\t\"size\"\t\"1.0\"\n\t\"on\"\t\"a\"\n\t\"on\"\t\"b\"\n"
                             "\t\"Inner\"\n\t{\n\t}\n}\n";
    const Document document(text, "keyvalues");
    EXPECT_EQ(document.Write("keyvalues"), text);
    document.Root()->SetValue("quote", "say \"hi\"");
    EXPECT_EQ(document.Write("keyvalues"), "") << "the text can't hold it";
    document.Root()->SetValue("quote", "say hi");
    EXPECT_NE(document.Write("keyvalues"), "");
    // An element as a plain attribute has no form in the text either; here it is even the root
    // itself.
    document.Root()->SetValue("other", document.Root()->GetHandle());
    EXPECT_EQ(document.Write("keyvalues"), "");
    // Taken out again so that the next refusal can only come from the block within itself.
    document.Root()->RemoveAttribute("other");
    // Without a check for circles the writer would go round in this block without end.
    CDmArrayRef<DmElementHandle_t>(document.Root(), "subkeys").AddToTail(document.Root()->GetHandle());
    EXPECT_EQ(document.Write("keyvalues"), "") << "a block in itself";
    EXPECT_FALSE(CanRead("keyvalues", "a { b"));
    // With an empty path the import must still give a root; the test then destroys the tree
    // itself.
    const Document inNoFile(text, "keyvalues", "");
    ASSERT_TRUE(inNoFile.Root());
    DestroyElementRecursive(inNoFile.Root());

    // Only entity_2 gets the commentary type. It depends on the depth, as entity_1 above it and
    // entity_3 below it stay plain, and on the exact case, as Entity_4 on the same level stays
    // plain too.
    static constexpr ImportCase kCommentaryCases[] = {
        {"entity_1 { entity_2 { entity_3 { } } Entity_4 { } }",
         R"(
            DmElement {
                name string root
                subkeys element_array [
                    DmElement {
                        name string entity_1
                        subkeys element_array [
                            DmeCommentaryNodeEntity {
                                name string entity_2 subkeys element_array [DmElement {name string entity_3}]
                            },
                            DmElement {name string Entity_4}
                        ]
                    }
                ]
            })"},
    };
    ExpectImports("commentary", kCommentaryCases);
}

TEST(Importers, ActBusyEntriesAreComplete) {
    // The name of the outer block is dropped, and so is "other", which is a value and not a block.
    // Keys that the entry lacks are filled in with defaults: empty strings, a time of 0 and
    // BA_INT_NONE.
    static constexpr ImportCase kCases[] = {
        {R"(any { sit { busy_anim ACT_SIT min_time 1.5 } other 1 })",
         R"(
            DmElement {
                name string ActBusyList editorType string actBusyList
                children element_array [
                    DmElement {
                        name string sit editorType string actBusy busy_anim string ACT_SIT entry_anim string ""
                        exit_anim string "" busy_sequence string "" entry_sequence string ""
                        exit_sequence string "" min_time float 1.5 max_time float 0 interrupts string BA_INT_NONE
                    }
                ]
            })"},
    };
    ExpectImports("actbusy", kCases);
    const Document document(kCases[0].text, "actbusy");
    const std::string text = document.Write("actbusy");
    EXPECT_TRUE(text.starts_with("// \"act busy name\""));
    // The writer uses its own name for the outer block instead of "any". It leaves out the empty
    // strings that the import filled in, but writes max_time and interrupts, although they too are
    // only defaults. Times get ten decimals.
    EXPECT_EQ(text.substr(text.find("\"ActBusy")),
              "\"ActBusy.txt\"\n{\n\t\"sit\"\n\t{\n\t\t\"busy_anim\"\t\"ACT_SIT\"\n\t\t\"min_time\"\t\"1.5000000000\"\n"
              "\t\t\"max_time\"\t\"0.0000000000\"\n\t\t\"interrupts\"\t\"BA_INT_NONE\"\n\t}\n}\n");
    // Without the list of children there is nothing to write, and the result is a refusal rather
    // than an empty block.
    document.Root()->RemoveAttribute("children");
    EXPECT_EQ(document.Write("actbusy"), "");
}

TEST(Importers, MaterialsSurviveBothWays) {
    // Braces hold colours from 0 to 255, so 128 becomes 128 / 255 = 0.50196; numbers in square
    // brackets are taken as they are. One number gives a float, three a vector3 even if the
    // closing bracket is missing, sixteen a matrix, and five stay a string. The "center … scale 2
    // 2" form is worked out into a matrix with 2, 2, 1, 1 on its diagonal. Parameters of the
    // material become lower case, whereas resultVar in the proxy keeps its capital. Lit_dx8 is
    // stored as a fallback because it is a block other than Proxies.
    static constexpr ImportCase kCases[] = {
        {R"(Lit { $BaseTexture Tools/X $a 1 $b 0.5 $c "{255 128 0}" $d "[1 0.5 0]" $e "[0.5]" $f "[1 2 3 4 5]"
                  $g "[1 2 3"
                  $h "center 0 0 scale 2 2 rotate 0 translate 0 0" $i "[1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1]"
                  Lit_dx8 { $a 2 } Proxies { Sine { resultVar $a sinemax 2 } } })",
         R"(
            DmElement {
                name string KMT editorType string kmt
                proxies element_array [
                    DmElement {
                        name string Sine editorType string kmtProxy proxyType string Sine resultVar string $a
                        sinemax int 2
                    }
                ]
                fallbacks element_array [DmElement {name string Lit_dx8 editorType string kmtFallback $a int 2}]
                shader string Lit $basetexture string Tools/X $a int 1 $b float 0.5 $c vector3 "1 0.501960814 0"
                $d vector3 "1 0.5 0" $e float 0.5 $f string "[1 2 3 4 5]" $g vector3 "1 2 3"
                $h matrix " 2 0 0 0 0 2 0 0 0 0 1 0 0 0 0 1 " $i matrix " 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 "
            })"},
    };
    ExpectImports("kmt", kCases);
    const Document material(kCases[0].text, "kmt");
    const std::string text = material.Write("kmt");
    // The text may differ from the first one, for example in how a colour is given, so the trees
    // are compared after a second import and not the texts.
    EXPECT_EQ(Document(text, "kmt").Text(), material.Text());
    EXPECT_NE(text.find("\"resultVar\"\t\"$a\""), text.npos) << text;
    EXPECT_NE(text.find("\"Lit_dx8\"\n\t{\n\t\t\"$a\"\t\"2\""), text.npos) << text;
    // Brackets with nothing in them or with something that isn't a number refuse the whole
    // material, unlike the row of five numbers above, which is kept as a string.
    EXPECT_FALSE(CanRead("kmt", "Lit { $a \"[]\" }"));
    EXPECT_FALSE(CanRead("kmt", "Lit { $a \"[1 x 3]\" }"));
}

TEST(Importers, MaterialsMayPatchOthersOfTheGame) {
    // The files lie under c:/ and the game's content is content/village, so "../../secret.kmt"
    // leads from there to the file at the top. loop.kmt includes itself.
    const TestWorkspace workspace{
        {"content/village/materials/wall.kmt", "Lit { $a 1 $b 2 }"},
        {"content/village/materials/loop.kmt", "patch { include materials/loop.kmt }"},
        {"secret.kmt", "Lit { $secret 1 }"},
    };
    workspace.Host().FillGlobals();
    const auto read = [](const std::string& text) { return Document(text, "kmt").Text(); };
    // An insert adds what is new and overwrites what exists: $c appears and $a goes from 1 to 9. A
    // replace only touches existing keys: $b goes from 2 to 5, while $none is dropped. The shader
    // comes from the included material.
    const std::string patched =
        read("patch { include materials/wall.kmt insert { $c 3 $a 9 } replace { $b 5 $none 1 } }");
    EXPECT_EQ(patched,
              Normalized("DmElement {name string KMT editorType string kmt proxies element_array [] fallbacks "
                         "element_array [] shader string Lit $a int 9 $b int 5 $c int 3}"));
    // A material that includes itself must end the import; the document then keeps "patch" as its
    // shader.
    EXPECT_NE(read("patch { include materials/loop.kmt }").find("shader string patch"), std::string::npos);
    // Neither a path that climbs out of the content nor one with a drive may bring in keys from
    // outside; only the absence of $secret is checked, not what else the document holds.
    for (const std::string& path : {std::string("../../secret.kmt"), std::string("c:/secret.kmt")})
        EXPECT_EQ(read("patch { include " + path + " }").find("$secret"), std::string::npos) << path;
}

TEST(Importers, MakeSheetsListSequencesAndImages) {
    // A byte order mark, comments, empty lines and capitals in commands are accepted, and file and
    // sequence names become lower case. An image used by both frames exists once, but lists the
    // sequence once per use, hence #a twice under a.tga. Crop values are -1 unless given in
    // brackets. A sequence is clamped unless it says loop, as the second text shows. There,
    // ga_frame joins two files into one image whose name tells where each channel comes from. The
    // time 0.1 is printed as the nearest float, 0.1000000015.
    static constexpr ImportCase kCases[] = {
        {"\xef\xbb\xbf// a sheet\n\nsequence 0\nloop\nFRAME A.TGA 1\nframe a.tga b.tga( 0, 0, 64, 64 ) 0.5\ndecalscale "
         "2\nname "
         "MySeq\n",
         R"(
            DmeAmalgamatedTexture {
                name string CDmeAmalgamatedTexture sequences element_array [element #a]
                images element_array [element #b, element #c] packmode int 1 mips int 2 width int 0 height int 0
            }
            DmeSheetImage {
                id elementid #b name string a.tga xcoord int 0 ycoord int 0 srcCropXStart int -1
                srcCropYStart int -1 srcCropXEnd int -1 srcCropYEnd int -1
                mapsequences element_array [element #a, element #a]
            }
            DmeSheetSequence {
                id elementid #a name string myseq sequencenumber int 0 clamp bool 0 clampextendlastframe bool 0
                mode int 0
                frames element_array [
                    DmeSheetSequenceFrame {
                        name string CDmeSheetSequenceFrame displaytime float 1
                        sheetimages element_array [element #b]
                    },
                    DmeSheetSequenceFrame {
                        name string CDmeSheetSequenceFrame displaytime float 0.5
                        sheetimages element_array [element #b, element #c]
                    }
                ]
                decalScale float 2
            }
            DmeSheetImage {
                id elementid #c name string b.tga xcoord int 0 ycoord int 0 srcCropXStart int 0
                srcCropYStart int 0 srcCropXEnd int 64 srcCropYEnd int 64 mapsequences element_array [element #a]
            })"},
        {"packmode rgb+a\nSequence-RGB 0\nga_frame c.tga m.tga 0.1",
         R"(
            DmeAmalgamatedTexture {
                name string CDmeAmalgamatedTexture sequences element_array [element #a]
                images element_array [element #b] packmode int 2 mips int 2 width int 0 height int 0
            }
            DmeSheetImage {
                id elementid #b name string "c.tga{r=0},c.tga{g=a},c.tga{b=0},m.tga{a=a}" xcoord int 0
                ycoord int 0 srcCropXStart int -1 srcCropYStart int -1 srcCropXEnd int -1 srcCropYEnd int -1
                mapsequences element_array [element #a]
            }
            DmeSheetSequence {
                id elementid #a name string CDmeSheetSequence sequencenumber int 0 clamp bool 1
                clampextendlastframe bool 0 mode int 1
                frames element_array [
                    DmeSheetSequenceFrame {
                        name string CDmeSheetSequenceFrame displaytime float 0.1000000015
                        sheetimages element_array [element #b]
                    }
                ]
            })"},
    };
    ExpectImports("mks", kCases);
    EXPECT_EQ(Document(kCases[0].text, "mks").Write("mks"), "") << "an empty file would replace the sheet";
    // Each text breaks one rule: a sequence 1 without a sequence 0, a number given twice, numbers
    // out of range, a sequence-rgb without the rgb+a pack mode, a frame before any sequence, a
    // crop with three numbers or without its closing bracket, a pack mode changed after a sequence
    // has begun, and an unknown command.
    for (const char* text : {"sequence 1",
                             "sequence 0\nsequence 0",
                             "sequence 1024",
                             "sequence -1",
                             "sequence-rgb 0",
                             "frame a.tga 1",
                             "sequence 0\nframe a.tga(0,0,64) 1",
                             "sequence 0\nframe a.tga(0,0,64 1",
                             "packmode rgb+a\nsequence-a 0\npackmode flat",
                             "nonsense"})
        EXPECT_FALSE(CanRead("mks", text)) << text;
    // In contrast to an unknown command, hcrop is let through.
    EXPECT_TRUE(CanRead("mks", "hcrop 5\nsequence 0"));

    // The options lie in a .txt file beside the sheet with the same base name; the import of a.mks
    // has to find a.txt by itself.
    const TestWorkspace workspace{{"content/village/materials/a.txt", "nomip 1"}};
    workspace.Host().FillGlobals();
    const Document sheet("sequence 0", "mks", "c:/content/village/materials/a.mks");
    const CDmElement* settings = sheet.Root() ? sheet.Root()->GetValueElement("textureCompileSettings") : nullptr;
    ASSERT_TRUE(settings);
    EXPECT_TRUE(settings->GetValue<bool>("noMip"));
    // The settings come from another file but must belong to the sheet's file, or they would not
    // be part of its document.
    EXPECT_EQ(settings->GetFileId(), sheet.Root()->GetFileId());
}

TEST(Importers, TextureOptionsBecomeAttributesAndProcessors) {
    // Simple options become attributes of the texture. Others need a processor, and the list of
    // processors is absent if none is needed, as in the first text. nonice and
    // alphatest_threshhold share one DmeTP_ComputeMipmaps, which stands behind DmeTP_ScaleColor
    // although pfmscale comes later in the text. A cubemap of 7 counts as switched on, pointsample
    // 0 leaves no trace, and of "10 20" only the first number is kept. Both # and // begin a
    // comment.
    static constexpr ImportCase kCases[] = {
        {"nomip 1\nnolod 1",
         R"(
            DmePrecompiledTexture {
                name string root imageFileName string __unspecified_texture noMip bool 1 noLod bool 1
            })"},
        {"nonice 1 # why\nalphatest_threshhold\t0.5\n\"cubemap\" \"7\"\ntrilinear 1 // yes\npointsample 0\npfmscale "
         "2\nstartframe\t10 20",
         R"(
            DmePrecompiledTexture {
                name string root imageFileName string __unspecified_texture textureType int 1 filterType int 2
                processors element_array [
                    DmeTP_ScaleColor {name string scaleColor scale float 2},
                    DmeTP_ComputeMipmaps {
                        name string computeMipmaps noNiceFiltering bool 1 alphaTestDownsampling bool 0
                        alphaTestDownsampleThreshhold float 0.5 alphaTestDownsampleHiFreqThreshhold float 0
                    }
                ]
                startFrame int 10
            })"},
    };
    ExpectImports("tex_zephra1", kCases);
    EXPECT_FALSE(CanRead("tex_zephra1", "clamps"));
}
