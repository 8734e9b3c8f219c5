#pragma once

class CMapWorld;

// A few instances that show one another can repeat their content a billion times. Those that would show more copies
// than an editor can draw are left out of sight, with a warning; the map's file keeps all of it.
void HideEndlessCopies(CMapWorld& world);
