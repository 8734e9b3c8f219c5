/*
 * Checks the sample classes against their hand-written defaults and round trips.
 */
#include "sample_classes.h"
#include "schemalib/testing/all_classes.h"

TEST(Declarations, AllClasses) { TestAllClasses(g_SampleClasses, "sample_classes.kv3"); }
