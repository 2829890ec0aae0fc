import { expect, onTestFinished, test, vi } from 'vitest'
import type { DraftAsset } from '#schema/records/draft-asset'
import { createTestEditor } from '../editor/test-editor'
import { worldAccessSlot } from '../features/workbench-slots'
import { projectDraftsOpen, worldDraftActions } from './world-draft-actions'

const TIME = '2026-01-01T00:00:00.000Z'
const box = { x: 0, y: 0, width: 569, height: 320, zIndex: 1, createdAt: TIME, updatedAt: TIME }
const image = (id: string, data: object) => ({ ...box, id, type: 'image-generation', title: id, data: { draftAssetId: id, ...data } })

test("drafts open in the project's own list, or in their world once that is bound", async () => {
  const openWorldAssets = vi.fn<() => void>()
  const access = { openWorldAssets, closeWorldAssets() {}, requestWorldSelect: async () => false }
  const editor = createTestEditor({}, {}, [{ fills: [worldAccessSlot.fill(() => access)] }])
  worldDraftActions(editor).openDraftAssets()
  expect(projectDraftsOpen.get(editor)).toBe(true)

  worldDraftActions(editor).openDraftAssets('world')
  expect(openWorldAssets).not.toHaveBeenCalled()
  editor.set({ project: { ...editor.get().project, activeWorldId: 'world' } })
  await expect.poll(() => openWorldAssets).toHaveBeenCalledOnce()
})

test("a node follows its draft into the world, and takes the draft's new name, as do the prompts that mention it", async () => {
  const localStore = { adoptProjectDraftAssets: async () => [{ id: 'a' }] }
  Object.defineProperty(window, 'tovan', { value: { localStore }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const mention = { id: 'image-node:a', label: 'a', source: 'image_node', windowId: 'a' }
  const mentioning = { draftAssetWorldId: 'other', prompt: 'As @a', promptMentionReferences: [mention] }
  const editor = createTestEditor({ windows: [image('a', { targetAsset: {} }), image('b', mentioning)] })
  await worldDraftActions(editor).bindWorldAndAdoptProjectDrafts('world')
  worldDraftActions(editor).renameDraftSourceNodeInCurrentDocument({ sourceNodeId: 'a' } as DraftAsset, 'Quay')
  expect(editor.documentRef.current.windows).toMatchObject([
    { title: 'Quay', data: { draftAssetWorldId: 'world', targetAsset: { name: 'Quay' } } },
    { title: 'b', data: { draftAssetWorldId: 'other', prompt: 'As @Quay' } },
  ])
})
