// The places that the pictures show, as distances to the nearest surface. Sizes are in metres; y points up.

float box(vec3 p, vec3 b, float r) {
  vec3 q = abs(p) - b + r;
  return length(max(q, 0.)) + min(max(q.x, max(q.y, q.z)), 0.) - r;
}
float ball(vec3 p, vec3 r) {
  float k = length(p / r);
  return k * (k - 1.) / max(length(p / (r * r)), 1e-4);
}
float rod(vec3 p, vec3 a, vec3 b, float ra, float rb) {
  float h = clamp(dot(p - a, b - a) / dot(b - a, b - a), 0., 1.);
  return length(p - a - h * (b - a)) - mix(ra, rb, h);
}
float drum(vec3 p, float r, float h, float edge) {
  vec2 q = vec2(length(p.xz) - r, abs(p.y) - h) + edge;
  return length(max(q, 0.)) + min(max(q.x, q.y), 0.) - edge;
}
float cone(vec3 p, float h, float r1, float r2) {
  vec2 q = vec2(length(p.xz), p.y), k1 = vec2(r2, h), k2 = vec2(r2 - r1, 2. * h);
  vec2 ca = vec2(q.x - min(q.x, q.y < 0. ? r1 : r2), abs(q.y) - h);
  vec2 cb = q - k1 + k2 * clamp(dot(k1 - q, k2) / dot(k2, k2), 0., 1.);
  return (cb.x < 0. && ca.y < 0. ? -1. : 1.) * sqrt(min(dot(ca, ca), dot(cb, cb)));
}
float smooth_min(float a, float b, float k) {
  float h = max(k - abs(a - b), 0.) / k;
  return min(a, b) - h * h * k * .25;
}
mat2 turn(float a) { return mat2(cos(a), sin(a), -sin(a), cos(a)); }
float grain(vec3 p) {
  uvec3 q = uvec3(ivec3(floor(p))) * uvec3(1597334673u, 3812015801u, 2798796415u);
  uint n = (q.x ^ q.y ^ q.z) * 1597334673u;
  return float((n ^ (n >> 15u)) >> 8u) / 16777216.;
}
float noise(vec3 p) {
  vec3 i = floor(p), f = fract(p);
  f = f * f * (3. - 2. * f);
  vec2 e = vec2(0, 1);
  return mix(mix(mix(grain(i), grain(i + e.yxx), f.x), mix(grain(i + e.xyx), grain(i + e.yyx), f.x), f.y),
    mix(mix(grain(i + e.xxy), grain(i + e.yxy), f.x), mix(grain(i + e.xyy), grain(i + e.yyy), f.x), f.y), f.z);
}
float cloud(vec3 p) { return noise(p) * .53 + noise(p * 2.1 + 7.) * .27 + noise(p * 4.3 + 3.) * .13 + noise(p * 8.7) * .07; }

#define ADD(distance, what) { float d_ = distance; if (d_ < best.x) best = vec2(d_, float(what)); }

/** Somebody in a long coat, seen from behind, under an umbrella when there is one. */
void add_traveller(inout vec2 best, vec3 p, bool umbrella) {
  float near = length(p - vec3(0, 1.1, 0)) - 1.35;
  if (near > .6) { best.x = min(best.x, near); return; }
  float folds = .012 * sin(atan(p.x, p.z) * 9. + p.y * 2.) * smoothstep(1.1, .2, p.y);
  float coat = cone(p - vec3(0, .62, 0), .56, .33, .13) - .02 - folds;
  coat = smooth_min(coat, ball(p - vec3(0, 1.24, 0), vec3(.2, .16, .12)), .12);
  coat = smooth_min(coat, rod(p, vec3(.18, 1.27, 0), vec3(.27, 1., -.1), .065, .05), .05);
  if (umbrella) coat = smooth_min(coat, rod(p, vec3(.27, 1., -.1), vec3(.15, 1.16, -.26), .05, .04), .04);
  ADD(coat, COAT)
  ADD(drum(p - vec3(0, 1.0, 0), .195, .05, .02), SASH)
  ADD(ball(p - vec3(0, 1.52, -.01), vec3(.095, .125, .11)), SKIN)
  float hair = ball(p - vec3(0, 1.56, .02), vec3(.112, .12, .12));
  hair = smooth_min(hair, rod(p, vec3(0, 1.52, .09), vec3(.02, 1.08, .15), .075, .03), .06);
  ADD(hair, HAIR)
  if (!umbrella) return;
  vec3 u = p - vec3(.12, 1.78, -.16);
  u.xy *= turn(.16);
  u.yz *= turn(.1);
  float around = length(u.xz), rib = abs(fract(atan(u.x, u.z) * 12. / 6.2832) - .5);
  float top = .3 - .36 * pow(around / .74, 1.5) + rib * rib * .1 * around;
  ADD(max(abs(u.y - top) * .8 - .008, around - .74 + (.25 - rib * rib) * .1), UMBRELLA)
  ADD(rod(u, vec3(0, -.75, -.02), vec3(0, .38, 0), .012, .012), BEAM)
}

