import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { COLORS, FINISH, PLACES } from './places.mjs'

const PAINTS = Object.keys(COLORS)
const read = (name) => readFileSync(join(import.meta.dirname, name), 'utf8')

const DEFAULTS = {
  ...{ paths: 8, bounces: 4, scale: 1, wear: 1, ripples: 0.25, calm: 2, soft: null, line: 1, wobble: 0.6 },
  ...{ sunSize: 0.06, sunDisc: 0.05, zenith: '#6a86a4', horizon: '#d8cdbc', mist: 0.008, clouds: 0, mistColor: '#c8c4bc', lamps: [] },
  ...{ aperture: 0, exposure: 0.8, contrast: 0, saturation: 1, bloom: 0.35, film: 0, relief: 0 },
  ...{ shade: [0, 0, 0], glow: [0, 0, 0], ink: [0.08, 0.07, 0.08], paper: [0.97, 0.95, 0.9], ramp: [], flags: [] },
}

/** The picture as PNG, larger than asked for where it is drawn with fine lines. The page has studio.js. */
export async function drawPicture(page, style, kind, width, height) {
  await trace(page, style, kind, width, height)
  return paint(page, style, kind)
}

/** Follows the light through the picture's place. */
export async function trace(page, style, kind, width, height) {
  const picture = choose(style, kind)
  const size = [width, height].map((side) => Math.round(side * picture.scale))
  const colors = { ...COLORS, ...picture.colors }
  const finish = { ...FINISH, ...picture.finish }
  const place = PLACES[picture.place]
  const view = { ...place[kind], ...picture.view }
  const [turn, height_, sunColor, sunPower] = picture.sun
  const values = {
    ...picture,
    ...view,
    seed: 1,
    focus: Math.hypot(...view.eye.map((at, axis) => at - view.aim[axis])) * (picture.focus ?? 1),
    sunWay: direction(turn, height_),
    sunColor: linear(sunColor).map((part) => part * sunPower),
    zenith: linear(picture.zenith),
    horizon: linear(picture.horizon),
    mistColor: linear(picture.mistColor),
    hills: picture.hills ?? place.hills,
    lamps: place.lamps,
    lampColors: place.lamps.map((_, index) => {
      const [color, power] = picture.lamps[index] ?? ['#000000', 0]
      return linear(color).map((part) => part * power)
    }),
    paint: PAINTS.map((name) => linear(colors[name])),
    finish: PAINTS.map((name) => finish[name] ?? [0, 1, 0]),
  }
  await page.evaluate(
    async ({ size: [w, h], traceSource, calmSource, given }) => {
      globalThis.studio = new Studio(w, h)
      await studio.run(traceSource, given, ['lightMap', 'shapeMap', 'flatMap'])
      await studio.calm(calmSource, given)
      studio.shrink()
    },
    { size, traceSource: source(picture, 'scenes.glsl', 'trace.glsl'), calmSource: source(picture, 'calm.glsl'), given: values },
  )
}

/** Paints what the page has traced. Returns the picture as PNG. */
export async function paint(page, style, kind) {
  const picture = choose(style, kind)
  const values = { ...picture, unit: picture.scale, ramp: Array.from({ length: 32 }, (_, index) => rgb(picture.ramp[index] ?? '#000000')) }
  const url = await page.evaluate(
    async ({ lookSource, reliefSource, given }) => {
      await studio.run(lookSource, given, ['paintMap'])
      await studio.run(reliefSource, given, [])
      return studio.canvas.toDataURL()
    },
    { lookSource: source(picture, 'scenes.glsl', 'looks.glsl'), reliefSource: source(picture, 'relief.glsl'), given: values },
  )
  return Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')
}

function choose(style, kind) {
  return kind === 'wide' ? { ...DEFAULTS, ...style, view: {}, place: style.example, ...style.wide } : { ...DEFAULTS, ...style }
}

function source(picture, ...names) {
  const { place, look, paths, bounces, ripples, wear, calm, line, wobble, soft, flags } = picture
  const constants = {
    ...Object.fromEntries(PAINTS.map((name, index) => [name, index])),
    ...{ PAINTS: PAINTS.length, SCENE: place, LOOK: look, PATHS: paths, BOUNCES: bounces, RIPPLES: float(ripples), WEAR: float(wear) },
    ...{ CALM: float(calm), LINE: float(line), WOBBLE: float(wobble) },
    ...(soft !== null && { SOFT: float(soft) }),
    ...Object.fromEntries(flags.map((flag) => [flag, ''])),
  }
  const defines = Object.entries(constants).map(([name, value]) => `#define ${name} ${value}`)
  return ['#version 300 es', 'precision highp float;', 'precision highp int;', ...defines, ...names.map(read)].join('\n')
}

const float = (value) => value.toFixed(4)
const rgb = (hex) => [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16) / 255)
const linear = (hex) => rgb(hex).map((part) => part ** 2.2)

/** Degrees to the right of straight ahead, and above the horizon. */
function direction(turn, height) {
  const [a, b] = [turn, height].map((degrees) => (degrees * Math.PI) / 180)
  return [Math.sin(a) * Math.cos(b), Math.sin(b), -Math.cos(a) * Math.cos(b)]
}
