/*
 * Moves files between a client and the cloud, for the references and results of a task as well as
 * for an account's library. An upload goes through three stages: it is announced with its hash,
 * its bytes arrive and are checked against that hash, and it is marked complete. Bytes come by
 * form through the service or by PUT to a signed storage address, depending on the upload way set
 * on the shared assets. The storage routes know no accounts and go by the address alone.
 */
import { randomUUID } from 'node:crypto'
import { toList, toRecord, toText } from '#schema/record-reading'
import { Refusal, type Route, type ServiceAnswer, type ServiceRequest } from '../../loopback-service'
import { cloudRefusal } from '../cloud-desk'
import { type CloudAsset, describeAsset } from './assets'
import { type GenerationDesk, taskPath } from './generation-desk'

/**
 * What it returns, or resolves to, becomes the JSON of the answer; nothing becomes an empty
 * object.
 */
type Work = (asset: CloudAsset, request: ServiceRequest) => unknown

const STORAGE_PATH = /^\/storage\/(?<asset>asset_[^/]+)$/

/** A task's references and results. Steps: "upload-init", "upload-target", "upload", "upload-complete", "verify", "signed-url", "acknowledge". */
export function taskAssetRoutes(desk: GenerationDesk): Route[] {
  const { assets, tasks } = desk
  const ofAsset = (method: string, rest: string, step: string, work: Work) =>
    assetRoute(desk, { method, step, path: taskPath(`/assets/(?<asset>[^/]+)/${rest}`) }, work)
  // Without a signed upload on offer, the client is sent to the form route of this asset, which is
  // why the task's id is needed.
  const targetOf = (asset: CloudAsset, taskId = '') => ({
    asset_id: asset.id,
    uploaded: asset.isComplete,
    upload: offerSignedUpload(desk, asset) ?? { method: 'POST', path: `/v1/generation-tasks/${taskId}/assets/${asset.id}/upload` },
  })
  return [
    {
      method: 'POST',
      path: taskPath('/assets/init-upload-batch'),
      step: 'upload-init',
      answer(request) {
        const task = tasks.of(request)
        const announced = toList(request.json.items).map((item) => assets.announce(task.ownerId, toRecord(item)))
        // In batch mode the separate targets are left out, so the client has only the common
        // `upload` address to go to.
        const upload_targets = assets.uploadWay === 'batch' ? undefined : announced.map((asset) => targetOf(asset, task.id))
        const upload = { method: 'POST', path: `/v1/generation-tasks/${task.id}/assets/batch-upload` }
        return { json: { assets: announced.map(describeAsset), upload, upload_targets } }
      },
    },
    {
      method: 'POST',
      path: taskPath('/assets/batch-upload'),
      step: 'upload',
      async answer(request) {
        const form = await readForm(request)
        const files = form.getAll('files')
        // Ids and files belong together by position: for ["asset_a", "asset_b"] the second file
        // goes to asset_b. An id without a file is refused by readFile.
        for (const [index, id] of toList(JSON.parse(toText(form.get('asset_ids_json')))).entries()) {
          const asset = assets.find(id, tasks.of(request).ownerId)
          assets.receive(asset, await readFile(files[index]))
          // A batch upload completes each asset itself, while the other ways need a separate
          // complete-upload request.
          assets.complete(asset)
        }
        return { json: {} }
      },
    },
    ofAsset('POST', 'upload-target', 'upload-target', (asset, { params }) => targetOf(asset, params.task)),
    ofAsset('POST', 'upload', 'upload', async (asset, request) =>
      assets.receive(asset, await readFile((await readForm(request)).get('file'))),
    ),
    ofAsset('POST', 'complete-upload', 'upload-complete', (asset) => assets.complete(asset)),
    ofAsset('POST', 'verify-video', 'verify', ({ facts, isComplete }) => {
      if (facts.kind !== 'video' || !isComplete) throw cloudRefusal(422, 'VIDEO_OPERATION_SOURCE_UNREADABLE', 'This is no uploaded video.')
    }),
    ofAsset('GET', 'signed-url', 'signed-url', (asset, { url }) => ({ url: sign(url.origin, asset), asset: describeAsset(asset) })),
    ofAsset('POST', 'materialized', 'acknowledge', (asset, { json }) => void (asset.materializedAs = toText(json.blob_hash))),
  ]
}

