export type LocalStoreScope =
  | 'settings'
  | 'projects'
  | 'canvas'
  | 'media_versions'
  | 'worlds'
  /** How the pictures of a world's assets are coming along, which changes nothing of the world itself. */
  | 'picture_runs'
  | 'draft_assets'
  | 'shows'
  | 'episodes'
  | 'shots'
  | 'skills'
  | 'generation_tasks'
  | 'assets'

/** What a change concerns. Ids that are left out stand for everything in the scope. */
export interface LocalStoreChangeDetails {
  projectId?: string
  projectIds?: string[]
  worldId?: string
  worldIds?: string[]
  /** The character, canvas node, task or blob; the scope tells which. */
  entityId?: string
}

/** Tells that stored content has changed, after the change is on disk. */
export interface LocalStoreChange extends LocalStoreChangeDetails {
  scope: LocalStoreScope
  occurredAt: string
}
