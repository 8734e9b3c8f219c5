/*
 * Draws the painter's meshes and handles with one pair of shaders. The vertex stage bends a point
 * within its tile when isBent is set, moves it into the world and projects it. A bent normal comes
 * from two neighbours 0.1 units away and is turned round if it points against the bent old one.
 * depthBias swaps only the depth: with a bias of 1, a point 200 units from a perspective camera is
 * tested as if 0.2 nearer, yet keeps its pixel. Whoever fills the std140 blocks must match them
 * exactly: TileFrame is 20 vec4 (320 bytes), a Light six (96 bytes).
 */
#pragma once
// The painter's only program. Uniforms say what it draws; see painter.cpp.

inline constexpr const char* kVertexShader = R"(#version 450 core
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec3 texcoord;
layout(location = 3) in vec4 color;

uniform mat4 viewProjection;
uniform mat4 toWorld;
uniform vec4 camera;      // w 0: a direction towards the viewer instead
uniform float depthBias;

// See CMeshSceneObjectContainer::SetControlFrames.
uniform bool isBent;
layout(std140, binding = 1) uniform TileFrame {
    vec4 intoTile[3], tileSize;
    vec4 corners[16]; // four rows each
};

vec3 bend(vec3 point) {
    vec3 local = vec3(dot(intoTile[0], vec4(point, 1)), dot(intoTile[1], vec4(point, 1)),
                      dot(intoTile[2], vec4(point, 1)));
    vec2 at = local.xy / tileSize.xy + 0.5;
    bvec2 isInside = bvec2(at.x >= 0 && at.x <= 1, at.y >= 0 && at.y <= 1);
    vec2 eased = smoothstep(0, 1, at);
    vec3 bent = vec3(0);
    for (int i = 0; i < 4; ++i) {
        bool isRight = i == 1 || i == 2, isTop = i >= 2;
        float scaleX = isInside.x ? corners[isTop ? 11 : 3].w : 1, scaleY = isInside.y ? corners[isRight ? 7 : 15].w : 1;
        vec2 offset = local.xy - (vec2(isRight, isTop) - 0.5) * tileSize.xy;
        vec4 around = vec4(offset * vec2(scaleX, scaleY), local.z, 1);
        vec3 moved = vec3(dot(corners[i * 4], around), dot(corners[i * 4 + 1], around), dot(corners[i * 4 + 2], around));
        bent += moved * (isRight ? eased.x : 1 - eased.x) * (isTop ? eased.y : 1 - eased.y);
    }
    return bent;
}

out vec3 worldPosition, worldNormal;
out vec2 uv;
out vec4 vertexColor;

void main() {
    vec3 place = position, up = normal;
    if (isBent) {
        vec3 side = normalize(cross(normal, abs(normal.z) < 0.7 ? vec3(0, 0, 1) : vec3(1, 0, 0)));
        place = bend(position);
        vec3 x = bend(position + side * 0.1) - place, y = bend(position + cross(normal, side) * 0.1) - place;
        up = cross(x, y);
        if (dot(up, bend(position + normal * 0.1) - place) < 0) up = -up;
    }
    vec4 world = toWorld * vec4(place, 1);
    gl_Position = viewProjection * world;
    // Only the depth comes nearer to the viewer.
    vec3 nearer = camera.w == 0 ? camera.xyz * 0.5 : (camera.xyz - world.xyz) * 0.001;
    vec4 biased = viewProjection * vec4(world.xyz + nearer * depthBias, 1);
    if (depthBias != 0 && biased.w > 0) gl_Position.z = biased.z / biased.w * gl_Position.w;
    gl_PointSize = texcoord.x > 0 ? texcoord.x : 3; // handles have theirs there
    worldPosition = world.xyz;
    worldNormal = mat3(toWorld) * up;
    uv = texcoord.xy;
    vertexColor = color;
}
)";

// Multiplies vertex colour, tint and texture, then shades, cuts out the handle's shape and mixes
// in the overlay. Plain shade runs from 0.3 to 1; with lights it falls to 0.6 of that and the
// lamps are added in linear light. plainColor replaces the result only after both discards, so
// holes and handle outlines stay the same in it. Alpha equal to leastAlpha is already a hole. On a
// handle 10 pixels wide, pixel is 0.2, so the rim of shape 6 begins at 1 - 0.3 = 0.7. lightCount
// may not exceed 32, and cone.x must be greater than cone.y, or smoothstep is undefined.
inline constexpr const char* kFragmentShader = R"(#version 450 core
in vec3 worldPosition, worldNormal;
in vec2 uv;
in vec4 vertexColor;

