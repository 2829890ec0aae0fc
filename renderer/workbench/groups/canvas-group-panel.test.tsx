/*
 * Renders the panel in a browser and checks which buttons are offered, in order, for several kinds
 * of selection, and what the menus report. `show` feeds the panel's required callbacks into one
 * mock, so a test can compare the whole list of calls and notices an unwanted one as well as a
 * missing one.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { CanvasGroupPanel, type CanvasGroupPanelProps } from './canvas-group-panel'

/**
 * The given props are spread last and so replace the defaults, which describe a loose selection of
 * two nodes that can be arranged. Callbacks with an argument report that argument, the others a
 * word of their own.
 */
async function show(props: Partial<CanvasGroupPanelProps>) {
  const report = vi.fn()
  const screen = await render(
    <I18nProvider>
      <TooltipProvider delayDuration={0}>
        <div style={{ padding: 200 }}>
          <CanvasGroupPanel
            grouped={false}
            arrangeable
            packageItemCount={0}
            packageDownloading={false}
            smartArrangeOpen={false}
            smartArrangeNodeCount={2}
            onBackgroundColorChange={report}
            onSmartArrange={() => report('ask')}
            onSmartArrangeOpenChange={report}
            onSmartArrangeConfirm={() => report('tidy up')}
            onArrange={report}
            onPackageDownload={() => report('download')}
            onGroup={() => report('group')}
            onUngroup={() => report('ungroup')}
            onDelete={() => report('delete')}
            {...props}
          />
        </div>
      </TooltipProvider>
    </I18nProvider>,
  )
  const names = () => [...document.querySelectorAll('[role=toolbar] button')].map((button) => button.getAttribute('aria-label'))
  return { screen, report, names }
}

/**
 * Not fed into the mock. It is also given for a loose selection, to show that the handler alone
 * does not bring up the composition button.
 */
const film = { onCreateComposition: () => {} }

test.each<{ name: string; props: Partial<CanvasGroupPanelProps>; names: string[]; hint: string }>([
  {
    name: 'a selection',
    props: film,
    names: ['Group', 'Arrange', 'Tidy up', 'Download media', 'Delete the selection'],
    hint: 'Group the nodes to download their media',
  },
  {
    name: 'a group and a node beside it',
    props: { smartArrangeNodeCount: 1 },
    names: ['Group', 'Arrange', 'Download media', 'Delete the selection'],
    hint: 'Group the nodes to download their media',
  },
  {
    name: 'a group without media',
    props: { grouped: true },
    names: ['Ungroup', 'Group colour', 'Arrange', 'Download media', 'Delete the group and its nodes'],
    hint: 'There are no images or videos in this group',
  },
  {
    name: 'a group of videos',
    props: { ...film, grouped: true, arrangeable: false, packageItemCount: 3 },
    names: ['Ungroup', 'Group colour', 'Download media (3)', 'Make a composition', 'Delete the group and its nodes'],
    hint: 'Download media (3)',
  },
])('what is offered for $name', async ({ props, names, hint }) => {
  const panel = await show(props)
  expect(panel.names()).toEqual(names)
  const download = panel.screen.getByRole('button', { name: /Download/ })
  await userEvent.hover(download)
  await expect.element(panel.screen.getByRole('tooltip', { name: hint })).toBeInTheDocument()
  // `force` is needed because the button may be marked `aria-disabled`, and the click would
  // otherwise wait for it to become enabled.
  await userEvent.click(download, { force: true })
  // Only the last case has a count, 3, and expects one download; in the others the click must
  // report nothing.
  expect(panel.report.mock.calls).toEqual(props.packageItemCount ? [['download']] : [])
})

test('colours and arrangements are chosen from their menus', async () => {
  const { screen, report } = await show({ grouped: true })
  await userEvent.click(screen.getByRole('button', { name: 'Group colour' }))
  // No colour was given, so the fallback is the one checked.
  await expect.element(screen.getByRole('radio', { name: 'Grey' })).toBeChecked()
  // It would lie over the panel.
  expect(screen.getByRole('tooltip').elements()).toEqual([])
  await userEvent.click(screen.getByRole('radio', { name: 'Blue' }))
  // Waits until the popover is gone before the next button is clicked.
  await expect.element(screen.getByRole('radiogroup')).not.toBeInTheDocument()
  await userEvent.click(screen.getByRole('button', { name: 'Arrange' }))
  await userEvent.click(screen.getByRole('menuitem', { name: 'In a column' }))
  // Opening the menus reports nothing, so the two choices are the only calls.
  expect(report.mock.calls).toEqual([['blue'], ['vertical']])
})
