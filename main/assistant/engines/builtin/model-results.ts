import { isRecord, toList, toRecord, toText } from '#schema/record-reading'
import { parseEmbeddedJson } from '../../../db'
import type { ToolResult } from '../../engine-contract'

/**
 * A model would be sent them again at every later step. Most say nothing to it, and of the tools that "poll" and "desktopEditing" name the
 * instructions tell. The evidence keeps them all.
 */
const UNTOLD = new Set([
  ...['workspaceId', 'ownerId', 'documentStorageKey', 'poll', 'desktopEditing', 'namedInPrompt'],
  ...['syncedAt', 'windowCount', 'connectionCount', 'sizeBytes', 'previewUrl'],
])
/** Of what its other tools and their fields tell, or what only the studio's interface works with. */
const UNTOLD_OF: Readonly<Record<string, readonly string[] | undefined>> = {
  get_generation_capabilities: [
    ...['text', 'modelSelection', 'routeOwner', 'localModelsByProvider', 'referenceRoles', 'worldTargets', 'dependencies'],
  ],
  // How the others of its views are asked for.
  get_project_context: ['partial', 'instructions'],
  // The user saves it under the name of its node.
  export_composition: ['fileName'],
  // A shot's node is found by the shot.
  sync_episode_to_canvas: ['videoWindowIds'],
  // What is left of it beside the call's own would look as if the rest were gone.
  ...Object.fromEntries(['replace_episode_shots', 'create_shot', 'update_shot'].map((tool) => [tool, ['referencePolicy']])),
}
/** By these it knows what an answer is about. */
const KEPT = /^(?:id|name|title|index|warning)$|(?:Ids?|Hash)$/
/** Shorter ones cost less than the doubt whether they were understood. */
const LONG = 24
/** A task tells only the beginning of its prompt. */
const TOLD_OF_PROMPT = 100

interface Call {
  tool: string
  input: unknown
}

/**
 * What a model is given of a tool's result: as data, since in a text each quotation mark of its JSON would be paid for twice, and without
 * what its call has said itself.
 */
export function toModelResult({ content, isError }: ToolResult, { tool, input }: Call): unknown {
  const said = new Set(listValues(input))
  const untold = new Set([...UNTOLD, ...(UNTOLD_OF[tool] ?? [])])
  const isSaid = (value: unknown, isShortSaid = false) => {
    const text = JSON.stringify(value) ?? ''
    if (text.length <= LONG && !isShortSaid) return false
    const isBeginning = typeof value === 'string' && value.length === TOLD_OF_PROMPT
    return said.has(text) || (isBeginning && [...said].some((own) => own.startsWith(text.slice(0, -1))))
  }

  /** Of records beside each other, a field that only the short ones tell would look lost in the others. */
  const listSaid = (records: readonly unknown[]) =>
    new Set(records.flatMap((record) => Object.entries(toRecord(record)).flatMap(([key, item]) => (isSaid(item) ? key : []))))

  const shorten = (value: unknown, saidBeside: ReadonlySet<string> = new Set()): unknown => {
    if (Array.isArray(value)) {
      const said = listSaid(value)
      return value.map((item) => shorten(item, said))
    }
    if (!isRecord(value)) return value
    const { taskIds, tasks } = value
    const isQueued = Array.isArray(taskIds) && toList(tasks).every((task) => toRecord(task).status === 'queued')
    // A record that can change has a revision, too.
    const isUntold = (key: string) =>
      untold.has(key) || ('updatedAt' in value && (key === 'createdAt' || key === 'updatedAt')) || (isQueued && key === 'tasks')
    return Object.fromEntries(
      Object.entries(value).flatMap(([key, item]) => {
        if (item === null || isUntold(key)) return []
        if (key === 'replaced') return [[key, item]]
        if (key === 'voiceProfile') return [['voice', toText(toRecord(item).name)]]
        if (!KEPT.test(key) && isSaid(item, saidBeside.has(key))) return []
        const shorter = shorten(item)
        return isRecord(shorter) && Object.keys(shorter).length === 0 ? [] : [[key, shorter]]
      }),
    )
  }

  const values = content.map((block) => (block.type === 'text' ? shorten(parseEmbeddedJson(block.text) ?? block.text) : block))
  const value = values.length === 1 ? values[0] : values
  return isError ? { error: value } : value
}

/** All values in it, as JSON. */
function listValues(value: unknown): string[] {
  const inside = Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : []
  return [JSON.stringify(value) ?? '', ...inside.flatMap(listValues)]
}
