import { getCompositionExportBlocker } from '#schema/canvas/composition/composition-export'
import type { CompositionData } from '#schema/canvas/composition/composition-record'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { storedPosters } from '../foundation/media'
import { appToast } from '../foundation/toasts'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { getSelectedWindowIds } from '../workbench/editor/editor-selectors'
import { selectOnlyWindow } from '../workbench/editor/editor-state'
import { assistantComposerOpen } from '../workbench/features/assistant-slots'
import { compositionDialog } from './composition-workflow'

/** Whoever comes back later finds the film selected. */
const OFFER_MS = 12_000

const noticeOf = (windowId: string) => `film-${windowId}`

/**
 * Tells when the last clip that a film was waiting for is there, and leads to the cutting room. Whoever is there needs no notice, and
 * whoever looks at a clip that is open large gets it afterwards.
 */
export function offerFinishedFilms(editor: CanvasEditor): () => void {
  let latest: string | undefined
  let isPostponed = false

  async function offer(windowId: string) {
    latest = windowId
    isPostponed = false
    // While the last clips are still blank, nobody would believe it.
    await storedPosters.settle()
    const film = indexWindows(editor.documentRef.current.windows).get(windowId)
    if (!editor.isOpen() || !film || !isReady(film) || windowId === compositionDialog.get(editor)?.windowId) return
    const { t, mediaPreview } = editor.get()
    isPostponed = mediaPreview !== null
    if (isPostponed) return
    // What is selected goes along with the next message to the assistant.
    const isFree = getSelectedWindowIds(editor.get()).length === 0 && !assistantComposerOpen.get(editor)
    if (isFree) editor.set(selectOnlyWindow(windowId))
    appToast.success(t('canvas.compositionDialog.clipsReady'), {
      id: noticeOf(windowId),
      duration: OFFER_MS,
      action: { label: t('canvas.nodeCards.composition.open'), onClick: () => compositionDialog.set(editor, { windowId }) },
    })
  }

  const stopWithdrawing = compositionDialog.subscribe(editor, (opened) => opened && appToast.dismiss(noticeOf(opened.windowId)))
  const stopOffering = editor.store.subscribe(({ document, canvasLoad, mediaPreview }, before) => {
    if (latest && mediaPreview && !before.mediaPreview) appToast.dismiss(noticeOf(latest))
    if (latest && !mediaPreview && before.mediaPreview && isPostponed) void offer(latest)
    if (document.windows === before.document.windows || canvasLoad.status !== 'ready' || before.canvasLoad.status !== 'ready') return
    const finished = document.windows.find((window) => {
      if (window.type !== 'composition') return false
      const earlier = before.document.windows.find(({ id }) => id === window.id)
      return earlier !== undefined && earlier !== window && isReady(window) && waitsForClips(earlier) && hasMoreClips(window, earlier)
    })
    if (finished) void offer(finished.id)
  })
  return () => {
    stopWithdrawing()
    stopOffering()
  }
}

const isReady = ({ data }: CanvasWindow) => getCompositionExportBlocker(data) === undefined
const waitsForClips = ({ data }: CanvasWindow) => getCompositionExportBlocker(data)?.kind === 'missing_shots'

/** A storyboard also stops waiting for a shot that joins another clip, which then still has to be made anew. */
const hasMoreClips = (film: CanvasWindow, earlier: CanvasWindow) => countReady(film) > countReady(earlier)
const countReady = ({ data }: CanvasWindow) => (data as CompositionData).readyShotCount ?? 0
