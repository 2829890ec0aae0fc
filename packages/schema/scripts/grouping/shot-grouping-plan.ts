/*
 * Holds the form of a plan that gathers storyboard rows into units, and both ends of the exchange
 * with a text model. Rows are written out under numbered markers, and the model's answer is read
 * leniently: unusable segments are dropped and unknown options get a default. The strict check
 * comes afterwards, when the row numbers left in the plan must equal the markers of the source
 * text in count and order. A row lost in reading therefore makes the whole plan fail there.
 */
import type { ShotTransitionBoundary } from '../../production/shots/shot-generation-contract'
import { SCRIPT_SPEECH_MODES, type ScriptSpeechMode } from '../../production/voices/speech-mode'
import { cutText, isOneOf, isRecord, readPresent, toList, toSnakeCase } from '../../record-reading'
import {
  SEGMENT_VIEWPOINT_TYPES,
  SEGMENT_VISUAL_MODES,
  type SegmentViewpointType,
  type SegmentVisualMode,
} from '../../production/generated-script'

/** How a text model gathers storyboard rows into generation units. */
export interface ScriptShotGroupingPlan {
  groups: ShotGroupingGroup[]
}

export interface ShotGroupingGroup {
  segments: ShotGroupingSegment[]
  reason?: string
}

/** How one row is seen, heard and entered inside its unit. */
export interface ShotGroupingSegment {
  /**
   * The number in the row's marker, counted from 1.
   */
  sourceShotIndex: number
  viewpointType: SegmentViewpointType
  viewpointCharacterName?: string
  visualMode: SegmentVisualMode
  speechMode: ScriptSpeechMode
  speakerName?: string
  spokenContent?: string
  soundContent?: string
  cameraAngle?: string
  shotSize?: string
  cameraMotion?: string
  transitionIn: ShotTransitionBoundary
  continuityCarry?: string
}

/**
 * The prompts spell out the same five types, so a new one has to be added there too.
 */
export const PLANNED_TRANSITION_TYPES = ['cut', 'match_cut', 'dissolve', 'whip_pan', 'fade'] as const
const REASON_LENGTH = 500
const MOTIF_LENGTH = 240
/**
 * Has to match what `createShotMarker` writes. It takes whole lines only, so a marker quoted
 * within a field's line isn't counted as a row.
 */
const SOURCE_MARKER = /^\[SHOT_(\d+)\]$/gmu

/** The line above each row of the storyboard that the model reads; its plan answers by these numbers. */
export function createShotMarker(shotIndex: number): string {
  // Row 2 gives `[SHOT_0002]`. Numbers of more than four digits stay whole, and `SOURCE_MARKER`
  // reads them as well.
  return `[SHOT_${String(shotIndex).padStart(4, '0')}]`
}

/** A shot's marker and one line for each of its fields: a cell's own line breaks would end its field. */
export function renderSourceBlock(marker: string, fields: Readonly<Record<string, string | number | undefined>>): string {
  // Folding also keeps a cell from posing as another row: `a`, `[SHOT_0003]` and `b` on three
  // lines become `a [SHOT_0003] b` behind the key.
  return [
    marker,
    ...Object.entries(fields).map(
      ([key, value = '']) =>
        `${key}: ${String(value)
          .trim()
          .replace(/\s*\n\s*/gu, ' ')}`,
    ),
  ].join('\n')
}

/** A model's plan for the rows in the source text. Throws when it leaves one out, repeats one or changes their order. */
export function normalizeScriptShotGroupingPlan(answer: unknown, sourceText: string): ScriptShotGroupingPlan {
  const plan = readScriptShotGroupingPlan(answer)
  const expected = Array.from(sourceText.matchAll(SOURCE_MARKER), (marker) => Number(marker[1]))
  // Without the first condition an empty plan would pass for a source text that has no markers.
  if (expected.length === 0 || !coversShotIndexes(plan, expected)) {
    throw new Error('Script shot grouping planner returned incomplete, duplicate, or reordered source indexes.')
  }
  return plan
}

export function coversShotIndexes({ groups }: ScriptShotGroupingPlan, shotIndexes: readonly number[]): boolean {
  // Where one group ends and the next begins plays no part: [[1, 2], [3]] and [[1], [2, 3]] both
  // cover rows 1 to 3.
  const planned = groups.flatMap(({ segments }) => segments.map((segment) => segment.sourceShotIndex))
  return planned.length === shotIndexes.length && planned.every((shotIndex, position) => shotIndex === shotIndexes[position])
}

/** What is usable of a plan, in its stored form. */
export function readScriptShotGroupingPlan(value: unknown): ScriptShotGroupingPlan {
  const groups = toList(readPresent(value, 'groups')).flatMap((group) => {
    const segments = toList(readPresent(group, 'segments')).flatMap((segment) => readSegment(segment) ?? [])
    const reason = readCleanText(group, 'reason', REASON_LENGTH)
    return segments.length > 0 ? [{ segments, ...(reason && { reason }) }] : []
  })
  return { groups }
}

function readSegment(value: unknown): ShotGroupingSegment | undefined {
  const index = readPresent(value, 'sourceShotIndex', 'source_shot_index')
  // The string '2' counts as 2. A blank string stays a string and is refused below, as are 0 and
  // 1.5.
  const sourceShotIndex = typeof index === 'string' && index.trim() !== '' ? Number(index) : index
  if (typeof sourceShotIndex !== 'number' || !Number.isSafeInteger(sourceShotIndex) || sourceShotIndex < 1) return undefined
  const readOption = <T extends string>(allowed: readonly T[], key: string, fallback: T) => {
    const option = readPresent(value, key, toSnakeCase(key))
    return isOneOf(allowed, option) ? option : fallback
  }
  return {
    sourceShotIndex,
    viewpointType: readOption(SEGMENT_VIEWPOINT_TYPES, 'viewpointType', 'objective'),
    viewpointCharacterName: readCleanText(value, 'viewpointCharacterName', 120),
    visualMode: readOption(SEGMENT_VISUAL_MODES, 'visualMode', 'main'),
    speechMode: readOption(SCRIPT_SPEECH_MODES, 'speechMode', 'none'),
    speakerName: readCleanText(value, 'speakerName', 120),
    spokenContent: readCleanText(value, 'spokenContent', 2000),
    soundContent: readCleanText(value, 'soundContent', 2000),
    cameraAngle: readCleanText(value, 'cameraAngle', 160),
    shotSize: readCleanText(value, 'shotSize', 120),
    cameraMotion: readCleanText(value, 'cameraMotion', 240),
    transitionIn: readTransition(readPresent(value, 'transitionIn', 'transition_in')),
    continuityCarry: readCleanText(value, 'continuityCarry', 600),
  }
}

/** Models also write the bare type. */
function readTransition(value: unknown): ShotTransitionBoundary {
  const type = isRecord(value) ? value.type : value
  const motif = readCleanText(value, 'motif', MOTIF_LENGTH)
  // An unknown type such as 'none' becomes a plain cut, and its motif is kept.
  return { type: isOneOf(PLANNED_TRANSITION_TYPES, type) ? type : 'cut', ...(motif && { motif }) }
}

function readCleanText(value: unknown, key: string, maxLength: number): string | undefined {
  const text = readPresent(value, key, toSnakeCase(key))
  return typeof text === 'string' ? cutText(text.replace(/\s+/gu, ' '), maxLength) || undefined : undefined
}
