/*
 * Renders the toolbar in a browser and checks which calls its owner receives, and in what order.
 * `TestToolbar` plays the owner: it keeps only the picker's open state, fixes the other props, and
 * turns callbacks into names for a single `onChange`. A test either collects these names as a log
 * or replaces one prop, which works because a test's own props are spread last.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { WorkbenchToolbar, type WorkbenchToolbarProps } from './workbench-toolbar'

/**
 * The tests find the bar's own buttons by these words. "Upload files" and "Cancel" are not among
 * them, as they belong to the content of the panels.
 */
const labels = {
  openTools: 'Add',
  toolToggle: 'Tool',
  selectTool: 'Select',
  panTool: 'Move',
  undo: 'Undo',
  redo: 'Redo',
  smartArrange: 'Arrange',
  shortcuts: 'Shortcuts',
  shortcutAlternative: 'or',
}

type Toolbar = Partial<WorkbenchToolbarProps<{ type: string; title: string }>>

function TestToolbar({ onChange, ...props }: Toolbar & { onChange?: (name: string) => void }) {
  const [isPicking, setPicking] = useState(false)
  // Drops the arguments of the callback, so the log holds names only: `shortcuts` stands for
  // opening and closing alike.
  const report = (name: string) => () => onChange?.(name)
  return (
    <WorkbenchToolbar
      modules={[{ type: 'script', title: 'Production' }]}
      modulePickerOpen={isPicking}
      onModulePickerOpenChange={(open) => {
        // The picker is controlled, so without this it would stay shut and the test could not
        // reach the upload button.
        setPicking(open)
        onChange?.(open ? 'open picker' : 'close picker')
      }}
      toolMode="select"
      onToolModeChange={(mode) => onChange?.(mode)}
      shortcutsOpen={false}
      onShortcutsOpenChange={report('shortcuts')}
      onCreateModule={report('create')}
      onUpload={report('upload')}
      onPaste={report('paste')}
      canUndo
      canRedo={false}
      onUndo={report('undo')}
      onRedo={report('redo')}
      canSmartArrange
      smartArrangeOpen={false}
      smartArrangeNodeCount={12}
      onSmartArrange={report('ask to arrange')}
      onSmartArrangeOpenChange={report('close arrange')}
      onSmartArrangeConfirm={report('arrange')}
      labels={labels}
      {...props}
    />
  )
}

const wrapper = ({ children }: { children: React.ReactNode }) => (
  <I18nProvider>
    <TooltipProvider>{children}</TooltipProvider>
  </I18nProvider>
)

test('the picker closes before files are chosen', async () => {
  const calls: string[] = []
  const screen = await render(<TestToolbar onChange={(name) => calls.push(name)} />, { wrapper })
  await userEvent.click(screen.getByRole('button', { name: 'Add' }))
  await userEvent.click(screen.getByRole('button', { name: 'Upload files' }))
  expect(calls).toEqual(['open picker', 'close picker', 'upload'])
})

test('the tool that is on already can be chosen again, by pointer and by keyboard', async () => {
  const choose = vi.fn()
  const screen = await render(<TestToolbar onToolModeChange={choose} />, { wrapper })
  await userEvent.click(screen.getByRole('radio', { name: 'Select' }))
  // The bar is already in `select` mode, so this click changes nothing and still has to be
  // reported.
  expect(choose.mock.calls).toEqual([['select']])
  // The `>` holds the key down until `{/ArrowRight}`, so `pan` has to come from the press and not
  // from the release.
  await userEvent.keyboard('{ArrowRight>}')
  await vi.waitFor(() => expect(choose.mock.calls).toEqual([['select'], ['pan']]))
  await userEvent.keyboard('{/ArrowRight}')
})

test('arranging asks the owner, who shows the confirmation', async () => {
  const calls: string[] = []
  // A function, so that a rerender can change the one prop while both renders write to the same
  // log.
  const toolbar = (smartArrangeOpen: boolean) => <TestToolbar smartArrangeOpen={smartArrangeOpen} onChange={(name) => calls.push(name)} />
  const screen = await render(toolbar(false), { wrapper })
  await userEvent.click(screen.getByRole('button', { name: 'Arrange' }))
  expect(calls).toEqual(['ask to arrange'])
  // The owner has not set `smartArrangeOpen` yet, so the click alone must show no dialog.
  expect(screen.getByRole('dialog').elements()).toEqual([])
  await screen.rerender(toolbar(true))
  await expect.element(screen.getByRole('dialog')).toHaveTextContent('Nodes that move: 12.')
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(calls).toEqual(['ask to arrange', 'close arrange'])
})
