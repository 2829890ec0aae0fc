// Turns what was traced into a picture of its medium. The alpha of the result is how thick the paint lies.

uniform vec2 size;
uniform highp sampler2D lightMap, shapeMap, flatMap;
/** How many pixels a unit of the medium (a line, a paper fibre) takes. */
uniform float unit;
uniform float exposure, contrast, saturation, bloom, film;
uniform vec3 shade, glow, ink, paper;
uniform vec3 ramp[32];
layout(location = 0) out vec4 result;

float gray(vec3 c) { return dot(c, vec3(.3, .59, .11)); }
vec4 shapeAt(vec2 p) { return texture(shapeMap, p / size); }
vec4 flatAt(vec2 p) { return textureLod(flatMap, p / size, 0.); }
float rough(vec2 p) { return cloud(vec3(p / unit, 1)); }
/** -1 to 1, for lines and edges that no ruler drew. */
vec2 waver(vec2 p, float wide) { return vec2(noise(vec3(p / unit / wide, 3)), noise(vec3(p / unit / wide, 8))) * 2. - 1.; }

vec3 develop(vec3 c) {
  c *= exposure;
  c = c * (2.51 * c + .03) / (c * (2.43 * c + .59) + .14);
  c = pow(clamp(c, 0., 1.), vec3(1. / 2.2));
  c = mix(vec3(gray(c)), c, saturation);
  c = mix(c, c * c * (3. - 2. * c), contrast);
  // Coloured shadows and lights, as film and painters have them.
  return clamp(c + shade * pow(1. - gray(c), 2.5) + glow * gray(c) * gray(c), 0., 1.);
}
vec3 seen(vec2 p, float blur) { return develop(textureLod(lightMap, p / size, blur).rgb); }

/** Where something ends or turns away. */
float contour(vec2 p, float wide) {
  vec4 c = shapeAt(p);
  float sum = 0., busy = c.z == float(LEAVES) || c.z == float(GRASS) || c.z == float(ROCK) ? .12 : 1.;
  for (int i = 0; i < 8; i++) {
    float a = float(i) * .7854;
    vec4 s = shapeAt(p + vec2(cos(a), sin(a)) * wide * unit);
    float fold = max(smoothstep(.05, .12, abs(s.w - c.w) / min(s.w, c.w)), .8 * smoothstep(.55, .95, length(s.xy - c.xy)));
    sum += s.z != c.z ? 1. : fold * busy;
  }
  return clamp(sum / 3.2, 0., 1.);
}

/** The calmest of four neighbourhoods: flat patches with clear borders, as a flat brush leaves them. */
vec3 patches(vec2 p, float wide) {
  vec3 best = vec3(0);
  float least = 1e9;
  for (int i = 0; i < 4; i++) {
    vec2 side = vec2(i & 1, i >> 1) * 2. - 1.;
    vec3 sum = vec3(0), squares = vec3(0);
    for (int y = 0; y < 4; y++) for (int x = 0; x < 4; x++) {
      vec3 c = seen(p + side * vec2(x, y) * wide * unit / 3., 0.);
      sum += c;
      squares += c * c;
    }
    float spread = gray(squares / 16. - sum * sum / 256.);
    if (spread < least) { least = spread; best = sum / 16.; }
  }
  return best;
}

