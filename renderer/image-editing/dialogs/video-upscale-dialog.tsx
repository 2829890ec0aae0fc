import { useQuery } from '@tanstack/react-query'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { videoUpscaleCredits } from '#schema/generation/super-resolution'
import { RUVUVEDU_VIDEO_MODEL_ID } from '#schema/generation/upscale-models'
import { findVideoUpscaleIssue, type MeasuredVideo } from '#interface-rules/image-editing/video-upscale-order'
import { localizeUserError } from '../../foundation/errors'
import { MediaPlayer, mediaPlayerLabels, useStoredVideoPosterSource } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { localStore } from '../../library/local-store'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { commitVideoUpscale } from '../queued-edit-commits'
import { ImageEditingCreditCost, ImageEditingGenerationControls } from './edit-generation-controls'
import { useCloudAccount } from './use-edit-offer'
import { type EditDialogProps, useSaving } from './use-saving'
import { EditAlert, ImageEditingWorkbenchDialog } from './workbench-dialog'

export function VideoUpscaleDialog({ subject, onClose }: EditDialogProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { data: video, error } = useQuery({
    queryKey: ['video-frame-metadata', subject.blobHash],
    queryFn: async () => (await localStore()?.getVideoFrameMetadata({ videoBlobHash: subject.blobHash })) ?? null,
    gcTime: 0,
    retry: false,
  })
  const poster = useStoredVideoPosterSource(subject.blobHash)
  const { account, toPrice } = useCloudAccount(true)
  const issue = video && findVideoUpscaleIssue(video)
  const hasModel = account?.videoModels.some(({ id, available }) => id === RUVUVEDU_VIDEO_MODEL_ID && available)
  const credits = video?.durationSeconds && !issue && hasModel ? videoUpscaleCredits(video.durationSeconds, video.frameRate) : undefined
  const saving = useSaving(async (mode) => video && credits && commitVideoUpscale(editor, subject, video, credits, mode), onClose)
  const problem = issue
    ? interpolateMessage(t(`mediaUpscale.${issue}`), { width: video.width ?? 0, height: video.height ?? 0 })
    : error !== null && localizeUserError(error, t)

  return (
    <ImageEditingWorkbenchDialog
      title={t('mediaUpscale.videoTitle')}
      description={t('mediaUpscale.videoDescription')}
      contentWidth={0}
      cost={!problem && video && <ImageEditingCreditCost price={toPrice(credits)} />}
      saveLabel={t('mediaUpscale.action')}
      saveAsCopyLabel={t('mediaUpscale.copyAction')}
      saveDisabled={credits === undefined || (account?.balanceCredits ?? 0) < credits}
      saving={saving}
    >
      <p className="text-fg-secondary">{t('mediaUpscale.videoBillingDescription')}</p>
      <MediaPlayer
        kind="video"
        src={createTovanAssetUrl(subject.blobHash)}
        poster={poster}
        durationHint={video?.durationSeconds ?? 0}
        labels={mediaPlayerLabels(t, 'video')}
        className="h-84 w-full overflow-hidden rounded-md bg-well"
        mediaClassName="absolute inset-0 object-contain"
      />
      <ImageEditingGenerationControls
        mode="cloud"
        model={{ value: RUVUVEDU_VIDEO_MODEL_ID, label: t('mediaUpscale.videoModel') }}
        disabled
      />
      {video && (
        <p className="text-xs text-fg-muted tabular-nums">
          {interpolateMessage(t('mediaUpscale.videoSourceInfo'), {
            seconds: shorten(video.durationSeconds),
            fps: shorten(video.frameRate),
          })}
        </p>
      )}
      {video && !issue && keepsSize(video) && <p className="text-xs">{t('mediaUpscale.videoKeepsSize')}</p>}
      <EditAlert>{problem}</EditAlert>
    </ImageEditingWorkbenchDialog>
  )
}

const keepsSize = ({ width, height }: MeasuredVideo) =>
  Math.min(width ?? 0, height ?? 0) >= 1080 || Math.max(width ?? 0, height ?? 0) >= 1920

const shorten = (value: number | null) => Number((value ?? 0).toFixed(2))
