/** The colours of the director stage's 3D view and of the notes on its captures: RGB numbers, and names that CSS knows. */
export const DIRECTOR_STAGE_DOMAIN_COLORS = {
  backgroundDark: 0x0f1014,
  backgroundLight: 'gainsboro',
  gridCenter: 0x3d8179,
  gridLine: 0x343331,
  selection: 0xb88b52,
  annotationBackground: 'black',
  annotationActorBorder: 'seagreen',
  annotationObjectBorder: 'darkgoldenrod',
  annotationText: 'white',
} as const

const PALETTE_COLORS = new Map([
  ['blue', 'steelblue'],
  ['sand', 'burlywood'],
  ['rose', 'indianred'],
  ['green', 'seagreen'],
])

/** The colour of an actor or a set piece. */
export function directorStagePaletteColor(paletteId: string): string {
  return PALETTE_COLORS.get(paletteId) ?? 'slategray'
}
