import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'
import type { CloudImageModel } from '#schema/generation/cloud-account'
import { assetFormDirty, assetFormFromCard, emptyAssetForm } from '#interface-rules/world-assets/index'
import { sampleCard, sampleHash } from '#schema/canvas/world-assets/sample-world'
import { cloudGenerationAccountQueryKey } from '../generation-controls'
import { renderControl } from '../generation-controls/test-controls'
import { queryClient } from '../library/query-cache'
import { AssetWorkspaceEditorDrawer, type AssetWorkspaceEditorDrawerProps, useAssetWorkspaceForm } from '.'

type Changes = Partial<AssetWorkspaceEditorDrawerProps>

const asset = sampleCard()
const stored = assetFormFromCard(asset)
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name })

async function openEditor(initial: Changes = {}) {
  const host = {
    onOpenChange: vi.fn(),
    onCloseRequestCanceled: vi.fn(),
    onNameErrorChange: vi.fn(),
    onUploadImage: vi.fn(),
    onGenerationModeChange: vi.fn(),
    onImageResolutionChange: vi.fn(),
    onUploadGenerationReference: vi.fn(),
    onRemoveGenerationReference: vi.fn(),
    onDelete: vi.fn(),
    onSave: vi.fn(async () => true),
    onGenerateImage: vi.fn(async () => true),
  }
  let change: (changes: Changes) => void = () => {}
  function Host() {
    const { form, setForm } = useAssetWorkspaceForm('character:ann', stored)
    const [changes, setChanges] = useState(initial)
    change = setChanges
    const idle = {
      nameError: false,
      uploadLoading: false,
      generateLoading: false,
      referenceUploadLoading: false,
      deleteLoading: false,
      actionBusy: false,
    }
    return (
      <AssetWorkspaceEditorDrawer
        {...{ ...host, ...idle, asset, form }}
        open
        isCreateMode={false}
        worldId="world"
        kind="character"
        onFormChange={setForm}
        hasUnsavedChanges={assetFormDirty(form, stored)}
        previewImageUrl={null}
        previewImageBlobHash={sampleHash('a')}
        promptPreview="Composed prompt"
        generationMode="local_byok"
        imageResolution="2K"
        {...changes}
      />
    )
  }
  await renderControl(<Host />)
  return { ...host, change: (changes: Changes) => change(changes) }
}

test('a field follows the store until it is edited, and all start anew with another asset', async () => {
  const named = (name: string) => ({ ...emptyAssetForm, name })
  const { result, rerender, act } = await renderHook((props) => useAssetWorkspaceForm(props!.key, props!.form), {
    initialProps: { key: 'a', form: named('Ann') },
  })
  await rerender({ key: 'a', form: named('Anna') })
  await act(() => result.current.setForm((form) => ({ ...form, description: 'typed' })))
  await rerender({ key: 'a', form: { ...named('Annie'), description: 'stored' } })
  expect(result.current.form).toMatchObject({ name: 'Annie', description: 'typed' })
  for (const description of ['typed', 'stored later']) await rerender({ key: 'a', form: { ...named('Annie'), description } })
  expect(result.current.form).toMatchObject({ description: 'stored later' })
  await rerender({ key: 'b', form: named('Bo') })
  await rerender({ key: 'a', form: named('Annie') })
  expect(result.current.form).toEqual(named('Annie'))
})

test('an emptied prompt is still an override: it locks the description and generates nothing', async () => {
  await openEditor()
  await field('Final prompt').clear()
  await expect.element(field('Appearance')).toBeDisabled()
  await expect.element(button('Generate image')).toBeDisabled()
  await button('Cancel changes').click()
  await expect.element(field('Final prompt')).toHaveValue('Composed prompt')
  await expect.element(field('Appearance')).toBeEnabled()
})

test('a refinement that was sent is not unsaved, and the next one is for the image that it made', async () => {
  const host = await openEditor()
  await button('Refine image').click()
  await userEvent.keyboard('Red coat ')
  await button('Refine image').click()
  expect(host.onGenerateImage).toHaveBeenLastCalledWith(null, { baseBlobHash: sampleHash('a'), instruction: 'Red coat' }, undefined)
  await expect.poll(() => dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(true)

  host.change({ previewImageBlobHash: sampleHash('b') })
  await expect.element(field('What should change')).toHaveValue('')
  await field('What should change').fill('A hat')
  await button('Refine image').click()
  expect(host.onGenerateImage).toHaveBeenLastCalledWith(null, { baseBlobHash: sampleHash('b'), instruction: 'A hat' }, undefined)
})

test('closing the editor or the window with an edit asks first, and a taken name is not saved', async () => {
  const host = await openEditor({ validateName: (name) => name !== 'Bo' })
  await field('Name').fill('Bo')
  await button('Close').click()
  await button('Save and close').click()
  expect(host.onNameErrorChange).toHaveBeenLastCalledWith(true)
  await button('Keep editing').click()
  expect(host.onCloseRequestCanceled).toHaveBeenCalledOnce()
  expect(host.onSave).not.toHaveBeenCalled()
  expect(host.onOpenChange).not.toHaveBeenCalled()

  await field('Name').fill('Anna')
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  await button('Save and close').click()
  await expect.poll(() => host.onOpenChange).toHaveBeenCalledWith(false)
  expect(host.onSave).toHaveBeenCalledOnce()
})

test("the cloud's price is that of a resolution which the model has, and must be covered", async () => {
  const model: CloudImageModel = {
    id: 'painter',
    name: 'Painter',
    available: true,
    targetKinds: [],
    pricing: { creditsPerCall: null, creditsByResolution: { '1k': 3, '4k': 12 } },
    limits: { maxReferenceAssets: null, maxReferenceImages: null, defaultResolution: '4k', supportedResolutions: ['1k', '4k'] },
  }
  const setBalance = (balanceCredits: number) =>
    queryClient.setQueryData(cloudGenerationAccountQueryKey, { balanceCredits, imageModels: [model], imageCreditsByResolution: {} })
  setBalance(11)
  const host = await openEditor({ generationMode: 'cloud', cloudModelId: 'withdrawn' })
  await expect.element(button('Generate · 12 credits')).toBeDisabled()
  expect(host.onImageResolutionChange).toHaveBeenCalledExactlyOnceWith('4K')
  setBalance(12)
  await button('Generate · 12 credits').click()
  expect(host.onGenerateImage).toHaveBeenCalledWith(null, undefined, 'painter')
})
