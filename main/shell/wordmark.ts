interface Glyph {
  width: number
  /** Drawn with a round pen. The baseline lies at 24, small letters begin at 8. */
  path: string
}

const ROUND = 'M0 16a8 8 0 1 0 16 0a8 8 0 1 0-16 0'

const GLYPHS = {
  T: { width: 17, path: 'M0 0h17M8.5 0v24' },
  o: { width: 16, path: ROUND },
  v: { width: 14, path: 'M0 8l7 16l7-16' },
  a: { width: 16, path: `${ROUND}M16 8v16` },
  n: { width: 13, path: 'M0 8v16M0 14.5a6.5 6.5 0 0 1 13 0v9.5' },
  S: {
    width: 15,
    path: 'M14 4.4c-1-2.8-3.4-4.4-6.8-4.4c-3.8 0-6.6 2.2-6.6 5.7c0 8 14.4 4.2 14.4 12.3c0 3.7-3.1 6-7.3 6c-3.9 0-6.7-1.9-7.7-5',
  },
  t: { width: 9, path: 'M3.5 1.5v18a4.5 4.5 0 0 0 4.5 4.5h1M0 8h9' },
  u: { width: 13, path: 'M0 8v9.5a6.5 6.5 0 0 0 13 0M13 8v16' },
  d: { width: 16, path: `${ROUND}M16-1v25` },
  i: { width: 0, path: 'M0 8v16M0 0v0' },
} satisfies Record<string, Glyph>

const NAME = 'TovanStudio'
const PEN = 4
const GAP = 8.5
/** Letters whose sides lean or curve away stand closer. */
const CLOSER: Record<string, number> = { To: 4, ov: 2.5, va: 2.5, St: 1, nS: 0.5 }

/** Five clips on a timeline. */
const CLIPS = [
  { width: 8, color: '#d4b83f' },
  { width: 16, color: '#ed7b5d' },
  { width: 24, color: '#72d63e' },
  { width: 16, color: '#4c97a8' },
  { width: 8, color: '#8b72a8' },
]
const MARK_WIDTH = 44

/** The product's clips and name, in the product's colours or in the colour of the text around. */
export function wordmarkSvg(look: 'colored' | 'plain'): string {
  const clips = CLIPS.map(({ width, color }, row) => {
    const fill = look === 'colored' ? color : 'currentColor'
    return `<rect x="0" y="${(-4.3 + row * 6.8).toFixed(1)}" width="${(width * 1.27).toFixed(1)}" height="5.4" rx="2.7" fill="${fill}"/>`
  })
  const letters: string[] = []
  let x = MARK_WIDTH
  for (const [index, letter] of NAME.split('').entries()) {
    const { width, path } = GLYPHS[letter as keyof typeof GLYPHS]
    letters.push(`<path transform="translate(${x.toFixed(1)})" d="${path}"/>`)
    x += width + GAP - (CLOSER[NAME.slice(index, index + 2)] ?? 0)
  }
  const width = Math.ceil(x - GAP + PEN)
  return `<svg viewBox="-2 -6 ${width + 2} 36" width="${width + 2}" height="36" aria-hidden="true">${clips.join('')}<g fill="none"
    stroke="currentColor" stroke-width="${PEN}" stroke-linecap="round" stroke-linejoin="round">${letters.join('')}</g></svg>`
}
