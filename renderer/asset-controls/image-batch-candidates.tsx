/*
 * Offers the images of one generation run as a row of numbered cards and reports the id of the one
 * chosen. Which one is current is decided by comparing blob hashes, not ids, so candidates with
 * the same content would all be marked. Choosing a current one does nothing, since
 * `MediaVersionCard` reports that press too.
 */
import { createTovanAssetUrl } from '#schema/blob-hash'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { MediaVersionCard } from './media-version-card'

export interface ImageBatchCandidatesProps {
  candidates: readonly { id: string; blobHash: string }[]
  currentBlobHash: string | null | undefined
  /**
   * Disables all the cards at once, for example while a choice is being saved.
   */
  busy: boolean
  onSelect: (id: string) => void
}

/** The images of one run side by side, so that another of them can become the asset's. */
export function ImageBatchCandidates({ candidates, currentBlobHash, busy, onSelect }: ImageBatchCandidatesProps) {
  const { t } = useI18n()
  // A lone image leaves no choice to make.
  if (candidates.length < 2) return null
  return (
    <section aria-label={t('imageBatch.candidates')} className="grid grid-cols-4 gap-2">
      <p className="col-span-full text-xs text-fg-muted">{t('imageBatch.hint')}</p>
      {candidates.map(({ id, blobHash }, index) => (
        <MediaVersionCard
          key={id}
          mediaKind="image"
          sourceUrl={createTovanAssetUrl(blobHash)}
          createdAtLabel={String(index + 1)}
          thumbnailAlt={interpolateMessage(t('imageBatch.candidate'), { index: index + 1 })}
          currentLabel={t('canvas.mediaHistory.current')}
          isCurrent={blobHash === currentBlobHash}
          loading={busy}
          onSelect={() => blobHash !== currentBlobHash && onSelect(id)}
        />
      ))}
    </section>
  )
}
