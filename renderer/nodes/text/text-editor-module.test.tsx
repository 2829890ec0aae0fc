/*
 * Runs the text node in a real browser, from its first choice to typing, input methods, undo, the
 * large view and the import of documents. Each test renders a sample note, acts through the page
 * or through the editor as another writer would, and then checks both what is on the screen and
 * what is stored. Stored text is often polled, because the text field passes its changes on
 * asynchronously.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { JsonRecord } from '#schema/record-reading'
import { provideLocalStore } from '../../library/test-bridge'
import { renderNodes } from '../test-nodes'
import { ExpandedTextEditor } from './expanded-text-editor'

/**
 * The text is empty unless the given data says otherwise, so a plain note() shows the choice of
 * how to begin.
 */
const note = (data: JsonRecord = {}) =>
  createSampleWindow({ id: 'note', type: 'text-editor', title: 'Chapter 3', width: 320, height: 320, data: { text: '', ...data } })

/** The input methods of the system, as far as the browser knows them. */
const browser = cdp() as unknown as { send: (method: string, params: object) => Promise<unknown> }

/**
 * It is also the accessible name of the field, which is how the first test finds it.
 */
const PLACEHOLDER = 'Write your story or a note'

test('an empty text offers ways to begin, and what is written is one undo step of the canvas', async () => {
  // Two spaces count as empty, so the choice appears. The draft and the assets are there to be
  // dropped by the first edit.
  const { editor, screen, dataOf } = await renderNodes([note({ text: '  ', worldDraft: { name: 'Old' }, extractedAssets: ['lamp'] })])
  await screen.getByRole('button', { name: 'Write here' }).click()
  const field = screen.getByRole('textbox', { name: PLACEHOLDER })
  await expect.element(field).toHaveFocus()
  // Keys that follow each other are one step, however slowly a busy machine delivers them.
  vi.setSystemTime(Date.now())
  // Setting the system time replaces the date, so the real one has to come back for the next test.
  onTestFinished(() => void vi.useRealTimers())
  // Selecting everything first lets the typing replace the two spaces. Each Enter becomes one line
  // end.
  await userEvent.keyboard('{Control>}a{/Control}Salt Street{Enter}{Enter}雨')
  expect(dataOf('note')).toEqual({ text: 'Salt Street\n\n雨', editorMode: 'editing', extractedAssets: [], worldDraft: undefined })
  // 11 characters for the first line, 2 line ends and 1 for the last line make 14.
  await expect.element(screen.getByText('14 characters')).toBeInTheDocument()

  // One call has to take back the whole typing, and with it the patch that emptied the assets and
  // the draft.
  editor.undo()
  await expect.element(field).toHaveTextContent('')
  expect(dataOf('note')).toMatchObject({ text: '  ', extractedAssets: ['lamp'], worldDraft: { name: 'Old' } })
})

test('an empty text starts a production once, and then leads to it', async () => {
  const { editor, screen } = await renderNodes([note()])
  await screen.getByRole('button', { name: 'Start a production' }).click()
  // Creating the production also selects it, which gives the test its id.
  const production = editor.get().selectedWindowId
  // Going back to the note makes the later check meaningful, as the production has to be selected
  // anew.
  editor.selectWindow('note')
  await screen.getByRole('button', { name: 'Go to its production' }).click()
  expect(editor.get().selectedWindowId).toBe(production)
  // A second script in this list would mean that the second click had created one more instead of
  // going there.
  expect(editor.documentRef.current.windows.map(({ type }) => type)).toEqual(['text-editor', 'script'])
})

test('a text with the line ends of Windows is not edited by being shown', async () => {
  const { editor, screen } = await renderNodes([note({ text: 'Rain\r\nSnow' })], { editingTextWindowId: 'note' })
  await expect.element(screen.getByRole('textbox')).toHaveFocus()
  // Written without history, so that a step found below can come from the text field alone.
  editor.updateWindowDataWithoutHistory('note', { text: 'Hail\r\nSnow' })
  await expect.element(screen.getByRole('textbox')).toHaveTextContent('Hail')
  // The field works with \n. If it compared that with the stored \r\n, merely showing the text
  // would send it back as an edit and leave a step to undo.
  expect(editor.get().historyState.canUndo).toBe(false)
})

