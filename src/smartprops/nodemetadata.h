#pragma once
// What definition editors are told of the first class of each family that has entries in an element's lists.
#define NODE_METADATA                                                                                                  \
    {"MKDataRoot"}, {"MKDataNodeType", 1}, { "MKDataAnonymousNode" }
