import { MonitorSmartphone, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  getTaskRecoveryPhase,
  isAssetMaterializationRetry,
  isGenerationRunning,
  isOrderedElsewhere,
} from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { classNames } from '../../foundation/controls'
import { type ImageDetail, ImageWithFallback } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { CardNoticeOverlay } from '../../library/collections/card-notice'
import { GenerationProgressStatus } from './generation-progress-status'
import { describeRecovery, describeShownImage, getImageStatusMessage } from './image-status'
import './progress.css'

export interface ImageGenerationTaskMediaProps {
  data: ImageGenerationData
  alt: string
  /** Nothing is loaded while it isn't. */
  active?: boolean
  /** Fits the image inside its area, rather than covering it. */
  contain?: boolean
  sourceDetail?: ImageDetail
  /** Stands beside the progress. */
  generationAction?: ReactNode
  /** Places and sizes the notice. */
  noticeClassName?: string
}

/** Fills a positioned box with what an image generation has to show: its progress, its result or why there is none. */
export function ImageGenerationTaskMedia({
  data,
  alt,
  active = true,
  contain = false,
  sourceDetail = 'preview',
  generationAction,
  noticeClassName = '',
}: ImageGenerationTaskMediaProps) {
  const { t } = useI18n()
  const src = visibleImageGenerationUrl(data)
  const image = src && (
    <ImageWithFallback
      {...{ src, alt, active, sourceDetail }}
      className={classNames('size-full', contain ? 'object-contain' : 'object-cover')}
    />
  )

  if (isGenerationRunning(data) && !isAssetMaterializationRetry(data)) {
    const { status, generationStage: stage, queuedAt, startedAt } = data
    return (
      <>
        {image}
        <GenerationProgressStatus
          kind="image"
          {...{ status, stage, queuedAt, startedAt }}
          recoveryPhase={getTaskRecoveryPhase(data)}
          action={generationAction}
        />
      </>
    )
  }

  if (image) {
    const notice = describeShownImage(data, t)
    const Icon = isOrderedElsewhere(data) ? MonitorSmartphone : TriangleAlert
    return (
      <>
        {image}
        {notice && <CardNoticeOverlay {...notice} icon={<Icon size="1.15em" className="flex-none" />} className={noticeClassName} />}
      </>
    )
  }

  const message = getImageStatusMessage(data, t)
  const recovery = describeRecovery(data, t)
  if (!message && !recovery) return null
  const hasFailed = data.status === 'failed' && !recovery
  const isElsewhere = isOrderedElsewhere(data)
  return (
    <>
      <div className="generation-failure" data-recovering={recovery && ''} data-elsewhere={isElsewhere || undefined}>
        {isElsewhere ? <MonitorSmartphone /> : <TriangleAlert />}
        {hasFailed && (
          <p role={isElsewhere ? 'status' : 'alert'} data-generation-status-reason="">
            {message}
          </p>
        )}
      </div>
      {!hasFailed && (
        <CardNoticeOverlay
          tone={recovery ? 'warning' : 'danger'}
          summary={recovery?.summary ?? message}
          detail={[message, recovery?.detail].filter(Boolean).join('\n')}
          className={noticeClassName}
        />
      )}
    </>
  )
}
