/*
 * Tests the limits of the picture cache, its counting of users, and loads that come late or fail.
 * The pictures are real object URLs, so fetching one shows whether the cache has revoked it, which
 * a lookup by name can't tell. `want` loads a picture and holds it until `release`, `use` holds
 * one that is already there, and only pictures that nobody holds may give way.
 */
import { expect, test, vi } from 'vitest'
import { PictureCache } from './picture-cache'

const picture = (bytes = 1) => ({ objectUrl: URL.createObjectURL(new Blob(['picture'])), bytes })
const lasts = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  )

/** Loads a picture under each name and stops using it. */
async function fill(cache: PictureCache, names: string, bytes?: number) {
  const urls: Record<string, string> = {}
  for (const name of names) {
    const { loading, release } = cache.want(name, name, async () => picture(bytes))
    await loading
    // Read before the release, after which the cache may drop the picture.
    urls[name] = cache.find(name)!.picture!.objectUrl
    release()
  }
  return urls
}

const held = (cache: PictureCache, names: string) =>
  names
    .split('')
    .filter((name) => cache.find(name))
    .join('')

// In each row only one limit is reached by the fourth picture: 4 entries against 3, or 4 × 10 = 40
// bytes against 30.
test.for([
  { limits: { maxEntries: 3, maxBytes: 100 }, bytes: 1 },
  { limits: { maxEntries: 100, maxBytes: 30 }, bytes: 10 },
])('the longest unused pictures give way: $limits', async ({ limits, bytes }) => {
  const cache = new PictureCache(limits)
  const urls = await fill(cache, 'abc', bytes)
  // Takes `a` and releases it at once, which leaves `b` as the longest unused.
  cache.use(cache.find('a')!)()
  await fill(cache, 'd', bytes)
  expect(held(cache, 'abcd')).toBe('acd')
  expect(await lasts(urls.b!)).toBe(false)
  expect(await lasts(urls.a!)).toBe(true)
})

test('pictures in use stay, however many there are', async () => {
  const cache = new PictureCache({ maxEntries: 1, maxBytes: 1 })
  const wants = ['a', 'b', 'c'].map((name) => cache.want(name, name, async () => picture()))
  await Promise.all(wants.map(({ loading }) => loading))
  expect(held(cache, 'abc')).toBe('abc')
  for (const { release } of wants) release()
  // `c` was released last and alone fits both limits of 1.
  await vi.waitFor(() => expect(held(cache, 'abc')).toBe('c'))
})

test('a picture that is still shown outlives a change of the account, for nobody else', async () => {
  const cache = new PictureCache({ maxEntries: 9, maxBytes: 9 })
  const { a } = await fill(cache, 'a')
  const release = cache.use(cache.find('a')!)
  cache.clear()
  // The name is forgotten at once, but the URL lasts until its last user releases it.
  expect(cache.find('a')).toBeUndefined()
  expect(await lasts(a!)).toBe(true)
  release()
  expect(await lasts(a!)).toBe(false)
})

test('a picture that arrives too late is thrown away, and the next one who wants it gets it', async () => {
  const cache = new PictureCache({ maxEntries: 9, maxBytes: 9 })
  const late = picture()
  const first = cache.want('a', 'a', async () => late)
  // Released before the load has ended, so the picture has no user when it arrives and `loading`
  // gives false.
  first.release()
  expect(await first.loading).toBe(false)
  expect(await lasts(late.objectUrl)).toBe(false)

  const abandoned = cache.want('a', 'a', async (checkWanted) => {
    checkWanted()
    return picture()
  })
  abandoned.release()
  // Asks while the abandoned load is still unsettled, and must get a picture all the same.
  const next = cache.want('a', 'a', async () => picture())
  expect(await next.loading).toBe(true)
})

test('a picture that failed is tried again for the next one who wants it', async () => {
  const cache = new PictureCache({ maxEntries: 9, maxBytes: 9 })
  // A failed load is told by false and not by a rejection, and it must not stay under the name.
  expect(await cache.want('a', 'a', () => Promise.reject(new Error('Offline'))).loading).toBe(false)
  expect(await cache.want('a', 'a', async () => picture()).loading).toBe(true)
})
