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
    run.repairInputs?.some((original) => fingerprintWithoutPrompt(original) === fingerprintWithoutPrompt(args)) &&
    (!run.goal?.preserveDialogue || keepsDialogue(args, store.production.getShot(shotId)?.dialogue ?? null))
  if (!isInScope) throw new Error('AGENT_REPAIR_SCOPE')
}

const fingerprintWithoutPrompt = (input: JsonRecord) => fingerprint({ ...input, prompt: undefined })

function keepsDialogue(args: JsonRecord, dialogue: string | null): boolean {
  if (args.dialogue !== undefined && args.dialogue !== dialogue) return false
  // Without a prompt the shot's own words are ordered.
  return !dialogue?.trim() || args.prompt === undefined || (typeof args.prompt === 'string' && args.prompt.includes(dialogue))
}