uniform vec4 tint;
uniform vec4 overlay;     // a: how much of it
uniform int shading;      // 0: none, 1: as if the sun shone, 2: by the lights of the scene, too
uniform bool hasTexture;
uniform sampler2D colorTexture;
uniform float leastAlpha; // of what is seen; the rest are holes
uniform int shape;        // of a handle, 0: none
uniform vec4 plainColor;  // a 1: everything is drawn in it

struct Light {
    vec4 position;    // w 0: its light comes from everywhere in the same direction
    vec4 direction;   // in which it shines; w: range
    vec4 color;
    vec4 attenuation; // constant, linear, quadratic
    vec4 cone;        // cosines of its angles, where it begins to fade and where it ends; z, w: half of its rectangle
    vec4 up;          // along the rectangle's height
};
layout(std140, binding = 0) uniform Lights { Light lights[32]; };
uniform int lightCount;

out vec4 outColor;

// Whether a handle covers the point, from -1 to 1, and whether it is on its edge.
bool covers(int shape, vec2 p, float pixel, out bool isEdge) {
    vec2 a = abs(p);
    float box = max(a.x, a.y), circle = length(p), diamond = a.x + a.y;
    isEdge = false;
    switch (shape) {
    case 2: return circle <= 1;
    case 3: return min(a.x, a.y) <= max(0.2, pixel);
    case 4: return circle <= 1 && circle >= 0.65;
    case 5: return box >= 0.65;
    case 6: isEdge = circle > 1 - 1.5 * pixel; return circle <= 1;
    case 7: return diamond <= 1;
    case 8: isEdge = diamond > 1 - 2 * pixel; return diamond <= 1;
    }
    return true;
}

// Without shadows.
vec3 getLight(vec3 normal) {
    vec3 sum = vec3(0);
    for (int i = 0; i < lightCount; ++i) {
        Light light = lights[i];
        vec3 toLight = light.position.w == 0 ? -light.direction.xyz : light.position.xyz - worldPosition;
        float distance = light.position.w == 0 ? 0 : length(toLight);
        if (light.position.w != 0 && distance > light.direction.w) continue;
        if (light.cone.z > 0) {
            vec3 way = worldPosition - light.position.xyz;
            float along = dot(way, light.direction.xyz);
            vec2 beside = vec2(dot(way, cross(light.up.xyz, light.direction.xyz)), dot(way, light.up.xyz));
            if (along < 0 || along > light.direction.w || any(greaterThan(abs(beside), light.cone.zw))) continue;
        }
        toLight = normalize(toLight);
        float strength = max(dot(normal, toLight), 0);
        strength *= smoothstep(light.cone.y, light.cone.x, dot(-toLight, light.direction.xyz));
        if (light.position.w != 0)
            strength /= max(dot(light.attenuation.xyz, vec3(1, distance, distance * distance)), 1e-6);
        sum += light.color.rgb * strength;
    }
    return sum;
}

void main() {
    vec4 color = vertexColor * tint;
    if (hasTexture) color *= texture(colorTexture, shape > 0 ? gl_PointCoord : uv);
    if (shading > 0) {
        vec3 normal = normalize(worldNormal);
        float shade = dot(normal, normalize(vec3(1, 2, 3))) * 0.35 + 0.65;
        if (shading > 1 && lightCount > 0) { // in a dimmer surrounding; light adds up where it is linear
            vec3 light = pow(vec3(shade * 0.6), vec3(2.2)) + getLight(normal);
            color.rgb = pow(min(pow(color.rgb, vec3(2.2)) * light, vec3(1)), vec3(1 / 2.2));
        } else {
            color.rgb *= shade;
        }
    }
    if (shape > 0) {
        vec2 p = gl_PointCoord * 2 - 1;
        bool isEdge;
        if (!covers(shape, p, 2 * fwidth(gl_PointCoord.x), isEdge)) discard;
        if (isEdge) color.rgb = vec3(0);
    }
    color.rgb = mix(color.rgb, overlay.rgb, overlay.a);
    if (color.a <= leastAlpha) discard;
    outColor = plainColor.a > 0 ? plainColor : color;
}
)";
