import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { failureMessage } from '#schema/generation/technical-message'
import { type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import type { FileAbsence, PulledSyncEntity } from '#schema/records/sync-operation'
import { AuthRequestError, FileForm } from '../account'
import { changeLeftOut, readChunks, readLeftOut, readSyncAssetBlobHashes } from '../store'
import { entityKey, readEntityKey } from './sync-cloud'
import { isNotFound, queueEntity, type SyncRun } from './sync-run'

/** On a slow line such a file takes hours, and every project and world would wait for it. */
const LARGE_BYTES = 32 * 2 ** 20
type AssetFile = NonNullable<ReturnType<SyncRun['store']['blobs']['getAssetFile']>>

const DEFAULT_CONTENT_TYPES = { image: 'image/png', video: 'video/mp4', audio: 'audio/mpeg' }

/** What the cloud says of a file that it will never take as it is. */
const REFUSALS = [400, 413, 415, 422]
/** What it says of the account, the line or its own state, which is no word on the file. */
const OTHER_ANSWERS = [401, 408, 425, 429]
const NO_ROOM = 507
/** The user may have made room in the cloud meanwhile, or paid for more. */
const REFUSAL_PAUSE_MS = 60 * 60_000

/** Uploads the media that the cloud lacks. Answers those that it refuses, that are missing here too, or that go later. */
export async function ensureRemoteAssets(run: SyncRun, blobHashes: readonly string[]): Promise<string[]> {
  const { inCloud, unsendable, lateToSend } = run.media
  const unsent: string[] = []
  for (const blobHash of blobHashes) {
    if (inCloud.has(blobHash)) continue
    const reason = unsendable.get(blobHash)
    const isHopeless =
      lateToSend.has(blobHash) ||
      reason === 'refused' ||
      reason === 'no-room' ||
      (reason === 'lost' && !run.store.blobs.getAssetFile(blobHash))
    if (!isHopeless && ((await findCloudAsset(run, blobHash)) || (await uploadSoon(run, blobHash)))) inCloud.add(blobHash)
    else unsent.push(blobHash)
  }
  return unsent
}

function listLargeFiles(payload: JsonRecord): string[] {
  const rows = [payload, toRecord(payload.production)].flatMap(({ assetBlobs }) => toList(assetBlobs).map(toRecord))
  return rows.filter(({ size_bytes: size }) => Number(size) > LARGE_BYTES).map(({ hash }) => toText(hash))
}

const isLarge = (file: AssetFile | null) => (file?.sizeBytes ?? 0) > LARGE_BYTES

const isStillToCome = ({ media, store }: SyncRun, blobHash: string) =>
  !media.unsendable.has(blobHash) && !store.blobs.getAssetFile(blobHash)

/** Those that are not large go with the next push after all, if there is time for them. */
export function retryLateFiles({ media, store }: SyncRun): void {
  for (const blobHash of media.lateToSend) if (!isLarge(store.blobs.getAssetFile(blobHash))) media.lateToSend.delete(blobHash)
}

/** Whether the files that a snapshot went without only go later. */
export function areOnTheirWay({ media }: SyncRun, blobHashes: readonly string[]): boolean {
  return blobHashes.every((blobHash) => media.lateToSend.has(blobHash))
}

/** Tells whether any file has gone or come, which the next synchronisation makes use of. One that can't keeps back no other. */
export async function carryLateFiles(run: SyncRun): Promise<boolean> {
  const { store, media, workspace } = run
  const awaited = Object.values(readLeftOut(store, workspace.id).awaitedFiles).flat()
  const toFetch = [...new Set(awaited)].filter((blobHash) => isStillToCome(run, blobHash) && !media.carried.has(blobHash))
  const toSend = [...media.lateToSend].filter((blobHash) => !media.carried.has(blobHash))
  const sizes = new Map([...store.blobs.getAssetBlobRows([...toFetch, ...toSend])].map(([hash, row]) => [hash, row.sizeBytes ?? 0]))
  const failures: unknown[] = []
  let hasMoved = false
  const carryEach = async (blobHashes: readonly string[], carry: (blobHash: string) => Promise<void>) => {
    for (const blobHash of blobHashes) media.carried.add(blobHash)
    for (const blobHash of blobHashes.toSorted((one, other) => (sizes.get(one) ?? 0) - (sizes.get(other) ?? 0))) {
      try {
        await carry(blobHash)
        hasMoved = true
      } catch (error) {
        failures.push(error)
      } finally {
        media.carried.delete(blobHash)
      }
    }
  }
  await Promise.all([
    carryEach(toFetch, async (blobHash) => {
      if (await findCloudAsset(run, blobHash)) await download(run, blobHash)
      else media.unsendable.set(blobHash, 'lost')
      forgetArrivedFiles(run)
    }),
    carryEach(toSend, async (blobHash) => {
      if ((await findCloudAsset(run, blobHash)) || (await upload(run, blobHash))) media.inCloud.add(blobHash)
      media.lateToSend.delete(blobHash)
      if (!media.inCloud.has(blobHash)) tellRefusal(run, blobHash)
    }),
  ])
  run.assertActiveOwner()
  if (failures.length > 0 && !hasMoved) throw failures[0]
  return hasMoved
}

/** The other devices have been told that it comes. */
function tellRefusal(run: SyncRun, refused: string): void {
  for (const [key, blobHashes] of Object.entries(readLeftOut(run.store, run.workspace.id).unsentFiles))
    if (blobHashes.includes(refused)) queueEntity(run, readEntityKey(key))
}

/** The canvas that shows them is told. */
function forgetArrivedFiles(run: SyncRun): void {
  for (const [key, blobHashes] of Object.entries(readLeftOut(run.store, run.workspace.id).awaitedFiles)) {
    if (blobHashes.every((blobHash) => isStillToCome(run, blobHash))) continue
    noteAwaitedFiles(run, key, blobHashes)
    run.store.pulled.emitPulledSyncBatchChanges([readEntityKey(key)])
  }
}

/**
 * All but those that come later. Who has asked for the content learns of a file that can't come. A file that only another account of
 * this computer may read counts as missing: naming its hash must not open it.
 */
export async function downloadMissingAssets(
  run: SyncRun,
  { payload, ...entity }: PulledSyncEntity,
  { isAskedFor = false } = {},
): Promise<void> {
  const key = entityKey(entity)
  const late = new Set(listLargeFiles(payload))
  const awaited = readLeftOut(run.store, run.workspace.id).awaitedFiles[key] ?? []
  const missing = readSyncAssetBlobHashes(payload).filter((blobHash) => !run.store.blobs.getAssetFile(blobHash))
  for (const blobHash of missing.filter((each) => !late.has(each))) {
    if (isAskedFor) await download(run, blobHash)
    else if (awaited.includes(blobHash) || !(await run.waitForFile(() => download(run, blobHash)))) late.add(blobHash)
  }
  run.assertActiveOwner()
  noteAwaitedFiles(run, key, [...late])
  const absent = Object.entries(toRecord(payload.absentFiles)).filter(([blobHash]) => !run.store.blobs.getAssetFile(blobHash))
  changeLeftOut(run.store, run.workspace.id, {
    absentFiles: { [key]: absent.length > 0 ? (Object.fromEntries(absent) as Record<string, FileAbsence>) : undefined },
  })
}

/** Those that the cloud has lost are looked for there again with what can't go. */
export function noteAwaitedFiles(run: SyncRun, key: string, blobHashes: readonly string[]): void {
  const { store, media, workspace } = run
  const awaited = blobHashes.filter((blobHash) => isStillToCome(run, blobHash))
  const lost = blobHashes.filter((blobHash) => media.unsendable.has(blobHash) && !store.blobs.getAssetFile(blobHash))
  const unsent = readLeftOut(store, workspace.id).unsentFiles[key] ?? []
  changeLeftOut(store, workspace.id, {
    awaitedFiles: { [key]: awaited.length > 0 ? awaited : undefined },
    ...(lost.length > 0 && { unsentFiles: { [key]: [...new Set([...unsent, ...lost])] } }),
  })
}

/** False for a file that goes later or can't go. */
async function uploadSoon(run: SyncRun, blobHash: string): Promise<boolean> {
  const isSent = isLarge(run.store.blobs.getAssetFile(blobHash)) ? undefined : await run.waitForFile(() => upload(run, blobHash))
  if (isSent === undefined) run.media.lateToSend.add(blobHash)
  return isSent === true
}

/** False for a file that can't go. */
async function upload(run: SyncRun, blobHash: string): Promise<boolean> {
  const file = run.store.blobs.getAssetFile(blobHash)
  const sizeBytes = file && (await stat(file.filePath).catch(() => null))?.size
  if (!file || !sizeBytes) {
    run.media.unsendable.set(blobHash, 'lost')
    return false
  }
  try {
    await send(run, blobHash, file, sizeBytes)
    return true
  } catch (error) {
    if (!isRefusal(error)) throw error
    run.assertActiveOwner()
    console.warn(`[personal-sync] The cloud refuses ${blobHash}: ${failureMessage(error)}`)
    const isFinal = REFUSALS.includes(error.httpStatus)
    run.media.unsendable.set(blobHash, isFinal ? 'refused' : 'no-room')
    if (!isFinal) run.media.noRoomEnd ??= performance.now() + REFUSAL_PAUSE_MS
    return false
  }
}

/** Whether only this file can't go. */
function isRefusal(error: unknown): error is AuthRequestError {
  if (!(error instanceof AuthRequestError)) return false
  const { httpStatus } = error
  return httpStatus === NO_ROOM || (httpStatus >= 400 && httpStatus < 500 && !OTHER_ANSWERS.includes(httpStatus))
}

/** After a while it is asked again for what it had no room for. */
export function forgetOldRefusals({ media }: SyncRun): void {
  if (media.noRoomEnd === undefined || performance.now() < media.noRoomEnd) return
  media.noRoomEnd = undefined
  for (const [blobHash, reason] of media.unsendable) if (reason === 'no-room') media.unsendable.delete(blobHash)
}

async function send(run: SyncRun, blobHash: string, file: AssetFile, sizeBytes: number): Promise<void> {
  const kind = file.kind === 'video' || file.kind === 'audio' ? file.kind : 'image'
  const contentType = file.mimeType ?? DEFAULT_CONTENT_TYPES[kind]
  const fileName = basename(file.filePath)
  const started = await run.request('POST', '/v1/user-assets/init-upload', {
    file_name: fileName,
    content_type: contentType,
    kind,
    source_blob_hash: blobHash,
    size_bytes: sizeBytes,
    width: file.width ?? null,
    height: file.height ?? null,
    duration_seconds: file.durationSeconds ?? null,
    origin_json: { source: 'personal_sync', workspace_id: run.workspace.id },
  })
  const uploadPath = readString(started, 'upload_path')
  if (!uploadPath) return
  // The workspace folder may have moved the file meanwhile.
  const content = whileWanted(run, readChunks((run.store.blobs.getAssetFile(blobHash) ?? file).filePath))
  await run.request('POST', uploadPath, new FileForm({ fileName, contentType, sizeBytes, content }), run.transferTimeoutMs)
  await run.request('POST', assetPath(toRecord(started.asset), 'complete-upload'))
}

async function download(run: SyncRun, blobHash: string): Promise<true> {
  const asset = await findCloudAsset(run, blobHash)
  if (!asset) throw new Error(`Cloud sync asset ${blobHash} was not found.`)
  const { url } = await run.request('GET', assetPath(asset, 'signed-url'))
  const measure = (value: unknown) => (typeof value === 'number' ? value : null)
  await run.store.pulled.storePulledSyncAsset({
    workspaceId: run.workspace.id,
    blobHash,
    content: whileWanted(run, run.account.downloadCloudAsset(toText(url), { timeoutMs: run.transferTimeoutMs })),
    kind: readString(asset, 'kind') ?? 'image',
    mimeType: readString(asset, 'content_type') ?? null,
    width: measure(asset.width),
    height: measure(asset.height),
    durationSeconds: measure(asset.duration_seconds),
  })
  return true
}

async function findCloudAsset(run: SyncRun, blobHash: string): Promise<JsonRecord | null> {
  try {
    return toRecord((await run.request('GET', `/v1/user-assets/by-hash/${encodeURIComponent(blobHash)}`)).asset)
  } catch (error) {
    if (!isNotFound(error)) throw error
    run.assertActiveOwner()
    return null
  }
}

/** Signing out waits for the run, and must not wait for the rest of a film. Nor must what is written. */
async function* whileWanted(run: SyncRun, chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  for await (const chunk of chunks) {
    run.assertFileIsWaitedFor()
    yield chunk
  }
}

const assetPath = ({ id }: JsonRecord, step: string) => `/v1/user-assets/${encodeURIComponent(toText(id))}/${step}`