/** Strokes of a brush, each in one colour and along what it paints; large ones below, small ones where there is detail. */
vec4 strokes(vec2 p, float coarsest, float bristle) {
  vec4 top = vec4(seen(p, 4.), 0);
  for (int layer = 0; layer < 4; layer++) {
    float cell = coarsest * unit * pow(.56, float(layer));
    float order = -1.;
    vec2 home = floor(p / cell);
    for (int y = -2; y <= 2; y++) for (int x = -2; x <= 2; x++) {
      vec2 id = home + vec2(x, y);
      vec3 luck = vec3(grain(vec3(id, layer)), grain(vec3(id, layer + 9)), grain(vec3(id, layer + 17)));
      if (luck.z < order) continue;
      vec2 at = (id + luck.xy) * cell;
      if (distance(p, at) > 1.5 * cell) continue;
      float lod = log2(cell) - 1.2;
      vec3 color = seen(at, max(lod, 0.));
      float e = cell * .8;
      vec2 slant = vec2(gray(seen(at + vec2(e, 0), lod)) - gray(seen(at - vec2(e, 0), lod)), gray(seen(at + vec2(0, e), lod)) - gray(seen(at - vec2(0, e), lod)));
      // Fine strokes only where the coarse ones missed something.
      if (layer > 0 && length(slant) + length(color - seen(at, lod + 2.)) < .05 * float(layer)) continue;
      vec2 free = vec2(cos(noise(vec3(at / unit / 90., 2)) * 6.), sin(noise(vec3(at / unit / 90., 2)) * 6.));
      vec2 along = normalize(vec2(-slant.y, slant.x) * 9. + free * .35);
      vec2 q = vec2(dot(p - at, along), dot(p - at, vec2(-along.y, along.x))) / cell;
      float hair = noise(vec3(q.y * 11. + luck.x * 50., q.x * .7, 1));
      float inside = min(1.5 - abs(q.x) - hair * .45, (.52 - abs(q.y)) * 2.2);
      if (inside < 0.) continue;
      order = luck.z;
      float thick = smoothstep(0., .25, inside) * (.45 + .55 * hair);
      top = vec4(clamp(color + (luck - .5) * .04 * bristle + (hair - .5) * bristle * .12, 0., 1.), thick * (1. + .3 * float(layer)) * .8);
    }
  }
  return top;
}

vec4 photo(vec2 p) {
  vec3 c = textureLod(lightMap, p / size, 0.).rgb;
  vec3 halo = vec3(0);
  for (float lod = 2.; lod < 7.; lod++) halo += max(textureLod(lightMap, p / size, lod).rgb - .55, 0.) * .2;
  c = develop(c + halo * bloom);
  vec2 off = p / size - .5;
  c *= 1. - .55 * dot(off, off);
  float g = grain(vec3(p, 5)) + grain(vec3(p, 6)) - 1. + .6 * (noise(vec3(p * .6, 7)) - .5);
  return vec4(c + g * film * (.35 + gray(c)) * (1.2 - gray(c)), 0);
}

vec4 cel(vec2 p) {
  vec4 f = flatAt(p), s = shapeAt(p);
  vec3 base = develop(f.rgb), dark = base * ink * 1.5 + shade;
  bool sky = s.w > 80.;
  float lit = sky ? 1. : smoothstep(.16, .2, f.a);
  vec3 c = mix(dark, base, lit);
#ifdef SOFT
  // A second, painted layer over the flat one.
  c = mix(c, patches(p, 4.), SOFT);
  float rim = smoothstep(.25, 1., f.a) * contour(p - vec2(-1.6, 1.6) * unit, 2.);
  c += rim * glow * 2.5;
#else
  c = sky ? c : mix(c, base * 1.08 + glow, smoothstep(.78, .82, f.a) * .7);
#endif
  vec3 halo = vec3(0);
  for (float lod = 3.; lod < 7.; lod++) halo += max(textureLod(lightMap, p / size, lod).rgb - .7, 0.) * .2;
  c += halo * bloom;
  float wide = LINE * (.55 + .9 * noise(vec3(p / unit / 30., 4)));
  float line = contour(p + waver(p, 9.) * WOBBLE * unit, wide) * (s.w > 80. ? .35 : 1.);
  c = mix(c, ink * .35, line * .92);
  return vec4(c + (grain(vec3(p, 5)) - .5) * film, 0);
}

vec4 gouache(vec2 p) {
  vec2 q = p + waver(p, 7.) * .8 * unit;
  vec4 c = strokes(q, 13., .5);
  bool near = shapeAt(p).w < 14.;
  if (near) c.rgb = mix(c.rgb, patches(q, 2.5), .45);
  float pencil = contour(q, .75) * smoothstep(.25, .6, rough(p * 1.2)) * (near ? .75 : .2);
  c.rgb = mix(c.rgb, ink, pencil);
  return vec4(c.rgb * (.97 + .06 * rough(p * .8)), c.a * .25);
}