/** The account's library. Steps: "asset-lookup", "library-init", "upload", "upload-complete", "library-url", "provider-status", "provider-register". */
export function userAssetRoutes(desk: GenerationDesk): Route[] {
  const { accounts, assets } = desk
  // Lasts as long as these routes do. The type admits undefined so that a failed search by hash
  // can be passed to `has` directly, which then gives false.
  const registered = new Set<CloudAsset | undefined>()
  const ofAsset = (rest: string, step: string, work: Work) =>
    assetRoute(desk, { method: 'POST', step, path: new RegExp(`^/v1/user-assets/(?<asset>asset_[^/]+)/${rest}$`) }, work)
  return [
    {
      method: 'GET',
      path: /^\/v1\/user-assets\/by-hash\/(?<hash>[^/]+)$/,
      step: 'asset-lookup',
      answer(request) {
        // Finds only completed assets of this account, so an upload that was announced but not
        // finished still counts as absent.
        const asset = assets.findByHash(accounts.of(request).id, request.params.hash)
        if (!asset) throw cloudRefusal(404, 'RESOURCE_NOT_FOUND', 'There is no such asset.')
        return { json: { asset: describeAsset(asset) } }
      },
    },
    {
      method: 'POST',
      path: '/v1/user-assets/init-upload',
      step: 'library-init',
      answer(request) {
        // The form path is always given, while `upload` is set only when the assets are to come by
        // signed PUT.
        const asset = assets.announce(accounts.of(request).id, request.json)
        return {
          json: { asset: describeAsset(asset), upload_path: `/v1/user-assets/${asset.id}/upload`, upload: offerSignedUpload(desk, asset) },
        }
      },
    },
    {
      method: 'GET',
      path: '/v1/user-assets/provider-assets/baidu-seedance',
      step: 'provider-status',
      answer: (request) => ({
        json: { uploaded: registered.has(assets.findByHash(accounts.of(request).id, request.url.searchParams.get('blob_hash'))) },
      }),
    },
    ofAsset('upload', 'upload', async (asset, request) => assets.receive(asset, await readFile((await readForm(request)).get('file')))),
    ofAsset('complete-upload', 'upload-complete', (asset) => assets.complete(asset, 'USER_ASSET_OBJECT_MISSING')),
    assetRoute(
      desk,
      { method: 'GET', step: 'library-url', path: /^\/v1\/user-assets\/(?<asset>asset_[^/]+)\/signed-url$/ },
      (asset, { url }) => ({
        // Another origin than the service's own, which would get the account's token.
        url: sign(`http://localhost:${url.port}`, asset),
      }),
    ),
    ofAsset('provider-assets/baidu-seedance', 'provider-register', (asset) => {
      // Repeating this changes nothing: the set holds the asset once, and the provider's id is
      // derived from the asset's own.
      registered.add(asset)
      return { provider_asset_id: `provider-${asset.id}`, status: 'active' }
    }),
  ]
}

/** Behind the signed addresses. Steps: "storage-put", "download". */
export function storageRoutes({ assets }: GenerationDesk): Route[] {
  function signedFor({ url, headers, params }: ServiceRequest): CloudAsset {
    // An account token is refused even beside a signature, so a client that sends its token along
    // to the storage gets a 403.
    if (headers.authorization || !url.searchParams.has('signature')) throw new Refusal(403, 'Only a signature opens the storage.')
    return assets.find(params.asset)
  }
  return [
    {
      method: 'PUT',
      path: STORAGE_PATH,
      step: 'storage-put',
      answer(request) {
        // Checks the hash and stores the bytes, but the asset stays pending until its
        // complete-upload route is called.
        assets.receive(signedFor(request), request.body)
        return {}
      },
    },
    { method: 'GET', path: STORAGE_PATH, step: 'download', answer: (request) => serveRange(signedFor(request), request) },
  ]
}

function assetRoute({ accounts, assets }: GenerationDesk, route: Omit<Route, 'answer'>, work: Work): Route {
  return {
    ...route,
    // The token is checked first, then the asset is searched among those of its account, and only
    // then does the work run. Another account's asset therefore gives the same 404 as an unknown
    // id.
    answer: async (request) => ({ json: (await work(assets.find(request.params.asset, accounts.of(request).id), request)) ?? {} }),
  }
}

function offerSignedUpload({ assets }: GenerationDesk, asset: CloudAsset) {
  // Undefined tells the callers that the file is to come by form instead.
  if (assets.uploadWay !== 'signed') return undefined
  // 900,000 milliseconds put the expiry 15 minutes ahead.
  const expires_at = new Date(Date.now() + 900_000).toISOString()
  return { method: 'PUT', url: sign(assets.storageOrigin, asset), headers: { 'Content-Type': asset.facts.content_type }, expires_at }
}

function serveRange({ bytes = new Uint8Array(), facts }: CloudAsset, { headers: asked }: ServiceRequest): ServiceAnswer {
  const headers = { 'content-type': toText(facts.content_type), etag: `"${toText(facts.source_blob_hash)}"` }
  // Understands a single range with a given start, such as "bytes=200-" or "bytes=200-499". Other
  // forms don't match and get the whole file.
  const range = /^bytes=(\d+)-(\d*)$/.exec(asked.range ?? '')
  // An if-range that names another etag also gets the whole file, so a client doesn't join pieces
  // of different contents.
  if (!range || (asked['if-range'] ?? headers.etag) !== headers.etag) return { headers, body: bytes }
  // An open end becomes Infinity and is cut to the last byte. For "bytes=200-" of 1000 bytes this
  // gives 200 and 999, the header "bytes 200-999/1000" and 800 bytes; the end of `subarray` is
  // exclusive, hence the + 1.
  const [first, last] = [Number(range[1]), Math.min(Number(range[2] || Infinity), bytes.length - 1)]
  return {
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${first}-${last}/${bytes.length}` },
    body: bytes.subarray(first, last + 1),
  }
}

/**
 * The random part makes each address differ, even for the same asset.
 */
const sign = (origin: string, { id }: CloudAsset) => `${origin}/storage/${id}?signature=${randomUUID()}`

function readForm({ body, headers }: ServiceRequest): Promise<FormData> {
  return new Response(new Uint8Array(body), { headers: { 'content-type': headers['content-type'] ?? '' } }).formData()
}

async function readFile(part: unknown): Promise<Uint8Array> {
  // A missing part is null or undefined and a plain text field is a string, so both end here.
  if (!(part instanceof Blob)) throw cloudRefusal(422, 'REQUEST_VALIDATION_FAILED', 'file is required.')
  return new Uint8Array(await part.arrayBuffer())
}
