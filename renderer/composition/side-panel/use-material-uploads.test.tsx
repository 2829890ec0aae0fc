/*
 * Drops three files at once on an element that carries the drop handlers of the upload hook. Two
 * become clips, and the third, whose import ends after the editor was closed, has to be named in a
 * toast.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { I18nProvider } from '../../foundation/texts/i18n'
import { Toaster } from '../../foundation/toasts'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { createCompositionClock } from '../composition-clock'
import { compositionWorkflow } from '../composition-workflow'
import { useMaterialUploads } from './use-material-uploads'

/**
 * Hoisted, because vi.mock is moved above the imports and its factory uses this mock.
 */
const importMaterial = vi.hoisted(() => vi.fn())
// Only the import is replaced, so the kind is still read from the file name and the clips are
// placed by the real code.
vi.mock('./material-clips', async (original) => ({ ...(await original<object>()), importMaterial }))

test('dropped clips come into the film one after the other, and each that comes after the project was left is named', async () => {
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'film', type: 'composition' })] })
  const { readClips, updateCompositionClips } = compositionWorkflow(editor)
  const clock = createCompositionClock()
  function Room() {
    const commit = (clips: Parameters<typeof updateCompositionClips>[1]) => updateCompositionClips('film', clips)
    return <main {...useMaterialUploads('film', clock, { commit } as never).dropTarget}>Cutting room</main>
  }
  const screen = await render(
    <I18nProvider>
      <Toaster />
      <EditorContext value={editor}>
        <Room />
      </EditorContext>
    </I18nProvider>,
  )
  importMaterial.mockImplementation(async (_kind, { name }: File) => {
    // Set during each import, before append asks whether the editor is open.
    editor.isClosed = name === 'late.mp4'
    return createSampleClip(name)
  })
  const dataTransfer = new DataTransfer()
  for (const name of ['first.mp4', 'second.mp4', 'late.mp4']) dataTransfer.items.add(new File(['x'], name))
  // The event has to bubble, since React listens at its root and not on the element.
  screen
    .getByRole('main')
    .element()
    .dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  // The last file fails last, so once its name is seen the other two have been dealt with.
  await expect.element(screen.getByText('late.mp4')).toBeVisible()
  expect(readClips('film')).toHaveLength(2)
})
