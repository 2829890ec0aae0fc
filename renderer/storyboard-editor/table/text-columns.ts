import { SHOT_TEXT_FIELDS, SHOT_TEXTS, type ShotTextField } from '#schema/production/generated-script'

/** The picture and its size have cells of their own, and the table has no room for the emotion. */
type ColumnText = Exclude<ShotTextField, 'visualDescription' | 'shotSize' | 'emotionChange'>

const WIDTHS: { [Field in ColumnText]?: number } = { lightingMood: 124, dialogueOrNarration: 176 }
const USUAL_WIDTH = 116

const hasPlainColumn = (field: ShotTextField): field is ColumnText => !['visualDescription', 'shotSize', 'emotionChange'].includes(field)

export const TEXT_COLUMNS = SHOT_TEXT_FIELDS.filter(hasPlainColumn).map((field) => ({
  field,
  title: `shots.${SHOT_TEXTS[field].column}` as const,
  width: WIDTHS[field] ?? USUAL_WIDTH,
}))
