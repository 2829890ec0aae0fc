import type { VideoReference } from '../../generation/media-requests'
import { normalizeReferencePolicy, readRevisionRef, type RevisionRef } from '../../production/reference-policy'
import { setFields } from '../../production/set-fields'
import { type JsonRecord, readString, toList, toRecord, toText } from '../../record-reading'
import { indexWindows } from '../canvas-index'
import { type CanvasGraph, getConnectedVideoReferenceInputs } from './connected-references'

export interface DirectorStagePreviewSource {
  blobHash: string
  durationSeconds: number
  sourceWindowId: string
}

const isPreview = ({ sourceKind }: VideoReference) => sourceKind === 'director_stage_preview'

/** The rehearsal of a stage that is an input of the video: the run then edits it. */
export function getConnectedDirectorStagePreviewSource(nodeId: string, document: CanvasGraph): DirectorStagePreviewSource | null {
  const preview = connectedPreviews(nodeId, document).find(({ blobHash }) => blobHash)
  if (!preview?.blobHash || !preview.sourceWindowId) return null
  const data = sourceData(preview, document)
  const durationSeconds = data.videoResultDurationSeconds ?? data.videoDurationSeconds
  if (typeof durationSeconds !== 'number' || !Number.isFinite(durationSeconds) || durationSeconds <= 0) return null
  return { blobHash: preview.blobHash, durationSeconds, sourceWindowId: preview.sourceWindowId }
}

/** The video also refers to the characters, the scene and the props that the figures of its rehearsals stand for. */
export function withDirectorStagePreviewWorldBindings<Data extends JsonRecord>(nodeId: string, data: Data, document: CanvasGraph): Data {
  const bindings = connectedPreviews(nodeId, document).flatMap((preview) => readBindings(sourceData(preview, document).generationSource))
  const refsOf = (kind: string) => bindings.filter((binding) => binding.kind === kind).map(({ ref }) => ref)
  const [characters, scenes, props] = [refsOf('character'), refsOf('scene'), refsOf('prop')]
  if (characters.length + scenes.length + props.length === 0) return data
  const policy = normalizeReferencePolicy(data.referencePolicy)
  const referencePolicy = setFields({
    ...policy,
    characterRefs: addRefs(policy.characterRefs, characters),
    sceneRef: policy.sceneRef ?? scenes[0],
    propRefs: addRefs(policy.propRefs, props),
  })
  return { ...data, referencePolicy }
}

/** Stills of another stage would contradict the rehearsal. */
export function withoutCapturesOfOtherStages(references: VideoReference[], document: CanvasGraph): VideoReference[] {
  const stageOf = (reference: VideoReference) => readString(sourceData(reference, document).generationSource, 'directorStageWindowId')
  const rehearsed = references.filter(isPreview).flatMap((preview) => stageOf(preview) ?? [])
  if (rehearsed.length === 0) return references
  return references.filter((reference) => {
    const stage = reference.sourceKind === 'director_stage' ? stageOf(reference) : undefined
    return stage === undefined || rehearsed.includes(stage)
  })
}

function connectedPreviews(nodeId: string, document: CanvasGraph): VideoReference[] {
  return getConnectedVideoReferenceInputs(nodeId, document).filter((reference) => reference.mediaKind === 'video' && isPreview(reference))
}

function sourceData({ sourceWindowId = '' }: VideoReference, document: CanvasGraph): JsonRecord {
  return indexWindows(document.windows).get(sourceWindowId)?.data ?? {}
}

function readBindings(generationSource: unknown): { kind: unknown; ref: RevisionRef }[] {
  return toList(parseStage(toRecord(generationSource).directorStagePreviewState).objects)
    .map(toRecord)
    .filter(({ visible }) => visible !== false)
    .flatMap(({ worldBinding }) => {
      const { kind, entityId, entityRevision } = toRecord(worldBinding)
      const ref = readRevisionRef({ id: entityId, revision: entityRevision })
      return ref ? { kind, ref } : []
    })
}

function parseStage(state: unknown): JsonRecord {
  try {
    return toRecord(JSON.parse(toText(state)))
  } catch {
    return {}
  }
}

/** A reference that is locked to a revision stays locked to it. */
function addRefs(refs: RevisionRef[], added: RevisionRef[]): RevisionRef[] {
  const byId = new Map(refs.map((ref) => [ref.id, ref]))
  for (const ref of added) if (byId.get(ref.id)?.revision === undefined) byId.set(ref.id, ref)
  return [...byId.values()]
}
