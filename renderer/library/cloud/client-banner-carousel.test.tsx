import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { nextRefreshDelay } from './banner-rules'
import { ClientBannerCarousel } from './client-banner-carousel'
import type { ActiveClientBanners, ClientBanner } from './cloud-api'

const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>')}`

/**
 * By default the cover expires at nine, one hour after the server time that answerOf gives; the
 * delays below are counted from that.
 */
const banner = (id: string, more: Partial<ClientBanner> = {}): ClientBanner => ({
  id,
  revision: 1,
  cover_url: `${PICTURE}#${id}`,
  cover_url_expires_at: '2024-12-24T09:00:00Z',
  target_url: `https://example.com/${id}`,
  ...more,
})
const answerOf = (...banners: ClientBanner[]): ActiveClientBanners => ({
  banners,
  next_refresh_at: null,
  server_time: '2024-12-24T08:00:00Z',
})

async function renderBanners(...banners: ClientBanner[]) {
  // Builds a new response for each call, because the body of a response can be read only once.
  const fetch = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(answerOf(...banners)))
  const openInAppBrowser = vi.fn(async () => {})
  // Must be configurable, or the property couldn't be deleted again when the test ends.
  Object.defineProperty(window, 'tovan', { value: { system: { openInAppBrowser } }, configurable: true })
  onTestFinished(() => {
    fetch.mockRestore()
    Reflect.deleteProperty(window, 'tovan')
  })
  await render(
    <I18nProvider>
      <QueryClientProvider client={new QueryClient()}>
        <ClientBannerCarousel placement="home" />
      </QueryClientProvider>
    </I18nProvider>,
  )
  return openInAppBrowser
}

const cover = page.getByRole('img', { name: 'Announcement' })
/**
 * Waits until the source fits, since the banners arrive and change asynchronously.
 */
const shows = (id: string) => expect.element(cover).toHaveAttribute('src', expect.stringMatching(`#${id}$`))

/** A finger moves over the picture, and the browser sends the click that ends a press. */
function swipe(distance: number) {
  const picture = cover.element()
  const touch = (type: string, clientX: number) =>
    picture.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch', pointerId: 1, clientX }))
  // The browser knows no active pointer with this id, so the real method would throw.
  const capture = vi.spyOn(Element.prototype, 'setPointerCapture').mockImplementation(() => {})
  touch('pointerdown', 200)
  touch('pointerup', 200 + distance)
  picture.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  capture.mockRestore()
}

test('a swipe shows another banner and opens none; a shorter one is a press', async () => {
  const openInAppBrowser = await renderBanners(banner('a'), banner('b'), banner('c'))
  await shows('a')
  // Exactly the swipe distance, which already counts. Moving to the left shows the next banner.
  swipe(-48)
  await shows('b')
  expect(openInAppBrowser).not.toHaveBeenCalled()
  // The carousel ignores clicks until a zero timer has run. Without this pause the press below
  // would still be taken for the end of the swipe.
  await new Promise((resolve) => setTimeout(resolve))
  // One pixel short of a swipe, so the click goes through and opens the banner shown.
  swipe(47)
  expect(openInAppBrowser).toHaveBeenCalledWith('https://example.com/b')
  // Two steps from b lead over c and back round to a.
  await page.getByRole('button', { name: 'Next announcement' }).click()
  await page.getByRole('button', { name: 'Next announcement' }).click()
  await shows('a')
})

test('a banner whose picture is gone makes way, and one alone stands still', async () => {
  await renderBanners(banner('a', { cover_url: 'data:image/png,broken' }), banner('b', { target_url: null }))
  await shows('b')
  // The remaining banner has no target, so it isn't a link, and one alone has no arrows or dots.
  // Hence there is no button at all.
  await expect.element(page.getByRole('button')).not.toBeInTheDocument()
})

const HALF_MINUTE = 30_000
/**
 * In the first case the cover lasts 3,600,000 ms and the lead of 30,000 leaves 3,570,000. In the
 * second it lasts 10 seconds, which would give minus 20, and is raised to the floor of 30 seconds.
 */
const refreshes = [
  { name: 'before the first cover expires', answer: answerOf(banner('a')), delay: 3_600_000 - HALF_MINUTE },
  {
    name: 'not more often than twice a minute',
    answer: answerOf(banner('a', { cover_url_expires_at: '2024-12-24T08:00:10Z' })),
    delay: HALF_MINUTE,
  },
  { name: 'when the service wants it', answer: { ...answerOf(), next_refresh_at: '2024-12-24T08:01:00Z' }, delay: 60_000 },
  {
    name: 'before a timer would overflow and ring at once',
    answer: answerOf(banner('a', { cover_url_expires_at: '2099-01-01T00:00:00Z' })),
    delay: 2 ** 31 - 1,
  },
  { name: 'never without a time', answer: answerOf(banner('a', { cover_url_expires_at: 'soon' })), delay: null },
]
for (const { name, answer, delay } of refreshes) {
  test(`the banners are asked for again ${name}`, () => expect(nextRefreshDelay(answer)).toBe(delay))
}
