import { expect, onTestFinished, test } from 'vitest'
import type { TovanApi } from '#bridge/contract'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { storedPosters } from '../../foundation/media/stored-posters'
import { renderNodes } from '../test-nodes'

test('the stills of a film’s videos are noted in one change of the canvas, at the latest when it is left', async () => {
  const films = ['a', 'b', 'c'].map((letter) => letter.repeat(64))
  const stillOf = (film: string) => film.replaceAll(film[0]!, String(films.indexOf(film)))
  const localStore = {
    getLocalWorkspaceFolder: async () => ({ writable: true }),
    extractVideoPosterFrame: async (video: { videoBlobHash: string }) => ({
      blobHash: stillOf(video.videoBlobHash),
      mimeType: 'image/png',
    }),
  }
  Object.assign(window, { tovan: { localStore } as unknown as TovanApi })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))

  const { editor, screen, dataOf } = await renderNodes(
    films.map((videoBlobHash, at) =>
      createSampleWindow({
        ...{ id: videoBlobHash, type: 'video-generation', x: at * 340, y: 100, width: 320, height: 180 },
        data: { status: 'complete', videoBlobHash },
      }),
    ),
  )
  for (const film of films) await expect.poll(() => storedPosters.find(film, 'poster')).toBeDefined()
  await screen.unmount()
  expect(editor.commits).toHaveLength(1)
  for (const film of films) expect(dataOf(film)).toMatchObject({ videoPosterBlobHash: stillOf(film), videoPosterSourceBlobHash: film })
  expect(editor.get().historyState.canUndo).toBe(false)
})
