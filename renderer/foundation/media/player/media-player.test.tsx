/*
 * Drives the whole player with clicks and keys in a browser and looks at the media elements that
 * are really in the document. A helper component supplies the clip, labels and poster, so that a
 * test names just the props it is about. Since an element exists only from the first start on, an
 * empty list of media means that nothing is loaded. Starting takes time, which is why the tests
 * wait for a state and don't read it straight away.
 */
import type { ReactNode } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MediaPlayer, type MediaPlayerProps, mediaPlayerLabels } from '..'
import picture from '../../../control-gallery/harbour.svg'
import clip from '../../../control-gallery/harbour.webm'
import { I18nProvider, useI18n } from '../../texts/i18n'

// The clip's four seconds last forty, or it ends while a busy machine is still on its way to the next step.
document.addEventListener('play', ({ target }) => void ((target as HTMLMediaElement).playbackRate = 0.1), true)

/**
 * The labels come after the spread props, so a given name always wins. It lets a test tell two
 * players on one page apart.
 */
function Player(props: Partial<MediaPlayerProps> & { name?: string }) {
  const { t } = useI18n()
  const labels = mediaPlayerLabels(t, props.kind ?? 'video')
  return (
    <div className="h-48 w-80">
      <MediaPlayer
        kind="video"
        src={clip}
        poster={picture}
        posterAlt="Harbour"
        {...props}
        labels={{ ...labels, player: props.name ?? labels.player }}
      />
    </div>
  )
}

const show = (content: ReactNode) => render(content, { wrapper: I18nProvider })
const media = () => [...document.querySelectorAll('video, audio')] as HTMLMediaElement[]
/**
 * An element stops being paused as soon as play() is called, so a position above 0 is needed to
 * prove that it runs.
 */
const isPlaying = () => vi.waitFor(() => expect(media().some((each) => !each.paused && each.currentTime > 0)).toBe(true))

test('a video is loaded when it is first played, and its poster stays until the first frame', async () => {
  const screen = await show(<Player />)
  const poster = screen.getByAltText('Harbour')
  await expect.element(poster).toBeVisible()
  // The poster alone must not create an element, or the video would begin to load unasked.
  expect(media()).toHaveLength(0)
  // Nobody can see a frame of a video that hasn't got any yet.
  const frames = vi.spyOn(HTMLVideoElement.prototype, 'requestVideoFrameCallback').mockReturnValueOnce(0)
  await poster.click()
  await isPlaying()
  await expect.element(screen.getByRole('button', { name: 'Pause' })).toBeVisible()
  await expect.element(poster).toBeVisible()
  // The mocked call registered nothing with the browser, so its callback is run by hand as if the
  // first frame had come. Only now may the poster go.
  frames.mock.calls[0]?.[0](0, {} as VideoFrameCallbackMetadata)
  frames.mockRestore()
  await expect.element(poster).not.toBeInTheDocument()
})

test('at its end a video goes back to the poster, and plays again from the start', async () => {
  const screen = await show(<Player durationHint={4} />)
  // No element exists yet: the position is kept in the player's state and given to the element at
  // its creation. Without the duration hint the slider would be disabled.
  await screen.getByRole('slider', { name: 'Position' }).fill('3.6')
  const starts: number[] = []
  const noteStart = ({ target }: Event) => void starts.push((target as HTMLVideoElement).currentTime)
  // Media events don't bubble, so the document hears them only while capturing.
  document.addEventListener('playing', noteStart, { capture: true, once: true })
  await screen.getByRole('button', { name: 'Play' }).click()
  // Proves that the start used the chosen 3.6 and not 0, with some room for inexact seeking.
  await vi.waitFor(() => expect(starts[0]).toBeGreaterThan(3.5))
  await vi.waitFor(() => expect(media()).toHaveLength(0))
  await expect.element(screen.getByAltText('Harbour')).toBeVisible()
  await expect.element(screen.getByText('0:00 / 0:04')).toBeVisible()
  await screen.getByRole('button', { name: 'Play' }).click()
  await isPlaying()
  // A start from the old place would be at 3.6 or later, so anything below 3 shows that the end
  // reset the position.
  expect(media()[0]?.currentTime).toBeLessThan(3)
})

test('a pause keeps the place, even in a video that does not tell its length', async () => {
  // An infinite duration counts as unknown and is read as 0. Every position is at or past 0, so
  // the rewind at the end must not apply to such a video.
  const duration = vi.spyOn(HTMLMediaElement.prototype, 'duration', 'get').mockReturnValue(Number.POSITIVE_INFINITY)
  onTestFinished(() => duration.mockRestore())
  const screen = await show(<Player />)
  await screen.getByRole('button', { name: 'Play' }).click()
  await isPlaying()
  await screen.getByRole('button', { name: 'Pause' }).click()
  await expect.element(screen.getByRole('button', { name: 'Play' })).toBeVisible()
  const place = media()[0]?.currentTime
  const jump = vi.fn()
  // Setting currentTime fires this event, so even a jump that lands near the old place would be
  // noticed.
  media()[0]?.addEventListener('seeking', jump)
  await screen.getByRole('button', { name: 'Play' }).click()
  await vi.waitFor(() => expect(media()[0]?.currentTime).toBeGreaterThan(place!))
  expect(jump).not.toHaveBeenCalled()
})

