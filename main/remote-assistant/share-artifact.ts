import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { collectWorldStyleReferenceBlobHashes } from '#schema/production/styles/world-style'
import { readString, toRecord } from '#schema/record-reading'
import type { AuthSessionService } from '../account'
import { sha256Hex } from '../db'
import { currentDesktopExecutionScope, type LocalStore } from '../store'
import type { CommandContext } from './command-runner'
import { commandPath, postAsDevice } from './relay-api'

type ShareContext = Omit<CommandContext, 'tools'> & { account: Pick<AuthSessionService, 'requestCloudApi'> }

const MAX_ARTIFACT_BYTES = 200 * 1024 * 1024
const UPLOAD_LIMIT_MS = 120_000

/** Puts one stored file into the user's private cloud storage, and lets the command that is running link to it. */
export async function shareRemoteArtifact(context: ShareContext, blobHash: string): Promise<unknown> {
  const { store, account, registration } = context
  const { workspaceId } = registration.input
  const requireCommandId = () => {
    const scope = context.isCurrent() ? currentDesktopExecutionScope(registration.ownerId) : undefined
    if (scope?.workspaceId !== workspaceId || !scope.remoteCommandId) throw new Error('REMOTE_ARTIFACT_SCOPE_DENIED')
    return scope.remoteCommandId
  }
  requireCommandId()
  const { bytes, mimeType, fileName } = await readArtifact(store, blobHash)
  requireCommandId()
  const answer = toRecord(
    await account.requestCloudApi('POST', '/v1/user-assets/init-upload', {
      file_name: fileName,
      kind: mimeType.split('/')[0],
      content_type: mimeType,
      source_blob_hash: blobHash,
      size_bytes: bytes.length,
      origin_json: { source: 'remote_mcp_output', workspace_id: workspaceId },
    }),
  )
  requireCommandId()
  const asset = toRecord(answer.asset)
  const assetId = readString(asset, 'id')
  if (!assetId || (asset.source_blob_hash !== blobHash && `sha256:${readString(asset, 'sha256')}` !== blobHash)) {
    throw new Error('REMOTE_ARTIFACT_IDENTITY_CHANGED')
  }
  if (answer.created && asset.upload_status !== 'uploaded') {
    await upload(context.fetch, answer.upload, bytes, mimeType)
    requireCommandId()
    await account.requestCloudApi('POST', `/v1/user-assets/${encodeURIComponent(assetId)}/complete-upload`)
  }
  const path = commandPath(requireCommandId(), 'artifacts')
  return postAsDevice(context.fetch, registration, path, { asset_id: assetId, blob_hash: blobHash }).catch((cause) => {
    throw new Error('REMOTE_ARTIFACT_AUTHORIZATION_FAILED', { cause })
  })
}

async function readArtifact(store: LocalStore, blobHash: string) {
  if (isStyleReference(store, blobHash)) throw new Error('REMOTE_STYLE_MEDIA_DENIED')
  const { filePath, mimeType } = store.blobs.getAssetFile(blobHash) ?? {}
  if (!filePath || !mimeType || !/^(?:image|video|audio)\//.test(mimeType)) throw new Error('REMOTE_ARTIFACT_NOT_FOUND')
  const status = await stat(filePath)
  if (!status.isFile() || status.size === 0 || status.size > MAX_ARTIFACT_BYTES) throw new Error('REMOTE_ARTIFACT_SIZE_LIMIT')
  const bytes = await readFile(filePath)
  if (`sha256:${sha256Hex(bytes)}` !== blobHash) throw new Error('REMOTE_ARTIFACT_HASH_CHANGED')
  return { bytes, mimeType, fileName: basename(filePath) }
}

function isStyleReference(store: LocalStore, blobHash: string): boolean {
  return store.worlds.listWorlds().some(({ id }) => {
    const { world, sharedAssets = [] } = store.worlds.getWorld(id) ?? {}
    const isShared = sharedAssets.some((asset) => asset.kind === 'style_ref' && asset.blobHash === blobHash)
    return isShared || collectWorldStyleReferenceBlobHashes(world?.style).includes(blobHash)
  })
}

async function upload(send: typeof fetch, ticket: unknown, body: Uint8Array<ArrayBuffer>, mimeType: string): Promise<void> {
  const { url, method, headers: given } = toRecord(ticket)
  if (typeof url !== 'string' || method !== 'PUT') throw new Error('REMOTE_DIRECT_UPLOAD_REQUIRED')
  const { protocol, username, password } = new URL(url)
  if (protocol !== 'https:' || username || password) throw new Error('REMOTE_UPLOAD_URL_DENIED')
  const headers = new Headers(Object.entries(toRecord(given)).map(([name, value]): [string, string] => [name, String(value)]))
  headers.set('Content-Type', mimeType)
  const response = await send(url, { method, headers, body, redirect: 'error', signal: AbortSignal.timeout(UPLOAD_LIMIT_MS) })
  await response.body?.cancel()
  if (!response.ok) throw new Error('REMOTE_ARTIFACT_UPLOAD_FAILED')
}
