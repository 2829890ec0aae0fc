import { History } from 'lucide-react'
import { useRef, useState } from 'react'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import {
  canvasMediaHistoryPages,
  completedImageHistoryBatch,
  groupCanvasMediaHistory,
  markShownVersion,
} from '#interface-rules/image-editing/media-history'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { NodeBarButton } from '../../generation-controls'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { reportEditFailure } from '../edit-failure'
import { VersionPages, VersionRow } from './media-history-views'
import { useMediaVersions } from './use-media-versions'

interface CanvasMediaHistoryPopoverProps {
  windowId: string
  /** A node without a picture has no button yet, but its first batch is waited for. */
  shownBlobHash: string | undefined
  imageData?: ImageGenerationData
}

/** All that a node has shown. It opens by itself when a batch is ready to be chosen from. */
export function CanvasMediaHistoryPopover({ windowId, shownBlobHash, imageData }: CanvasMediaHistoryPopoverProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const projectId = useEditorState((state) => state.project.id)
  const { versions: stored, problem, reload } = useMediaVersions(projectId, windowId)
  const versions = markShownVersion(stored, shownBlobHash)
  const visible = Boolean(shownBlobHash)
  const content = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  const [busy, setBusy] = useState(false)
  const [pageKey, setPageKey] = useState<string>()
  const [seen, setSeen] = useState(imageData)
  const [waitingBatch, setWaitingBatch] = useState<string | null>(null)
  const pages = canvasMediaHistoryPages(groupCanvasMediaHistory(versions))
  const title = t('canvas.mediaHistory.title')

  if (seen !== imageData) {
    setSeen(imageData)
    setWaitingBatch(imageData?.status === 'complete' ? (completedImageHistoryBatch(seen, imageData) ?? waitingBatch) : null)
  }
  const arrived = waitingBatch && pages.find((page) => page.batchKey === waitingBatch && page.versions.length > 1)
  if (visible && arrived) {
    setWaitingBatch(null)
    setPageKey(arrived.key)
    setOpen(true)
  }

  function changeOpen(next: boolean) {
    setOpen(next)
    if (next) void reload()
    else setWaitingBatch(null)
  }

  async function activateVersion(version: LocalCanvasMediaVersion) {
    // The card is about to be disabled, and would leave the keys to the canvas.
    content.current?.focus()
    setBusy(true)
    try {
      await editor.activateMediaVersion(version)
      appToast.success(t('canvas.mediaHistory.activateSuccess'))
      await reload()
    } catch (error) {
      reportEditFailure(error, t, 'media version activation', t('canvas.mediaHistory.activateFailed'))
    } finally {
      setBusy(false)
    }
  }

  if (!visible) return null
  const choosing = { busy, onSelect: (version: LocalCanvasMediaVersion) => void activateVersion(version) }
  return (
    <Popover open={open} onOpenChange={changeOpen}>
      <PopoverTrigger asChild>
        <NodeBarButton iconOnly icon={<History />} label={title} tooltip={open ? '' : title} />
      </PopoverTrigger>
      <PopoverContent
        ref={content}
        side="top"
        sideOffset={10}
        aria-label={title}
        {...{ [WHEEL_SURFACE]: `media-history:${windowId}` }}
        className="grid max-h-(--radix-popover-content-available-height) w-auto max-w-[min(46rem,100vw-2rem)] gap-2 overflow-y-auto p-3"
      >
        {!problem && pages.some(({ batchKey }) => batchKey) ? (
          <VersionPages pages={pages} selectedKey={pageKey} onPageChange={setPageKey} {...choosing} />
        ) : (
          <>
            <div>
              <h2 className="font-semibold">{title}</h2>
              <p className="text-xs text-fg-muted">{t('mediaHistoryRestore.hint')}</p>
            </div>
            {problem ? (
              <p className="py-4 text-center text-fg-secondary">{t(`canvas.mediaHistory.${problem}`)}</p>
            ) : (
              <VersionRow versions={versions} {...choosing} />
            )}
          </>
        )}
      </PopoverContent>
    </Popover>
  )
}
