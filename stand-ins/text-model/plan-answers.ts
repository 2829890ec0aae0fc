import { estimateSpeechSeconds } from '#schema/production/voices/speech-estimate'
import { SCRIPT_SPREADSHEET_FIELDS } from '#schema/production/spreadsheet-source'
import { findQuotedPassages } from '#schema/prompts/quoted-passages'
import { clamp, toList, toRecord, toText } from '#schema/record-reading'
import { roundUpToHalf } from '#schema/scripts/craft/shot-duration-estimates'
import { resolveHeaderField } from '#schema/scripts/spreadsheets/spreadsheet-headers'
import { readBlocks, readNumberAfter, readPayload } from './request-reading'

/** Neighbours in one place go together for as long as the limits allow. */
export function answerShotGrouping(system: string, user: string) {
  const capSeconds = Math.min(readNumberAfter(system, /never exceeds /u) ?? 15, readNumberAfter(system, /Units of about /u) ?? Infinity)
  const maxShots = readNumberAfter(user, /(?:每组最多|A unit holds at most) /u) ?? Infinity
  const groups: { reason: string; seconds: number; segments: object[] }[] = []
  for (const { id, fields } of readBlocks(user, 'SHOT')) {
    const { sceneLocation = '', dialogueOrNarration = '', speechMode = 'none', soundEffect = '' } = fields
    const seconds = Number(fields.durationSeconds)
    const segment = {
      sourceShotIndex: Number(id),
      viewpointType: 'objective',
      visualMode: 'main',
      speechMode,
      speakerName: /^([^（(：:“"]+?)\s*[（(：:]/u.exec(dialogueOrNarration)?.[1] ?? null,
      spokenContent: readSpokenWords(dialogueOrNarration),
      soundContent: soundEffect,
      transitionIn: { type: 'cut' },
    }
    const open = groups.at(-1)
    if (open?.reason === sceneLocation && open.seconds + seconds <= capSeconds && open.segments.length < maxShots) {
      open.segments.push(segment)
      open.seconds += seconds
    } else groups.push({ reason: sceneLocation, seconds, segments: [segment] })
  }
  return { groups: groups.map(({ segments, reason }) => ({ segments, reason })) }
}

/** Asked for what is spoken, models often leave out who speaks. */
function readSpokenWords(line: string): string {
  const words = findQuotedPassages(line, 'double').map(({ text }) => text)
  return words.join(' ') || line
}

export function answerDurationPlanning(system: string, user: string) {
  const capSeconds = readNumberAfter(system, /from 4 through /u) ?? 15
  const durations = readBlocks(user, 'SHOT').map(({ id, fields }) => {
    const index = Number(id)
    if (fields.durationMode === 'authored') {
      return { index, durationSeconds: Number(fields.durationSeconds), editorialDurationSeconds: Number(fields.editorialDurationSeconds) }
    }
    const actionSeconds = 1.5 + toText(fields.visualDescription).split(/[，,；;]/u).length / 2
    const seconds = Math.min(capSeconds, Math.max(actionSeconds, roundUpToHalf(estimateSpeechSeconds(fields.dialogueOrNarration) + 0.5)))
    return { index, durationSeconds: clamp(Math.ceil(seconds), 4, capSeconds), editorialDurationSeconds: seconds }
  })
  return { durations }
}

/** By the headers; where none names the picture, it is the column with the longest cells. */
export function answerColumnMapping(user: string) {
  const columns = toList(readPayload(user).columns)
    .map(toRecord)
    .map(({ index, label, samples }) => ({
      index,
      field: resolveHeaderField(toText(label)),
      length: toList(samples).map(toText).join('').length,
    }))
  const [longest] = columns.filter(({ field }) => !field).sort((first, second) => second.length - first.length)
  const found = SCRIPT_SPREADSHEET_FIELDS.map((field) => {
    const column = columns.find((candidate) => candidate.field === field) ?? (field === 'visualDescription' ? longest : undefined)
    return { field, column }
  })
  return {
    mapping: Object.fromEntries(found.map(({ field, column }) => [field, column?.index ?? null])),
    confidence: Object.fromEntries(found.map(({ field, column }) => [field, column ? (column.field ? 0.95 : 0.7) : null])),
  }
}
