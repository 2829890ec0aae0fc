/*
 * Checks what a project's World holds after the user has worked on it through the dialogs. Both
 * tests start from `openNewProject`, act on the page, and then read the stored World through the
 * page's own store, so they compare what was saved and not just what is shown. The first builds up
 * styles in a new World; the second brings a chapter's assets into a World that already has one of
 * them.
 */
import { expect, onTestFinished, test } from 'vitest'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { startStandIns } from '../stand-ins'
import { readSampleStory } from '../stand-ins/sample-stories'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

async function openNewProject() {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const { page } = await startStudio({ environment: { ...standIns.env, ...(await startKeychain()) } })
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const readWorld = () =>
    page.evaluate(async () => {
      // Takes the first World in the list, so a test must have exactly one to know which it reads.
      // Without a World the read throws.
      const store = window.tovan!.localStore
      return (await store.getWorld((await store.listWorlds())[0]!.id))!
    })
  await button('New project').click()
  return { page, button, readWorld, ledger: standIns.ledger }
}

test('a new World takes a preset, and then a style that the user writes', async () => {
  const { page, button, readWorld } = await openNewProject()
  const readStyle = async () => parseWorldStyle((await readWorld()).world.style)
  await button('Choose a World').click()
  await page.getByRole('textbox').last().fill('Salt Street')
  await page.keyboard.press('Enter')
  await button('Back to the choice of a World').click()
  await page.getByRole('textbox', { name: /name/i }).press('Enter')
  await button(/^Noir Suspense/).click()
  await button('Use this style').click()
  // Hovering waits until the button is visible, so the World is read only once the page has
  // reached this state.
  await button('Switch style').hover()
  expect((await readWorld()).world.name).toBe('Salt Street')
  await button('Edit').click()
  await button('Advanced settings').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Switch style' }).click()

  await button('New style').click()
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Wet ink')
  await page.getByRole('textbox', { name: 'Style prompt' }).pressSequentially('Ink on wet ')
  // Escape with unsaved words brings up a question instead of closing the form. Keeping on must
  // leave the typed text in place for the Save that follows.
  await page.keyboard.press('Escape')
  await button('Keep editing').click()
  await button('Save').click()
  // Arrays have to match in length here: the preset stays first, and the written style is added as
  // the second and last profile.
  await expect.poll(async () => (await readStyle()).profiles).toMatchObject([{ preset: 'noir_suspense' }, { name: 'Wet ink' }])

  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await button('Switch style').click()
  await button(/^Wet ink/).click()
  await page.getByRole('dialog', { name: 'Style library' }).getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('textbox', { name: 'Style prompt' }).fill('Ink on wet paper')
  await button('Set as default').click()
  await page.getByText('Default', { exact: true }).waitFor()
  await button('Save').click()
  // The prompt at the top level of the World's style follows the default profile, which is now the
  // edited one.
  await expect.poll(async () => (await readWorld()).world.style.stylePrompt).toBe('Ink on wet paper')
})

test("a chapter's assets join an existing World, whose own words stay", async () => {
  const { page, button, readWorld, ledger } = await openNewProject()
  await button('Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Text' }).first().click()
  await page.locator('[data-canvas-window] [contenteditable=true]').click()
  await page.keyboard.insertText(readSampleStory('en'))
  await page.keyboard.press('Escape')
  await button('Story assets').click()
  await button('Extract assets').click()
  const rows = page.getByRole('dialog').getByRole('listitem')
  const name = (await rows.first().getAttribute('aria-label'))!
  const count = await rows.count()
  // Gives the World a character with the name of the first extracted row, but with a description
  // of its own, so that the two meet when the assets are added.
  await page.evaluate(async (name) => {
    const store = window.tovan!.localStore
    const { id } = await store.createWorld({ name: 'Harbour' })
    await store.materializeGeneratedWorldAsset({ worldId: id, kind: 'character', name, description: 'As I wrote her' })
  }, name)

  await page.getByRole('dialog').getByRole('button', { name: 'Choose a World' }).click()
  await button('Harbour').click({ position: { x: 60, y: 40 } })
  await button('Use this World').click()
  await button(/^Add and generate all/).click()
  await expect.poll(() => button('In the World').count()).toBe(count)

  const world = await readWorld()
  // The character that was already there is reused, not doubled: with 5 rows the World ends with 5
  // entries, not 6. The same holds for the pictures.
  expect([...world.characters, ...world.scenes, ...world.props]).toHaveLength(count)
  expect([...world.characterAssets, ...world.sceneAssets, ...world.propAssets]).toHaveLength(count)
  expect(world.characters.find((character) => character.name === name)?.dna.profile).toBe('As I wrote her')
  // Pictures may be ordered by either step, so only the sum of both has to equal the number of
  // assets.
  expect(ledger.of({ step: 'submit' }).length + ledger.of({ step: 'image' }).length).toBe(count)
  await page.keyboard.press('Escape')
  await page.locator('[data-canvas-window] img').first().waitFor()
  // Counting doesn't wait, so the line above first waits for a picture on the canvas; otherwise
  // zero badges would prove nothing.
  expect(await page.locator('.node-badges').count(), 'a new picture is marked as out of style').toBe(0)
})
