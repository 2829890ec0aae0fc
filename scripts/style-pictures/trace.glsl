// Follows light through a scene. Each pass adds some paths to every pixel; the first also notes what the pixel shows.

uniform vec2 size;
uniform int seed;
uniform vec3 eye, aim;
uniform float zoom, focus, aperture;
uniform vec3 sunWay, sunColor, zenith, horizon, mistColor;
uniform float sunSize, sunDisc, mist, hills, clouds;
uniform vec4 lamps[4];
uniform vec3 lampColors[4];
uniform vec3 paint[PAINTS];
/** How much it reflects, how rough it is, how much it shines by itself. */
uniform vec3 finish[PAINTS];

layout(location = 0) out vec4 light;
layout(location = 1) out vec4 shape;
layout(location = 2) out vec4 flatColor;

uint state;
float random() {
  state = state * 747796405u + 2891336453u;
  uint word = ((state >> ((state >> 28u) + 4u)) ^ state) * 277803737u;
  return float((word >> 22u) ^ word) / 4294967295.;
}
vec3 around(vec3 n, float power) {
  float a = 6.28318 * random(), z = pow(random(), 1. / (power + 1.)), r = sqrt(max(0., 1. - z * z));
  vec3 t = normalize(abs(n.y) < .9 ? cross(n, vec3(0, 1, 0)) : cross(n, vec3(1, 0, 0)));
  return normalize(t * cos(a) * r + cross(n, t) * sin(a) * r + n * z);
}

float march(vec3 from, vec3 way, float limit, float inside, out float id) {
  float t = .003;
  for (int i = 0; i < 170 && t < limit; i++) {
    vec2 d = map(from + way * t);
    id = d.y;
    d.x *= inside;
    if (d.x < (coarse ? .002 + .002 * t : .0004 + .0003 * t)) break;
    t += d.x;
  }
  return min(t, limit);
}
vec3 slope(vec3 p, float e) {
  vec3 n = vec3(0);
  // The bound isn't constant, so that the scene isn't compiled four times more.
  for (int i = min(seed, 0); i < 4; i++) {
    vec3 k = 2. * vec3((i + 3) >> 1 & 1, i >> 1 & 1, i & 1) - 1.;
    n += k * map(p + k * e).x;
  }
  return normalize(n);
}

/** The sky, with ranges of hills at its foot. */
vec3 sky(vec3 way, out float id) {
  id = 0.;
  vec3 color = mix(horizon, zenith, pow(clamp(way.y, 0., 1.), .55));
  float apart = acos(clamp(dot(way, sunWay), -1., 1.));
  if (sunDisc > 0.) {
    color += sunColor * .06 * exp(-apart * 7.);
    if (apart < sunDisc) { color = mix(color, sunColor * .8 + .25, .92); id = float(SUN); }
  }
  if (clouds > 0. && way.y > 0.) {
    vec3 at = vec3(way.x * 2.4, way.y * 5.2, 2.) / (.35 + way.y);
    float heap = smoothstep(.5, .56, cloud(at) + .1 * clouds - .12 * way.y), top = cloud(at + vec3(.0, .22, 0));
    color = mix(color, mix(horizon * .92, vec3(1.05), smoothstep(.62, .42, top)), heap * .9);
  }
#ifdef STRIPS
  // Tall lights beside the camera, which draw the edges of glass and metal.
  color *= way.z > 0. ? .45 : 1.;
  color += 3.5 * smoothstep(.09, .07, abs(abs(way.x + .12) - .52)) * smoothstep(.0, .1, way.z) * smoothstep(.75, .7, abs(way.y));
#endif
  float turned = atan(way.x, -way.z);
  for (int i = 2; i >= 0; i--) {
    float k = float(i);
    vec3 at = vec3(turned * (2.2 + k * .9) + k * 9. + 3.7, k, 1.);
    float ridge = hills * (.1 + .11 * k) * (.35 + 1.3 * cloud(at) * cloud(at * .5 + 4.)) + .006 * noise(at * 40.);
    if (way.y < ridge && way.y > -.06) {
      float veil = smoothstep(ridge, 0., way.y);
      color = mix(paint[HILL1 + i], horizon, .2 + .16 * k + .35 * veil);
      id = float(HILL1 + i);
    }
  }
  return color;
}

