/*
 * Shows the deletion dialog beside a test editor and opens it through the editor's own requests,
 * so the plan, the words and the outcome are checked together. One test cancels and the other
 * confirms.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditorContext } from '../editor/editor-context'
import { createTestEditor } from '../editor/test-editor'
import { PendingCanvasDeletion } from './canvas-delete-dialog'

const text = createSampleWindow({ id: 'text' })
const script = createSampleWindow({ id: 'script', type: 'script' })

async function open() {
  // One of the two nodes is a script, which gives a group of 2 with 1 production in it.
  const editor = createTestEditor({ windows: [text, script], groups: [createSampleGroup('pair', [text, script])] })
  const screen = await render(
    <I18nProvider>
      <EditorContext value={editor}>
        <PendingCanvasDeletion />
      </EditorContext>
    </I18nProvider>,
  )
  // A locator searches anew at each use, so it can be handed out before the dialog exists.
  return { editor, screen, dialog: screen.getByRole('alertdialog') }
}

test('tells what a production consists of, and deletes nothing when it is cancelled', async () => {
  const { editor, screen, dialog } = await open()
  await editor.requestDeleteWindow('script')
  await expect.element(dialog.getByRole('heading', { name: 'Delete this production?' })).toBeVisible()
  // One term for each row of figures about the production.
  expect(dialog.getByRole('term').elements()).toHaveLength(5)
  await screen.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(editor.commits).toEqual([])
})

test('counts the nodes of a group and the productions among them', async () => {
  const { editor, screen, dialog } = await open()
  // The request takes no argument and goes by the selection, so the group has to be selected
  // first.
  editor.set({ selectedGroupId: 'pair' })
  editor.requestDeleteActiveCollection()
  await expect.element(dialog.getByRole('heading')).toHaveTextContent('Delete this group of 2?')
  await expect.element(dialog.getByText('Productions among them: 1')).toBeVisible()
  await screen.getByRole('button', { name: 'Delete 2' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Read only after the dialog has gone, since it stays open until the deletion is stored.
  expect(editor.documentRef.current.windows).toEqual([])
})
