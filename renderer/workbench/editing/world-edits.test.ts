import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { isGeneratedScript } from '#schema/production/generated-script'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { queryClient } from '../../library/query-cache'
import {
  createStoredCharacter,
  createStoredWorld,
  deleteStoredWorldAssets,
  getStoredWorld,
  updateStoredCharacter,
} from '../../library/worlds/stored-worlds'
import { refreshCanonicalWorld } from '../../library/worlds/world-cache'
import { createTestEditor } from '../editor/test-editor'
import { createDeletionStep, editWorld, isEditingWorld } from './world-edits'

const FORMER = 'Mara steps out of the Fog.'

async function openCanvas() {
  const { id: worldId } = await createStoredWorld({ name: crypto.randomUUID() })
  const { id: entityId } = await createStoredCharacter(worldId, { name: 'Mara', dna: { visualDescription: 'A grey braid' } })
  const mara = createSampleAsset({ id: 'mara', name: 'Mara', promotedWorldId: worldId, promotedEntityId: entityId })
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: FORMER })], { characters: [mara] })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'script', type: 'script', data: { script } })] })
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  type Change = Parameters<typeof updateStoredCharacter>[1]
  return {
    ...{ editor, worldId, entityId },
    edit: (change: Change, options?: Parameters<typeof editWorld>[3]) =>
      editWorld(editor, { worldId, kind: 'character', id: entityId }, () => updateStoredCharacter(entityId, change), options),
    editElsewhere: async (change: Change) => {
      await updateStoredCharacter(entityId, change)
      await refreshCanonicalWorld(queryClient, worldId)
    },
    read: async () => {
      const { name, dna } = (await getStoredWorld(worldId))!.characters[0]!
      const { script: shown } = editor.documentRef.current.windows[0]!.data
      return [name, dna.visualDescription, isGeneratedScript(shown) && shown.shots[0]!.visualDescription]
    },
  }
}

test('a new name that is also a word of the story goes back without taking that word along', async () => {
  const { editor, edit, read } = await openCanvas()
  await edit({ name: 'Fog' })
  const renamed = await read()
  expect(renamed).toEqual(['Fog', 'A grey braid', 'Fog steps out of the Fog.'])
  editor.undo()
  await expect.poll(read).toEqual(['Mara', 'A grey braid', FORMER])
  editor.redo()
  await expect.poll(read).toEqual(renamed)
})

test('undo leaves what somebody else has written in the World since, and is not spent on what nobody sees or of which nothing is left', async () => {
  const { editor, edit, editElsewhere, read } = await openCanvas()
  await edit({ dna: { visualDescription: 'A short braid' } })
  await edit({ dna: { visualDescription: 'A short braid', profile: 'A keeper' } })
  await edit({ dna: { visualDescription: 'A short braid', profile: 'A keeper', sourcePrompt: 'A short braid' } })
  await edit({ name: 'Mara' })
  expect(editor.get().historyState.undoCount).toBe(2)
  await editElsewhere({ name: 'Nora', dna: { visualDescription: 'A short braid', profile: 'A smuggler', sourcePrompt: 'A short braid' } })
  editor.undo()
  await expect.poll(read).toEqual(['Nora', 'A grey braid', FORMER])
  expect(editor.get().historyState.undoCount).toBe(0)
})

test('what the canvas notes of an edit goes back with it, and stays where nothing of the edit can be undone', async () => {
  const { editor, edit } = await openCanvas()
  const note = (title: string) => ({
    follow: (document: CanvasDocument) => ({ ...document, windows: document.windows.map((window) => ({ ...window, title })) }),
  })
  const readTitle = () => editor.documentRef.current.windows[0]!.title
  await edit({}, note('Noted'))
  await edit({ name: 'Nora' }, note('Noted with a name'))
  expect([readTitle(), editor.get().historyState.undoCount]).toEqual(['Noted with a name', 1])
  editor.undo()
  expect(readTitle()).toBe('Noted')
  await expect(edit({ name: '' }, note('Refused'))).rejects.toThrow()
  expect(readTitle()).toBe('Noted')
})

test('a deletion is undone and done again, but not where the asset is there again already', async () => {
  const { editor, worldId, entityId } = await openCanvas()
  const countCharacters = async () => (await getStoredWorld(worldId))!.characters.length
  const deleted = await deleteStoredWorldAssets({ worldId, assets: [{ kind: 'character', entityId }] })
  const outside = createDeletionStep(editor.get().t, deleted)
  editor.saveDocument(editor.documentRef.current, recordedCanvasHistoryCommit('world.edit', { outside }))
  editor.undo()
  await expect.poll(countCharacters).toBe(1)
  await expect.poll(isEditingWorld).toBe(false)
  editor.redo()
  await expect.poll(countCharacters).toBe(0)
  await expect.poll(isEditingWorld).toBe(false)
  editor.undo()
  await expect.poll(countCharacters).toBe(1)
  await expect.poll(isEditingWorld).toBe(false)
  expect([outside.undo(), outside.redo()]).toEqual([false, true])
})
