import {
  findAgentWork,
  findReplacedWork,
  forgetReplacedWork,
  type Outsider,
  restoreReplacedWork,
  returnToSeenWork,
  returnWork,
} from '#schema/canvas/replaced-work/index'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { type CanvasHistoryCommit, type RecordedCanvasCommitKind, replacingCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { mapGeneratedScripts } from '#schema/canvas/script-shots'
import { type JsonRecord, toText } from '#schema/record-reading'

export interface WorkReplacement {
  /** One for each node in which work of the user's is kept. It is another one once the outsider has changed the same again. */
  states: readonly string[]
  by: Outsider
  /** The canvas with what was there before. */
  before: CanvasDocument
  commit: CanvasHistoryCommit
}

interface ReplacedNode extends Pick<CanvasWindow, 'type' | 'data'> {
  id: string
  windowId: string
  by: Outsider
  state: string | undefined
}

/** Of changes that an agent makes while the user looks on. */
const SEEN_CHANGE = 'seen'
/** An agent can take several calls to do what it was asked for. */
const AGENT_PAUSE_MS = 15_000

const STEP_KINDS: Readonly<Record<string, RecordedCanvasCommitKind>> = {
  composition: 'composition.edit',
  'director-stage': 'director-stage.edit',
  script: 'script.replace',
}

/**
 * The work that an outsider has replaced and whose user has yet to hear of it: it isn't in the document that was known, or has gone on
 * since. What was replaced together comes back together. Of what an agent changes before the user's eyes each step leads back to what they
 * saw; later, their own work is what counts.
 */
export function listWorkReplacements(document: CanvasDocument, known?: CanvasDocument): WorkReplacement[] {
  const earlier = indexWindows(known?.windows ?? [])
  const found = document.windows.flatMap((node) => findReplacedNode(node, earlier.get(node.id)?.data) ?? [])
  return [...new Set(found.map(({ id }) => id))].flatMap((id) => {
    const works = found.filter((work) => work.id === id)
    const [first, ...others] = works
    if (!first) return []
    const states = works.flatMap(({ state }) => state ?? [])
    const isOne = others.length === 0
    const commit = replacingCanvasCommit((isOne && STEP_KINDS[first.type]) || 'node.data', {
      ...(isOne && { screen: first.windowId }),
      ...(id === SEEN_CHANGE ? { mergeKey: id, mergeWindowMs: AGENT_PAUSE_MS } : { transactionId: id }),
    })
    const before = returnWork(document, new Map(works.map(({ windowId, data }) => [windowId, { data }])))
    return { states, by: first.by, before: known && id === SEEN_CHANGE ? exchangeClips(before, known) : before, commit }
  })
}

function findReplacedNode({ id: windowId, type, data }: CanvasWindow, seen: JsonRecord | undefined): ReplacedNode | undefined {
  // Nearly all, each time that anybody else saves.
  if (seen === data) return undefined
  const state = findReplacedWork(type, data)
  const agentWork = seen && findAgentWork(type, data)
  // Reading the whole work comes last, since a run's every step arrives as a new document.
  if (agentWork) {
    const own = agentWork === findAgentWork(type, seen) ? undefined : returnToSeenWork(type, data, seen)
    return own && { id: SEEN_CHANGE, by: 'agent', windowId, type, data: own, state }
  }
  if (!state || (seen && state === findReplacedWork(type, seen))) return undefined
  const own = restoreReplacedWork(type, data, seen)
  return own && { ...own, windowId, type, state }
}

/** The canvas with what was in a node until an outsider replaced it. Nothing once somebody has gone on with the node. */
export function returnReplacedWork(document: CanvasDocument, windowId: string): CanvasDocument | undefined {
  const dataOf = ({ windows }: CanvasDocument) => indexWindows(windows).get(windowId)?.data
  return listWorkReplacements(document).find(({ before }) => dataOf(before) !== dataOf(document))?.before
}

/** The canvas with the clips that went with the shots which are back, and without the empty ones that came in their place. */
function exchangeClips(document: CanvasDocument, known: CanvasDocument): CanvasDocument {
  const [present, earlier] = [indexWindows(document.windows), indexWindows(known.windows)]
  const scripts = mapGeneratedScripts(document.windows)
  const shotsOf = ({ type, data }: CanvasWindow) =>
    type === 'video-generation' ? scripts.get(toText(data.sourceScriptWindowId))?.shots : undefined
  const isFilmed = (node: CanvasWindow) => shotsOf(node)?.some(({ id }) => id === node.data.sourceScriptShotId)
  const gone = known.windows.filter((node) => !present.has(node.id) && isFilmed(node))
  const isOthers = (node: CanvasWindow) => earlier.has(node.id) || !shotsOf(node) || node.data.videoBlobHash
  const stay = document.windows.filter((node) => isOthers(node) || isFilmed(node))
  if (gone.length === 0 && stay.length === document.windows.length) return document
  const windows = [...stay, ...gone]
  const ids = new Set(windows.map(({ id }) => id))
  const lines = known.connections.filter((line) => gone.some(({ id }) => id === line.fromWindowId || id === line.toWindowId))
  const connections = [...document.connections, ...lines].filter((line) => ids.has(line.fromWindowId) && ids.has(line.toWindowId))
  return { ...document, windows, connections }
}

/** Else a storyboard that an agent has replaced would be stored and sent with the node for ever. */
export function forgetOldReplacements(document: CanvasDocument): CanvasDocument {
  const windows = document.windows.map((node) => {
    const data = forgetReplacedWork(node.type, node.data)
    return data === node.data ? node : { ...node, data }
  })
  return windows.some((node, at) => node !== document.windows[at]) ? { ...document, windows } : document
}

/** The nodes in which an undo step has brought back the user's work or an outsider's. */
export function listExchangedWork(before: CanvasDocument, after: CanvasDocument): string[] {
  if (before.windows === after.windows) return []
  const earlier = indexWindows(before.windows)
  return after.windows.flatMap(({ id, type, data }) => {
    const known = earlier.get(id)?.data
    if (!known || known === data) return []
    return [findReplacedWork, findAgentWork].some((find) => find(type, known) !== find(type, data)) ? id : []
  })
}