test('pasted lines keep their ends, and copying them gives them back', async () => {
  const { screen, dataOf } = await renderNodes([note({ editorMode: 'editing' })], { editingTextWindowId: 'note' })
  const field = screen.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Rain\r\n\r\nand more rain\r\n')
  // The clipboard also offers markup, yet the plain flavour has to win.
  clipboardData.setData('text/html', '<b>Rain</b>')
  field.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // Each \r\n becomes a single \n, so the blank line stays one blank line and the final line end
  // survives.
  await expect.poll(() => dataOf('note')?.text).toBe('Rain\n\nand more rain\n')

  await userEvent.keyboard('{Control>}a{/Control}')
  const copied = new DataTransfer()
  field.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData: copied, bubbles: true, cancelable: true }))
  // A copy that put blank lines between paragraphs would double the ends here.
  expect(copied.getData('text/plain')).toBe('Rain\n\nand more rain\n')
})

test('another writer never interrupts the input method, and shows once it has given up', async () => {
  const { editor, screen, dataOf } = await renderNodes([note({ text: '雨' })], { editingTextWindowId: 'note' })
  const field = screen.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  // Sets the unfinished text of the input method, with the caret behind it. A further call
  // replaces that text, and an empty one gives it up.
  const compose = (text: string) =>
    browser.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await compose('ye')
  await expect.element(field).toHaveTextContent('雨ye')
  // Half-typed characters are on the screen but have not been handed over.
  expect(dataOf('note')?.text).toBe('雨')

  // Replacing the text now would break the composition, so the field has to wait with the new
  // value.
  editor.updateWindowData('note', { text: '雪' })
  await expect.element(field).toHaveTextContent('雨ye')
  // Giving up leaves nothing typed to send, and the end of the composition makes the field take
  // over what is stored.
  await compose('')
  await expect.element(field).toHaveTextContent('雪')

  await compose('ye')
  // Commits a character in place of the composed letters, as choosing a candidate does.
  await browser.send('Input.insertText', { text: '夜' })
  await expect.poll(() => dataOf('note')?.text).toContain('夜')
  expect(dataOf('note')?.text).not.toContain('ye')

  // Both keep what they have written.
  const before = String(dataOf('note')?.text)
  await compose('yu')
  // This arrives in the middle of a composition that does get committed, so the typed character
  // has to be carried over into the newer text.
  editor.updateWindowData('note', { text: `${before}\n風` })
  await browser.send('Input.insertText', { text: '雨' })
  await expect.poll(() => dataOf('note')?.text).toContain('雨')
  expect(dataOf('note')?.text).toContain('\n風')
  await expect.element(field).toHaveTextContent('風')

  await compose('ye')
  // The first Escape belongs to the input method and must leave the field open. The one after the
  // composition closes it.
  await userEvent.keyboard('{Escape}')
  await compose('')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
})

test('what another writer changes leaves the caret at its words', async () => {
  const { editor, screen, dataOf } = await renderNodes([note({ text: 'Rain\n\nThe lamp is' })], { editingTextWindowId: 'note' })
  await expect.element(screen.getByRole('textbox')).toHaveFocus()
  // The caret starts at the end, and three steps back put it between "lamp" and " is".
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  editor.updateWindowData('note', { text: 'Snow and rain\n\nThe lamp is' })
  await expect.element(screen.getByRole('textbox')).toHaveTextContent('Snow')
  await userEvent.keyboard('post')
  // The first line grew by nine characters. A caret kept by its offset would have put "post" into
  // other words.
  await expect.poll(() => dataOf('note')?.text).toBe('Snow and rain\n\nThe lamppost is')
  // Now the words around the caret are gone, and it has to land at the end of what is left.
  editor.updateWindowData('note', { text: 'Snow' })
  await expect.element(screen.getByRole('textbox')).toHaveTextContent('Snow')
  await userEvent.keyboard('!')
  await expect.poll(() => dataOf('note')?.text).toBe('Snow!')
})

