import type { ShotRecord } from '#schema/production/shots/shot'
import { breakAtTimelineRanges } from '#schema/production/voices/dialogue'
import { inferScriptSpeechMode } from '#schema/production/voices/speech-mode'
import { findWords, foldWords } from '#schema/prompts/mentions/asset-name-search'
import { INTRODUCES_SPEECH, JAPANESE_QUOTATIVE } from '#schema/prompts/short-lines'
import { speechExcerpts } from '#schema/prompts/timeline/timeline-speech'
import { findSpokenPassages } from '#schema/prompts/untold-lines'
import type { JsonRecord } from '#schema/record-reading'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import { requestedItems } from '../tools/tool-kinds'

export function selectedShotIds({ targetBaseline }: Pick<AssistantRun, 'targetBaseline'>): unknown[] {
  return targetBaseline?.targets.flatMap(({ references }) => references.shotId ?? []) ?? []
}

/** Keeps what a selected shot was first submitted with, since a repair may change nothing of it but the prompt. */
export function noteRepairInputs(run: AssistantRun, tool: string, args: JsonRecord): void {
  if (run.repairPasses > 0 || !tool.startsWith('submit_video_generation')) return
  const inputs = requestedItems(tool, args).filter(({ shotId }) => selectedShotIds(run).includes(shotId))
  if (inputs.length > 0) run.repairInputs = [...(run.repairInputs ?? []), ...structuredClone(inputs)]
}

/** In a repair pass the model may only submit a failed shot again, in other words. */
export function assertRepairScope(store: LocalStore, run: AssistantRun, tool: string, args: JsonRecord): void {
  if (run.repairPasses === 0) return
  const shotId = String(args.shotId)
  const isInScope =
    tool === 'submit_video_generation' &&
    run.repairShotIds?.includes(shotId) &&
    selectedShotIds(run).includes(shotId) &&
    run.repairInputs?.some((original) => fingerprintWithoutPrompt(original) === fingerprintWithoutPrompt(args))
  if (!isInScope) throw new Error('AGENT_REPAIR_SCOPE')
  const shot = run.goal?.preserveDialogue ? store.production.getShot(shotId) : null
  if (shot && !keepsLines(args, shot))
    throw new Error('AGENT_REPAIR_SCOPE', { cause: `The prompt has to speak these lines word for word, in their order: ${shot.dialogue}` })
}

const fingerprintWithoutPrompt = (input: JsonRecord) => fingerprint({ ...input, prompt: undefined })

function keepsLines({ dialogue, prompt }: JsonRecord, shot: ShotRecord): boolean {
  if (dialogue !== undefined && dialogue !== shot.dialogue) return false
  // Without a prompt the shot's own words are ordered.
  return prompt === undefined || (typeof prompt === 'string' && keepsDialogue(shot, prompt))
}

/** Whether a prompt speaks every line of the shot. Where its present one words them otherwise, that is what the clip may say as well. */
export function keepsDialogue({ dialogue, prompt: present }: Pick<ShotRecord, 'dialogue' | 'prompt'>, prompt: string): boolean {
  if (!dialogue || inferScriptSpeechMode(dialogue) === 'none') return true
  const lines = breakAtTimelineRanges(dialogue)
    .split('\n')
    .flatMap((line) => speechExcerpts(line.replace(/["“”「」『』]/gu, '')))
  if (speaksInTurn(prompt, lines)) return true
  const quoted = findSpokenPassages(present).map(({ text }) => text)
  return quoted.length > 0 && !speaksInTurn(present, lines) && speaksInTurn(prompt, quoted)
}

function speaksInTurn(prompt: string, lines: readonly string[]): boolean {
  const written = foldWords(prompt)
  let end = 0
  return lines.map(foldWords).every((line) => {
    const start = findWords(written, line).find((index) => index >= end)
    end = (start ?? end) + line.length
    return line === '' || (start !== undefined && standsApart(prompt, line))
  })
}

/** Whoever stands on the right hasn't said "Right.", and "@爷爷 nods" doesn't call him. */
function standsApart(prompt: string, line: string): boolean {
  const text = prompt.normalize('NFKC')
  const places = text.matchAll(new RegExp(Array.from(line.replaceAll(' ', '')).join('[\\s\\p{P}\\p{S}]*'), 'giu'))
  return Array.from(places).some(({ 0: found, index }) => {
    const [before, after] = [text.slice(Math.max(0, index - 12), index), text.slice(index + found.length)]
    const isBeginning = !/[\p{L}\p{N}@][^\S\n]*$/u.test(before) || INTRODUCES_SPEECH.test(before)
    return isBeginning && (!/^[^\S\n]*[\p{L}\p{N}]/u.test(after) || JAPANESE_QUOTATIVE.test(after))
  })
}
