/*
 * Renders the whole gallery and lets axe look for accessibility violations in it.
 */
import axe from 'axe-core'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { ControlsPage } from './controls-page'

/** Colours that are still changing are none to judge. */
const rest = () =>
  expect
    .poll(() => document.getAnimations().filter((animation) => animation.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY))
    .toEqual([])

test('every control in every state is accessible', async () => {
  const screen = await render(<ControlsPage />)
  // The dialog has to be open, or axe would run without its content.
  await expect.element(screen.getByRole('dialog', { name: '林月' })).toBeVisible()
  await rest()
  const { violations } = await axe.run(document.body, { resultTypes: ['violations'], rules: { region: { enabled: false } } })
  // One line per failing element, so that a failed run names the rule, the markup and the reason.
  expect(violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 160)} ${node.failureSummary}`))).toEqual([])
})