vec4 watercolor(vec2 p) {
  vec2 q = p + waver(p, 16.) * 1.6 * unit + waver(p, 4.) * .6 * unit;
  vec3 c = patches(q, 7.);
  // Pigment gathers where a wash dries.
  float rim = gray(abs(patches(q + vec2(2.5 * unit), 7.) - c)) * 1.6;
  float wash = .62 + .5 * cloud(vec3(p / unit / 46., 2)) + .12 * (rough(p * 1.7) - .5);
  vec3 paint_ = (1. - c) * (1.15 + .5 * (1. - gray(c))) * wash + rim * .5;
  vec2 off = abs(p / size - .5) * 2.;
  float border = smoothstep(1., .88, max(off.x, off.y) + .1 * (cloud(vec3(p / unit / 24., 5)) - .5));
  c = paper * (1. - paint_ * border * .92);
  float pencil = contour(p + waver(p, 12.) * .9 * unit, .6) * smoothstep(.35, .65, rough(p * .9 + 40.)) * border;
  c = mix(c, ink, pencil * .6);
  return vec4(c, rough(p * 1.4) * .35);
}

vec4 wash(vec2 p) {
  vec2 q = p + waver(p, 22.) * 2.2 * unit + waver(p, 5.) * .7 * unit;
  vec4 s = shapeAt(q), f = flatAt(q);
  float tone = 1. - gray(patches(q, 8.));
  tone = floor(tone * 5. + cloud(vec3(p / unit / 15., 3)) * 1.1) / 5.;
  float bleed = cloud(vec3(p / unit / 38., 6));
  float far = smoothstep(6., 70., s.w);
  tone *= mix(.95, s.w > 88.5 ? .0 : .42, far) * (.55 + .8 * bleed);
  // Far hills are one wet stroke each, darkest at the ridge.
  vec3 c = paper * mix(vec3(1), ink, clamp(tone, 0., .92));
  float dry = smoothstep(.3, .62, noise(vec3(p.x / unit / 2.2, p.y / unit / 14., 2)));
  float stroke = contour(q, 1.9 * (.35 + 1.3 * noise(vec3(p / unit / 26., 9)))) * mix(1., .16, smoothstep(10., 40., s.w));
  c = mix(c, ink, stroke * (.5 + .5 * dry) * .95);
  // A little cinnabar.
  vec3 hue = develop(f.rgb);
  float red = smoothstep(.22, .42, hue.r - max(hue.g, hue.b));
  c = mix(c, mix(paper, hue, .9) * (.75 + .35 * bleed), red * .9);
  vec2 off = abs(p / size - .5) * 2.;
  float border = smoothstep(1.02, .72, max(off.x, off.y * .96) + .5 * (bleed - .5));
  c = mix(paper, c, border);
  return vec4(c * (.97 + .05 * rough(p * vec2(.6, 2.))), 0);
}

vec4 fine_line(vec2 p) {
  vec4 s = shapeAt(p), f = flatAt(p);
  vec3 base = develop(f.rgb);
  // Each colour is deepest at one side of its shape and thins out towards the other.
  float inner = 0.;
  for (int i = 0; i < 10; i++) inner += shapeAt(p + vec2(-.8, .6) * unit * (1. + float(i) * 1.5)).z == s.z ? .1 : 0.;
  vec3 c = mix(base * .74, mix(base, paper, .16), inner);
  float silk = .5 + .25 * sin(p.x / unit * 2.9) + .25 * sin(p.y / unit * 2.9);
  float bare = s.w > 80. || s.z == float(WALL) || s.z == float(WATER) ? 1. : 0.;
  vec3 ground = paper * (.9 + .13 * cloud(vec3(p / unit / 70., 2)));
  if (bare > 0.) c = mix(ground, base, s.w > 80. && s.z > 0. ? .42 * smoothstep(0., 1., inner) : .1);
  c *= .95 + .07 * silk;
  c = mix(c, ink, contour(p, .62) * (s.w > 80. ? .35 : .88));
  return vec4(c, 0);
}

vec4 mural(vec2 p) {
  vec2 q = p + waver(p, 18.) * 1.6 * unit;
  vec4 s = shapeAt(q), f = flatAt(q);
  vec3 base = develop(f.rgb);
  float near = 0.;
  for (int i = 0; i < 8; i++) {
    float a = float(i) * .7854;
    near += shapeAt(q + vec2(cos(a), sin(a)) * 5. * unit).z != s.z ? .125 : 0.;
  }
  vec3 c = mix(base, ink * .8 + base * .25, near * .75);
  c = mix(c, ink, contour(q, 1.) * .85);
  if (s.w > 89.) c = mix(paper, base, .35 + .3 * cloud(vec3(p / unit / 40., 1)));
  float age = cloud(vec3(p / unit / 34., 4)), worn = smoothstep(.5, .64, age + .28 * (rough(p * .9) - .5));
  c = mix(c, paper * (.84 + .3 * rough(p * .5)), worn * .82);
  float crack = abs(noise(vec3(p / unit / 30. + waver(p, 7.) * .16, 6)) - .5), split = abs(noise(vec3(p / unit / 17. + waver(p, 5.) * .12, 16)) - .5);
  c *= 1. - .5 * smoothstep(.012, .0, min(crack, split + .006));
  return vec4(c * (.84 + .3 * cloud(vec3(p / unit / 5., 2))), (1. - worn) * .5 + rough(p) * .35);
}

