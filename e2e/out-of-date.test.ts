import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { createCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { CharacterRecord } from '#schema/records/world'
import { startStandIns } from '../stand-ins'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { dialogButton, prepareShots, readCanvas, readStatuses, writeStoryboard } from './main-road'
import { startStudio } from './studio'

const readWorld = (page: Page) =>
  page.evaluate(async () => {
    const { localStore } = window.tovan!
    return (await localStore.getWorld((await localStore.listWorlds())[0]!.id))!
  })

/** The numbers of the shots whose clips would be made again. */
async function readDue(page: Page) {
  const [{ document, videos }, world] = [await readCanvas(page), await readWorld(page)]
  return videos.filter((video) => isOutdatedVideo(video, { document, world })).map(({ data }) => data.sourceScriptShotIndex)
}

test('finished clips are made again only when something else would be sent', { timeout: 900_000 }, async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { page } = await startStudio({ environment: { ...standIns.env, ...(await startKeychain()) } })
  await writeStoryboard(page)
  const { shots } = (await prepareShots(page)).data.script!
  await dialogButton(page, 'Generate videos').click()
  await button(page, `Generate (${shots.length})`).click()
  await expect.poll(() => readStatuses(page)).toEqual(shots.map(() => 'complete'))
  async function selectScript() {
    // The panel of what was selected before may lie over the script.
    await page.keyboard.press('Escape')
    await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  }

  /**
   * The script offers to generate videos for as long as a clip is due, and the clips say so, too. Those that lack an asset can't
   * be made: it offers to generate that first.
   */
  async function expectDue(due: unknown[], after: string, { lacksAsset = false } = {}) {
    await expect.poll(() => readDue(page), { message: after }).toEqual(due)
    const readOffers = () => Promise.all(['Generate all assets', 'Generate videos'].map((name) => button(page, name).isEnabled()))
    await expect.poll(readOffers, { message: after }).toEqual([lacksAsset, due.length > 0 && !lacksAsset])
  }
  await selectScript()
  await expectDue([], 'made')
  const paid = standIns.ledger.of({ step: 'submit' }).length

  const { videos } = await readCanvas(page)
  const world = await readWorld(page)
  /** The shots that were sent that medium of the character, scene or prop. */
  const sentWith = (entityId: string, kind = 'image') =>
    videos
      .filter(({ data }) => data.generatedOrder!.references.some((sent) => sent.entityId === entityId && sent.kind === kind))
      .map(({ data }) => data.sourceScriptShotIndex)
  const speaker = world.characters.find(({ id }) => sentWith(id, 'audio').length > 0)!
  const voice = DEFAULT_VOICE_CATALOG.find(({ id }) => id === speaker.voiceProfile.id)!
  const otherVoice = DEFAULT_VOICE_CATALOG.find(({ id, gender }) => id !== voice.id && gender === voice.gender)!
  const [prop] = world.props
  const updateSpeaker = (patch: Partial<CharacterRecord>) =>
    page.evaluate(([id, change]) => window.tovan!.localStore.updateCharacter(id, change), [speaker.id, patch] as const)
  const showSpeakerAs = (blobHash: string) =>
    page.evaluate(([id, hash]) => window.tovan!.localStore.attachCharacterAsset(id, { role: 'character_sheet', blobHash: hash }), [
      speaker.id,
      blobHash,
    ] as const)
  const describeProp = (description: string | null) =>
    page.evaluate(([id, text]) => window.tovan!.localStore.updateProp(id, { description: text }), [prop!.id, description] as const)

  await updateSpeaker({ name: 'Somebody' })
  await describeProp(`${prop!.description} It has been mended twice.`)
  await expectDue([], 'renamed and described')
  await updateSpeaker({ name: speaker.name })
  await describeProp(prop!.description)
  await expectDue([], 'renamed and described as before')

  await updateSpeaker({ voiceProfile: { ...createCharacterVoiceProfile(otherVoice) } })
  await expectDue(sentWith(speaker.id, 'audio'), 'another voice')
  await updateSpeaker({ voiceProfile: { ...createCharacterVoiceProfile(voice) } })
  await expectDue([], 'the old voice')

  await showSpeakerAs(world.propAssets[0]!.blobHash)
  await expectDue(sentWith(speaker.id), 'another picture')
  await showSpeakerAs(speaker.primarySheetBlobHash!)
  await expectDue([], 'the earlier picture')

  const undoToken = await page.evaluate(
    async ([worldId, entityId]) =>
      (await window.tovan!.localStore.deleteWorldAssets({ worldId, assets: [{ kind: 'prop', entityId }] })).undoToken,
    [world.world.id, prop!.id] as const,
  )
  await expectDue(sentWith(prop!.id), 'without the prop', { lacksAsset: true })
  await page.evaluate((token) => window.tovan!.localStore.undoWorldAssetDeletion(token), undoToken)
  await expectDue([], 'with the prop')

  for (const { id } of videos) {
    // The script's panel covers no clip.
    await selectScript()
    await page.locator(`[data-canvas-window][data-node-id="${id}"]`).click({ position: { x: 150, y: 60 } })
    await button(page, 'Generate again').waitFor()
  }
  await selectScript()
  await expectDue([], 'each clip selected')

  const [first] = (await readCanvas(page)).script.data.script!.editorialShots!
  async function rewrite(from: string, to: string) {
    await page.getByRole('dialog').getByRole('button', { name: from, exact: true }).first().click()
    await page.keyboard.press('Control+A')
    await page.keyboard.insertText(to)
    await page.keyboard.press('Control+Enter')
    await page.getByRole('dialog').getByRole('button', { name: to, exact: true }).first().waitFor()
  }
  await button(page, 'Open storyboard').click()
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  await rewrite(first!.lightingMood, 'Noon, no shadows')
  await rewrite('Noon, no shadows', first!.lightingMood)
  await button(page, 'Close').last().click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await selectScript()
  await expectDue([], 'a shot was edited and edited back')

  const light = first!.lightingMood
  for (const [from, to, due] of [
    [light, 'Noon, no shadows', [1]],
    ['Noon, no shadows', light, []],
  ] as const) {
    await button(page, 'Open storyboard').click()
    await page.getByRole('tab', { name: /^Prompts/ }).click()
    await rewrite(from, to)
    // The prompt that was written from the former words comes back with them.
    if (due.length > 0) {
      await dialogButton(page, 'Compose all prompts').click()
      await expect.poll(async () => (await readCanvas(page)).script.data.promptCompositionStatus).toBe('succeeded')
    } else await expect.poll(() => dialogButton(page, 'Compose all prompts').isEnabled()).toBe(false)
    await button(page, 'Close').last().click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await selectScript()
    await expectDue([...due], `${to}, and the prompts as they are for it`)
  }

  await page.getByRole('region', { name: 'Generation panel' }).getByRole('button', { name: 'Write again' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Write again' }).click()
  await page.getByText('The storyboard is ready.').waitFor()
  await button(page, 'Close').last().click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await selectScript()
  await expectDue([], 'the same script was written again')
  expect(standIns.ledger.of({ step: 'submit' }).length, 'videos and pictures').toBe(paid)
})
