import { expect, onTestFinished, test } from 'vitest'
import { emptyAssetForm } from '#interface-rules/world-assets/index'

test('what was typed and not saved is there again after a restart', async () => {
  const session = { key: 'visit', kind: 'character', id: 'ann', unsavedForm: { name: 'Ann', visualDescription: 'A grey braid' } }
  localStorage.setItem('tovan-studio-unsaved-asset-edits:v1', JSON.stringify([{ worldId: 'harbour', session }, 'damaged']))
  onTestFinished(() => localStorage.clear())
  // As a page that is loaded anew.
  const { findUnsavedEdit } = await import('./unsaved-edits')
  expect(findUnsavedEdit('harbour')).toEqual({ ...session, unsavedForm: { ...emptyAssetForm, ...session.unsavedForm } })
})