void add_lantern(inout vec2 best, vec3 p, float size) {
  ADD(ball(p, vec3(.13, .16, .13) * size), LAMP)
  ADD(drum(p - vec3(0, .16, 0) * size, .06 * size, .018 * size, .004), BEAM)
  ADD(drum(p + vec3(0, .16, 0) * size, .06 * size, .018 * size, .004), BEAM)
  ADD(rod(p, vec3(0, .16, 0) * size, vec3(0, .5, 0) * size, .006, .006), BEAM)
}

/** Shadows and light that has bounced need no fine shapes. The coarse ones lie inside them, or they would shade them. */
bool coarse;

float leafy(vec3 p, float d) {
  return d > .5 ? d - .2 : coarse ? d + .1 : d - (cloud(p * 4.5) - .42) * .5 - (noise(p * 19.) - .5) * .07;
}

vec2 lake(vec3 p) {
  vec2 best = vec2(p.y, WATER);
  // The landing stage.
  float plank = mod(p.z, .26) - .13, along = abs(p.z - 2.4) - 4.;
  ADD(max(box(vec3(p.x, p.y - .38, plank), vec3(.82, .03, .118), .01), along), DECK)
  vec3 post = vec3(abs(p.x) - .8, p.y - .4, mod(p.z, 1.56) - .78);
  ADD(max(drum(post, .055, .45, .02), along), BEAM)
  add_traveller(best, p - vec3(-.12, .41, 1.7), true);

  // The pavilion.
  vec3 h = p - vec3(.25, 0, -3.1);
  float d2 = max(abs(h.x), abs(h.z));
  if (length(h - vec3(0, 2.3, 0)) - 3.6 > .5) best.x = min(best.x, length(h - vec3(0, 2.3, 0)) - 3.6);
  else {
    ADD(box(h - vec3(0, .34, 0), vec3(1.75, .09, 1.75), .02), DECK)
    vec3 c = vec3(abs(h.x) - 1.4, h.y - 1.5, abs(h.z) - 1.4);
    ADD(drum(c, .085, 1.3, .01), PILLAR)
    ADD(box(vec3(d2 - 1.4, h.y - 2.55, 0), vec3(.05, .13, 1.4), .01), PILLAR)
    ADD(box(h - vec3(0, 1.4, -.9), vec3(1.3, 1.1, .03), .01), SCREEN)
    float lattice = min(abs(mod(h.x, .36) - .18), abs(mod(h.y, .36) - .18));
    ADD(max(box(h - vec3(0, 1.4, -.86), vec3(1.3, 1.1, .03), .01), lattice - .018), BEAM)
    ADD(box(vec3(abs(h.x) - 1.0, h.y - .85, h.z - 1.4), vec3(.4, .03, .03), .01), PILLAR)
    ADD(box(vec3(abs(h.x) - 1.0, h.y - .62, h.z - 1.4), vec3(.4, .02, .02), .01), PILLAR)
    float out_ = clamp(d2 / 2.25, 0., 1.), corner = min(abs(h.x), abs(h.z)) / 2.25;
    float roof = 2.6 + 1.55 * pow(1. - out_, 1.5) + .42 * pow(corner * out_, 3.);
    ADD(max(abs(h.y - roof) - .055, d2 - 2.25) * .6, ROOF)
    ADD(rod(h, vec3(0, 4.1, 0), vec3(0, 4.45, 0), .09, .03), PILLAR)
    add_lantern(best, vec3(abs(h.x) - 1., h.y - 2.1, h.z - 1.65), 1.15);
  }

  // A pine on a rock.
  vec3 t = p - vec3(-2.5, 0, -1.6);
  if (length(t - vec3(.2, 2.4, 0)) - 3.2 > .6) best.x = min(best.x, length(t - vec3(.2, 2.4, 0)) - 3.2);
  else {
    ADD(ball(t, vec3(1., .5, .9)) - (coarse ? -.3 : cloud(p * 2.5) - .5) * .5, ROCK)
    float trunk = rod(t, vec3(0, 0, 0), vec3(-.25, 1.5, 0), .17, .13);
    trunk = smooth_min(trunk, rod(t, vec3(-.25, 1.5, 0), vec3(.25, 2.9, .1), .13, .09), .1);
    trunk = smooth_min(trunk, rod(t, vec3(.25, 2.9, .1), vec3(.2, 4.1, 0), .09, .05), .1);
    trunk = smooth_min(trunk, rod(t, vec3(-.1, 2., .03), vec3(1.15, 2.75, .3), .08, .04), .08);
    trunk = smooth_min(trunk, rod(t, vec3(.1, 2.6, .03), vec3(-.9, 3.2, .3), .07, .03), .08);
    ADD(trunk, TRUNK)
    float crown = ball(t - vec3(1.25, 2.95, .3), vec3(.85, .3, .7));
    crown = min(crown, ball(t - vec3(-.8, 3.4, .3), vec3(.95, .34, .8)));
    crown = min(crown, ball(t - vec3(.5, 3.85, .1), vec3(.95, .32, .8)));
    crown = min(crown, ball(t - vec3(.1, 4.5, 0), vec3(.75, .36, .7)));
    ADD(leafy(t, crown) * .7, LEAVES)
  }
  return best;
}

