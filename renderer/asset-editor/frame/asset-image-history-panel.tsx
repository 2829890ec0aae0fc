/*
 * Lists the earlier states of an asset as cards, from which one can be made current again. The
 * versions are filtered and sorted on each render, and a click hands the chosen one to the caller,
 * which does the switching. Some cards stand for texts and have no picture.
 */
import { visibleStoredImageUrl } from '#schema/canvas/visible-images'
import type { WorldAssetImageVersion } from '#schema/records/world'
import { compareLaterFirst } from '#interface-rules/world-assets/index'
import { MediaVersionCard } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useCompactDate } from '../../library/collections/use-compact-date'

export interface AssetImageHistoryPanelProps {
  versions: readonly WorldAssetImageVersion[]
  /** No version can be chosen meanwhile. */
  loading: boolean
  /**
   * Not called for the version that is current already.
   */
  onActivate: (version: WorldAssetImageVersion) => void
}

/** Every image that an asset has had, the newest first, and what it said before that was replaced. */
export function AssetImageHistoryPanel({ versions, loading, onActivate }: AssetImageHistoryPanelProps) {
  const { t } = useI18n()
  const formatTime = useCompactDate()
  const title = t('worlds.assetDialog.history.title')
  // flatMap builds a new array, so the sort leaves the caller's read-only list as it was.
  const shown = versions
    .flatMap((version) => {
      // Turns null into undefined, so that a missing picture has one form for the card.
      const url = visibleStoredImageUrl(version) ?? undefined
      // Drops a version that has a picture which can't be shown, but keeps one that never had a
      // picture, as its texts are still worth going back to. A version with a hash and no URL is
      // left out; one with neither stays.
      return url || !version.blobHash ? [{ version, url }] : []
    })
    .sort((a, b) => compareLaterFirst(a.version.createdAt, b.version.createdAt))
  // The empty notice goes by what is left after the filter, so it also appears when every version
  // was dropped. Missing texts and a label that doesn't apply are filtered out before joining, so
  // that no stray line break or dot remains.
  return (
    <section aria-label={title}>
      <header className="pb-3">
        <h3 className="text-xs font-semibold">{title}</h3>
        <p className="mt-0.5 text-2xs text-fg-muted">{t('worlds.assetDialog.history.hint')}</p>
      </header>
      {shown.length === 0 && (
        <p className="rounded-md border border-dashed border-border-strong p-3 text-2xs text-fg-muted">
          {t('worlds.assetDialog.history.empty')}
        </p>
      )}
      <div className="grid grid-cols-[repeat(auto-fill,min(100%,9rem))] gap-2">
        {shown.map(({ version, url }) => (
          <MediaVersionCard
            key={version.id}
            mediaKind="image"
            sourceUrl={url}
            text={[version.description, version.basePrompt].filter(Boolean).join('\n')}
            createdAtLabel={[isOfTexts(version) && t('worlds.assetDialog.history.earlierText'), formatTime(version.createdAt)]
              .filter(Boolean)
              .join(' · ')}
            currentLabel={t('worlds.assetDialog.history.current')}
            thumbnailAlt={t('worlds.assetDialog.history.thumbnailAlt')}
            isCurrent={version.isCurrent}
            loading={loading}
            onSelect={() => !version.isCurrent && onActivate(version)}
          />
        ))}
      </div>
    </section>
  )
}

/** Somebody else has written other texts for the same picture, or there was none. */
const isOfTexts = ({ blobHash, generationSource: { agentTexts, isOverwritten } }: WorldAssetImageVersion) =>
  !blobHash || agentTexts !== undefined || isOverwritten === true
