/*
 * Checks in a real browser that a card's gestures don't leak into one another, and that the
 * deletion dialog enables its button only in the right states. Both tests render the components
 * with mock handlers and find controls by role and name.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { renderControl } from '../../generation-controls/test-controls'
import { AssetBatchDeleteDialog, AssetCollectionSection } from '..'

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a card takes only the presses and keys that are its own', async () => {
  // The double click must select once although it sends two clicks, and the space bar then toggles
  // because the picture has the focus. The space typed in " Lee" must not toggle again.
  const heard = { onSelect: vi.fn(), onDoubleClick: vi.fn(), onToggle: vi.fn(), onReference: vi.fn(), onRenameTitle: vi.fn(async () => {}) }
  await renderControl(<AssetCollectionSection title="Characters" items={[{ id: 'ann', title: 'Ann', ...heard }]} />)
  await button('Ann').dblClick({ position: { x: 60, y: 40 } })
  await userEvent.keyboard(' ')
  await button('Add to canvas').click()
  await button('Rename').click()
  await page.getByRole('textbox').fill('Ann')
  await userEvent.keyboard('{End} Lee{Enter}')
  // Once means both that the gesture arrived and that no other gesture set it off too.
  for (const handler of Object.values(heard)) expect(handler).toHaveBeenCalledOnce()
})

const unused = { projectCount: 0, referenceCount: 0, referencedAssetCount: 0 }

test.each([
  { name: 'assets before their audit', state: { worldAssetCount: 2 }, enabled: false },
  { name: 'assets whose audit failed', state: { worldAssetCount: 2, audit: unused, auditError: true }, enabled: false },
  { name: 'assets after their audit', state: { worldAssetCount: 2, audit: unused }, enabled: true },
  { name: 'drafts without an audit', state: { worldAssetCount: 0, draftCount: 1 }, enabled: true },
  { name: 'nothing', state: { worldAssetCount: 0, audit: unused }, enabled: false },
])('$name can be deleted: $enabled', async ({ state, enabled }) => {
  // The state is spread last, so that a case's own audit replaces the null default.
  await renderControl(
    <AssetBatchDeleteDialog
      open
      audit={null}
      auditLoading={false}
      deleteLoading={false}
      onOpenChange={vi.fn()}
      onConfirm={vi.fn()}
      {...state}
    />,
  )
  await expect
    .poll(() =>
      page
        .getByRole('button', { name: /^Delete/ })
        .element()
        .matches(':enabled'),
    )
    .toBe(enabled)
})
