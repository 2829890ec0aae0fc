/*
 * Checks that two prompt dialogs keep what the user has typed while the stored prompt changes
 * beneath them. A small host component holds the stored values, and open hands back a function
 * that replaces them, as if another device had saved. Each test first lets the field follow the
 * store, then types, stores something else and presses Escape.
 */
import { type ReactNode, useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { renderControl } from '../../generation-controls/test-controls'
import { PromptOptimizationReviewDialog } from './prompt-polish-dialogs'
import { VideoProviderPromptDialog } from './video-provider-prompt-dialog'

const ignore = () => {}

/** Answers a way to store something else beneath the open dialog. */
async function open<Stored>(first: Stored, dialog: (stored: Stored) => ReactNode) {
  // Does nothing until Host has rendered and put its state setter here.
  let store: (stored: Stored) => void = ignore
  function Host() {
    const [stored, setStored] = useState(first)
    store = setStored
    return dialog(stored)
  }
  await renderControl(<Host />)
  return (stored: Stored) => store(stored)
}

/** What was written isn't lost by a key that was meant for something else. */
async function keepThroughEscape() {
  // Escape with unsaved text has to raise a question, otherwise there is no 'Keep editing' button
  // to click.
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Keep editing' }).click()
}

test('a final prompt follows what others store until the user writes, and then stays as written', async () => {
  const saved: string[] = []
  const store = await open<{ nodePrompt: string; providerPromptOverride?: string }>(
    { nodePrompt: 'Rain', providerPromptOverride: 'Heavy rain' },
    (stored) => (
      <VideoProviderPromptDialog
        {...stored}
        promptForProvider={stored.nodePrompt}
        open
        generationDisabled
        credits={20}
        onOpenChange={ignore}
        onSaveOverride={(prompt) => saved.push(prompt)}
        onSaveOverrideAndGenerate={ignore}
        onUseAutomaticAndGenerate={ignore}
      />
    ),
  )
  const field = page.getByRole('textbox')
  await expect.element(field).toHaveValue('Heavy rain')
  await expect.element(page.getByRole('button', { name: /^Save and generate .*20$/ })).toBeVisible()
  // Nothing is typed yet, so the field takes over the new override.
  store({ nodePrompt: 'Rain', providerPromptOverride: 'Snow' })
  await expect.element(field).toHaveValue('Snow')
  await field.fill('Snow, at night')
  // This record has no override at all, and still the typed text must stay.
  store({ nodePrompt: 'Hail at noon' })
  // 'Hail at noon' has 12 characters, so the count shows that the new node prompt has arrived.
  await expect.element(page.getByText('Node’s prompt 12')).toBeVisible()
  await expect.element(field).toHaveValue('Snow, at night')
  // Focus would be lost if the change of stored values mounted the field anew.
  await expect.element(field).toHaveFocus()
  await keepThroughEscape()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  expect(saved).toEqual(['Snow, at night'])
})

test('a polished prompt that arrives takes the place of what was sent for it, and of nothing else that was written', async () => {
  const store = await open({ originalPrompt: 'Rain', optimizedPrompt: 'Soft rain' }, (stored) => (
    <PromptOptimizationReviewDialog
      {...stored}
      {...{ open: true, cloud: false, polishPricing: null, balanceCredits: null, polishing: false }}
      onOpenChange={ignore}
      onDiscard={ignore}
      onPolishAgain={ignore}
      onUse={ignore}
    />
  ))
  const field = page.getByRole('textbox').last()
  await field.fill('Soft rain on tin')
  // Nothing has been sent yet, so this result was not asked for here and must not replace the
  // typed text.
  store({ originalPrompt: 'Hail', optimizedPrompt: 'Hail falls' })
  await expect.element(page.getByRole('textbox').first()).toHaveValue('Hail')
  await keepThroughEscape()
  await expect.element(field).toHaveValue('Soft rain on tin')
  // Marks 'Soft rain on tin' as sent, which is what allows the next result to take its place.
  await page.getByRole('button', { name: 'Polish again' }).click()
  store({ originalPrompt: 'Hail', optimizedPrompt: 'Rain drums on tin' })
  await expect.element(field).toHaveValue('Rain drums on tin')
})