/** Round houses on a green hill. */
vec2 village(vec3 p) {
  float hill = .35 * sin(p.x * .5 + .6) * cos(p.z * .45) - .02 * p.z * p.z * step(p.z, 0.) * .2;
  float path = abs(p.x - .55 * sin(p.z * .8 + .4) - .1) - .34 - .05 * p.z * .5;
  vec2 best = vec2((p.y - hill + .05 * smoothstep(.12, -.05, path)) * .8, path < 0. ? PATH : GRASS);
  for (int i = 0; i < 2; i++) {
    float s = i == 0 ? 1. : .7;
    vec3 h = (p - (i == 0 ? vec3(.75, .15, -1.6) : vec3(-2., .1, -4.2))) / s;
    float near = length(h - vec3(0, 1.5, 0)) - 2.2;
    if (near > .6) { best.x = min(best.x, near * s); continue; }
    h.xz *= turn(i == 0 ? .35 : -.3);
    ADD(s * (cone(h - vec3(0, .75, 0), .8, 1.05, .9) - .08), WALL)
    float sag = .14 * sin(h.y * 3.) ;
    vec3 r = h - vec3(.12 * max(h.y - 1.6, 0.), 2.2, 0);
    float rows = .03 * abs(fract(h.y * 4.5) - .5);
    ADD(s * (cone(r, .85, 1.42, .1) - .1 - rows - sag * .3) * .75, ROOF)
    ADD(s * (box(h - vec3(.62, 2.5, -.1), vec3(.14, .55, .14), .05)), ROCK)
    vec3 door = h - vec3(0, .6, 1.);
    ADD(s * (max(length(vec2(door.x, max(door.y - .2, 0.))) - .34, abs(door.z) - .12) - .03), DOOR)
    ADD(s * (max(abs(length(vec2(door.x, max(door.y - .2, 0.))) - .4), abs(door.z) - .1) - .04), BEAM)
    vec3 w = vec3(abs(h.x) - .68, h.y - .95, h.z - .74);
    w.xz *= turn(-.68);
    ADD(s * (max(length(w.xy) - .2, abs(w.z) - .1) - .02), SCREEN)
    ADD(s * (max(abs(length(w.xy) - .23), abs(w.z) - .12) - .035), BEAM)
    ADD(s * max(min(abs(w.x), abs(w.y)) - .018, max(length(w.xy) - .22, abs(w.z) - .14)), BEAM)
  }
  for (int i = 0; i < 4; i++) {
    vec3 t = p - (i == 0 ? vec3(-1.55, .25, -1.) : i == 1 ? vec3(2.75, 0, -2.8) : i == 2 ? vec3(-3.4, 0, -3.4) : vec3(1.9, -.05, -5.4));
    float s = i == 0 ? 1. : .8 + .25 * float(i % 2);
    float near = length(t - vec3(0, 1.4 * s, 0)) - 1.7 * s;
    if (near > .6) { best.x = min(best.x, near); continue; }
    ADD(rod(t, vec3(0), vec3(.08, 1.3, 0) * s, .13 * s, .08 * s), TRUNK)
    float crown = smooth_min(ball(t - vec3(0, 1.65, 0) * s, vec3(.72, .7, .7) * s), ball(t - vec3(.25, 2.3, .1) * s, vec3(.48, .5, .48) * s), .2);
    ADD((crown - (coarse ? -.45 : cloud(t * 5.) - .5) * .22) * .85, LEAVES)
  }
  // The fence, a lamp post, and somebody coming home.
  vec3 f = vec3(mod(p.x + .2, .4) - .2, p.y - hill - .2, p.z - .45 - .2 * sin(p.x));
  float open_ = max(.55 - abs(p.x - .45), abs(p.x) - 3.4);
  ADD(max(box(f, vec3(.05, .28, .025), .02), open_) * .8, FENCE)
  ADD(max(box(vec3(0, f.y - .08, f.z), vec3(.1, .03, .02), .01), open_) * .8, FENCE)
  vec3 l = p - vec3(-.55, hill, .55);
  ADD(rod(l, vec3(0), vec3(0, 1.35, 0), .04, .03), BEAM)
  ADD(ball(l - vec3(0, 1.5, 0), vec3(.14, .17, .14)), LAMP)
  ADD(cone(l - vec3(0, 1.7, 0), .05, .17, .03), BEAM)
  vec2 child = vec2(best.x / .62, best.y);
  add_traveller(child, (p - vec3(.25, hill, 1.)) / .62, false);
  ADD(child.x * .62, child.y)
  return best;
}

