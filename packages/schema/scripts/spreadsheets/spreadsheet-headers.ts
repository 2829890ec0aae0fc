import { SCRIPT_SPREADSHEET_FIELDS, type ScriptSpreadsheetField } from '../../production/spreadsheet-source'

/** Recognises which storyboard field a column holds by the wording of its header. */

/** The column of each field, counted from 0. */
export type ScriptSpreadsheetColumnMapping = { [Field in ScriptSpreadsheetField]?: number | null }

/** The studio's own Chinese sheets carry the first of each. */
export const headerAliases: Readonly<Record<ScriptSpreadsheetField, readonly string[]>> = {
  shotNumber: ['镜号', '镜头号', '镜头编号', '分镜号', '分镜编号', '分镜', '序号', 'shot', 'shot number', 'shot no', 'shot #'],
  duration: [
    '时长',
    '生成时长',
    '镜头时长',
    '视频时长',
    '秒数',
    '时间/s',
    '时长/s',
    '长度',
    'duration',
    'length',
    'duration seconds',
    'dur',
    'running time',
    'seconds',
    'sec',
    'secs',
  ],
  visualDescription: ['画面描述', '分镜描述', '镜头描述', '镜头内容', '分镜内容', '画面内容', '画面', 'visual description', 'description'],
  characters: ['角色', '人物', '出镜角色', '镜头角色', '角色资产', 'characters', 'character', 'cast'],
  scene: ['场景', '场景描述', '地点', '拍摄场景', '场景资产', 'scene', 'location', 'set'],
  props: ['道具', '关键道具', '交互道具', '道具资产', 'props', 'prop', 'objects'],
  shotSize: ['景别', '镜头景别', 'shot size', 'framing'],
  lightingMood: ['光影氛围', '光影', '灯光', '布光', 'lighting mood', 'lighting'],
  dialogue: ['对白/旁白', '对白旁白', '对白', '台词', '旁白', 'dialogue/narration', 'dialogue', 'narration', 'voiceover'],
  sound: ['音效', '声音', '声音设计', 'sound effect', 'sound', 'sfx'],
  cameraMotion: ['运镜', '镜头运动', '摄影机运动', '拍摄方法/机位设计', '拍摄方法', '机位设计', 'camera motion', 'camera movement'],
  emotionChange: ['人物情绪/表演重点', '人物情绪', '表演重点', '情绪变化', '表演指导', 'emotion', 'performance'],
  continuity: ['连贯性设计', '连贯性', '连续性设计', '连续性', 'continuity'],
}

const japaneseAliases: Partial<typeof headerAliases> = {
  shotNumber: ['カット', 'カット番号', 'カットno'],
  duration: ['尺', '秒', '秒コマ', '秒+コマ', '秒/コマ', '秒+k', '長さ', '時間秒', 'タイム'],
  visualDescription: ['映像', 'ト書き'],
  characters: ['登場人物', 'キャラクター'],
  scene: ['場所', '場面', 'ロケーション'],
  props: ['小道具'],
  shotSize: ['サイズ', 'ショットサイズ'],
  lightingMood: ['照明', 'ライティング'],
  sound: ['効果音', 'se', 'se・音楽', 'se・bgm', '音響'],
  cameraMotion: ['カメラワーク'],
  emotionChange: ['感情', '演技'],
  continuity: ['つながり'],
}

/** These count only where no better named column has texts: a storyboard's "画面" often holds drawings. */
const DESCRIPTIONS_BESIDE_DRAWINGS = new Set(['内容', 'アクション', '動き'])

/** Parts of headers that tell of speech in any wording. */
const SPEECH_MARKERS = ['台词', '对白', '旁白', 'dialogue', 'narration', 'voiceover', 'セリフ', '台詞', 'ナレーション']

/** Longer texts are no headers, and far too many to normalise in a file that holds a book in one cell. */
const MAX_HEADER_LENGTH = 200

const UNIT = '(?:秒(?:[+/・]?(?:コマ|k))?|seconds?|secs?|s)'
const UNIT_AT_END = new RegExp(`(?:[(（[]\\s*${UNIT}\\s*[)）\\]]|[/／]\\s*${UNIT})\\s*$`, 'iu')
const NORMALIZED_UNIT_AT_END = new RegExp(`/?${UNIT}$`, 'u')

const normalizedAliases = SCRIPT_SPREADSHEET_FIELDS.map((field) => ({
  field,
  aliases: new Set([...headerAliases[field], ...(japaneseAliases[field] ?? [])].map(normalizeHeader)),
}))

/** Line ends and surrounding blanks don't count in any cell. */
export function cleanCell(cell: string | null | undefined): string {
  return (cell ?? '').replace(/\r\n?/gu, '\n').trim()
}

/**
 * Of several columns for one field the leftmost counts, unless it is empty beside another. `countTexts` tells how many
 * rows fill a column.
 */
export function inferColumnMapping(
  headers: readonly string[],
  countTexts: (column: number) => number = () => 0,
): ScriptSpreadsheetColumnMapping {
  const columns = Object.entries(headers).map(([column, header]) => ({ column: Number(column), header }))
  const named = columns.map(({ column, header }) => ({ column, field: resolveHeaderField(header) }))
  const besideDrawings = columns
    .filter(({ header }) => DESCRIPTIONS_BESIDE_DRAWINGS.has(cleanCell(header)))
    .map(({ column }) => ({ column, field: 'visualDescription' as const }))
  const mapping: ScriptSpreadsheetColumnMapping = {}
  for (const { column, field } of [...named, ...besideDrawings]) {
    if (!field) continue
    const chosen = mapping[field]
    // Every shot has a description, but few have speech or sounds.
    const wanted = field === 'visualDescription' ? countTexts(column) / 2 : Math.min(1, countTexts(column))
    if (typeof chosen !== 'number' || countTexts(chosen) < wanted) mapping[field] = column
  }
  return mapping
}

export function resolveHeaderField(header: string): ScriptSpreadsheetField | undefined {
  const variants = normalizeHeaderVariants(header)
  const named = normalizedAliases.find(({ aliases }) => variants.some((variant) => aliases.has(variant)))
  const tellsSpeech = variants.some((variant) => SPEECH_MARKERS.some((marker) => variant.includes(marker)))
  return named?.field ?? (tellsSpeech ? 'dialogue' : undefined)
}

/** Also the header without the unit of its numbers: "时长（秒）" is "时长". */
function normalizeHeaderVariants(header: string): string[] {
  if (header.length > MAX_HEADER_LENGTH) return []
  const normalized = normalizeHeader(header)
  const withoutUnit = UNIT_AT_END.test(cleanCell(header)) ? normalized.replace(NORMALIZED_UNIT_AT_END, '') : normalized
  return [...new Set([normalized, withoutUnit])].filter(Boolean)
}

function normalizeHeader(header: string): string {
  return cleanCell(header)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_]/gu, '')
    .replace(/[\\|／]+/gu, '/')
    .replace(/[:()[\]【】#.-]/gu, '')
}