test('undo takes back what was typed also after another writer has added to the text', async () => {
  const { editor, screen, dataOf } = await renderNodes([note({ text: 'The lamp is out.' })], { editingTextWindowId: 'note' })
  await expect.element(screen.getByRole('textbox')).toHaveFocus()
  // Typing with pauses, as on a busy machine, is several steps.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await userEvent.keyboard(' Gulls sleep.')
  await expect.poll(() => dataOf('note')?.text).toBe('The lamp is out. Gulls sleep.')
  // The other writer adds text before and after the typed words. Showing it clears the field's own
  // history, so undo has to go through the canvas from here on.
  editor.updateWindowDataWithoutHistory('note', { text: 'Night.\n\nThe lamp is out. Gulls sleep.\n\nWaves.' })
  await expect.element(screen.getByRole('textbox')).toHaveTextContent('Waves.')
  await userEvent.keyboard('{Control>}z{/Control}')
  // The typed sentence goes, while both additions stay.
  await expect.poll(() => dataOf('note')?.text).toBe('Night.\n\nThe lamp is out.\n\nWaves.')
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}')
  await expect.poll(() => dataOf('note')?.text).toBe('Night.\n\nThe lamp is out. Gulls sleep.\n\nWaves.')
})

test('a double click opens the text large, and Escape brings it back', async () => {
  // The large editor is rendered beside the canvas, since the card draws no text while its node is
  // open large.
  const { editor, screen, dataOf } = await renderNodes([note({ text: 'Rain' })], {}, <ExpandedTextEditor />)
  await screen.getByText('Rain').dblClick()
  const panel = screen.getByRole('region', { name: 'Chapter 3' })
  await expect.element(panel).toHaveAttribute('data-expanded', 'true')
  await expect.element(panel.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard(' again')
  expect(dataOf('note')?.text).toBe('Rain again')
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  expect(editor.get().expandedTextWindowId).toBeNull()
  // The card must not fall back to writing once the large view has closed.
  await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument()

  editor.changeTextEditorExpanded('note', true)
  await expect.element(panel).toBeVisible()
  // Removing the window itself has to close the panel as well.
  editor.saveDocument({ ...editor.documentRef.current, windows: [] })
  await expect.element(panel).not.toBeInTheDocument()
})

test('a document that takes the place of the open text is shown from its beginning', async () => {
  const { editor, screen, dataOf } = await renderNodes([note({ text: 'Rain' })], {}, <ExpandedTextEditor />)
  await screen.getByText('Rain').dblClick()
  const field = screen.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  // 900 lines of 11 characters give 9,900, far more than the field can show at once.
  editor.updateWindowData('note', { text: 'Snow fell.\n'.repeat(900), sourceDocument: { importedAt: '2026-12-27T01:00:00.000Z' } })
  await expect.element(field).toHaveTextContent('Snow')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('More ')
  // Typed words land before the first line, which proves that the caret went to the beginning and
  // not to the end.
  expect(dataOf('note')?.text).toMatch(/^More Snow/)
})

test('a document from the disk becomes the text, and a broken one says so', async () => {
  const importNovelDocument = vi.fn()
  provideLocalStore({ importNovelDocument })
  // This title has to pass as a default one, or the import would keep it and the check for the
  // file name would fail.
  const { editor, screen, dataOf } = await renderNodes([{ ...note(), title: 'Text2' }])
  const open = screen.getByRole('button', { name: 'Import a document' })
  importNovelDocument.mockResolvedValueOnce({ status: 'canceled' })
  await open.click()
  await expect.element(open).toBeEnabled()
  // Cancelling must leave no trace, not even the editing mode.
  expect(dataOf('note')).toEqual({ text: '' })

  // The failed import is logged. The spy keeps that out of the output and shows when the failure
  // has been handled.
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  importNovelDocument.mockRejectedValueOnce(new Error('gone'))
  await open.click()
  await expect.poll(() => logged.mock.calls.length).toBe(1)
  // The button has to be usable again after a failure, as the next import goes through it.
  await expect.element(open).toBeEnabled()

  const source = { fileName: 'night.pdf', format: 'pdf', warnings: ['pdf_layout_not_preserved'], sourceBlobHash: 'sha256:night' }
  importNovelDocument.mockResolvedValueOnce({ status: 'imported', document: { ...source, text: 'Rain' } })
  await open.click()
  // The text is stored apart, and the rest of the document is kept as its source.
  await expect.poll(() => dataOf('note')).toMatchObject({ text: 'Rain', editorMode: 'editing', sourceDocument: source })
  expect(editor.documentRef.current.windows[0]?.title).toBe('night.pdf')
  // Title and text come back together, so the import has to be one step.
  editor.undo()
  expect(editor.documentRef.current.windows[0]).toMatchObject({ title: 'Text2', data: { text: '' } })
})
