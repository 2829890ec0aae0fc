import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { emptyAssetForm } from '#interface-rules/world-assets/index'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { voiceDisplayName } from '#schema/production/voices/voice-presentation'
import type { CharacterRecord } from '#schema/records/world'
import { browserStore } from '../../library/browser-store'
import { queryClient } from '../../library/query-cache'
import { useWorldQuery } from '../../library/worlds/world-queries'
import { button, clickCard, createWorld, readWorld, renderInProgram, renderWorld } from '../test-world'
import { WorldAssetWorkspace, type WorldAssetWorkspaceProps } from '../world-asset-workspace'

const descriptionField = page.getByRole('textbox').nth(1)
const voices = DEFAULT_VOICE_CATALOG.filter(({ gender }) => gender === 'male').slice(0, 2)

async function chooseVoice(name: string) {
  await page.getByRole('button', { name: /^Voice / }).click()
  await page.getByRole('tab', { name: 'Male', exact: true }).click()
  await page.getByRole('tabpanel').getByText(name, { exact: true }).click()
  await expect.element(page.getByRole('tabpanel')).not.toBeInTheDocument()
}

test('voices are stored in the order of their choice, and a save waits for them', async () => {
  const worldId = await createWorld('Harbour')
  await browserStore.createCharacter(worldId, { name: 'Ben' })
  let finishFirstWrite = () => {}
  const firstWrite = new Promise<void>((resolve) => (finishFirstWrite = resolve))
  const updateCharacter = vi.fn(browserStore.updateCharacter)
  updateCharacter.mockImplementationOnce((id, patch) => firstWrite.then(() => browserStore.updateCharacter(id, patch)))
  const materializeGeneratedWorldAsset = vi.fn(browserStore.materializeGeneratedWorldAsset)
  await renderWorld(worldId, { store: { updateCharacter, materializeGeneratedWorldAsset } })
  await clickCard('Ben')
  for (const voice of voices) await chooseVoice(voiceDisplayName(voice, 'en'))
  await descriptionField.fill('A grey beard')
  await button('Save').click()
  expect([updateCharacter.mock.calls.length, materializeGeneratedWorldAsset.mock.calls.length]).toEqual([1, 0])
  finishFirstWrite()
  await expect.element(button('Save')).not.toBeInTheDocument()
  expect((await readWorld(worldId)).characters).toMatchObject([
    { voiceProfile: { id: voices[1]!.id }, dna: { visualDescription: 'A grey beard' } },
  ])
  expect(page.getByText('Voice saved').elements()).toHaveLength(1)
})

test('a look that is edited replaces the clothes that a story told apart from it', async () => {
  const worldId = await createWorld('Harbour')
  const dna = { imagePrompt: 'A woman in a beige coat', wardrobe: 'A beige coat' }
  for (const name of ['Ada', 'Bea']) await browserStore.createCharacter(worldId, { name, dna })
  await renderWorld(worldId)
  await clickCard('Ada')
  await descriptionField.fill('A woman in a green coat')
  await button('Save').click()
  await expect.element(button('Save')).not.toBeInTheDocument()
  await clickCard('Bea')
  await page.getByRole('textbox').first().fill('Cleo')
  await button('Save').click()
  await expect.element(button('Save')).not.toBeInTheDocument()
  const { characters } = await readWorld(worldId)
  expect(characters.map(({ name, dna: { imagePrompt, wardrobe } }) => [name, imagePrompt, wardrobe])).toEqual([
    ['Ada', 'A woman in a green coat', ''],
    ['Cleo', 'A woman in a beige coat', 'A beige coat'],
  ])
})

test.each([
  ['Cleo', 'A tall woman in a wet coat'],
  ['Cleo', 'A woman with a lantern'],
  ['Cleo', 'She mends nets'],
  ['Ada (in mourning)', 'In black'],
])(
  'a new character speaks with the voice that the editor showed, which is that of the same person: %s, %s',
  async (newName, description) => {
    const worldId = await createWorld('Harbour')
    for (const name of ['Ada', 'Bea']) await browserStore.createCharacter(worldId, { name, gender: 'female' })
    const initialForm = { ...emptyAssetForm, name: newName, description, visualDescription: `${description}, grey eyes` }
    const start = { editorOnly: true, surface: 'panel', initialEditingAsset: { kind: 'character', id: null }, initialForm } as const
    const Host = () => <WorldAssetWorkspace bundle={useWorldQuery(worldId).data ?? null} {...start} />
    await renderInProgram(<Host />)
    const shown = page.getByRole('button', { name: /^Voice / })
    await expect.element(shown).toBeVisible()
    const name = shown.element().textContent
    await button('Save').click()
    await expect.poll(async () => (await readWorld(worldId)).characters.length).toBe(3)
    const [ada, , { voiceProfile }] = (await readWorld(worldId)).characters as [CharacterRecord, CharacterRecord, CharacterRecord]
    expect(voiceDisplayName(readCharacterVoiceProfile(voiceProfile)!, 'en')).toBe(name)
    expect(voiceProfile.id === ada.voiceProfile.id).toBe(newName.startsWith('Ada'))
  },
)

