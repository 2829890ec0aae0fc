/*
 * Steps that several tests share: pressing buttons, ordering a picture or video, and reading back
 * what was stored. A test usually calls generate and then polls readNode with the same prompt, as
 * the prompt is what identifies the node.
 */
import type { Locator, Page } from 'playwright'

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** A notice is shown for three seconds, and on a busy machine the click may end later than that. */
export const clickForNotice = (target: Locator, notice: string) => Promise.all([target.page().getByText(notice).waitFor(), target.click()])

export async function generate(page: Page, kind: 'Image' | 'Video', prompt: string) {
  await button(page, 'Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: kind }).first().click()
  await page.getByRole('region', { name: 'Generation panel' }).getByRole('textbox', { name: 'Prompt' }).click()
  // Goes to whatever has the focus, hence the click on the prompt before.
  await page.keyboard.type(prompt)
  // The second click must not place a second order, which tests can check in the ledger.
  await button(page, 'Generate').dblclick()
}

/** The stored node with that prompt, and how many versions it has. */
export const readNode = (page: Page, prompt: string) =>
  page.evaluate(async (wanted) => {
    const { localStore } = window.tovan!
    for (const { id } of await localStore.listProjects()) {
      const document = await localStore.getCanvasDocument(id)
      const node = (document?.windows as { id: string; data: Record<string, unknown> }[] | undefined)?.find(
        ({ data }) => data.prompt === wanted,
      )
      // With the same prompt on two nodes, the first one found is answered.
      if (node) return { ...node.data, versions: (await localStore.listCanvasMediaVersions(id, node.id)).length }
    }
    return undefined
  }, prompt)

export async function openProject(page: Page) {
  const project = page.getByText(/^Untitled/).first()
  // After a start either the list of projects or an open canvas may show. Taking the first match
  // allows for both being there at once.
  await project.or(button(page, 'Add a node')).first().waitFor()
  if (!(await button(page, 'Add a node').isVisible())) await project.click()
  await button(page, 'Add a node').waitFor()
}
