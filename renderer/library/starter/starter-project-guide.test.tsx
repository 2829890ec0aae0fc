/*
 * Checks which texts and buttons the guide shows for a given canvas. A helper builds a sample node
 * and a practice node, a test overrides fields of the latter, and what the guide derives from them
 * is read back from the page.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { StarterProjectGuide, type StarterProjectGuideProps } from './starter-project-guide'

const practice = { starterRole: 'practice', prompt: 'Rain', starterInitialPrompt: 'Rain', starterInitialBlobHash: 'shipped' }

/**
 * Each call starts again from `practice`, so changes of an earlier render don't carry over. `data`
 * is spread last and can even take the role away.
 */
function guide(data: object = {}, props: Partial<StarterProjectGuideProps> = {}) {
  const nodes = [
    { id: 'film', data: { starterRole: 'sample' } },
    { id: 'boat', data: { ...practice, ...data } },
  ]
  const windows = nodes as unknown as StarterProjectGuideProps['document']['windows']
  return <StarterProjectGuide document={{ windows }} onFocus={() => {}} {...props} />
}

test('the steps follow what the user has done, and shipped results are none of that', async () => {
  const onFocus = vi.fn()
  // The video is complete, but its hash equals the initial one, so the last step doesn't count as
  // done and the note on costs stays.
  const screen = await render(guide({ status: 'complete', videoBlobHash: 'shipped' }, { onFocus }), { wrapper: I18nProvider })
  await expect.element(screen.getByText('Only generating costs something.')).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Visit the World' })).toBeDisabled()
  await screen.getByRole('button', { name: 'Watch the example' }).click()
  await screen.getByRole('button', { name: 'Change the prompt' }).click()
  expect(onFocus.mock.calls).toEqual([['film'], ['boat']])

  await screen.rerender(guide({ prompt: 'Snow' }))
  await expect.element(screen.getByText('You have changed it.')).toBeVisible()
  // The prompt is back to 'Rain' here, so the edit hint goes, while the new hash 'mine' completes
  // the last step.
  await screen.rerender(guide({ status: 'complete', videoBlobHash: 'mine' }, { onOpenWorld: () => {} }))
  await expect.element(screen.getByText('You have changed it.')).not.toBeInTheDocument()
  await expect.element(screen.getByText('Your first clip is ready')).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Visit the World' })).toBeEnabled()

  await screen.getByRole('button', { name: 'Collapse' }).click()
  await screen.getByRole('button', { name: 'First steps Show' }).click()
  await expect.element(screen.getByText('Your first clip is ready')).toBeVisible()
})

test('other canvases have no guide', async () => {
  // Without the practice role one of the two required nodes is missing, so the progress is null.
  const screen = await render(guide({ starterRole: undefined }), { wrapper: I18nProvider })
  await expect.element(screen.getByRole('complementary')).not.toBeInTheDocument()
})