/** What the air between two points adds: its own colour, and the glow around lamps. */
vec3 air(vec3 from, vec3 way, float far, out float left) {
  left = exp(-mist * max(far - 1., 0.));
  vec3 sum = mistColor * (1. - left);
  for (int i = 0; i < 4; i++) {
    vec3 q = from - lamps[i].xyz;
    float b = dot(q, way), s = inversesqrt(dot(q, q) - b * b + .02);
    sum += lampColors[i] * mist * .9 * s * (atan((far + b) * s) - atan(b * s));
  }
  return sum;
}

vec3 textured(vec3 p, vec3 n, int id, inout vec3 bump) {
  vec3 c = paint[id];
  if (id == WATER) {
    bump = vec3(cloud(vec3(p.xz * vec2(1.2, 3.4), 1)) - .5, 0, cloud(vec3(p.xz * vec2(1.2, 3.4), 7)) - .5) * RIPPLES;
  } else if (id == DECK || id == BEAM || id == TABLE || id == PILLAR || id == FENCE || id == DOOR) {
    vec3 q = id == TABLE ? p.yxz * vec3(9, 1.2, 14) : id == DECK ? vec3(p.x * 1.5, p.y, p.z * 16.) + floor(p.z / .26) * 5. : p * vec3(22, 1.6, 22);
    c *= .72 + .55 * cloud(q) * WEAR + .28 * (1. - WEAR);
  } else if (id == ROOF) {
    vec3 h = p - vec3(.25, 0, -3.1);
    float row = abs(h.x) > abs(h.z) ? h.z : h.x;
    c *= .75 + .4 * smoothstep(.1, .5, abs(fract(row * 5.) - .5));
  } else if (id == WALL || id == ROCK || id == BACKDROP || id == PATH) {
    c *= 1. + WEAR * (cloud(p * 3.) - .5) * .5 + WEAR * (noise(p * 40.) - .5) * .05;
  } else if (id == GRASS || id == LEAVES) {
    c *= .6 + .8 * cloud(p * (id == GRASS ? vec3(3, 1, 3) : vec3(6)));
    if (id == GRASS) c *= .85 + .3 * noise(p * vec3(60, 10, 25));
  } else if (id == COAT || id == CURTAIN || id == SASH) {
    c *= 1. + .04 * WEAR * (sin(p.y * 900.) * sin(p.x * 900.));
  } else if (id == UMBRELLA) {
    c *= .9 + .2 * noise(p * 9.);
  }
  return c;
}

vec3 shine(vec3 p, int id) {
  float glow = finish[id].z;
  if (glow <= 0.) return vec3(0);
#ifdef WINDOWS
  if (id == WALL) {
    vec3 cell = vec3(floor(p.x / 40.), floor(p.y / 1.25), floor(p.z / .9));
    vec2 f = abs(vec2(fract(p.y / 1.25), fract(p.z / .9)) - .5);
    float on = step(.62, grain(cell)) * step(f.x, .3) * step(f.y, .33) * step(3.1, p.y);
    return on * glow * mix(vec3(1, .62, .3), vec3(.5, .8, 1), step(.9, grain(cell + 3.)));
  }
  if (id == SIGN || id == SIGN2) {
    vec2 f = vec2(fract(p.y / .42), p.x);
    float strokes = step(.5, grain(vec3(floor(p.x * 17.), floor(p.y * 17.), 2))) * step(.16, f.x) * step(f.x, .84);
    return paint[id] * glow * (.35 + 1.3 * strokes);
  }
#endif
  return paint[id] * glow;
}

vec3 lit(vec3 p, vec3 n, out float sunny) {
  float id;
  vec3 sum = vec3(0);
  vec3 way = normalize(sunWay + (vec3(random(), random(), random()) - .5) * sunSize);
  float slant = dot(n, way);
  sunny = slant > 0. && march(p + n * .006, way, 30., 1., id) >= 30. ? slant : 0.;
  sum += sunColor * sunny;
  int i = int(random() * 4.) & 3;
  vec3 to = lamps[i].xyz + (vec3(random(), random(), random()) - .5) * lamps[i].w * 2. - p;
  float far = length(to);
  slant = dot(n, to / far);
  if (slant > 0. && lampColors[i] != vec3(0)) {
    float stop = max(far - lamps[i].w * 1.6 - .02, .01);
    if (march(p + n * .006, to / far, stop, 1., id) >= stop) sum += 4. * lampColors[i] * slant / (far * far + .05);
  }
  return sum;
}

