import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ReferencePolicy } from '#schema/production/reference-policy'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import { findWorldStylePreset, libraryWorldStylePresets, worldStylePresets } from '#schema/production/styles/world-style-catalogue'
import { Drawer, DrawerContent, DrawerTitle, TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { storeLocale } from '../../foundation/texts/locale'
import { findText } from '../../foundation/texts/messages'
import { PromptStylePicker, updatePolicyStyle, worldStylePresetDescription, worldStyleProfileDisplayName } from '..'
import { chosenStyleValue, type StyleSources } from './style-choice'

const t = (key: string) => findText(key)?.en ?? key

function profile(id: string, preset: string, changes: Partial<WorldStyleProfile> = {}): WorldStyleProfile {
  const { stylePrompt = '', negativePrompt } = findWorldStylePreset(preset) ?? {}
  return { id, name: id, preset, stylePrompt, negativePrompt, styleRefBlobs: [], ...changes }
}

const world = { isWorldBound: true, profiles: [profile('ink', 'guofeng_ink'), profile('noir', 'noir_suspense')], defaultProfileId: 'noir' }

test('every preset is described', () => {
  expect([...worldStylePresets, ...libraryWorldStylePresets].filter((preset) => !worldStylePresetDescription(preset, t))).toEqual([])
})

test.each([
  { stored: profile('My own name', 'guofeng_ink'), shown: 'Guofeng Ink' },
  { stored: profile('My own name', 'guofeng_ink', { stylePrompt: 'edited' }), shown: 'My own name' },
  { stored: profile('切り絵', 'lib_paper_cut'), shown: 'Paper Cut' },
])('$stored.name is shown as $shown', ({ stored, shown }) => expect(worldStyleProfileDisplayName(stored, t)).toBe(shown))

test.each<{ sources: Partial<StyleSources>; value: string }>([
  { sources: { policy: { styleProfileId: 'noir' } }, value: 'style:inherit-world' },
  { sources: { policy: { styleProfileId: 'ink' } }, value: 'style:world-profile:ink' },
  { sources: { policy: { styleOverride: { stylePrompt: 'mine' } } }, value: 'style:custom-override' },
  { sources: { policy: updatePolicyStyle(undefined, 'style:no-preset') }, value: 'style:no-preset' },
  { sources: { isWorldBound: false }, value: 'style:no-preset' },
])('$sources chooses $value', ({ sources, value }) => expect(chosenStyleValue({ ...world, policy: undefined, ...sources })).toBe(value))

test('inside a drawer a preset is found and chosen, and Escape closes one thing at a time', async () => {
  storeLocale('en')
  await page.viewport(1200, 800)
  const onOpenChange = vi.fn()
  const characterRefs = [{ id: 'ann' }]
  let stored: ReferencePolicy = { characterRefs, propRefs: [], styleProfileId: 'ink' }
  function Host() {
    const [policy, setPolicy] = useState(stored)
    return (
      <PromptStylePicker {...world} policy={policy} onValueChange={(value) => setPolicy((stored = updatePolicyStyle(policy, value)))} />
    )
  }
  await render(
    <I18nProvider>
      <TooltipProvider>
        <Drawer open onOpenChange={onOpenChange}>
          <DrawerContent closeLabel="Close" aria-describedby={undefined}>
            <DrawerTitle>Ann</DrawerTitle>
            <Host />
          </DrawerContent>
        </Drawer>
      </TooltipProvider>
    </I18nProvider>,
  )
  const panel = page.getByRole('dialog', { name: /^Style/ })
  await page.getByRole('button', { name: 'Style · Guofeng Ink' }).click()
  await panel.getByRole('radio', { name: 'Art' }).click()
  await panel.getByRole('textbox').fill('clay')
  await panel.getByRole('button', { name: /Clay Stop Motion/ }).click()
  expect(stored).toEqual({ characterRefs, propRefs: [], styleOverride: expect.objectContaining({ preset: 'clay_stop_motion' }) })

  await page.getByRole('button', { name: 'Style · Clay Stop Motion' }).click()
  await panel.getByRole('button', { name: 'Expand' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).toHaveAttribute('data-expanded', 'false')
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  expect(onOpenChange).not.toHaveBeenCalled()
})
