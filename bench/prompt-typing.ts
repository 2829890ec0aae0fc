// From a key to the painted letter in a node's prompt, in the built studio with 500 nodes on the canvas, against a bare text
// area that lies over the same canvas. Run with `npm run bench prompt-typing`; at most 1.5 is wanted.
import { compareTyping } from './built-studio/key-times'
import { WRITTEN_NODE, withOpenProduction } from './built-studio/open-production'

await withOpenProduction(async (page) => {
  await page.locator(WRITTEN_NODE).click({ position: { x: 12, y: 12 } })
  await compareTyping(page, page.getByRole('textbox', { name: 'Prompt' }))
})
