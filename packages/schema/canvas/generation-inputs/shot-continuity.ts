import type { VideoReference } from '../../generation/media-requests'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import type { GeneratedScriptShotLink } from '../../production/shots/shot-link-record'
import { resolveGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { isRecord, type JsonRecord } from '../../record-reading'
import { once } from '../canvas-index'
import type { CanvasNode, VideoGenerationData } from '../node-data'
import { compactVideoReferenceInput } from './request-references'

/** A shot that starts on the last frame of the one before it. */
export interface ContinuityEdge {
  link: GeneratedScriptShotLink
  fromShot: GeneratedScriptShot
  toShot: GeneratedScriptShot
}

export interface ContinuityIssue {
  code: 'missing_boundary_state' | 'boundary_state_mismatch'
  fromShotId: string
  toShotId: string
  fromShotIndex: number
  toShotIndex: number
}

export interface ShotContinuityPlan {
  edges: ContinuityEdge[]
  predecessorShotIdByShotId: Map<string, string>
  issues: ContinuityIssue[]
}

type ShotPair = Pick<ContinuityIssue, 'fromShotId' | 'toShotId'>

const pairKey = ({ fromShotId, toShotId }: ShotPair) => JSON.stringify([fromShotId, toShotId])
const continuesFrame = ({ referenceMode }: GeneratedScriptShotLink) => referenceMode === 'previous_last_frame'

/** Only a link that the script stores makes a shot wait for its predecessor: waiting costs time, and a failure stops both. */
export function resolveSelectiveShotContinuityPlan(script: GeneratedScript): ShotContinuityPlan {
  const explicitPairs = new Set(script.shotLinks?.filter(continuesFrame).map(pairKey))
  const shots = new Map(script.shots.map((shot) => [shot.id, shot]))
  const edges = resolveGeneratedScriptShotLinks(script).flatMap((link) => {
    const [fromShot, toShot] = [shots.get(link.fromShotId), shots.get(link.toShotId)]
    return fromShot && toShot && explicitPairs.has(pairKey(link)) ? { link, fromShot, toShot } : []
  })
  return {
    edges,
    predecessorShotIdByShotId: new Map(edges.map(({ fromShot, toShot }) => [toShot.id, fromShot.id])),
    issues: edges.flatMap((edge) => continuityIssue(edge) ?? []),
  }
}

/** By their ids, the shots that start on another's last frame and meet it in the same picture, with the id of the other. */
export const mapPredecessors = once((script: GeneratedScript): ReadonlyMap<string, string> => {
  if (!script.shotLinks?.some(continuesFrame)) return new Map()
  const { edges, issues } = resolveSelectiveShotContinuityPlan(script)
  const unstitchable = new Set(issues.map(pairKey))
  return new Map(edges.flatMap(({ link }) => (unstitchable.has(pairKey(link)) ? [] : [[link.toShotId, link.fromShotId] as const])))
})

/** What a clip says of the one on whose last frame it starts. A frame of that one's present video stays. */
export function continueFrom(
  { continuityIncomingReference: frame }: VideoGenerationData,
  shotId: string | undefined,
  predecessor: CanvasNode<'video-generation'> | undefined,
): VideoGenerationData {
  const isCurrent =
    predecessor && frame?.predecessorWindowId === predecessor.id && frame.sourceVideoBlobHash === predecessor.data.videoBlobHash
  return {
    continuityPredecessorShotId: shotId,
    continuityPredecessorWindowId: predecessor?.id,
    continuityIncomingReference: isCurrent ? frame : undefined,
  }
}

function continuityIssue({ fromShot, toShot }: ContinuityEdge): ContinuityIssue | undefined {
  const outgoing = normalizeBoundaryState(fromShot.generationContract?.continuity?.outgoingState)
  const incoming = normalizeBoundaryState(toShot.generationContract?.continuity?.incomingState)
  if (outgoing && outgoing === incoming) return undefined
  return {
    code: outgoing && incoming ? 'boundary_state_mismatch' : 'missing_boundary_state',
    fromShotId: fromShot.id,
    toShotId: toShot.id,
    fromShotIndex: fromShot.index,
    toShotIndex: toShot.index,
  }
}

function normalizeBoundaryState(state: string | undefined): string {
  return (state ?? '').normalize('NFKC').replace(/\s/gu, '')
}

/** Where two shots don't describe the same moment, their seam becomes a cut. */
export function downgradeUnstitchableContinuityLinks(script: GeneratedScript): { script: GeneratedScript; downgraded: ContinuityIssue[] } {
  const { issues } = resolveSelectiveShotContinuityPlan(script)
  if (issues.length === 0) return { script, downgraded: [] }
  const unstitchable = new Set(issues.map(pairKey))
  const shotLinks = script.shotLinks?.map((link) =>
    continuesFrame(link) && unstitchable.has(pairKey(link)) ? { ...link, referenceMode: 'editorial_only' as const } : link,
  )
  return { script: { ...script, shotLinks }, downgraded: issues }
}

/** Writes into the shots' contracts which of them wait for their predecessors. */
export function materializeSelectiveShotContinuity(script: GeneratedScript): GeneratedScript {
  const { predecessorShotIdByShotId } = resolveSelectiveShotContinuityPlan(script)
  return { ...script, shots: script.shots.map((shot) => withDependency(shot, predecessorShotIdByShotId.has(shot.id))) }
}

export function withDependency(shot: GeneratedScriptShot, waits: boolean): GeneratedScriptShot {
  const contract = shot.generationContract
  if (!contract || waits === (contract.dependency === 'sequential')) return shot
  return { ...shot, generationContract: { ...contract, dependency: waits ? 'sequential' : 'independent' } }
}

function createIncomingContinuityReferenceInput(frame: JsonRecord): VideoReference {
  return compactVideoReferenceInput({
    blobHash: frame.blobHash,
    label: frame.referenceName,
    sourceWindowId: frame.predecessorWindowId,
    sourceKind: 'script_previous_last_frame',
    referenceRole: 'continuity',
    referenceName: frame.referenceName,
    mediaKind: 'image',
    mimeType: frame.mimeType,
    sizeBytes: frame.sizeBytes,
    continuityBoundary: 'incoming',
  })
}

export function toContinuityIncomingReferenceInputs({ continuityIncomingReference: frame }: JsonRecord): VideoReference[] {
  return isRecord(frame) && frame.blobHash ? [createIncomingContinuityReferenceInput(frame)] : []
}
