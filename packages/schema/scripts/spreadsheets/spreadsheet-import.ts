/*
 * Turns a parsed spreadsheet into a script with one shot for each row that describes one, or
 * throws an error that lists the rows to be mended. The mapping of fields to columns is settled
 * first, then the frame rate is found from the lengths of the whole sheet, and only then are the
 * rows walked. A generator decides which rows are shots and keeps the running counts and the
 * scene, while its caller completes, checks and converts each row it yields; both add to one list
 * of problems. The remaining exports judge a script by its number of shots and their lengths,
 * before and after grouping.
 */
import { synchronizeGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { createDefaultShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { reconcileGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { hasSpokenWords } from '../../production/voices/dialogue'
import { inferScriptSpeechMode } from '../../production/voices/speech-mode'
import { createRandomUuid } from '../../random-uuid'
import { readTextLanguage, type TextLanguage } from '../../text-language'
import { type GeneratedScript, type GeneratedScriptShot, mapShotTexts, SHOT_TEXTS } from '../../production/generated-script'
import { resolveVisibleBoundaryFrames } from '../shots/boundary-frames'
import { SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES, type ScriptShotGroupingCapabilities } from '../grouping/shot-grouping-capabilities'
import { MIN_GENERATION_SECONDS } from '../shots/shot-merging'
import { DEFAULT_KIE_VIDEO_DURATION_SECONDS } from '../craft/script-duration'
import { findFrameRate, readCellSeconds, readFrameSeconds } from './cell-seconds'
import { isSumRow, readSheetHeading } from './sheet-divisions'
import { cleanCell, type ScriptSpreadsheetColumnMapping } from './spreadsheet-headers'
import { ScriptSpreadsheetImportError, type SpreadsheetRowProblem } from './spreadsheet-import-error'
import { SCRIPT_SPREADSHEET_FIELDS, type ScriptSpreadsheetField, type SpreadsheetSourceCell } from '../../production/spreadsheet-source'
import {
  continueCells,
  getScriptSpreadsheetMappingIssues,
  listCells,
  type ParsedScriptSpreadsheet,
  parseScriptSpreadsheet,
  type ScriptSpreadsheetFile,
  type ScriptSpreadsheetRow,
} from './storyboard-spreadsheet'

export interface ScriptSpreadsheetImport extends ScriptSpreadsheetFile {
  /**
   * Picks the language of genre and summary here. A scene header that has to be made up follows
   * the sheet's own headers instead.
   */
  locale: TextLanguage
  /** What the headers suggest, when absent. */
  columnMapping?: ScriptSpreadsheetColumnMapping
  /**
   * For the workbook that the studio keeps of a storyboard. Its shots may not be described yet, or last as no imported one may, and who
   * adds, copies or deletes a row needn't number the others anew.
   */
  isOwnWorkbook?: boolean
}

export interface ScriptSpreadsheetProductionPreflight {
  shotCount: number
  totalDurationSeconds: number
  /**
   * The largest of the needs by length and by number of shots; 0 for an empty script.
   */
  estimatedVideoGenerationCount: number
  /** High when the storyboard should be compressed before it is produced. */
  risk: 'standard' | 'high'
}

export interface ScriptSpreadsheetCompressionOutcome {
  kind: 'compressed' | 'retained'
  shotCount: number
  totalDurationSeconds: number
}

/**
 * A field without a column or with an empty cell is '', so emptiness is tested against '' and not
 * undefined.
 */
type FieldTexts = Record<ScriptSpreadsheetField, string>

const RECOMMENDED_IMPORT_SHOT_LIMIT = 24
const RECOMMENDED_IMPORT_DURATION_SECONDS = 180
/**
 * Both ends of the range are allowed: 0.5 s and 30 s are importable, 0.4 s and 31 s are not.
 */
export const MIN_EDITORIAL_DURATION_SECONDS = 0.5
export const MAX_IMPORTED_EDITORIAL_DURATION_SECONDS = 30
/** A merged cell tells these for all of its rows; what happens or is said happens in its first alone. */
const LASTING_FIELDS = ['characters', 'scene', 'props', 'shotSize', 'lightingMood'] as const

/** Makes one shot of each row. What the sheet says is never changed, merged or left out. */
export function importScriptSpreadsheet(file: ScriptSpreadsheetImport): GeneratedScript {
  const spreadsheet = parseScriptSpreadsheet(file)
  // A given mapping replaces the suggested one as a whole; the two are not merged.
  const mapping = file.columnMapping ?? spreadsheet.preview.suggestedMapping
  const { missingRequiredFields, duplicateColumns } = getScriptSpreadsheetMappingIssues(mapping)
  if (missingRequiredFields.length > 0 || duplicateColumns.length > 0) {
    // The detail joins the names of missing fields with the indexes of columns used twice. A sheet
    // that lacks nothing but has two fields on column 1 gives "1".
    throw new ScriptSpreadsheetImportError('missing_headers', { detail: [...missingRequiredFields, ...duplicateColumns].join(',') })
  }
  const shots = importRows(spreadsheet, mapping, file.isOwnWorkbook === true)
  // The studio's own workbook may hold no shots at all, which gives an empty script.
  if (shots.length === 0 && !file.isOwnWorkbook) throw new ScriptSpreadsheetImportError('no_shots')

  const { fileName, locale } = file
  // The links join neighbouring shots, so they are made once the list is complete.
  return reconcileGeneratedScriptShotLinks({
    title: fileName.replace(/\.(?:xlsx|csv)\s*$/iu, '').trim(),
    genre: locale === 'zh' ? '表格导入分镜' : 'Imported spreadsheet storyboard',
    durationSuggestion: formatDuration(sumDurations(shots)),
    summary: locale === 'zh' ? `从 ${fileName} 导入 ${shots.length} 个镜头。` : `Imported ${shots.length} shots from ${fileName}.`,
    characters: [],
    scenes: [],
    props: [],
    shots,
  })
}

export function analyzeScriptSpreadsheetProduction(
  { shots }: Pick<GeneratedScript, 'shots'>,
  { maxSegments, recommendedDurationSeconds }: ScriptShotGroupingCapabilities = SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES,
): ScriptSpreadsheetProductionPreflight {
  const shotCount = shots.length
  const totalDurationSeconds = sumDurations(shots)
  // Without a limit on segments one generation could hold all shots, and the length alone decides.
  // The lower bound of 1 keeps an empty script from dividing by zero.
  const segmentsPerGeneration = maxSegments && maxSegments > 0 ? maxSegments : Math.max(1, shotCount)
  // With 25 shots lasting 100 s, a recommended 20 s and at most 4 segments, the three values are
  // 1, 5 and 7, so 7 generations are estimated.
  const generations = [1, totalDurationSeconds / recommendedDurationSeconds, shotCount / segmentsPerGeneration].map(Math.ceil)
  // Exactly 24 shots or exactly 180 s still count as standard.
  const tooLarge = shotCount > RECOMMENDED_IMPORT_SHOT_LIMIT || totalDurationSeconds > RECOMMENDED_IMPORT_DURATION_SECONDS
  return {
    shotCount,
    totalDurationSeconds,
    estimatedVideoGenerationCount: shotCount === 0 ? 0 : Math.max(...generations),
    risk: tooLarge ? 'high' : 'standard',
  }
}

/** What grouping made of an imported storyboard; nothing when the result can't stand for it. */
export function evaluateScriptSpreadsheetCompression(
  source: Pick<GeneratedScript, 'shots'>,
  candidate: Pick<GeneratedScript, 'shots'>,
): ScriptSpreadsheetCompressionOutcome | undefined {
  const { shotCount, totalDurationSeconds } = analyzeScriptSpreadsheetProduction(candidate)
  // Grouping may join shots but not add any, so an empty or longer candidate is turned down.
  if (shotCount === 0 || shotCount > source.shots.length) return undefined
  return { kind: shotCount < source.shots.length ? 'compressed' : 'retained', shotCount, totalDurationSeconds }
}

/** Such as "42s" or "1:05". */
export function formatDuration(seconds: number): string {
  // The remainder of a division can carry binary noise, which rounding to six places removes
  // before it is printed.
  const rest = Number((seconds % 60).toFixed(6))
  // For 65 the minutes are 1 and the rest is "5", padded to "05".
  return seconds < 60 ? `${rest}s` : `${Math.floor(seconds / 60)}:${String(rest).padStart(2, '0')}`
}

export function sumDurations(shots: readonly Pick<GeneratedScriptShot, 'durationSeconds' | 'editorialDurationSeconds'>[]): number {
  // The exact length goes first, as durationSeconds is rounded up for generation: a shot of 2.5 s
  // adds 2.5 and not 4.
  const total = shots.reduce((sum, { durationSeconds, editorialDurationSeconds }) => sum + (editorialDurationSeconds ?? durationSeconds), 0)
  // Lengths such as 0.1 s don't add up exactly.
  return Number(total.toFixed(6))
}

/**
 * Goes over the rows twice, since the meaning of a length such as "0:02:12" depends on the other
 * lengths of the sheet. One problem is enough to discard all shots, but the walk goes on to
 * collect the rest.
 */
function importRows(
  { rows, headerIndex }: ParsedScriptSpreadsheet,
  columns: ScriptSpreadsheetColumnMapping,
  isOwnWorkbook: boolean,
): GeneratedScriptShot[] {
  const headers = (rows[headerIndex]?.cells ?? []).map(cleanCell)
  // Headings tell scenes also in a sheet that has no column for them.
  const sceneColumn = columns.scene ?? rows.reduce((width, { cells }) => Math.max(width, cells.length), 0)
  // Without a scene column the index is the width of the widest row, a column in which no row has
  // a cell. It gets a header here so that scenes from headings can be listed like cells; an
  // existing header is kept.
  headers[sceneColumn] ||= readTextLanguage(headers.join(' ')) === 'zh' ? '场景' : 'Scene'
  const mapping = { ...columns, scene: sceneColumn }
  // Turns the mapping round, to find the field of a source cell by its column.
  const fieldsByColumn = new Map(SCRIPT_SPREADSHEET_FIELDS.map((field) => [mapping[field], field]))
  const lastingColumns = LASTING_FIELDS.map((field) => mapping[field])
  const shots: GeneratedScriptShot[] = []
  const problems: SpreadsheetRowProblem[] = []
  // A filter in a storyboard's own workbook deletes none of its shots.
  const sheetRows = rows.slice(headerIndex + 1).map((row) => (isOwnWorkbook ? { ...row, isHidden: undefined } : row))
  // Only rows with a picture have a say in the frame rate, so that a sum or the length beside a
  // heading can't sway it. No rate is passed yet, which leaves the lengths as written.
  const shown = sheetRows.map((row) => readFields(row, mapping)).filter(({ visualDescription }) => visualDescription !== '')
  const frameRate = findFrameRate(
    shown.map(({ duration }) => duration),
    isImportableDuration,
  )
  // The generator runs in step with this loop, so problems from both sides arrive in the order of
  // the rows.
  for (const { row: sheetRow, index, scene } of listShotRows(sheetRows, headers, mapping, problems, { frameRate, isOwnWorkbook })) {
    const row = { ...sheetRow, cells: continueCells(sheetRow, lastingColumns) }
    // A scene in the row itself, or in a merged cell that reaches into it, wins over the heading
    // above.
    if (scene && !cleanCell(row.cells[sceneColumn])) {
      // The copy keeps the scene out of an array that the parsed sheet may share.
      row.cells = row.cells.slice()
      row.cells[sceneColumn] = scene
    }
    // Reads the row again, now with its scene filled in and its frames turned into seconds. The
    // source cells below are listed from the row itself, so "2+12" stays there while the shot gets
    // 2.5.
    const texts = readFields(row, mapping, frameRate)
    const cells = listCells(row).map(({ column, text }): SpreadsheetSourceCell => {
      const mappedField = fieldsByColumn.get(column)
      return { columnIndex: column, header: headers[column] || `Column ${column + 1}`, value: text, ...(mappedField && { mappedField }) }
    })
    const found = listProblems(row, texts, isOwnWorkbook)
    problems.push(...found)
    if (found.length === 0) shots.push(createShot(row, texts, cells, index))
  }
  // The error takes code, row and detail from the first problem and carries the whole list
  // besides.
  const [first] = problems
  if (first) throw new ScriptSpreadsheetImportError(first.code, { ...first, problems })
  return shots
}

/**
 * Leaves out what stands between the shots: headings, whose scenes it tells with the shots below, repeated headers and sums.
 * Ends with a number that doesn't follow, since it can't tell what those below it mean.
 */
function* listShotRows(
  rows: readonly ScriptSpreadsheetRow[],
  headers: readonly string[],
  mapping: ScriptSpreadsheetColumnMapping,
  problems: SpreadsheetRowProblem[],
  { frameRate, isOwnWorkbook }: { frameRate: number | undefined; isOwnWorkbook: boolean },
) {
  // Counts the yielded shots and ignores the sheet's own numbers, so scenes numbered 1, 2 and 1
  // give shots 1, 2 and 3.
  let index = 0
  // The last number read since the latest heading. It matters only for the studio's own workbook,
  // where numbers may repeat or leave gaps but not fall.
  let numberAbove = 0
  /** Sheets number and add up their hidden rows, or only those that are seen. */
  const counts = [createCount(true), createCount(false)]
  let scene = ''
  for (const row of rows) {
    const cells = listCells(row)
    const heading = readSheetHeading(cells, mapping)
    // A hidden heading begins no scene, yet it is still left out below.
    if (heading && !row.isHidden) {
      for (const count of counts) count.beginScene()
      numberAbove = 0
      scene = heading.scene
    }
    const { shotNumber, ...texts } = readFields(row, mapping, frameRate)
    // A row with text only in unmapped columns, such as a remark, counts as empty here.
    if (heading || (shotNumber === '' && Object.values(texts).every((text) => text === ''))) continue
    const number = parsePositiveInteger(shotNumber)
    // After shots 1 and 2 the next number is 3, or 1 if a heading came between. Either count may
    // agree, the one with hidden rows or the one without.
    const isNumbered = isOwnWorkbook ? number !== undefined && number >= numberAbove : counts.some((count) => count.isNext(number))
    const isHeader = cells.length > 1 && cells.every(({ column, text }) => text === headers[column])
    // A sum without a name is known by its value: the length is the only filled cell and equals
    // what the rows above add up to, in all or since the last heading.
    const isSum = cells.length === 1 && texts.duration !== '' && counts.some((count) => count.isSum(readCellSeconds(texts.duration)))
    // A fitting number outweighs all signs of a header or sum, so a shot described as "Total" is
    // kept.
    if (!isNumbered && (isHeader || isSum || isSumRow(cells))) continue
    // A row without a number goes on as a shot, and a hidden one isn't blamed for a number that
    // doesn't fit.
    if (!isNumbered && shotNumber !== '' && !row.isHidden) {
      problems.push({ code: 'invalid_shot_number', row: row.number, detail: shotNumber })
      return
    }
    numberAbove = number ?? numberAbove
    // Must come before hidden rows are passed over, since one of the counts includes them. A
    // length that can't be used adds 0 and is reported later by the caller.
    for (const count of counts) count.add(row, parseDuration(texts.duration) ?? 0)
    if (row.isHidden) continue
    index += 1
    yield { row, index, scene }
  }
}

/**
 * Keeps the number and total length of the shots so far, along with their state at the last
 * heading. Two of these run side by side because a sheet doesn't tell whether its hidden rows are
 * counted.
 */
function createCount(withHidden: boolean) {
  let [shots, seconds] = [0, 0]
  /** Many sheets count and add up the shots of each scene anew. */
  let above = { shots, seconds }
  return {
    beginScene: () => void (above = { shots, seconds }),
    // With 5 shots in all, 3 of them above the last heading, both 6 and 3 are next. A missing
    // number never is.
    isNext: (number: number | undefined) => number === shots + 1 || number === shots + 1 - above.shots,
    // The tolerance takes up rounding in added fractions. A sum that can't be read is NaN and
    // matches nothing.
    isSum: (sum: number) => [seconds, seconds - above.seconds].some((own) => Math.abs(own - sum) < 0.001),
    add({ isHidden }: ScriptSpreadsheetRow, length: number) {
      if (isHidden && !withHidden) return
      shots += 1
      seconds += length
    },
  }
}

/** Lengths with frames are told in seconds. */
function readFields({ cells }: ScriptSpreadsheetRow, mapping: ScriptSpreadsheetColumnMapping, frameRate?: number): FieldTexts {
  // A field without a column looks at index -1, where no cell stands.
  const texts = Object.fromEntries(SCRIPT_SPREADSHEET_FIELDS.map((field) => [field, cleanCell(cells[mapping[field] ?? -1])])) as FieldTexts
  const seconds = frameRate && readFrameSeconds(texts.duration, frameRate)
  // The length is rewritten as a plain number, "2+12" at 24 frames as "2.5", so that later steps
  // can read it without the frame rate. Other texts stay as they are.
  return seconds ? { ...texts, duration: `${Number(seconds.toFixed(6))}` } : texts
}

/** An unfinished shot may have no picture and any length, but no length that can't be read. */
function listProblems(
  { number: row }: ScriptSpreadsheetRow,
  { duration, visualDescription }: FieldTexts,
  isOwnWorkbook: boolean,
): SpreadsheetRowProblem[] {
  // NaN stands for unusable in both cases. An imported length must also lie in the allowed range,
  // while one from the own workbook only has to be readable.
  const seconds = isOwnWorkbook ? readCellSeconds(duration) : (parseDuration(duration) ?? Number.NaN)
  // An empty length is no problem, as the shot then gets the default.
  return [
    ...(duration !== '' && Number.isNaN(seconds) ? [{ code: 'invalid_duration' as const, row, detail: duration }] : []),
    ...(visualDescription === '' && !isOwnWorkbook ? [{ code: 'missing_visual_description' as const, row }] : []),
  ]
}

/**
 * Expects a row in which no problems were found; the length is read here without another check.
 */
function createShot(
  { number: row }: ScriptSpreadsheetRow,
  texts: FieldTexts,
  cells: SpreadsheetSourceCell[],
  index: number,
): GeneratedScriptShot {
  const { visualDescription, sound, continuity } = texts
  // Words that only say there is no speech, such as "无", are dropped first, because the speech
  // mode and the audio contract below are derived from the result.
  const dialogue = hasSpokenWords(texts.dialogue) ? texts.dialogue : ''
  const editorialDurationSeconds = texts.duration === '' ? DEFAULT_KIE_VIDEO_DURATION_SECONDS : readCellSeconds(texts.duration)

  const speechMode = inferScriptSpeechMode(dialogue)
  const generationContract = createDefaultShotGenerationContract({ hasSpeech: speechMode !== 'none', music: 'global_post' })
  // A sheet has one column for sounds, so its text switches ambience and foley together.
  generationContract.audio = { ...generationContract.audio, ambience: sound !== '', foley: sound !== '' }
  const { openingFrame, closingFrame } = resolveVisibleBoundaryFrames(visualDescription, continuity)
  // The same id goes into the shot and its spreadsheet source, which ties the two together.
  const sourceUnitId = `src_${createHexId()}`
  // The length to generate is a whole number of at least the minimum: 2.5 s becomes 4 and 6.2 s
  // becomes 7, with the exact length kept beside it. The one description also serves as beat,
  // purpose, blocking and action. Repeated cell texts are listed once as evidence.
  return synchronizeGeneratedScriptShotDirectorPlan<GeneratedScriptShot>({
    id: `shot_${createHexId()}`,
    sourceUnitId,
    unitRole: 'editorial_shot',
    index,
    durationSeconds: Math.max(MIN_GENERATION_SECONDS, Math.ceil(editorialDurationSeconds)),
    editorialDurationSeconds,
    acceptanceCriteria: visualDescription,
    ...mapShotTexts((field) => texts[SHOT_TEXTS[field].column] || undefined),
    visualDescription,
    shotSize: texts.shotSize,
    lightingMood: texts.lightingMood,
    cameraMotion: texts.cameraMotion,
    dialogueOrNarration: dialogue || undefined,
    speechMode,
    sourceEvidence: [...new Set(cells.map(({ value }) => value))],
    directorPlan: {
      sceneLocation: texts.scene,
      sceneBeat: visualDescription,
      dramaticPurpose: visualDescription,
      cameraAngle: resolveCameraAngle(texts.shotSize),
      composition: '',
      blocking: visualDescription,
      openingFrame,
      firstFrameState: openingFrame,
      actionProgression: visualDescription,
      closingFrame,
      lastFrameState: closingFrame,
      propContinuity: texts.props,
      physicalConstraints: continuity ? [continuity] : [],
      referenceStrategy: '',
      generationMode: 'multi_reference',
      transitionIntent: texts.cameraMotion,
    },
    requiredAssetNames: [],
    referencedAssetIds: [],
    generationContract,
    finalPrompt: '',
    finalPromptSource: 'generated',
    finalPromptStatus: 'pending',
    spreadsheetSource: { sourceUnitId, rowNumber: row, cells },
  })
}

function parsePositiveInteger(text: string): number | undefined {
  // "01" gives 1. Signs, decimals and full-width digits don't match and become 0, which is refused
  // just like a written "0".
  const number = /^\d+$/u.test(text) ? Number(text) : 0
  return Number.isSafeInteger(number) && number > 0 ? number : undefined
}

/** In seconds; nothing for a length that no imported shot can have. */
function parseDuration(text: string): number | undefined {
  const seconds = readCellSeconds(text)
  return isImportableDuration(seconds) ? seconds : undefined
}

export function isImportableDuration(seconds: number): boolean {
  // NaN fails both comparisons, so a length that can't be read is not importable either.
  return seconds >= MIN_EDITORIAL_DURATION_SECONDS && seconds <= MAX_IMPORTED_EDITORIAL_DURATION_SECONDS
}

/** Sheets often tell the angle behind the size, as in "中景/平视". */
function resolveCameraAngle(shotSize: string): string {
  // Drops the size before the first slash, narrow or full-width. Without a slash the angle is
  // empty, and further parts are joined again with "／".
  return shotSize.split(/[/／]/u).slice(1).join('／').trim()
}

function createHexId(): string {
  return createRandomUuid().replaceAll('-', '')
}
