#pragma once
// Stands for an entry of a manifest.

#include "mapdoc/entities/entity.h"

class CManifestInstance : public CMapEntity {
public:
    FIELDS(CManifestInstance)
    END_FIELDS
};
