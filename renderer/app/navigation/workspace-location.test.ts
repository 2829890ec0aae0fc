/*
 * Checks how the way back grows and how a stored view is read. pushLocation gets plain locations,
 * while the reader gets raw texts through sessionStorage, which is emptied after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { accountWorkspaceViewKey, readActiveWorkspaceView } from './active-workspace-view'
import { pushLocation, type WorkspaceNavigationLocation } from './workspace-location'

afterEach(() => sessionStorage.clear())

const project = (projectId: string): WorkspaceNavigationLocation => ({ kind: 'project', projectId })

test('the way back holds the last 32 places, without standing still', () => {
  // These are 33 different places, one more than fit, so p0 drops out and p1 becomes the oldest.
  const places = Array.from({ length: 33 }, (_, index) => project(`p${index}`))
  const history = places.reduce<readonly WorkspaceNavigationLocation[]>(pushLocation, [])
  expect(history).toHaveLength(32)
  expect(history[0]).toEqual(project('p1'))
  // toBe demands the very same array, not just an equal one.
  expect(pushLocation(history, project('p32'))).toBe(history)
  const world = { kind: 'world', worldId: 'w', returnSection: 'all' } as const
  // Only the World's id counts in the comparison, so the entry with 'all' stays as it was.
  expect(pushLocation([world], { ...world, returnSection: 'worlds' })).toEqual([world])
})

const stored = { kind: 'stored' }
const views: { name: string; text: string; view: object }[] = [
  { name: 'no JSON', text: '{', view: stored },
  { name: 'a kind of earlier versions', text: '{"kind":"production"}', view: { kind: 'project' } },
  { name: 'a project without an id', text: '{"kind":"project","projectId":3}', view: { kind: 'project' } },
  { name: 'a world without an id', text: '{"kind":"world"}', view: stored },
  { name: 'a world from anywhere', text: '{"kind":"world","worldId":"w"}', view: { kind: 'world', worldId: 'w', returnSection: 'worlds' } },
  { name: 'an unknown kind', text: '{"kind":"constructor"}', view: stored },
]
for (const { name, text, view } of views) {
  test(`a stored view is read as far as it can be: ${name}`, () => {
    sessionStorage.setItem(accountWorkspaceViewKey('lan'), text)
    expect(readActiveWorkspaceView('lan')).toEqual(view)
    // The text was stored under the key of another account and must not show up here.
    expect(readActiveWorkspaceView('anonymous')).toEqual(stored)
  })
}
