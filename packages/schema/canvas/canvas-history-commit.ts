/** What kind of change a commit of the canvas document is, and whether the user can undo it. */
export interface CanvasHistoryCommit {
  kind: CanvasCommitKind
  /** "record" makes an undo step. */
  history: 'record' | 'ignore'
  /** Only the user's own changes need a writable workspace folder. */
  source: 'user' | 'system'
  /** Commits of one transaction, such as a drag, are one undo step. */
  transactionId?: string
  /** Commits with the same key that follow each other within the merge window are one undo step. */
  mergeKey?: string
  mergeWindowMs?: number
  /** The node on whose own screen the change was made. Undo there takes back only these, and those of screens within: "node/world". */
  screen?: string
  /** What was done together with it outside of the canvas, such as in the World of its project. */
  outside?: OutsideChange
}

/** Each answers false where nothing of it is left, because others have changed the same since. */
export interface OutsideChange {
  undo(): boolean
  redo(): boolean
}

export type RecordedCanvasCommitKind =
  | 'node.add'
  | 'node.add-connected'
  | 'node.add-derived'
  | 'node.add-derived-copy'
  | 'node.add-story-script-starter'
  | 'node.add-world-assets'
  | 'node.import'
  | 'node.import-external-media'
  | 'node.replace-external-media'
  | 'node.paste'
  | 'node.rename'
  | 'node.update'
  | 'node.data'
  | 'node.move'
  | 'node.resize'
  | 'node.delete'
  | 'canvas.replace'
  | 'selection.move'
  | 'selection.delete'
  | 'group.create'
  | 'group.move'
  | 'group.arrange'
  | 'group.ungroup'
  | 'group.background-color'
  | 'group.delete'
  | 'connection.add'
  | 'connection.add-group'
  | 'connection.delete'
  | 'connection.sync-prompt'
  | 'composition.edit'
  | 'composition.from-group'
  | 'script.update'
  | 'script.replace'
  | 'script.prepare-from-text'
  | 'script.prepare-text-source'
  | 'script.generate-guide-board'
  | 'script.create-video-nodes'
  | 'media.aspect-ratio'
  | 'media-version.activate'
  | 'world.edit'
  | 'director-stage.edit'
  | 'director-stage.capture'
  | 'director-stage.preview-export'

export type IgnoredCanvasCommitKind =
  | 'system.unspecified'
  | 'system.draft-asset-recovery'
  | 'system.legacy-generation-state'
  | 'system.world-reference-sync'
  | 'system.failed-deletion-rollback'
  | 'system.correction'
  | 'history.undo'
  | 'history.redo'
  | 'selection.bring-to-front'
  | 'selection.group-bring-to-front'
  | 'generation.start'
  | 'generation.image-state'
  | 'generation.progress'
  | 'generation.retry'
  | 'generation.retry-asset-save'
  | 'generation.stop'
  | 'composition.export-state'
  | 'composition.export-result'
  | 'composition.export-error'

export type CanvasCommitKind = RecordedCanvasCommitKind | IgnoredCanvasCommitKind

/** An undo step of the user's. */
export function recordedCanvasHistoryCommit(
  kind: RecordedCanvasCommitKind,
  options: Pick<CanvasHistoryCommit, 'transactionId' | 'mergeKey' | 'mergeWindowMs' | 'screen' | 'outside'> = {},
): CanvasHistoryCommit {
  return { kind, history: 'record', source: 'user', ...options }
}

/**
 * Something that was made elsewhere takes the place of the user's work, which undo brings back. It can't be refused: it may have been
 * paid for. Commits of one transaction are one step, whatever the user does in between.
 */
export function replacingCanvasCommit(
  kind: RecordedCanvasCommitKind,
  options: Pick<CanvasHistoryCommit, 'transactionId' | 'mergeKey' | 'mergeWindowMs' | 'screen'> = {},
): CanvasHistoryCommit {
  return { kind, history: 'record', source: 'system', ...options }
}

/** The user's own act that undo must not take back, such as the start of a paid generation. The write gate may refuse it. */
export function unrecordedUserCanvasCommit(kind: IgnoredCanvasCommitKind): CanvasHistoryCommit {
  return { kind, history: 'ignore', source: 'user' }
}

/** What the program finds out or does by itself. It is taken also while the workspace folder takes no changes. */
export function ignoredCanvasHistoryCommit(kind: IgnoredCanvasCommitKind): CanvasHistoryCommit {
  return { kind, history: 'ignore', source: 'system' }
}

/** What the program puts right in a node that the user merely looks at: such as a model that this device doesn't have. It is no edit of the project. */
export const CANVAS_CORRECTION = ignoredCanvasHistoryCommit('system.correction')
