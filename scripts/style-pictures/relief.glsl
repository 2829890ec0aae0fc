// Light falls across the paint or paper from the upper left.

uniform highp sampler2D paintMap;
uniform float relief;
layout(location = 0) out vec4 result;

void main() {
  ivec2 at = ivec2(gl_FragCoord.xy), limit = textureSize(paintMap, 0) - 1;
  vec4 here = texelFetch(paintMap, at, 0);
  float up = texelFetch(paintMap, clamp(at + ivec2(-1, 1), ivec2(0), limit), 0).a;
  float down = texelFetch(paintMap, clamp(at + ivec2(1, -1), ivec2(0), limit), 0).a;
  result = vec4(clamp(here.rgb * (1. + (down - up) * relief) + max(down - up, 0.) * relief * .1, 0., 1.), 1);
}
