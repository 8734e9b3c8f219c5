#pragma once

// Perlin's improved noise of 2002: smooth between the points of a grid of size 1, where it is 0. Repeats after 256.
float ImprovedNoise3D(float x, float y, float z);
