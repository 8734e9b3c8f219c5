#pragma once
// What the host's resources hold. Null while a resource isn't loaded, and when it is one of another type.

#include "common/resourcehandle.h"

class CModel;
class CMorphSetData;
struct KPhysXAggregateData_t;

const CModel* GetResourceData(const CStrongHandle<InfoForResourceTypeCModel>& model);
const CMorphSetData* GetResourceData(const CStrongHandle<InfoForResourceTypeCMorphSetData>& morphs);
const KPhysXAggregateData_t* GetResourceData(const CStrongHandle<InfoForResourceTypeCPhysAggregateData>& physics);
