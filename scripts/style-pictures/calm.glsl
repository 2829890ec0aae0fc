// Takes the noise out of the light: neighbours on the same surface and of the same colour lend each other theirs.

uniform int stride;
uniform highp sampler2D lightMap, shapeMap, flatMap;
layout(location = 0) out vec4 calm;

float bright(vec3 c) { return log(dot(c, vec3(.3, .6, .1)) + .02); }

void main() {
  ivec2 at = ivec2(gl_FragCoord.xy), limit = textureSize(lightMap, 0) - 1;
  vec4 here = texelFetch(shapeMap, at, 0);
  vec3 own = texelFetch(flatMap, at, 0).rgb, center = texelFetch(lightMap, at, 0).rgb;
  vec4 sum = vec4(center, 1), plain = vec4(0, 0, 0, .001);
  for (int y = -2; y <= 2; y++) for (int x = -2; x <= 2; x++) {
    if (x == 0 && y == 0) continue;
    ivec2 p = clamp(at + ivec2(x, y) * stride, ivec2(0), limit);
    vec4 there = texelFetch(shapeMap, p, 0);
    vec3 light = texelFetch(lightMap, p, 0).rgb;
    plain += vec4(light, 1);
    if (there.z != here.z) continue;
    float apart = bright(light) - bright(center), paint_ = length(texelFetch(flatMap, p, 0).rgb - own);
    float turned = length(there.xy - here.xy), far = abs(there.w - here.w) / here.w;
    sum += vec4(light, 1) * exp(-float(x * x + y * y) * .3 - turned * 6. - far * 18. - paint_ * 25. - apart * apart * CALM);
  }
  // A single path that happened to meet a lamp.
  if (stride == 1 && dot(center, vec3(1)) > 2.5 * dot(plain.rgb / plain.a, vec3(1)) + .1) sum = plain;
  calm = vec4(sum.rgb / sum.a, 1);
}