vec3 follow(vec3 from, vec3 way, out vec4 first, out vec4 plain) {
  vec3 sum = vec3(0), weight = vec3(1);
  float inside = 1.;
  bool sharp = true;
  first = vec4(0, 0, 0, 99);
  plain = vec4(0);
  for (int bounce = 0; bounce < BOUNCES; bounce++) {
    coarse = !sharp;
    float id, left, sunny;
    float t = march(from, way, 70., inside, id);
    bool hit = t < 70.;
    if (inside > 0.) {
      sum += weight * air(from, way, hit ? t : 25., left);
      weight *= hit ? left : mix(left, 1., .6);
    }
    if (!hit) {
      vec3 color = sky(way, id);
      if (bounce == 0) { first = vec4(0, 0, id, 90. - id); plain = vec4(color, 0); }
      sum += weight * color;
      break;
    }
    if (inside < 0.) weight *= exp(-(1. - paint[GLASS]) * t * 7.);
    vec3 p = from + way * t, n = slope(p, .0006 + .0004 * t) * inside, bump = vec3(0);
    int what = int(id + .5);
    vec3 color = textured(p, n, what, bump);
    vec3 m = normalize(n + bump * (what == WATER ? clamp(3. / t, .25, 1.) : 1.));
    vec3 own = shine(p, what);
    if (bounce == 0) { first = vec4(m.xy, id, t); plain = vec4(color + own * .6, 0); }
    sum += weight * (sharp ? own : min(own, .8));
    if (what == GLASS) {
      float facing = clamp(-dot(way, n), 0., 1.), mirror = .04 + .96 * pow(1. - facing, 5.);
      vec3 bent = refract(way, n, inside > 0. ? 1. / 1.45 : 1.45);
      if (bent == vec3(0) || random() < mirror) { way = reflect(way, n); from = p + n * .003; }
      else { way = bent; from = p - n * .003; inside = -inside; }
      continue;
    }
    float mirror = finish[what].x, facing = clamp(-dot(way, m), 0., 1.);
    mirror += (1. - mirror) * pow(1. - facing, 5.) * (1. - finish[what].y) * step(.001, mirror);
    if (random() < mirror) {
      way = reflect(way, m);
      if (finish[what].y > 0.) way = around(way, 2. / pow(finish[what].y, 3.));
      if (dot(way, n) < 0.) way = reflect(way, n);
      if (what == METAL || what == CAP) weight *= color;
      from = p + n * .003;
      sharp = finish[what].y < .3;
      continue;
    }
    coarse = true;
    vec3 arriving = lit(p, m, sunny);
    if (bounce == 0) plain.a = sunny;
    sum += weight * color * min(arriving, vec3(30));
    if (what == LEAVES || what == UMBRELLA || what == CURTAIN || what == SHADE || what == FLOWER) {
      // Thin things let some light through.
      float behind;
      sum += weight * color * color * lit(p - n * .03, -m, behind) * .55;
    }
    weight *= color;
    way = around(m, 1.);
    from = p + n * .006;
    sharp = false;
  }
  return min(sum, vec3(12));
}

void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  state = uint(at.x) * 1973u + uint(at.y) * 9277u + uint(seed) * 26699u | 1u;
  random();
  vec3 ahead = normalize(aim - eye), right = normalize(cross(ahead, vec3(0, 1, 0))), up = cross(right, ahead);
  light = flatColor = vec4(0);
  for (int i = 0; i < PATHS; i++) {
    vec2 jitter = i == 0 ? vec2(0) : vec2(random(), random()) - .5;
    vec2 p = (gl_FragCoord.xy + jitter - size * .5) / size.y / zoom;
    vec3 way = normalize(ahead + p.x * right + p.y * up), from = eye;
    if (aperture > 0. && i > 0) {
      float a = 6.28318 * random(), r = sqrt(random()) * aperture;
      vec3 target = eye + way * focus / dot(way, ahead);
      from += (right * cos(a) + up * sin(a)) * r;
      way = normalize(target - from);
    }
    vec4 first, plain;
    light += vec4(follow(from, way, first, plain), 1) / float(PATHS);
    flatColor += plain / float(PATHS);
    if (i == 0) shape = first;
  }
}
