// GCC 12 takes the part of a node that counts its references for an object of its own.
#pragma GCC diagnostic ignored "-Wfree-nonheap-object"

#include "animgraphdoclib/nodelist.h"

REFLECTED_CLASS(CAnimGraphDoc_NodeList, Reflection::Object, .storesClassName = true)
