import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DraftAsset } from '#schema/records/draft-asset'
import { ProjectDraftAssetsDialog } from '../../library/projects/project-draft-assets-dialog'
import { button, renderInProgram } from '../test-world'
import { DraftAssetsPanel } from './draft-assets-panel'

test("a project's draft can't be promoted without a world, and a failed renaming is told", async () => {
  const draft = { id: 'draft', label: 'Quay', blobHash: `sha256:${'a'.repeat(64)}`, generationSource: {} } as DraftAsset
  const updateDraftAsset = () => Promise.reject(new Error('Refused'))
  const onRenameSourceNode = vi.fn(async () => {})
  await renderInProgram(
    <ProjectDraftAssetsDialog open projectId="project" DraftList={DraftAssetsPanel} onOpenChange={() => {}} {...{ onRenameSourceNode }} />,
    { store: { listDraftAssets: async () => [draft], updateDraftAsset } },
  )
  await page.getByText('Quay').hover()
  expect(button('Make asset').query()).toBeNull()
  await page.getByRole('button', { name: /^Rename/ }).click()
  await page.getByRole('textbox').fill('Pier')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('That did not work. Try again.')).toBeVisible()
  expect(onRenameSourceNode).not.toHaveBeenCalled()
})