test('a voice that could not be stored gives way to the stored one', async () => {
  const worldId = await createWorld('Harbour')
  const { voiceProfile } = await browserStore.createCharacter(worldId, { name: 'Ann', gender: 'female' })
  await renderWorld(worldId, { store: { updateCharacter: () => Promise.reject(new Error('Refused')) } })
  await clickCard('Ann')
  await chooseVoice(voiceDisplayName(voices[0]!, 'en'))
  await expect.element(page.getByText('The voice could not be saved')).toBeVisible()
  await expect.element(button(`Voice ${voiceDisplayName(readCharacterVoiceProfile(voiceProfile)!, 'en')}`)).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
})

test('an earlier version comes back with its description, and leaves nothing unsaved', async () => {
  const worldId = await createWorld('Harbour')
  for (const [digit, description] of Object.entries(['At dawn', 'At night'])) {
    const imageVersion = { source: 'generated' as const, description, basePrompt: description }
    const picture = { blobHash: `sha256:${digit.repeat(64)}`, mimeType: 'image/png', sizeBytes: 1, imageVersion }
    const texts = { name: 'Quay', description, visualDescription: description, imagePrompt: description }
    await browserStore.materializeGeneratedWorldAsset({
      worldId,
      kind: 'scene',
      reuseByName: true,
      updateIdentity: true,
      ...texts,
      ...picture,
    })
  }
  await renderWorld(worldId)
  await clickCard('Quay')
  await expect.element(descriptionField).toHaveValue('At night')
  await button('History').click()
  await page.getByRole('region', { name: 'Image history' }).getByRole('button').filter({ hasNotText: 'Current' }).click()
  await expect.element(descriptionField).toHaveValue('At dawn')
  await expect.element(button('Save')).toBeDisabled()
  await descriptionField.fill('At noon')
  await button('Save').click()
  await expect.element(page.getByText('The picture still shows the earlier description')).toBeVisible()
})

test('a refundable run is stopped only once the cloud has cancelled it', async () => {
  const worldId = await createWorld('Harbour')
  const { id: entityId } = await browserStore.createScene(worldId, { name: 'Quay' })
  const run = { generationRunId: 'run', generationTaskId: 'task', generationCancellationMode: 'cancel_refund' }
  const state = { ...run, status: 'generating', prompt: 'Quay', startedAt: '2024-05-01T08:00:00.000Z' }
  await browserStore.upsertWorldAssetGenerationState({ worldId, entityType: 'scene', entityId, state })
  const readStatus = async () => (await browserStore.listWorldAssetGenerationStates(worldId))[0]?.state.status
  const cancelCloudGenerationTask = vi.fn().mockRejectedValueOnce(new Error('Offline')).mockResolvedValue({ refundedCredits: 12 })
  await renderWorld(worldId, { capabilities: { cancelCloudGenerationTask } })
  await clickCard('Quay')
  async function cancel() {
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /^Cancel/ })
      .last()
      .click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel generation' }).click()
    await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  }
  await cancel()
  await expect.element(page.getByText('The generation could not be stopped')).toBeVisible()
  expect(await readStatus()).toBe('generating')
  await cancel()
  await expect.element(page.getByText('Cancelled. Credits returned: 12')).toBeVisible()
  await expect.poll(readStatus).toBe('idle')
})

test('a look that only waits for the picture of its person says that nothing has been ordered', async () => {
  const worldId = await createWorld('Harbour')
  const { id: entityId } = await browserStore.createScene(worldId, { name: 'Quay' })
  const state = {
    status: 'queued',
    generationStage: 'submitting',
    generationRunId: 'run',
    prompt: 'Quay',
    queuedAt: new Date().toISOString(),
  }
  await browserStore.upsertWorldAssetGenerationState({ worldId, entityType: 'scene', entityId, state })
  await renderWorld(worldId, { capabilities: {} })
  await clickCard('Quay')
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Cancel/ })
    .last()
    .click()
  const question = page.getByRole('alertdialog')
  await expect.element(question).toHaveTextContent('nothing is charged')
  await question.getByRole('button', { name: 'Cancel generation' }).click()
  await expect.element(page.getByText('Cancelled before it began')).toBeVisible()
})