test('media that could not be read is loaded anew with the next start', async () => {
  const screen = await show(<Player src="/not-there-yet.webm" />)
  const failures = vi.fn()
  document.addEventListener('error', failures, true)
  onTestFinished(() => document.removeEventListener('error', failures, true))
  // The second round matters most: it fails again only if the first failure removed the element
  // and the new start created another.
  for (const attempt of [1, 2]) {
    await screen.getByRole('button', { name: 'Play' }).click()
    await vi.waitFor(() => expect(failures).toHaveBeenCalledTimes(attempt))
    await vi.waitFor(() => expect(media()).toHaveLength(0))
    await expect.element(screen.getByAltText('Harbour')).toBeVisible()
  }
})

test('one player plays at a time', async () => {
  const screen = await show(
    <>
      <Player name="First" />
      <Player name="Second" kind="audio" />
    </>,
  )
  for (const name of ['First', 'Second']) {
    await screen.getByRole('group', { name }).getByRole('button', { name: 'Play' }).click()
    // The first player has to be running before the second starts, or there would be nothing to
    // pause.
    await vi.waitFor(() =>
      expect(screen.getByRole('group', { name }).element().querySelector<HTMLMediaElement>('video, audio')?.paused).toBe(false),
    )
  }
  // The elements come in document order, so the first entry belongs to First. One is a video and
  // the other a sound: the rule holds across both kinds.
  await vi.waitFor(() => expect(media().map(({ paused }) => paused)).toEqual([true, false]))
  await expect.element(screen.getByRole('group', { name: 'First' }).getByRole('button', { name: 'Play' })).toBeVisible()
})

// The added query makes a different source out of the same clip, so the change of src alone has to
// end the playback.
test.for([
  { name: 'another video', props: { src: `${clip}?other` } },
  { name: 'a player that may not play', props: { active: false } },
])('playing ends with $name', async ({ props }) => {
  const screen = await show(<Player />)
  await screen.getByAltText('Harbour').click()
  await isPlaying()
  await screen.rerender(<Player {...props} />)
  await expect.element(screen.getByAltText('Harbour')).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Play' })).toBeVisible()
  // The element must be gone, not merely paused.
  expect(media()).toHaveLength(0)
})

test('keys belong to the player, and those of a control to the control', async () => {
  const beneath = vi.fn()
  const screen = await show(
    <div onKeyDown={(event) => beneath(event.key)} onPointerDown={beneath} onClick={beneath} onDoubleClick={beneath}>
      <Player durationHint={4} allowFullscreen={false} />
    </div>,
  )
  const volume = screen.getByRole('slider', { name: 'Volume' })
  const player = screen.getByRole('group', { name: 'Video player' })
  player.element().focus()
  // On the player itself the volume falls by 0.05 from 1 to 0.95, and the position goes from 0 to
  // 5, cut to the length of 4.
  await userEvent.keyboard('{ArrowDown}{ArrowRight}')
  await expect.element(volume).toHaveValue('0.95')
  await expect.element(screen.getByText('0:04 / 0:04')).toBeVisible()
  expect(beneath).not.toHaveBeenCalled()

  volume.element().focus()
  // On the slider the browser's own step of 0.01 applies, giving 0.94; the player's step would
  // have given 0.9.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(volume).toHaveValue('0.94')
  screen.getByRole('button', { name: 'Play' }).element().focus()
  await userEvent.keyboard(' ')
  await isPlaying()
  // The keys pressed on the controls were left to bubble and have been recorded, so they are
  // cleared before the last check.
  beneath.mockClear()
  // Also moves the focus from the button to the player, which then receives Delete.
  await userEvent.dblClick(player)
  await userEvent.keyboard('{Delete}')
  // A press or click that got through would stand here as a further call.
  expect(beneath.mock.calls).toEqual([['Delete']])
})

test('a double-click fills the screen, or does what the caller wants', async () => {
  const open = vi.fn()
  const screen = await show(<Player onSurfaceDoubleClick={open} />)
  await userEvent.dblClick(screen.getByAltText('Harbour'))
  expect(open).toHaveBeenCalledOnce()
  // The caller's action replaces full screen and doesn't come on top of it.
  expect(document.fullscreenElement).toBeNull()
  await screen.rerender(<Player />)
  // Browsers grant full screen only after real user input, which a dispatched event would not be.
  await userEvent.dblClick(screen.getByRole('group', { name: 'Video player' }))
  await expect.element(screen.getByRole('button', { name: 'Exit full screen' })).toBeVisible()
  await screen.getByRole('button', { name: 'Exit full screen' }).click()
  await expect.element(screen.getByRole('button', { name: 'Full screen' })).toBeVisible()
})