/** A street between tall houses, with signs. */
vec2 street(vec3 p) {
  vec2 best = vec2(p.y, WATER);
  ADD(box(vec3(abs(p.x) - 3.1, p.y, 0), vec3(.9, .1, 99.), .03), ROCK)
  float side = sign(p.x);
  for (int i = 0; i < 2; i++) {
    float cell = floor(p.z / 4.) + float(i) * (fract(p.z / 4.) > .5 ? 1. : -1.);
    float luck = fract(sin(cell * 12.9 + side * 4.1) * 437.5);
    vec3 h = vec3(abs(p.x) - 4.9 - luck * .5, p.y, p.z - cell * 4. - 2.);
    float height = 7. + 7. * fract(luck * 7.3);
    ADD(box(h - vec3(0, height * .5, 0), vec3(2., height * .5, 1.93), .03), WALL)
    ADD(box(h - vec3(-1.95, 2.7, 0), vec3(.5, .05, 1.7), .02), ROOF)
    for (int floor_ = 0; floor_ < 2; floor_++) ADD(box(h - vec3(-2.05, 4.4 + 2.5 * float(floor_), 0), vec3(.25, .05, 1.2), .01), BEAM)
    ADD(box(h - vec3(-1.98, 1.25, .2), vec3(.05, 1., 1.2), .01), SCREEN)
    vec3 s = h - vec3(-2.35 - .2 * luck, 4.1 + luck * 1.6, luck * 2. - 1.);
    ADD(box(s, vec3(.32, .95 + .5 * luck, .07), .02), (cell + (side > 0. ? 0. : 1.)) * .5 == floor((cell + (side > 0. ? 0. : 1.)) * .5) ? SIGN : SIGN2)
  }
  for (int i = 0; i < 3; i++) {
    float z = -4. * float(i) - .5, sag = .03 * p.x * p.x;
    ADD(length(vec2(p.y - 5.6 - float(i) * .4 - sag, p.z - z - p.x * (float(i) * .2 - .2))) * .9 - .012, BEAM)
  }
  vec3 l = p - vec3(-1.95, 0, -2.2);
  ADD(rod(l, vec3(0), vec3(0, 3.7, 0), .06, .04), BEAM)
  ADD(rod(l, vec3(0, 3.7, 0), vec3(.7, 3.85, 0), .035, .03), BEAM)
  ADD(box(l - vec3(.75, 3.78, 0), vec3(.2, .04, .08), .02), LAMP)
  add_traveller(best, p - vec3(.15, 0, 1.2), true);
  return best;
}

