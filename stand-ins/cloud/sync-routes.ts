import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { Route } from '../loopback-service'
import { cloudRefusal } from './cloud-desk'
import type { GenerationDesk } from './generation/generation-desk'
import type { SyncedWorkspaces } from './synced-workspaces'

/** The account's personal workspace. Steps: "sync-pull", "sync-push". Its media are the account's library. */
export function syncRoutes({ accounts, assets }: GenerationDesk, workspaces: SyncedWorkspaces): Route[] {
  function check(ownerId: string, operation: JsonRecord): void {
    if (operation.actor_id !== ownerId) throw cloudRefusal(403, 'SYNC_ACTOR_MISMATCH', 'The actor is another account.')
    if (operation.billing_owner_id !== ownerId) throw cloudRefusal(403, 'SYNC_BILLING_OWNER_MISMATCH', 'Another account would pay.')
    if (operation.entity_type !== 'world' && operation.entity_type !== 'project') {
      throw cloudRefusal(422, 'SYNC_ENTITY_TYPE_UNSUPPORTED', 'Only worlds and projects are kept.')
    }
    if (operation.entity_type !== 'world' || operation.operation_type !== 'upsert') return
    const { bundle, assetBlobs } = toRecord(operation.payload)
    if (!bundle) throw cloudRefusal(422, 'WORLD_SYNC_SNAPSHOT_INVALID', 'The snapshot holds no world.')
    if (toList(assetBlobs).some((blob) => !assets.findByHash(ownerId, toRecord(blob).hash))) {
      throw cloudRefusal(422, 'WORLD_SYNC_MEDIA_UNAVAILABLE', 'A file of the world has not been uploaded.')
    }
  }
  return [
    {
      method: 'GET',
      path: '/v1/sync/pull',
      step: 'sync-pull',
      async answer(request) {
        const asked = (name: string) => request.url.searchParams.get(name) ?? ''
        const [since, limit] = [Number(asked('since_revision')), Number(asked('limit'))]
        const json = await workspaces.page(accounts.of(request).id, asked('workspace_id'), since, limit)
        return { headers: { 'accept-encoding': 'gzip' }, json }
      },
    },
    {
      method: 'POST',
      path: '/v1/sync/push',
      step: 'sync-push',
      answer(request) {
        const ownerId = accounts.of(request).id
        const workspace = toRecord(request.json.workspace)
        if (workspace.kind !== 'personal') throw cloudRefusal(422, 'PERSONAL_SYNC_ONLY', 'Only personal workspaces are kept.')
        const operations = toList(request.json.operations).map(toRecord)
        for (const operation of operations) check(ownerId, operation)
        return { json: workspaces.push(ownerId, toText(workspace.id), operations) }
      },
    },
  ]
}
