import { expect, onTestFinished, test } from 'vitest'
import { makeMedia } from '../main/media/test-media'
import { startStandIns } from '../stand-ins'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

test('a picture is generated from a prompt that mentions an upload, and a video from that picture', async () => {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const { page } = await startStudio({ environment: { ...standIns.env, ...(await startKeychain()) } })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const panel = page.getByRole('region', { name: 'Generation panel' })
  const prompt = panel.getByRole('textbox', { name: 'Prompt' })
  const references = panel.getByRole('list', { name: 'References' })
  // Returns when the prompt is there, since the callers type into it next. Names match by part
  // here, so the first fitting button is taken.
  async function addNode(name: string) {
    await button('Add a node').click()
    await page.getByRole('dialog').getByRole('button', { name }).first().click()
    await prompt.waitFor()
  }
  // Enter takes the suggestion, so it must not be pressed before the option is shown.
  async function mention(typed: string, name: string) {
    await page.keyboard.type(`@${typed}`)
    await page.getByRole('option', { name }).waitFor()
    await page.keyboard.press('Enter')
  }

  await button('New project').click()
  await addNode('Image')
  // Nothing has been typed yet, so there is nothing to generate.
  expect(await button('Generate').isDisabled()).toBe(true)
  const lantern = makeMedia('lantern.png', '-f', 'lavfi', '-i', 'testsrc2=s=640x480', '-frames:v', '1')
  // Listening for the chooser keeps the system's own dialog from opening. The file is then set on
  // the input directly.
  await Promise.all([page.waitForEvent('filechooser'), panel.getByRole('button', { name: /^Upload/ }).click()])
  // Playwright's own way hands over the bytes, and the studio imports by path.
  const browser = await page.context().newCDPSession(page)
  // Without asking for a value, the answer is a handle to the input element, and its objectId is
  // what the next call needs.
  const { result } = await browser.send('Runtime.evaluate', { expression: `document.querySelector('[aria-label="Asset files"]')` })
  await browser.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [lantern] })
  await references.getByRole('button', { name: 'lantern.png' }).waitFor()
  await prompt.click()
  await page.keyboard.type('A rainy street, lit by ')
  await mention('lant', 'lantern.png')
  // A reference shows as pressed once the prompt mentions it.
  await references.getByRole('button', { name: 'lantern.png', pressed: true }).waitFor()
  await panel.getByRole('combobox', { name: 'Model' }).click()
  await page.getByRole('option', { name: /Seedream/ }).click()
  await prompt.click()
  // The click may put the caret anywhere in the text. End takes it behind the mention, so the
  // words don't land in the middle.
  await page.keyboard.press('End')
  await page.keyboard.type('at night')
  // Pressed twice on purpose: the ledger below still has to show one image.
  await button('Generate').dblclick()
  await panel.getByRole('button', { name: 'Generate again' }).waitFor()
  await page.locator('[data-canvas-window] img').waitFor()
  expect(standIns.ledger.of({ step: 'image' })).toHaveLength(1)
  // The words typed after the mention have to reach the provider too.
  expect(JSON.stringify(standIns.media.ark.requests)).toContain('at night')

  await addNode('Video')
  await prompt.click()
  await page.keyboard.type('Rain falls on ')
  await mention('Image', 'Image1')
  await references.getByRole('button', { name: 'Image1', pressed: true }).waitFor()
  // The same node is opened from the folder view, where its prompt has to show before it is
  // generated.
  await page.getByRole('radio', { name: 'Folder' }).click()
  await button('Video1').click()
  await page.locator('[data-folder-node-inspector]').getByText('Rain falls on').waitFor()
  await button('Generate').click()
  await panel.getByRole('button', { name: 'Generate again' }).waitFor({ timeout: 60_000 })
  // One submitted order, although the view was changed in between.
  expect(standIns.ledger.of({ step: 'submit' })).toHaveLength(1)
})

test('without a key the panel leads to where it is entered, and the prompt can be generated afterwards', async () => {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const withoutKeys = Object.fromEntries(Object.keys(standIns.env).flatMap((name) => (name.includes('KEY') ? [[name, '']] : [])))
  const { page } = await startStudio({ environment: { ...standIns.env, ...withoutKeys, ...(await startKeychain()) } })
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  await button('New project').click()
  await button('Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Video' }).first().click()
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await page.keyboard.type('Gulls rise')
  await button('Add keys').click()
  // The settings open with videos chosen, as the node that led there was a video.
  await page.getByRole('button', { name: /^Videos/, pressed: true }).waitFor()
  await page.getByRole('button', { name: /^Volcengine/ }).click()
  await page.getByRole('textbox', { name: 'API key' }).fill('a-key')
  await button('Save and use').click()
  // Once the key is saved, the entry for videos carries the provider's name.
  await page.getByRole('button', { name: /^Videos Volcengine/ }).waitFor()
  await button('Back').click()
  // Selects the node again after coming back. Its prompt has to be as it was left.
  await page.locator('[data-canvas-window]').click()
  await page.getByRole('textbox', { name: 'Prompt' }).getByText('Gulls rise').waitFor()
  await expect.poll(() => button('Generate').isEnabled()).toBe(true)
  expect(await button('Add keys').count()).toBe(0)
})
