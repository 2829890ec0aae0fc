/*
 * Checks what reaches fetch: nothing before analytics is initialized, then a known list of events
 * under the right identity. The first test depends on its order, since initializing and the
 * identity carry over from call to call.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { captureAnalyticsEvent, initializeAnalytics, syncAnalyticsIdentity } from './analytics'
import { sanitizeAnalyticsProperties } from './sanitize-analytics-properties'

test('nothing is sent without both settings, and afterwards only what is meant to', () => {
  const fetch = vi.spyOn(window, 'fetch').mockResolvedValue(new Response())
  // The identity is kept in localStorage and would otherwise outlast this test.
  onTestFinished(() => {
    fetch.mockRestore()
    localStorage.clear()
  })
  expect(initializeAnalytics()).toBe(false)
  expect(initializeAnalytics({ projectToken: '  ', address: 'https://usage.example' })).toBe(false)
  // Refused for its missing scheme, as the blank token was above.
  expect(initializeAnalytics({ projectToken: 'token', address: 'usage.example' })).toBe(false)
  captureAnalyticsEvent('project opened', { source: 'library' })
  syncAnalyticsIdentity('lan')
  expect(fetch).not.toHaveBeenCalled()

  const settings = { projectToken: ' token ', address: 'https://usage.example/' }
  // The second call answers true as well but sends no second 'app opened'.
  expect([initializeAnalytics(settings), initializeAnalytics(settings)]).toEqual([true, true])
  syncAnalyticsIdentity(null)
  syncAnalyticsIdentity('lan')
  // Already this user, so only the call before it sends $identify. Signing out sends nothing
  // either, which leaves four events.
  syncAnalyticsIdentity('lan')
  captureAnalyticsEvent('project opened', { source: 'library' })
  syncAnalyticsIdentity(null)
  captureAnalyticsEvent('world opened', { source: 'library' })

  const sent = fetch.mock.calls.map(([, request]) => JSON.parse(request?.body as string))
  expect(sent.map(({ event }) => event)).toEqual(['app opened', '$identify', 'project opened', 'world opened'])
  const [opened, , project, world] = sent
  expect(opened.properties).toEqual({ runtime: 'browser_preview', environment: 'production', $process_person_profile: false })
  expect(project).toMatchObject({ api_key: 'token', distinct_id: 'lan' })
  // Nobody is followed from one account into the next.
  expect(['lan', opened.distinct_id]).not.toContain(world.distinct_id)
})

test('names, texts and places never leave the computer', () => {
  const properties = { source: 'x'.repeat(500), projectName: 'Rain', filePath: '/home/lan', image_count: 3 }
  // The unlisted names are dropped whole, and the 500 characters of source are cut to 120.
  expect(sanitizeAnalyticsProperties(properties)).toEqual({ source: 'x'.repeat(120), image_count: 3 })
})
