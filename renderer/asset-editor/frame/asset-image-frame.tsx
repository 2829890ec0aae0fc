/*
 * Lays the states of an image over each other in one box of fixed shape. The picture stays
 * whenever there is a URL, and a failure or the progress comes on top of it. Without a picture,
 * the error or the empty label fills the box until a run starts.
 */
import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { ViewfinderCorners } from '../../foundation/controls'
import { ImageWithFallback } from '../../foundation/media'
import { ImageFullScreen } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { GenerationLoadingIndicator } from '../../generation-controls'
import { CardNoticeOverlay } from '../../library/collections/card-notice'

/**
 * The three progress fields are gathered by the rest parameter and are used only while loading is
 * true.
 */
export interface AssetImageFrameProps {
  imageUrl: string | null | undefined
  imageAlt: string
  emptyLabel: string
  loading: boolean
  loadingLabel: string
  loadingStartedAt?: string
  /** Stands beside the progress. */
  loadingAction?: ReactNode
  /**
   * An empty string counts as no error.
   */
  errorLabel?: string
}

/** The whole image, or why there is none. A run's progress lies over it. */
export function AssetImageFrame({ imageUrl, imageAlt, emptyLabel, loading, errorLabel, ...progress }: AssetImageFrameProps) {
  const { t } = useI18n()
  // A new run hides the failure of the one before. The result is falsy both while loading and when
  // there is no label, so one check covers both cases.
  const error = !loading && errorLabel
  // With a picture, the error is a notice over it, so the picture is not lost from view. Without
  // one, it takes the place of the empty label and can scroll and be selected, since a message may
  // be long.
  return (
    <div className="relative isolate grid aspect-video w-full place-items-center overflow-hidden rounded-lg bg-well">
      {imageUrl && (
        <ImageFullScreen
          src={imageUrl}
          alt={imageAlt}
          closeLabel={t('common.actions.close')}
          className="absolute! inset-0 -outline-offset-2"
        >
          <ImageWithFallback src={imageUrl} alt={imageAlt} sourceDetail="original" className="size-full object-contain" />
        </ImageFullScreen>
      )}
      {imageUrl && error && <CardNoticeOverlay tone="danger" summary={error} />}
      {!imageUrl && !loading && (
        <>
          <ViewfinderCorners />
          {error ? (
            <div className="grid justify-items-center gap-2 px-10 text-center text-fg-danger">
              <TriangleAlert size={20} />
              <p role="alert" className="max-h-28 overflow-y-auto select-text">
                {error}
              </p>
            </div>
          ) : (
            <p className="px-10 text-center text-fg-muted">{emptyLabel}</p>
          )}
        </>
      )}
      {loading && (
        <GenerationLoadingIndicator
          showElapsedHint
          showProgressBar
          label={progress.loadingLabel}
          startedAt={progress.loadingStartedAt}
          action={progress.loadingAction}
        />
      )}
    </div>
  )
}
