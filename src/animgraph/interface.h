#pragma once
// Begins an interface: an abstract class that objects are cast to by its name, beside the class that they derive from.
//
//     class ISlopeComponentInstance {
//         ANIM_INTERFACE(ISlopeComponentInstance)
//         virtual float GetTraceDistance() const = 0;
//     };
//     // In the class's source file:
//     CLASS(CSlopeComponentInstance, CAnimComponentInstance,
//           .bases = BASES(CSlopeComponentInstance, CAnimComponentInstance, ISlopeComponentInstance))

#include "reflection/typeinfo.h"

#define ANIM_INTERFACE(Interface)                                                                                      \
protected:                                                                                                             \
    ~Interface() = default;                                                                                            \
    FIELDS(Interface)                                                                                                  \
    END_ROOT
