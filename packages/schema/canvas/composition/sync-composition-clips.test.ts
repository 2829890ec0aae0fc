import { expect, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { createId } from '../create-id'
import { asNode } from '../node-data'
import { createSampleConnection, createSampleProduction, createSampleWindow } from '../sample-canvas'
import { readCompositionClips } from './composition-clip'
import { syncCompositionClips } from './sync-composition-clips'

const video = (index: number, change: (window: CanvasWindow) => Partial<CanvasWindow>) => (document: CanvasDocument) => ({
  ...document,
  windows: document.windows.map((window) => (window.id === `video-0-${index}` ? { ...window, ...change(window) } : window)),
})

const connect = (from: string, to: string) => (document: CanvasDocument) => ({
  ...document,
  connections: [
    ...document.connections.filter(({ id }) => id !== `${from} ${to}`),
    { ...createSampleConnection(from, to), id: `${from} ${to}` },
  ],
})

const edits: Record<string, (document: CanvasDocument) => CanvasDocument> = {
  'a node is dragged': video(0, () => ({ x: 12 })),
  'a prompt is written': video(0, ({ data }) => ({ data: { ...data, prompt: 'Rain.' } })),
  'a clip is renamed': video(1, () => ({ title: 'The lamp' })),
  'a clip is made anew': video(1, ({ data }) => ({ data: { ...data, videoBlobHash: 'sha256:new', videoResultDurationSeconds: 4 } })),
  'a clip loses its shot': video(2, ({ data }) => ({ data: { ...data, videoBlobHash: '', sourceScriptShotMissing: true } })),
  'shots change places': (document) => ({
    ...document,
    windows: document.windows.map((window) => {
      if (window.type !== 'script') return window
      const script = window.data.script as { shots: { index: number }[] }
      const shots = script.shots.map((shot) => ({ ...shot, index: script.shots.length + 1 - shot.index }))
      return { ...window, data: { ...window.data, script: { ...script, shots } } }
    }),
  }),
  'a node is deleted': (document) => ({ ...document, windows: document.windows.filter(({ id }) => id !== 'video-0-2') }),
  'a connection is cut': (document) => ({
    ...document,
    connections: document.connections.filter(
      ({ fromWindowId, toWindowId }) => fromWindowId !== 'video-0-1' || toWindowId !== 'composition-0',
    ),
    groups: [],
  }),
  "another film's clip joins": connect('video-1-0', 'composition-0'),
  'a line leads to another node': connect('picture-1-0', 'video-0-0'),
  'a node is made': (document) => ({
    ...document,
    windows: [...document.windows, createSampleWindow({ id: createId('node') })],
  }),
  "another film's clip is deleted": (document) => ({
    ...document,
    windows: document.windows.filter(({ id }) => id !== 'video-1-3'),
    connections: document.connections.filter(({ fromWindowId }) => fromWindowId !== 'video-1-3'),
  }),
  'a group lists its nodes the other way round': (document) => ({
    ...document,
    groups: document.groups.map((group) => ({ ...group, windowIds: group.windowIds.toReversed() })),
  }),
  'a storyboard loses its first shot': (document) => ({
    ...document,
    windows: document.windows.map((window) => {
      const script = window.data.script as { shots: unknown[] } | undefined
      return script ? { ...window, data: { ...window.data, script: { ...script, shots: script.shots.slice(1) } } } : window
    }),
  }),
}

test('films follow any two edits as if they were brought in step from the beginning', () => {
  // New clips get ids of their own.
  const filmsOf = ({ windows }: CanvasDocument) =>
    windows.flatMap((window) => {
      const data = asNode(window, 'composition')?.data
      return data ? { ...data, clips: readCompositionClips(data.clips).map((clip) => ({ ...clip, id: '' })) } : []
    })
  const start = syncCompositionClips(syncCompositionClips(createSampleProduction(14, 4)))
  expect(filmsOf(start)).toHaveLength(2)
  for (const [first, edit] of Object.entries(edits)) {
    const once = syncCompositionClips(edit(start), start)
    for (const [second, editAgain] of Object.entries(edits)) {
      const edited = editAgain(once)
      // A copy shares nothing with what was looked at before.
      const afresh = syncCompositionClips(structuredClone(edited))
      const followed = syncCompositionClips(edited, once)
      expect(filmsOf(followed), `${first}, then ${second}`).toEqual(filmsOf(afresh))
      // Nothing is left to be done, which the next edit may rely on.
      expect(syncCompositionClips(followed, followed), `${first}, then ${second}`).toBe(followed)
    }
  }
})
