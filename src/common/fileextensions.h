#pragma once
// Which files an extension stands for. Lists of extensions are separated by blanks; "*" stands for all.

#include "morv0/text.h"

constexpr std::string_view g_BitmapExtensions = "tga psd png tif tiff vtx pfm exr jpg jpeg";

bool HasExtension(std::string_view list, TextView extension);
