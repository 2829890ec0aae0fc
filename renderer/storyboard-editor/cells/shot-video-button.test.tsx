import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { ShotVideoButton } from './shot-video-button'

const ignore = () => {}

test.each<{ name: string; video: VideoGenerationData | undefined; label: string }>([
  { name: 'without a node', video: undefined, label: 'Try shot' },
  { name: 'whose node is new', video: {}, label: 'Try shot' },
  { name: 'that failed', video: { status: 'failed' }, label: 'Try again' },
  { name: 'with a video', video: { status: 'complete', videoBlobHash: 'sha256:clip' }, label: 'Try again' },
])('a clip $name offers "$label"', async ({ video, label }) => {
  await render(
    <I18nProvider>
      <TooltipProvider>
        <ShotVideoButton
          {...{ video, submitting: false, disabled: false, ready: true, missingPictures: '', isOutdated: false, hasShotChanged: false }}
          price={undefined}
          {...{ onCreate: ignore, onFollowStoryboard: ignore, onUnavailable: ignore }}
        />
      </TooltipProvider>
    </I18nProvider>,
  )
  await expect.element(page.getByRole('button', { name: label })).toBeEnabled()
})

test('a clip that lacks pictures names whose', async () => {
  const onUnavailable = vi.fn<(reason: string) => void>()
  await render(
    <I18nProvider>
      <TooltipProvider>
        <ShotVideoButton
          {...{ video: undefined, submitting: false, disabled: false, ready: false, isOutdated: false, hasShotChanged: false }}
          {...{ missingPictures: 'Ann, Whistle', price: undefined, onCreate: ignore, onFollowStoryboard: ignore, onUnavailable }}
        />
      </TooltipProvider>
    </I18nProvider>,
  )
  await page.getByText('Try shot').click({ force: true })
  expect(onUnavailable).toHaveBeenCalledWith(expect.stringContaining('a picture of: Ann, Whistle'))
})