/** Flowers and tea on a table at a window. */
vec2 room(vec3 p) {
  vec2 best = vec2(box(p + vec3(0, .05, 0), vec3(1.5, .05, .75), .015), TABLE);
  float wall = abs(p.z + 1.15) - .1;
  vec3 w = p - vec3(-.1, 1.02, -1.1);
  float hole = box(w, vec3(.62, .74, .5), .01);
  ADD(max(wall, -hole), WALL)
  ADD(max(box(w, vec3(.68, .8, .06), .01), -box(w, vec3(.6, .72, .5), .01)), FRAME)
  float bars = min(abs(w.x), abs(w.y - .22));
#ifdef LATTICE
  bars = min(abs(mod(w.x, .2) - .1), abs(mod(w.y, .2) - .1)) + .006;
#endif
  ADD(max(box(w, vec3(.62, .74, .025), .01), bars - .018), FRAME)
  ADD(box(w + vec3(0, .81, -.1), vec3(.74, .02, .14), .01), FRAME)
  vec3 c = p - vec3(.72, 1.05, -.93);
  ADD((abs(c.z - .035 * sin(c.x * 34.) - .02 * sin(c.x * 13. + c.y)) - .006 + max(abs(c.x) - .2 - .05 * c.y, 0.) + max(abs(c.y) - 1.1, 0.)) * .55, CURTAIN)

  // The vase.
  vec3 v = p - vec3(-.16, 0, .02);
  float r = .075 + .055 * sin(clamp(v.y / .3, 0., 1.) * 3.6 + .35) - .012 * smoothstep(.2, .3, v.y);
  ADD(max(length(v.xz) - r, abs(v.y - .16) - .16) * .7, VASE)
  float twigs = rod(v, vec3(0, .25, 0), vec3(.07, .62, .02), .009, .007);
  twigs = min(twigs, rod(v, vec3(.07, .62, .02), vec3(.3, .93, .06), .007, .004));
  twigs = min(twigs, rod(v, vec3(.04, .48, .01), vec3(-.2, .78, .05), .006, .003));
  twigs = min(twigs, rod(v, vec3(.07, .62, .02), vec3(-.02, 1.02, -.02), .006, .003));
  twigs = min(twigs, rod(v, vec3(.17, .77, .04), vec3(.4, .78, .12), .005, .003));
  ADD(twigs, TRUNK)
  float flowers = 9., buds = 9.;
  if (length(v - vec3(.08, .78, .03)) < .7) {
    for (int i = 0; i < 17; i++) {
      float k = float(i), t = fract(k * .381);
      vec3 at = i % 4 == 0 ? mix(vec3(.07, .62, .02), vec3(.3, .93, .06), t * 1.05) : i % 4 == 1 ? mix(vec3(.0, .55, .02), vec3(-.2, .78, .05), t * 1.05)
        : i % 4 == 2 ? mix(vec3(.05, .68, .02), vec3(-.02, 1.02, -.02), t * 1.05) : mix(vec3(.2, .77, .05), vec3(.4, .78, .12), t * 1.05);
      vec3 f = v - at - .02 * vec3(sin(k * 5.), cos(k * 7.), 1.2);
      f.xy *= turn(k);
      f.yz *= turn(.5 * sin(k * 3.));
      float size = .036 + .012 * sin(k * 9.), a = atan(f.y, f.x), petal = .66 + .34 * abs(cos(a * 2.5));
      flowers = min(flowers, (length(vec3(f.xy / petal, (f.z - length(f.xy) * .45) * 2.6)) - size) * .42);
      buds = min(buds, length(f - vec3(0, 0, .008)) - size * .22);
    }
    ADD(flowers, FLOWER)
    ADD(buds, SASH)
  } else ADD(length(v - vec3(.08, .78, .03)) - .6, FLOWER)

  // Cup, book, lamp.
  vec3 u = p - vec3(.28, 0, .27);
  ADD(drum(u - vec3(0, .008, 0), .115, .006, .004), CUP)
  float side = length(u.xz) - .045 - .03 * smoothstep(0., .1, u.y);
  ADD(max(abs(side) - .004, abs(u.y - .06) - .047) * .8, CUP)
  ADD(max(side, abs(u.y - .045) - .035) * .8, TEA)
  ADD(length(vec2(length(u.xy - vec2(.082, .062)) - .024, u.z)) - .005, CUP)
  for (int i = 0; i < 3; i++) {
    vec3 b = p - vec3(-.56, .022 + .044 * float(i), .2);
    b.xz *= turn(.25 - .22 * float(i));
    ADD(box(b, vec3(.15 - .012 * float(i), .02, .1), .004), i == 1 ? BOOK2 : BOOK)
    ADD(box(b - vec3(.004, 0, .004), vec3(.15 - .012 * float(i), .015, .1), .002), PAPER)
  }
#ifdef TABLE_LAMP
  vec3 l = p - vec3(.62, 0, -.22);
  ADD(cone(l - vec3(0, .02, 0), .02, .09, .075), LAMPSTAND)
  ADD(rod(l, vec3(0), vec3(0, .42, 0), .012, .012), LAMPSTAND)
  ADD(max(abs(cone(l - vec3(0, .5, 0), .2, .215, .045)) - .004, abs(l.y - .5) - .1), SHADE)
  ADD(length(l - vec3(0, .47, 0)) - .035, LAMP)
#endif
  return best;
}

