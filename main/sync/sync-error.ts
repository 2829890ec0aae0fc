import { failureMessage } from '#schema/generation/technical-message'

/**
 * "entity-skipped": one project or world can't be pushed as it is, and the others go on. "pull-incomplete": all but some were
 * applied, and the push goes on.
 */
export class SyncError extends Error {
  readonly code: 'entity-skipped' | 'pull-incomplete'

  constructor(code: SyncError['code'], message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

export function logSkipped({ entityType, entityId }: { entityType: string; entityId: string }, error: unknown): void {
  console.warn(`[personal-sync] Skipped ${entityType} ${entityId}: ${failureMessage(error)}`)
}
