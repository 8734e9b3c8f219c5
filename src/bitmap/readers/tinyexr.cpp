// The library, compiled here because the one that is installed has assertions, and ends the program for many a damaged
// file.

#define NDEBUG
#define TINYEXR_IMPLEMENTATION
#define TINYEXR_USE_MINIZ 0

#include <zlib.h> // has to come first

#include <tinyexr.h>