/** One thing on a stone, in front of a paper backdrop. */
vec2 studio(vec3 p) {
  float back = p.z + 1.5;
  vec2 best = vec2(smooth_min(p.y, back, 1.2), BACKDROP);
  ADD(drum(p - vec3(.02, .09, 0), .42, .09, .012), ROCK)
  ADD(drum(p - vec3(.5, .05, .22), .26, .05, .012), ROCK)
  vec3 b = p - vec3(-.02, .18, 0);
  b.xz *= turn(.42);
  ADD(box(b - vec3(0, .262, 0), vec3(.165, .26, .085), .035), GLASS)
  ADD(drum(b - vec3(0, .545, 0), .045, .03, .004), METAL)
  ADD(drum(b - vec3(0, .645, 0), .066, .075, .008), CAP)
  ADD(length(p - vec3(.5, .19, .24)) - .09, PEARL)
  ADD(length(p - vec3(-.36, .05, .42)) - .05, PEARL)
  // A branch with leaves leans in from the side.
  vec3 l = p - vec3(-.42, .0, -.25);
  ADD(rod(l, vec3(-.05, 0, 0), vec3(.0, .95, -.08), .008, .005), TRUNK)
  for (int i = 0; i < 7; i++) {
    float k = float(i);
    vec3 f = l - mix(vec3(-.05, .25, 0), vec3(0, .98, -.08), k / 6.);
    f.xz *= turn(k * 2.4);
    f.xy *= turn(.5);
    ADD((length(vec3((f.x - .11) / 1., (f.y - 1.6 * f.x * f.x) * 7., f.z * 2.3)) - .11) * .16, LEAVES)
  }
  return best;
}

/** A hall of rings, and somebody small in it. */
vec2 hall(vec3 p) {
  vec2 best = vec2(p.y, FLOOR);
  float near = mod(p.z + 2., 5.) - 2.5;
  float ring = length(vec2(length(p.xy - vec2(0, 1.9)) - 4.3, near));
  float tube = max(abs(length(p.xy - vec2(0, 1.9)) - 4.3) - .28, abs(near) - .5);
  ADD(max(tube - .03, p.z - 3.), WALL)
  ADD(max(max(abs(length(p.xy - vec2(0, 1.9)) - 4.) - .02, abs(near) - .06), p.z - 3.), LAMP)
  ADD(box(vec3(abs(p.x) - 1.6, p.y - .06, 0), vec3(.04, .06, 40.), .01), BEAM)
  ADD(length(p - vec3(0, 2.6, -17.)) - 2.1, PEARL)
  ADD(abs(length(vec2(length(p.xy - vec2(0, 2.6)) - 3.1, p.z + 17.)) - .0) - .07, SIGN)
  vec3 t = p - vec3(.05, 0, .9);
  add_traveller(best, t, false);
  ADD(ball(t - vec3(0, 1.55, .01), vec3(.17, .18, .17)), HELMET)
  ADD(box(t - vec3(0, 1.12, .17), vec3(.15, .2, .07), .04), HELMET)
  ADD(box(t - vec3(0, 1.2, .245), vec3(.09, .02, .004), .002), SIGN)
  return best;
}

vec2 map(vec3 p) {
  vec2 best = SCENE(p);
#ifdef CLAY
  // Pressed by thumbs, and never quite even.
  if (best.x < .15) best.x = (best.x + (cloud(p * 4.) - .5) * .07 + .0035 * sin(length(fract(p * 1.7) - .5) * 190.)) * .8;
#endif
  return best;
}
