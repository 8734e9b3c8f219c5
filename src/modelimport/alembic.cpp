#include "modelimport/formats.h"

std::string ReadAlembicScene(const std::string&, Scene&) { return "Alembic archives can't be read yet"; }
