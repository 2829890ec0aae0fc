/*
 * Checks workspace parts in a browser where they depend on their surroundings: a header that
 * closes the dialog it stands in, and an inspector whose width follows its layout and its panel.
 * The `inspector` helper supplies complete props, so each rerender states only what differs.
 */
import { Globe } from 'lucide-react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { Dialog, FullscreenDialogContent, DialogTitle } from '../overlays'
import { renderSurfaces } from '../overlays/test-surfaces'
import { InspectorDrawer, type InspectorDrawerProps, WorkspaceHeaderBar, WorkspaceHeaderIdentity } from '.'

test("a header's close button closes the dialog around it", async () => {
  const screen = await renderSurfaces(
    <Dialog defaultOpen>
      <FullscreenDialogContent aria-describedby={undefined}>
        <DialogTitle className="sr-only">World</DialogTitle>
        <WorkspaceHeaderBar leading={<WorkspaceHeaderIdentity icon={Globe} title="World" />} backLabel="Back" closeLabel="Close" />
      </FullscreenDialogContent>
    </Dialog>,
  )
  // backLabel alone gives no back button, as that one needs onClose too.
  await expect.element(screen.getByRole('button', { name: 'Back' })).not.toBeInTheDocument()
  await screen.getByRole('button', { name: 'Close' }).click()
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
})

const inspector = (props: Partial<InspectorDrawerProps>) => (
  <InspectorDrawer
    open
    title="Lin Yue"
    description="Edit this character"
    closeLabel="Close"
    image={<p>Picture</p>}
    fields={<p>Fields</p>}
    leadingPanel={<button type="button">Version 1</button>}
    onOpenChange={() => {}}
    {...props}
  />
)

test('the panel of an inspector widens it, and nobody meets the panel while it is closed', async () => {
  // Wide enough for the columns to stand side by side.
  await page.viewport(1600, 900)
  const screen = await renderSurfaces(inspector({ layout: 'media-details' }))
  const width = () => screen.getByRole('dialog').element().getBoundingClientRect().width
  const version = screen.getByRole('button', { name: 'Version 1' })
  await expect.element(version).toBeVisible()
  const before = width()
  await screen.rerender(inspector({ layout: 'media-details', leadingPanelOpen: false }))
  // Polls because the width may take a while to settle. With 0 digits, toBeCloseTo accepts less
  // than half a pixel of difference from 160 pixels narrower.
  await expect.poll(width).toBeCloseTo(before - 160, 0)
  await expect.element(version).not.toBeInTheDocument()
  // leadingPanelOpen is unset again and so counts as open, yet the stacked layout renders no
  // panel.
  await screen.rerender(inspector({ layout: 'stacked' }))
  await expect.element(version).not.toBeInTheDocument()
  await expect.poll(width).toBe(576)
})
