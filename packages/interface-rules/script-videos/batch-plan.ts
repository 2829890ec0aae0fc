import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import type { WindowModule } from '../canvas/create-window-from-module'
import { markNodesOfRemovedShots } from '../canvas/removed-shots'
import { awaitsResult } from '#schema/canvas/generation-state/index'
import { upsertAutomaticScriptVideoGroup } from '../layout/automatic-groups'
import { arrangeNewScriptVideoWindows } from '../layout/script-batches'
import { ensureAutomaticScriptComposition } from '../layout/script-composition'
import { readVideoShotId } from '#schema/canvas/script-shots'
import { syncScriptVideoOwnershipConnections } from '#schema/canvas/script-video-connections'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import { normalizeReferencePolicy, type ReferencePolicy } from '#schema/production/reference-policy'
import { toText } from '#schema/record-reading'
import { findDueVideos } from './due-videos'
import type { ShotVideoBatch } from './shot-video-batch'
import { draftShotVideos, type ShotVideo } from './shot-video-drafts'
import { findGuideBoardBlobHash } from './shot-video-references'

export interface ScriptVideoPlan {
  /** Nothing is queued in it: that is a commit of its own, which undo doesn't take back and redo doesn't repeat. */
  document: CanvasDocument
  videos: ShotVideo[]
  /** The nodes to queue, in the order of their shots. */
  dueWindowIds: string[]
  /** The production shots that remember another guide board than the one on the canvas. */
  shotUpdates: { shotId: string; referencePolicy: ReferencePolicy }[]
}

interface Surroundings {
  episodeId: string
  /** Production shots that the store has put away. */
  archivedShotIds: readonly string[]
  compositionModule: WindowModule | undefined
  formatGroupTitle: (count: number) => string
}

/** The canvas with one video node for each of the batch's shots, grouped beside the script node. */
export function planScriptVideoNodes(given: ShotVideoBatch, surroundings: Surroundings): ScriptVideoPlan {
  const { scriptWindow, script, options, now } = given
  const { episodeId, compositionModule, formatGroupTitle } = surroundings
  const cleared = removeOrphans(given, surroundings.archivedShotIds)
  const scriptNode = { ...scriptWindow, data: { ...scriptWindow.data, episodeId, script }, updatedAt: now }
  const batch = {
    ...given,
    document: { ...cleared, windows: cleared.windows.map((node) => (node.id === scriptNode.id ? scriptNode : node)) },
  }
  const { document: drafted, videos } = draftShotVideos(batch)
  const document = settleCanvasDocument(drafted)
  const dueWindowIds = findDueVideos(document, videos, batch)

  let windows = arrangeNewScriptVideoWindows({
    scriptWindow,
    windows: document.windows,
    newWindowIds: videos.filter(({ existing }) => !existing).map(({ windowId }) => windowId),
    existingWindowIds: cleared.windows.filter((window) => isVideoOf(scriptWindow.id, window)).map(({ id }) => id),
  })
  const connections = syncScriptVideoOwnershipConnections({ connections: document.connections, windows, now })
  const groups = upsertAutomaticScriptVideoGroup({
    ...{ windows, now, groups: document.groups },
    scriptWindowId: scriptWindow.id,
    formatTitle: formatGroupTitle,
  })
  if (options.ensureComposition && compositionModule) {
    windows = ensureAutomaticScriptComposition({
      ...{ windows, groups, scriptWindow, now },
      compositionDefinition: compositionModule,
      aspectRatioId: options.aspectRatioId ?? DEFAULT_VIDEO_ASPECT_RATIO_ID,
      expectedShotCount: script.shots.length,
    }).windows
  }
  const shotUpdates = videos.flatMap(({ shot, production }) => {
    const policy = normalizeReferencePolicy(production.referencePolicy)
    const motionBoardBlobHash = findGuideBoardBlobHash(batch, shot) ?? policy.motionBoardBlobHash
    return motionBoardBlobHash === policy.motionBoardBlobHash
      ? []
      : { shotId: production.id, referencePolicy: { ...policy, motionBoardBlobHash } }
  })
  return { document: { ...document, windows: [...windows], connections, groups }, videos, dueWindowIds, shotUpdates }
}

const isVideoOf = (scriptWindowId: string, { type, data }: CanvasWindow) =>
  type === 'video-generation' && data.sourceScriptWindowId === scriptWindowId

/** The videos of shots that are gone. One that is being generated or fetched is only marked, or what was paid for would have no node. */
function removeOrphans({ document, scriptWindow, script }: ShotVideoBatch, archivedShotIds: readonly string[]): CanvasDocument {
  const shotIds = new Set(script.shots.map(({ id }) => id))
  // Production may have put away shots that the script still had, and the next ones have their numbers now.
  const windows = markNodesOfRemovedShots(document.windows, scriptWindow.id, scriptWindow.data.script ?? script, script)
  const isOrphan = (window: CanvasWindow) =>
    isVideoOf(scriptWindow.id, window) &&
    !shotIds.has(readVideoShotId(window.data, script)) &&
    (toText(window.data.sourceScriptShotId) !== '' || archivedShotIds.includes(toText(window.data.shotId)))
  const gone = new Set(windows.filter((window) => isOrphan(window) && !awaitsResult(window.data)).map(({ id }) => id))
  return {
    ...document,
    windows: windows
      .filter(({ id }) => !gone.has(id))
      .map((window) => (isOrphan(window) ? { ...window, data: { ...window.data, sourceScriptShotMissing: true } } : window)),
    connections: document.connections.filter(({ fromWindowId, toWindowId }) => !gone.has(fromWindowId) && !gone.has(toWindowId)),
    groups: document.groups.flatMap((group) => {
      const windowIds = group.windowIds.filter((id) => !gone.has(id))
      if (windowIds.length === group.windowIds.length) return group
      return windowIds.length > 1 ? { ...group, windowIds } : []
    }),
  }
}
