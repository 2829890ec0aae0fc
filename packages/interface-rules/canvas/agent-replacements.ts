import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import type { RecordedCanvasCommitKind } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { readCompositionClips, sameClips } from '#schema/canvas/composition/composition-clip'
import type { CompositionData } from '#schema/canvas/composition/composition-record'
import type { ReplaceablePrompt } from '#schema/canvas/replaced-prompt'
import { isStoryOfAgent, type ReplaceableStory } from '#schema/canvas/replaced-story'
import { isAsLeftByAgent, type ReplaceableStoryboard } from '#schema/canvas/replaced-storyboard'
import { isEqual } from '#schema/is-equal'
import type { ReplaceableStage } from '#schema/production/director-stage/replaced-stage'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'

interface Replacement {
  id: string
  /** The node's data with the user's own work. */
  data: JsonRecord
  kind: RecordedCanvasCommitKind
}

export interface AgentReplacement extends Omit<Replacement, 'data'> {
  windowId: string
  /** The canvas with the user's own work. */
  before: CanvasDocument
}

/** Films, stages, storyboards, stories and prompts that an agent has changed and whose user has yet to hear of it: they aren't in the document that was known, or have gone on since. */
export function listAgentReplacements(document: CanvasDocument, known?: CanvasDocument): AgentReplacement[] {
  const earlier = indexWindows(known?.windows ?? [])
  return document.windows.flatMap((node) => {
    const data = earlier.get(node.id)?.data
    // Nearly all, each time that anybody else saves.
    if (data === node.data) return []
    const replacement = readReplacement(node, toRecord(data))
    if (!replacement) return []
    const { data: own, ...step } = replacement
    const windows = document.windows.map((window) => (window === node ? { ...node, data: own } : window))
    return { ...step, windowId: node.id, before: { ...document, windows } }
  })
}

function readReplacement({ type, data }: CanvasWindow, earlier: JsonRecord): Replacement | undefined {
  if (type === 'composition') return readReplacedFilm(data, earlier)
  if (type === 'script') return readReplacedStoryboard(data, earlier)
  if (type === 'text-editor') return readReplacedStory(data, earlier)
  if (type === 'image-generation') return readReplacedPrompt(data, earlier)
  return type === 'director-stage' ? readReplacedStage(data, earlier) : undefined
}

function readReplacedFilm(film: CompositionData & JsonRecord, earlier: CompositionData): Replacement | undefined {
  const { replacedFilm, clips } = film
  if (!isRecord(replacedFilm)) return undefined
  const isKnown =
    earlier.replacedFilm?.id === replacedFilm.id && sameClips(readCompositionClips(earlier.clips), readCompositionClips(clips))
  return isKnown
    ? undefined
    : { id: replacedFilm.id, data: setFields({ ...film, ...NO_CUT, ...replacedFilm.cut }), kind: 'composition.edit' }
}

function readReplacedStage(stage: ReplaceableStage & JsonRecord, earlier: ReplaceableStage & JsonRecord): Replacement | undefined {
  const { replacedStage } = stage
  if (!isRecord(replacedStage)) return undefined
  const isKnown = (['replacedStage', 'objects', 'cameras', 'stage'] as const).every((field) => isEqual(earlier[field], stage[field]))
  return isKnown ? undefined : { id: replacedStage.id, data: { ...replacedStage.data }, kind: 'director-stage.edit' }
}

function readReplacedStoryboard(
  { replacedStoryboard, ...data }: ReplaceableStoryboard & JsonRecord,
  earlier: ReplaceableStoryboard,
): Replacement | undefined {
  if (!isRecord(replacedStoryboard)) return undefined
  const isKnown = earlier.replacedStoryboard?.id === replacedStoryboard.id && earlier.agentTextsSignature === data.agentTextsSignature
  // Last, since it reads all texts, and a run's every step arrives as a new document.
  if (isKnown || !isAsLeftByAgent(data)) return undefined
  return { id: replacedStoryboard.id, data: { ...data, script: replacedStoryboard.script }, kind: 'script.replace' }
}

function readReplacedStory({ replacedStory, ...data }: ReplaceableStory & JsonRecord, earlier: ReplaceableStory): Replacement | undefined {
  if (!isRecord(replacedStory)) return undefined
  const isKnown = earlier.replacedStory?.id === replacedStory.id && earlier.agentStorySignature === data.agentStorySignature
  if (isKnown || !isStoryOfAgent(data)) return undefined
  return { id: replacedStory.id, data: { ...data, text: replacedStory.text }, kind: 'node.data' }
}

function readReplacedPrompt(data: ReplaceablePrompt & JsonRecord, earlier: ReplaceablePrompt): Replacement | undefined {
  const { replacedPrompt, prompt, agentPrompt } = data
  if (!isRecord(replacedPrompt) || prompt !== agentPrompt) return undefined
  const isKnown = earlier.replacedPrompt?.id === replacedPrompt.id && earlier.agentPrompt === agentPrompt
  return isKnown ? undefined : { id: replacedPrompt.id, data: { ...data, prompt: replacedPrompt.prompt }, kind: 'node.data' }
}

const NO_CUT: CompositionData = {
  ...{ replacedFilm: undefined, clips: undefined, absentClips: undefined, clipOrderMode: undefined },
  ...{ excludedSourceWindowIds: undefined, excludedShotIds: undefined, aspectRatioId: undefined, exportPresetId: undefined },
}