test('adding to the canvas, which closes the panel, first asks about unsaved changes', async () => {
  const worldId = await createWorld('Harbour', ['Quay'])
  const onCreateAssetNodes = vi.fn()
  const Host = () => <WorldAssetWorkspace surface="panel" bundle={useWorldQuery(worldId).data ?? null} {...{ onCreateAssetNodes }} />
  await renderInProgram(<Host />)
  await clickCard('Quay')
  await page.getByRole('textbox').first().fill('Pier')
  await page.getByRole('dialog').getByRole('button', { name: 'Add to canvas' }).click()
  expect(onCreateAssetNodes).not.toHaveBeenCalled()
  await page.getByRole('alertdialog').getByRole('button', { name: /^Save/ }).click()
  await expect.poll(() => onCreateAssetNodes.mock.calls).toMatchObject([[[{ entityName: 'Pier' }]]])
})

test('the editor alone makes an asset from the form it is given, and tells its host', async () => {
  const worldId = await createWorld('Harbour')
  const host = { onAssetSaved: vi.fn(), onEditorOpenChange: vi.fn() }
  const start: Partial<WorldAssetWorkspaceProps> = {
    initialEditingAsset: { kind: 'prop', id: null },
    initialForm: { ...emptyAssetForm, name: 'Lantern' },
  }
  const Host = () => <WorldAssetWorkspace editorOnly surface="panel" bundle={useWorldQuery(worldId).data ?? null} {...start} {...host} />
  await renderInProgram(<Host />)
  await button('Save').click()
  await expect.poll(() => host.onEditorOpenChange.mock.calls).toEqual([[false]])
  expect(host.onAssetSaved.mock.calls).toMatchObject([[{ name: 'Lantern' }], [{ name: 'Lantern' }]])
  expect((await readWorld(worldId)).props).toHaveLength(1)
})

test('what is typed outlives a page that goes away, until it is saved or discarded', async () => {
  const worldId = await createWorld('Harbour', ['Quay', 'Pier'])
  const comeBack = async (screen: Awaited<ReturnType<typeof renderWorld>>) => {
    await screen.unmount()
    return renderWorld(worldId)
  }
  let screen = await renderWorld(worldId)
  await clickCard('Quay')
  await descriptionField.fill('Wet stones')
  screen = await comeBack(screen)
  await expect.element(descriptionField).toHaveValue('Wet stones')
  await button('Save').click()
  await expect.element(descriptionField).not.toBeInTheDocument()
  expect((await readWorld(worldId)).scenes.find(({ name }) => name === 'Quay')).toMatchObject({
    metadata: { visualDescription: 'Wet stones' },
  })

  await clickCard('Pier')
  await descriptionField.fill('Rotten wood')
  screen = await comeBack(screen)
  await expect.element(descriptionField).toHaveValue('Rotten wood')
  await button('Close').click()
  await page
    .getByRole('alertdialog')
    .getByRole('button', { name: /^Discard/ })
    .click()
  await comeBack(screen)
  await clickCard('Pier')
  await expect.element(descriptionField).toHaveValue('')
})

test('a field that the user has left alone follows an agent that changes the asset meanwhile', async () => {
  const worldId = await createWorld('Harbour', ['Quay'])
  const screen = await renderWorld(worldId)
  await clickCard('Quay')
  await descriptionField.fill('Wet stones')
  const [scene] = (await readWorld(worldId)).scenes
  await browserStore.updateScene(scene!.id, { name: 'Old quay', metadata: { visualDescription: 'Dry stones' } })
  await queryClient.invalidateQueries()
  await expect.element(page.getByRole('textbox').first()).toHaveValue('Old quay')
  await screen.unmount()
  await browserStore.updateScene(scene!.id, { name: 'New quay' })
  await queryClient.invalidateQueries()
  const materializeGeneratedWorldAsset = vi.fn(browserStore.materializeGeneratedWorldAsset)
  await renderWorld(worldId, { store: { materializeGeneratedWorldAsset } })
  await expect.element(page.getByRole('textbox').first()).toHaveValue('New quay')
  await button('Save').click()
  await expect.element(descriptionField).not.toBeInTheDocument()
  expect((await readWorld(worldId)).scenes).toMatchObject([{ name: 'New quay', metadata: { visualDescription: 'Wet stones' } }])
  // By this the store knows that the user never saw the dry ones.
  expect(materializeGeneratedWorldAsset.mock.calls).toMatchObject([[{ textsBeforeEditing: { visualDescription: null } }]])
})
