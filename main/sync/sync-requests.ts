import type { SyncResolution, WorldSyncInput, WorldSyncPreview } from '#bridge/sync'
import { SYNC_ENTITY_TYPES } from '#schema/records/sync-operation'
import { answer, type Handlers, type Sender } from '../platform/bridge'
import { optionalOneOf, requireOneOf, requireRecord, requireString } from '../store'
import type { PersonalAutoSync } from './personal-auto-sync'
import type { PersonalSyncService } from './personal-sync-service'

const RESOLUTIONS: SyncResolution[] = ['local_wins', 'remote_wins']

/** `signIn` settles when an account and its workspace are ready, and asks the user where they aren't. */
export function syncRequests(
  service: PersonalSyncService,
  autoSync: PersonalAutoSync,
  signIn: (sender: Sender) => Promise<void>,
): Handlers<'sync'> {
  const worldIdInput = (worldId: unknown): [string] => [requireString(worldId, 'World id')]
  return {
    previewWorldPush: answer(worldIdInput, (worldId, sender) => signIn(sender).then(() => service.previewWorldPush(worldId))),
    previewWorldPull: answer(worldIdInput, (worldId, sender) => signIn(sender).then(() => service.previewWorldPull(worldId))),
    executeWorld: answer(
      (input) => [executionInput(input)],
      (input, sender) => signIn(sender).then(() => service.executeWorldSync(input)),
    ),
    listCloudWorlds: answer(
      () => [],
      (sender) => signIn(sender).then(() => service.listCloudWorlds()),
    ),
    getEntityStatus: answer(
      (type, id) => [requireOneOf(SYNC_ENTITY_TYPES, type, 'Sync entity type is invalid.'), requireString(id, 'Sync entity id')],
      (type, id) => autoSync.getEntityStatus(type, id),
    ),
    listConflicts: answer(
      () => [],
      () => autoSync.listConflicts(),
    ),
    listAbsentFiles: answer(
      () => [],
      () => service.listAbsentFiles(),
    ),
    hasMoreToCome: answer(
      () => [],
      () => service.hasMoreToCome(),
    ),
    sendUnsent: answer(
      () => [],
      () => autoSync.sendUnsent(),
    ),
    enableWorld: answer(worldIdInput, (worldId, sender) => signIn(sender).then(() => autoSync.enableWorld(worldId))),
    resolveConflict: answer(
      (conflictId, operationId, chosen) => {
        const resolution = requireOneOf(RESOLUTIONS, chosen, 'Sync conflict resolution is required.')
        return [requireString(conflictId, 'Sync conflict id'), requireString(operationId, 'Sync operation id'), resolution]
      },
      (conflictId, operationId, resolution) => autoSync.resolveConflict(conflictId, operationId, resolution),
    ),
  }
}

function executionInput(value: unknown): WorldSyncInput {
  const input = requireRecord(value, 'World sync input')
  const preview = requireRecord(input.preview, 'World sync preview')
  const checked = {
    ...preview,
    direction: requireOneOf(['push', 'pull'], preview.direction, 'World sync direction is invalid.'),
    requestedWorldId: requireString(preview.requestedWorldId, 'Requested World id'),
    workspaceId: requireString(preview.workspaceId, 'Personal Workspace id'),
    worldId: preview.worldId === null ? null : requireString(preview.worldId, 'Personal World id'),
  }
  // The other fields are only compared with those of a fresh preview.
  return { preview: checked as WorldSyncPreview, resolution: optionalOneOf(RESOLUTIONS, input.resolution, 'Sync resolution is invalid.') }
}
