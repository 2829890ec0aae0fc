import { ChevronLeft, ChevronRight } from 'lucide-react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { IMAGE_EDIT_OPERATIONS } from '#schema/generation/image-edits'
import { isOneOf, toRecord } from '#schema/record-reading'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { MediaHistoryGroup } from '#interface-rules/image-editing/media-history'
import { MediaVersionCard } from '../../asset-controls'
import { Button } from '../../foundation/controls'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useCompactDate } from '../../library/collections/use-compact-date'

interface Choosing {
  busy: boolean
  onSelect: (version: LocalCanvasMediaVersion) => void
}

export function VersionRow({ versions, ...choosing }: Choosing & { versions: readonly LocalCanvasMediaVersion[] }) {
  const { t } = useI18n()
  return (
    <div className="grid auto-cols-[12rem] grid-flow-col gap-2 overflow-x-auto">
      {versions.map((version) => (
        <VersionCard key={version.id} version={version} alt={t(`canvas.mediaHistory.${version.mediaKind}ThumbnailAlt`)} {...choosing} />
      ))}
    </div>
  )
}

interface VersionPagesProps extends Choosing {
  pages: readonly MediaHistoryGroup[]
  selectedKey: string | undefined
  onPageChange: (key: string) => void
}

/** For a history with batches, each of which is a page. */
export function VersionPages({ pages, selectedKey, onPageChange, ...choosing }: VersionPagesProps) {
  const { t } = useI18n()
  const formatTime = useTimeFormat()
  const index = Math.max(
    0,
    pages.findIndex(({ key }) => key === selectedKey),
  )
  const { versions = [], batchKey } = pages[index] ?? {}
  const unit = pages.every((page) => page.batchKey) ? 'Batch' : 'Page'
  const heading = t(`canvas.mediaHistory.${!batchKey ? 'title' : index === 0 ? 'latestBatch' : 'previousBatch'}`)

  const turn = (way: 'newer' | 'older', page: MediaHistoryGroup | undefined) => (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      {...(way === 'newer' ? { iconLeft: <ChevronLeft /> } : { iconRight: <ChevronRight /> })}
      disabled={!page || choosing.busy}
      onClick={() => page && onPageChange(page.key)}
    >
      {t(`canvas.mediaHistory.${way}${unit}`)}
    </Button>
  )

  return (
    <div className="grid w-md max-w-full gap-2">
      <div className="flex items-baseline justify-between gap-4">
        <h2 className="font-semibold">{interpolateMessage(heading, { count: versions.length })}</h2>
        {batchKey && versions[0] && <span className="text-xs text-fg-muted">{formatTime(versions[0])}</span>}
      </div>
      <div className="grid grid-cols-4 gap-2">
        {versions.map((version, place) => (
          <VersionCard
            key={version.id}
            version={version}
            alt={interpolateMessage(t('canvas.mediaHistory.candidateAlt'), { index: place + 1 })}
            compact={Boolean(batchKey)}
            {...choosing}
          />
        ))}
      </div>
      {pages.length > 1 && (
        <div className="flex items-center justify-between">
          {turn('newer', pages[index - 1])}
          <span aria-live="polite" className="text-xs text-fg-muted tabular-nums">
            {interpolateMessage(t('canvas.mediaHistory.pagePosition'), { current: index + 1, total: pages.length })}
          </span>
          {turn('older', pages[index + 1])}
        </div>
      )}
    </div>
  )
}

function VersionCard({
  version,
  alt,
  compact = false,
  ...choosing
}: Choosing & { version: LocalCanvasMediaVersion; alt: string; compact?: boolean }) {
  const { t } = useI18n()
  const formatTime = useTimeFormat()
  return (
    <MediaVersionCard
      mediaKind={version.mediaKind}
      sourceUrl={createTovanAssetUrl(version.blobHash)}
      createdAtLabel={
        version.isFileMissing
          ? t('canvas.mediaHistory.fileMissing')
          : [nameVersion(version, t), formatTime(version)].filter(Boolean).join(' · ')
      }
      currentLabel={t('canvas.mediaHistory.current')}
      thumbnailAlt={alt}
      isCurrent={version.isCurrent}
      loading={choosing.busy || version.isFileMissing}
      compact={compact}
      onSelect={() => choosing.onSelect(version)}
    />
  )
}

function nameVersion({ generationSnapshot: { generationSource, editOperation }, mimeType }: LocalCanvasMediaVersion, t: Translate) {
  const { source, originalBlobHash } = toRecord(generationSource)
  if (isOneOf(IMAGE_EDIT_OPERATIONS, editOperation)) return t(`canvas.imageEditor.actions.${editOperation}`)
  if (source === 'canvas_import_original') return t('canvas.mediaHistory.originalImage')
  return originalBlobHash && mimeType === 'image/webp' ? t('canvas.mediaHistory.optimizedImage') : undefined
}

function useTimeFormat() {
  const format = useCompactDate()
  return ({ createdAt }: LocalCanvasMediaVersion) => format(createdAt)
}
