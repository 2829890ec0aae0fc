/*
 * Shows a cover image, a player and a thumbnail whose two files a fake bridge reports as absent,
 * and then lets the picture and the clip stop being absent. The bridge has to be on `window`
 * before rendering, because the absence store reads it when the first component subscribes.
 * `absent` and `files` are changed later on, and the fakes answer from them without being set up
 * again.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import { type AbsentFiles, CoverImage, MediaPlayer, MediaThumbnail, mediaPlayerLabels } from '.'
import { I18nProvider } from '../texts/i18n'
import { newSource, paint, serveMedia } from './test-media'

test('what only another device has says so wherever it is shown, and shows by itself once it has come', async () => {
  const [picture, clip] = [newSource(), newSource()]
  // Absence is told by blob hash, which is the part of the address after the prefix.
  const [pictureHash, clipHash] = [picture, clip].map((source) => source.replace('tovan://blob/', ''))
  let absent: AbsentFiles = { [pictureHash!]: 'unsent', [clipHash!]: 'coming' }
  const listeners = new Set<() => void>()
  const sync = {
    listAbsentFiles: async () => absent,
    onDidChange: (listener: () => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  Object.assign(window, { tovan: { sync } as unknown as TovanApi })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const files: Parameters<typeof serveMedia>[0] = {}
  serveMedia(files)

  const labels = mediaPlayerLabels((key) => key, 'video')
  const screen = await render(
    <div className="grid h-96 w-96 grid-rows-3">
      <CoverImage src={picture} alt="Quay" />
      <MediaPlayer kind="video" src={clip} labels={labels} />
      <MediaThumbnail kind="video" src={clip} alt="Ferry" className="size-full" />
    </div>,
    { wrapper: I18nProvider },
  )
  const notes = screen.getByText('On its way from your other device')
  // Two notes, as the player and the thumbnail both show the clip.
  await vi.waitFor(() => expect(notes.elements()).toHaveLength(2))
  await expect.element(screen.getByText('Not in the cloud yet, only on your other device')).toBeVisible()
  expect(screen.getByRole('group').elements()).toHaveLength(0)

  files[picture] = { file: await paint(320, 180) }
  absent = {}
  // Each listener asks for the list again, so the new answer has to be in place before it is
  // called.
  for (const tell of listeners) tell()
  await expect.element(notes).not.toBeInTheDocument()
  await vi.waitFor(() => expect(document.querySelector('img')?.naturalWidth).toBe(320))
  await expect.element(screen.getByRole('group', { name: labels.player })).toBeVisible()
})
