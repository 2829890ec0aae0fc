/*
 * Asks for stored media over HTTP as a window would and checks status, headers and bytes. Each
 * test gets its own store and server; blobs are added through the store's ordinary intake and then
 * requested by their hash. Covered are ranges and caching, refusal of foreign or malformed
 * addresses, headers that keep stored content from running, and image previews with their
 * fallback.
 */
import sharp from 'sharp'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { InterfaceServer } from '../../platform/page-server/interface-server'
import { registerTovanAssetProtocol } from './asset-requests'
import { openTestStore } from '../test-store'

/** 900 x 400 pixels as it lies in the file, red on the left; shown standing, red on top. */
let photo: Buffer

beforeAll(async () => {
  // The red half covers the left 450 of 900 columns. Orientation 6 is only a note in the file that
  // it has to be turned clockwise for viewing; the pixels stay as they lie.
  const red = { create: { width: 450, height: 400, channels: 3 as const, background: 'red' } }
  const input = await sharp(red).png().toBuffer()
  photo = await sharp({ create: { width: 900, height: 400, channels: 3, background: 'blue' } })
    .composite([{ input, left: 0, top: 0 }])
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer()
})

/** A store whose media can be asked for as a window does. */
async function serveStore() {
  const store = openTestStore()
  const server = new InterfaceServer(async () => ({ status: 404, headers: {} }))
  await server.start()
  onTestFinished(() => server.close())
  registerTovanAssetProtocol(store, server)
  // Text and bytes both go through base64, so one helper serves videos, pages and images. It
  // returns the hash that the addresses are built from.
  const add = async (data: string | Uint8Array, mimeType: string) =>
    (await store.assets.storeGeneratedAsset({ mimeType, base64Data: Buffer.from(data).toString('base64') })).blobHash
  const ask = async (address: string, headers: Record<string, string> = {}, method = 'GET') => {
    // `fetch` can't load the program's own schemes, so the server gives an HTTP address and the
    // headers that go with it. A test's own headers come last and win.
    const detour = server.detour(address, 'everything')!
    const response = await fetch(detour.url, { method, headers: { ...detour.headers, ...headers } })
    return { status: response.status, headers: response.headers, body: Buffer.from(await response.arrayBuffer()) }
  }
  return { store, add, ask }
}

/**
 * The file has ten bytes, numbered 0 to 9. A suffix of 20 is longer than the file and gives all of
 * it, a start at 10 lies behind the end, and two ranges at once are refused in the same way.
 */
const ranges = [
  { range: 'bytes=0-0', status: 206, contentRange: 'bytes 0-0/10', body: '0' },
  { range: 'bytes=5-', status: 206, contentRange: 'bytes 5-9/10', body: '56789' },
  { range: 'bytes=-20', status: 206, contentRange: 'bytes 0-9/10', body: '0123456789' },
  { range: 'bytes=10-', status: 416, contentRange: 'bytes */10', body: '' },
  { range: 'bytes=0-1,3-4', status: 416, contentRange: 'bytes */10', body: '' },
]
test('answers with the file or the range of it that was asked for', async () => {
  const { add, ask } = await serveStore()
  const blobHash = await add('0123456789', 'video/mp4')
  // The second address has another scheme and its colon written as %3A; both must lead to the same
  // blob.
  for (const address of [`tovan://blob/${blobHash}`, `tovan-asset://blob/${encodeURIComponent(blobHash)}`]) {
    const whole = await ask(address)
    expect(whole).toMatchObject({ status: 200, body: Buffer.from('0123456789') })
    expect(whole.headers.get('content-type')).toBe('video/mp4')
    // The tag stands second in a list and is marked as weak, and must be recognised all the same.
    const known = { 'If-None-Match': `"other", W/${whole.headers.get('etag')}` }
    expect(await ask(address, known)).toMatchObject({ status: 304, body: Buffer.alloc(0) })
    // A request for a range gets its bytes even when the tag is known.
    expect(await ask(address, { ...known, Range: 'bytes=1-1' })).toMatchObject({ status: 206 })
    for (const { range, status, contentRange, body } of ranges) {
      const part = await ask(address, { Range: range })
      expect(part).toMatchObject({ status, body: Buffer.from(body) })
      expect(part.headers.get('content-range')).toBe(contentRange)
    }
  }
  // HEAD tells the length of the file and sends no body.
  const head = await ask(`tovan://blob/${blobHash}`, {}, 'HEAD')
  expect([head.headers.get('content-length'), head.body.length]).toEqual(['10', 0])
})

