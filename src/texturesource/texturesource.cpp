/*
 * Defines the element classes of texture documents and turns the type names in them into
 * TextureType_t.
 */
#include "texturesource/texturesource.h"

CLASS(CDmeImageProcessor, CDmElement)
CLASS(CDmeInputTexture, CDmElement)
CLASS(CDmeTextureOutputChannel, CDmElement)
CLASS(CDmeKtex, CDmElement)

TextureType_t ParseTextureType(TextView name) {
    // Two names may share a type: arrays of cubes are not told apart from single cubes.
    static constexpr struct {
        const char* name;
        TextureType_t type;
    } kTypes[] = {{"1D", TextureType_t::Texture1D},
                  {"2D", TextureType_t::Texture2D},
                  {"3D", TextureType_t::Texture3D},
                  {"CUBE", TextureType_t::Cube},
                  {"CUBEARRAY", TextureType_t::Cube},
                  {"2DARRAY", TextureType_t::Texture2DArray}};
    for (const auto& known : kTypes)
        if (K_stricmp_fast(name, known.name) == 0) return known.type;
    // Also the answer for an empty name, so callers need no check beforehand.
    return TextureType_t::Unknown;
}
