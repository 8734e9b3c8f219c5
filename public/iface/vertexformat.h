#pragma once
// How the data of a vertex lie in a buffer, and what a shader reads of them.

// Numbered as in DXGI_FORMAT.
enum VertexFormat_t : int {
    VERTEX_FORMAT_NONE = 0,
    VERTEX_FORMAT_FLOAT4 = 2,
    VERTEX_FORMAT_FLOAT3 = 6,
    VERTEX_FORMAT_HALF4 = 10,
    VERTEX_FORMAT_SHORT4 = 14,
    VERTEX_FORMAT_FLOAT2 = 16,
    VERTEX_FORMAT_UNORM8X4 = 28,
    VERTEX_FORMAT_BYTE4 = 30,
    VERTEX_FORMAT_HALF2 = 34,
    VERTEX_FORMAT_UNORM16X2 = 35,
    VERTEX_FORMAT_SHORT2 = 38,
    VERTEX_FORMAT_FLOAT1 = 41,
    VERTEX_FORMAT_UINT1 = 42,
};

struct PackedInputLayoutField_t {
    char semanticName[32] = {};
    int semanticIndex = 0;
    VertexFormat_t format = VERTEX_FORMAT_NONE;
    int offset = 0;       // in bytes, within a vertex
    int slot = 0;         // the buffer that has it
    int perInstance = 0;  // 1: a value for each instance instead of each vertex …
    int instanceStep = 0; // … or for as many
};

struct ShaderVertexInput_t {
    char inputName[64] = {};
    char semanticName[64] = {};
    int semanticIndex = 0;
};