test('refuses what is no stored blob of the active account', async () => {
  const { store, add, ask } = await serveStore()
  const blobHash = await add('0123456789', 'video/mp4')
  // A wrong host, no hash, and a hash one digit short. These are malformed and get 400, while a
  // well-formed hash that isn't stored gets 404.
  for (const address of ['tovan://other/', 'tovan://blob/', `tovan://blob/${blobHash.slice(0, -1)}`]) {
    expect(await ask(address)).toMatchObject({ status: 400, body: Buffer.from('Invalid asset URL.') })
  }
  const missing = { status: 404, body: Buffer.from('Asset not found.') }
  expect(await ask(`tovan://blob/sha256:${'0'.repeat(64)}`)).toMatchObject(missing)
  // The blob itself stays; only the record of who refers to it goes. The answer is then the same
  // as for a blob that doesn't exist.
  store.db.prepare('DELETE FROM blob_workspace_refs').run()
  expect(await ask(`tovan://blob/${blobHash}`)).toMatchObject(missing)
})

const foreign = [
  { mimeType: 'text/html', contentType: 'application/octet-stream' },
  { mimeType: 'application/javascript', contentType: 'application/octet-stream' },
  { mimeType: 'image/svg+xml', contentType: 'image/svg+xml' },
]
// HTML and scripts lose their type, so a window doesn't take them for a page or a program. SVG has
// to keep its type to be shown as an image, and relies on the policy and the sandbox.
test.each(foreign)('never lets a stored $mimeType run as a page', async ({ mimeType, contentType }) => {
  const { add, ask } = await serveStore()
  const { headers } = await ask(`tovan://blob/${await add('<script>alert(1)</script>', mimeType)}`)
  expect(headers.get('content-type')).toBe(contentType)
  expect(headers.get('x-content-type-options')).toBe('nosniff')
  expect(headers.get('content-security-policy')).toMatch(/default-src 'none'.*sandbox/)
})

test('previews stand as the camera was held, and are made once', async () => {
  const { store, add, ask } = await serveStore()
  const address = `tovan://blob/${await add(photo, 'image/jpeg')}`
  // With `cacheOnly` no preview is made. This has to come before the first ordinary request, which
  // makes one.
  expect(await ask(`${address}?preview=thumbnail&cacheOnly=1`)).toMatchObject({ status: 404, body: Buffer.alloc(0) })

  // Both requests are under way together and must end with the same bytes.
  const [preview, same] = await Promise.all([ask(`${address}?preview=thumbnail`), ask(`${address}?preview=thumbnail`)])
  expect(preview.headers.get('x-tovan-image-preview')).toBe('thumbnail')
  expect(same.body.equals(preview.body)).toBe(true)
  const { data, info } = await sharp(preview.body).raw().toBuffer({ resolveWithObject: true })
  // The upright image is 400 by 900. Scaled to a height of 384, its width is 400 * 384 / 900 =
  // 170.7, rounded to 171.
  expect(info).toMatchObject({ width: 171, height: 384 })
  // The first byte is the red of the top left pixel, the last the blue of the bottom right one.
  // Both are high only if red is on top and blue below.
  expect([data[0]! > 200, data.at(-1)! > 200]).toEqual([true, true])

  const known = { 'If-None-Match': preview.headers.get('etag')! }
  // The same question got 404 above; now the preview exists and its tag is recognised.
  expect(await ask(`${address}?preview=thumbnail&cacheOnly=1`, known)).toMatchObject({ status: 304 })
  expect((await ask(`${address}?preview=preview`)).headers.get('content-type')).toBe('image/webp')
  expect(await sharp((await ask(`${address}?preview=preview`)).body).metadata()).toMatchObject({ width: 400, height: 900 })
  // A preview that was made already must also be out of reach once the account has no reference to
  // its blob.
  store.db.prepare('DELETE FROM blob_workspace_refs').run()
  expect(await ask(`${address}?preview=thumbnail`)).toMatchObject({ status: 404 })
})

test('an image without a preview is shown itself', async () => {
  const { add, ask } = await serveStore()
  // These six bytes are just the signature of a GIF, and the other file is no image at all, so
  // neither yields a preview.
  const animation = `tovan://blob/${await add('GIF89a', 'image/gif')}`
  const damaged = `tovan://blob/${await add('no image', 'image/png')}`
  for (const address of [animation, damaged]) {
    const shown = await ask(`${address}?preview=preview`)
    expect(shown.status).toBe(200)
    expect(shown.headers.get('x-tovan-image-preview')).toBeNull()
    // Asked for a cached preview only, the server doesn't fall back to the image itself.
    expect(await ask(`${address}?preview=preview&cacheOnly=1`)).toMatchObject({ status: 404, body: Buffer.alloc(0) })
  }
})
