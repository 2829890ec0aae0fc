import { expect, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { createSampleProduction } from '../sample-canvas'
import { syncCompositionClips } from './sync-composition-clips'

const video = (index: number, change: (window: CanvasWindow) => Partial<CanvasWindow>) => (document: CanvasDocument) => ({
  ...document,
  windows: document.windows.map((window) => (window.id === `video-0-${index}` ? { ...window, ...change(window) } : window)),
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
}

test('a film follows each edit in a row as if it were brought in step from the beginning', () => {
  const filmOf = ({ windows }: CanvasDocument) => windows.find(({ type }) => type === 'composition')!.data
  let document = syncCompositionClips(syncCompositionClips(createSampleProduction(1, 4)))
  for (const [name, edit] of Object.entries(edits)) {
    const edited = edit(document)
    // A copy shares nothing with what was looked at before.
    const afresh = filmOf(syncCompositionClips(structuredClone(edited)))
    document = syncCompositionClips(edited, document)
    expect(filmOf(document), name).toEqual(afresh)
    // Nothing is left to be done, which the next edit may rely on.
    expect(syncCompositionClips(document, document), name).toBe(document)
  }
})
