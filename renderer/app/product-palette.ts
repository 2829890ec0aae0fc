/** Everything that shines in the interface comes from these five. */
const productPalette = {
  green: '#72D63E',
  red: '#ED7B5D',
  yellow: '#D4B83F',
  blue: '#4C97A8',
  purple: '#8B72A8',
} as const

type Channels = readonly [red: number, green: number, blue: number]

const WHITE: Channels = [255, 255, 255]
const BLACK: Channels = [0, 0, 0]
/** In the order in which a canvas offers them for its groups. */
const GROUP_COLORS = ['green', 'yellow', 'red', 'blue', 'purple'] as const

/** Writes the colours where the style sheets read them. */
export function applyProductPalette(root: HTMLElement = document.documentElement): void {
  // Properties set inline on the root win over the same names in ordinary style sheet rules, and a
  // second call just overwrites them.
  for (const [name, value] of Object.entries(buildPaletteVariables())) root.style.setProperty(name, value)
}

/**
 * Builds the full set of custom properties by name. Some take a base colour as it is, others mix
 * it with white or black, or make it translucent. Each group colour adds three entries, for green
 * '--product-palette-green', '--canvas-group-bg-green' and '--canvas-group-bg-green-active'.
 */
export function buildPaletteVariables(): Record<string, string> {
  const { green, red, yellow } = productPalette
  return {
    ...Object.fromEntries(GROUP_COLORS.map((name) => [`--product-palette-${name}`, productPalette[name]])),
    '--brand': green,
    '--brand-hover': mixWith(green, WHITE, 0.14),
    '--brand-active': mixWith(green, BLACK, 0.16),
    '--brand-dark': mixWith(green, BLACK, 0.68),
    '--brand-light': withAlpha(green, 0.16),
    '--brand-surface': withAlpha(green, 0.08),
    '--brand-border': withAlpha(green, 0.28),
    '--brand-muted': withAlpha(green, 0.58),
    '--success': green,
    '--success-light': withAlpha(green, 0.16),
    '--warn': yellow,
    '--warn-light': withAlpha(yellow, 0.16),
    '--error': red,
    '--error-light': withAlpha(red, 0.16),
    '--danger': red,
    '--danger-hover': mixWith(red, WHITE, 0.12),
    '--danger-active': mixWith(red, BLACK, 0.14),
    '--danger-text': red,
    '--danger-light': withAlpha(red, 0.16),
    '--danger-light-hover': withAlpha(red, 0.24),
    '--danger-light-active': withAlpha(red, 0.32),
    '--canvas-connection-flow': green,
    '--canvas-connection-flow-shadow': withAlpha(green, 0.2),
    '--canvas-connection-flow-shadow-soft': withAlpha(green, 0.1),
    ...Object.fromEntries(GROUP_COLORS.map((name) => [`--canvas-group-bg-${name}`, groupBackground(productPalette[name], false)])),
    ...Object.fromEntries(GROUP_COLORS.map((name) => [`--canvas-group-bg-${name}-active`, groupBackground(productPalette[name], true)])),
  }
}

/**
 * Turns '#72D63E' into [114, 214, 62], in either letter case. Anything but six digits throws.
 */
export function hexToRgb(color: string): Channels {
  const digits = color.replace('#', '')
  // parseInt would accept a partly valid pair or return NaN without complaint, so the whole text
  // is checked first.
  if (!/^[\da-f]{6}$/i.test(digits)) throw new Error(`Expected a six-digit hex color, received "${color}".`)
  const channel = (start: number) => Number.parseInt(digits.slice(start, start + 2), 16)
  return [channel(0), channel(2), channel(4)]
}

/**
 * Green with 0.16 becomes 'rgb(114 214 62 / 0.16)'.
 */
const withAlpha = (color: string, alpha: number) => `rgb(${hexToRgb(color).join(' ')} / ${alpha})`

/**
 * Moves each channel towards the target by the given share, where 0 changes nothing and 1 yields
 * the target. Green with white at 0.14 gives 114 + 141 × 0.14 = 133.74, rounded to 134, and in
 * full 'rgb(134 220 89)'.
 */
function mixWith(color: string, target: Channels, amount: number): string {
  return `rgb(${hexToRgb(color)
    .map((channel, index) => Math.round(channel + (target[index]! - channel) * amount))
    .join(' ')})`
}

/**
 * The mixing is left to the browser, because the value of --card3 is known only there. The result
 * follows that variable when it changes.
 */
function groupBackground(color: string, active: boolean): string {
  // The active group shows more colour and less of what lies behind it: 24% colour at 72% opacity,
  // against 18% at 66%.
  const [cardWeight, opacity] = active ? [76, 72] : [82, 66]
  return `color-mix(in srgb, color-mix(in srgb, var(--card3) ${cardWeight}%, ${color}) ${opacity}%, transparent)`
}
