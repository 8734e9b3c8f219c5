/*
 * Registers the nodes for gesture and posture markup with the editor: an abstract base, the key
 * frames and the folder.
 */
#include "modeldoc/animation/gesturon.h"

// Expands the list that also declares the enum, so values and labels cannot drift apart.
ENUM_ROWS(GesturonKeyType_t, GESTURON_KEY_TYPES, .anyCase = true)

MODEL_NODE(GesturonMarkupBase, CModelDocGesturonMarkupBase, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"AnimMarkupTarget", "AnimGesture", "AnimPosture"},
           .description = "Base class for nodes which can be children of GesturonMarkupBase derived nodes")
MODEL_NODE(GesturonKeys, CModelDocGesturonKeys, CModelDocGesturonMarkupBase, .icon = "generic_game_keys")
MODEL_NODE(GesturonFolder, CModelDocGesturonMarkupFolder, CModelDocGesturonMarkupBase, .icon = "folder",
           .description = "Gesturon folder name", .traits = MODELDOC_TRAIT_2)