vec4 sheets(vec2 p) {
  vec4 s = shapeAt(p);
  vec3 c = develop(flatAt(p).rgb);
  // Sheets that lie higher throw a soft shadow down and to the right.
  float shadow = 0.;
  for (int i = 1; i <= 14; i++) {
    vec4 above = shapeAt(p + vec2(-.62, .78) * unit * float(i) * 1.15);
    if (s.w - above.w > .12 + .02 * s.w) shadow = max(shadow, 1. - float(i) / 15.);
  }
  c *= 1. - .62 * shadow * shadow - .12 * shadow;
  vec4 lower = shapeAt(p + vec2(.7, -.7) * unit * 1.1);
  if (lower.w - s.w > .12 + .02 * s.w || lower.z != s.z && lower.w > s.w) c = mix(c, vec3(1, .97, .9), .5);
  return vec4(c * (.93 + .1 * rough(p * .8) + .05 * rough(p * vec2(.2, 1.6))), rough(p) * .3);
}

vec4 inked(vec2 p) {
  vec4 s = shapeAt(p), f = flatAt(p);
  vec3 base = develop(f.rgb);
  float light = gray(patches(p, 3.)), wide = 3.4 * unit;
  // Hatching follows the form.
  float way = s.w > 80. ? .5 : atan(s.y, s.x + .01) * .5 + 1.;
  way = floor(way * 3.) / 3.;
  float across = dot(p + waver(p, 14.) * 1.3 * unit, vec2(cos(way), sin(way)));
  float hatch = abs(fract(across / wide) - .5) * 2.;
  float mark = smoothstep(light * 2.1 - .22, light * 2.1 - .42, hatch);
  if (light < .2) mark = 1.;
  if (light > .56) mark = 0.;
  // Two printed colours beside the paper.
  float warm = base.r - base.b;
  vec3 c = warm > .2 ? glow : warm < .02 ? shade : paper;
  vec2 dot_ = fract(mat2(.707, .707, -.707, .707) * p / (4.2 * unit)) - .5;
  float screen = smoothstep(.08, -.02, length(dot_) - .62 * (1. - light));
  c = mix(mix(paper, c, warm > .2 ? .95 : .55), c * .82, screen * .8);
  c = mix(c, ink, max(mark, contour(p + waver(p, 8.) * .7 * unit, 1.5 * (.4 + 1.1 * noise(vec3(p / unit / 18., 4)))) * (s.w > 80. ? .6 : 1.)));
  return vec4(c * (.96 + .06 * rough(p)), 0);
}

vec4 impasto(vec2 p) { return strokes(p, 24., 1.); }

vec4 pixels(vec2 p) {
  float cell = 4. * unit;
  vec2 home = floor(p / cell), at = (home + .5) * cell;
  vec3 c = vec3(0);
  for (int i = 0; i < 4; i++) c += seen(at + (vec2(i & 1, i >> 1) - .5) * cell * .5, 0.) * .25;
  vec4 s = shapeAt(at), above = shapeAt(at + vec2(0, cell));
  if (above.w - s.w > .4 && s.w < 60.) c = min(c * 1.3 + .07, 1.);
  int x = int(home.x) & 3, y = int(home.y) & 3;
  float threshold = float((((x ^ y) & 1) << 3) | ((y & 1) << 2) | (((x ^ y) & 2)) | ((y & 2) >> 1)) / 16. - .47;
  c += threshold * .085;
  float least = 9.;
  vec3 best = c;
  for (int i = 0; i < 32; i++) {
    vec3 d = (c - ramp[i]) * vec3(.9, 1.25, .75);
    if (dot(d, d) < least) { least = dot(d, d); best = ramp[i]; }
  }
  return vec4(best, 0);
}

void main() { result = LOOK(gl_FragCoord.xy); }
