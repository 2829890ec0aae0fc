/*
 * Checks in a browser page how a generation is cancelled, how an image reports its state, and
 * which errors count as missing credits. The controls are mounted through renderControl, which
 * sets English, so the expectations can match English wording. The cancelling test holds the
 * promises itself and settles them by hand, which lets it act while a cancellation is still under
 * way.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createAssetMaterializationRetryPatch } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { GenerationCancelButton, ImageGenerationTaskMedia, isInsufficientCreditsError } from '..'
import { renderControl } from '../test-controls'

test('cancelling asks first, runs once, survives a failure and never reaches the node', async () => {
  // Each call of onCancel leaves its resolve and reject here, so the length of the list is the
  // number of cancellations begun.
  const attempts: { resolve: (value: void) => void; reject: (cause: Error) => void }[] = []
  const onCancel = () => new Promise<void>((resolve, reject) => attempts.push({ resolve, reject }))
  const onNode = vi.fn()
  await renderControl(
    <div onPointerDown={onNode} onClick={onNode} onDoubleClick={onNode} onKeyDown={onNode}>
      <GenerationCancelButton textOnly beforeSubmission refundableCredits={12} onCancel={onCancel} />
    </div>,
  )
  const dialog = page.getByRole('alertdialog')
  const confirm = dialog.getByRole('button', { name: 'Cancel generation' })
  // The surrounding div listens for double clicks too, so the second click also tests that nothing
  // gets through to the node.
  await page.getByRole('button', { name: 'Cancel' }).dblClick()
  await expect.element(dialog).toHaveTextContent('12 credits')
  await userEvent.keyboard('{Delete}')
  // The first click starts an attempt that stays pending, so the second must not start another.
  await confirm.dblClick()
  // Escape during a pending attempt must leave the dialog open, since the confirm button is used
  // again below.
  await userEvent.keyboard('{Escape}')
  expect(attempts).toHaveLength(1)
  // After the rejection the same button has to work again, and it yields attempts[1].
  attempts[0]?.reject(new Error('offline'))
  await confirm.click()
  attempts[1]?.resolve()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(onNode).not.toHaveBeenCalled()
})

test('a run that the provider has promises no refund', async () => {
  // The mode 'none' has to win over both beforeSubmission and the 12 refundable credits.
  await renderControl(<GenerationCancelButton beforeSubmission cancellationMode="none" refundableCredits={12} onCancel={async () => {}} />)
  await page.getByRole('button', { name: 'Stop waiting' }).click()
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('nothing is refunded')
})

/**
 * A finished picture that has its hash but could not be stored.
 */
const unsaved = { status: 'complete', imageBlobHash: `sha256:${'a'.repeat(64)}`, assetStoreError: 'locked', worldAssetBinding: {} } as const
/**
 * 125 seconds ago, just past two full minutes.
 */
const twoMinutesAgo = new Date(Date.now() - 125_000).toISOString()

// The pattern for the repeated save excludes '·', the sign before the elapsed time, so that state
// must show no time.
test.each<{ name: string; data: ImageGenerationData; role: string; text: RegExp }>([
  {
    name: 'a run',
    data: { status: 'generating', generationStage: 'polling', queuedAt: twoMinutesAgo },
    role: 'status',
    text: /Generating image · \d+ min/,
  },
  {
    name: 'a repeated save',
    data: { ...unsaved, ...createAssetMaterializationRetryPatch(unsaved) },
    role: 'status',
    text: /^Saving[^·]*$/,
  },
  { name: 'a failure', data: { status: 'failed', generationErrorCode: 'INSUFFICIENT_CREDITS' }, role: 'alert', text: /credits/i },
])('an image tells of $name', async ({ data, role, text }) => {
  await renderControl(<ImageGenerationTaskMedia data={data} alt="Rain" />)
  await expect.element(page.getByRole(role)).toHaveTextContent(text)
})

test('missing credits are told from other failures', () => {
  // The last entry makes sure that 402 is matched as a whole number and not as the start of 4020.
  const errors = [new Error('[PAYMENT_REQUIRED] no'), { status: 402 }, 'http 402', 'HTTP 4020']
  expect(errors.map(isInsufficientCreditsError)).toEqual([true, true, true, false])
})
