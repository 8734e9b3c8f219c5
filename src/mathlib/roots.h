#pragma once
// Real roots of quadratic and cubic equations.

// a·x² + b·x + c = 0. False when there is no root; a single one is given twice.
bool SolveQuadratic(float a, float b, float c, float& root1, float& root2);

// a·x³ + b·x² + c·x + d = 0. Returns the number of roots written; equations of a lower degree give 0 or 2, a single one
// twice. The largest of three comes first.
int SolveCubic(float a, float b, float c, float d, float roots[3]);
int SolveMonicCubic(float b, float c, float d, float roots[3]); // a = 1
