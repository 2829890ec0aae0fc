import { Film, Sparkles } from 'lucide-react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { TOPAZ_VIDEO_MODEL_ID } from '#schema/generation/upscale-models'
import { Badge, Button } from '../../foundation/controls'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ControlSeparator, ControlTooltip, CreditRechargeButton, GenerationCreditCost } from '../../generation-controls'

type Known<Value> = Value | null | undefined

interface UpscaleSource {
  sourceWidth?: Known<number>
  sourceHeight?: Known<number>
  sourceDuration?: Known<number>
  sourceFps?: Known<number>
  upscaleModelId?: Known<string>
  upscaleFactor?: Known<number>
  resolution?: Known<string>
}

interface VideoUpscaleControlsProps {
  source: UpscaleSource
  sourceTitle: string | undefined
  estimatedCredits: Known<number>
  modelAvailable: boolean
  insufficientCredits: boolean
  pricingLoading: boolean
  /** Without it the action leads to signing in. */
  cloudGenerationAllowed: boolean
  status: string | undefined
  /** The cloud still has what was paid for, so the action only fetches it. */
  fetchesResult?: boolean
  onRerun: () => void
}

/** The panel's content for an enlarged copy of a video, which has no prompt and no settings of its own. */
export function VideoUpscaleControls(props: VideoUpscaleControlsProps) {
  const { source, sourceTitle, estimatedCredits, modelAvailable, cloudGenerationAllowed, status, fetchesResult = false } = props
  const { t } = useI18n()
  const isGenerating = isGenerationRunning({ status })
  const isOrder = cloudGenerationAllowed && !fetchesResult
  const insufficientCredits = props.insufficientCredits && !fetchesResult
  const isUnavailable = isOrder && (!modelAvailable || typeof estimatedCredits !== 'number')
  const usesFactor = source.upscaleModelId === TOPAZ_VIDEO_MODEL_ID
  const metadata = describeUpscaleSource(source, t)
  const orderAction = status === 'failed' ? 'canvas.prompt.videoUpscale.retry' : 'canvas.prompt.videoUpscale.regenerate'
  const action = t(fetchesResult ? 'canvas.generationTasks.resumeOriginal' : orderAction)
  const name = sourceTitle || t('canvas.prompt.videoUpscale.sourceFallback')

  function explainAction() {
    if (isGenerating) return t('canvas.prompt.disabled.generating')
    if (insufficientCredits) return t('canvas.prompt.disabled.insufficientCredits')
    return isUnavailable ? t('canvas.prompt.videoUpscale.unavailable') : action
  }

  return (
    <div className="grid grid-cols-1 gap-3">
      <ControlTooltip
        content={<span className="whitespace-pre-line">{`${t('mediaUpscale.videoDescription')}\n${metadata}`.trim()}</span>}
        className="max-w-full justify-self-start"
      >
        <Badge className="min-w-0">
          <Film size={12} className="flex-none" />
          <span className="truncate">{interpolateMessage(t('canvas.prompt.videoUpscale.sourceCapsule'), { name })}</span>
        </Badge>
      </ControlTooltip>
      <div className="flex items-center gap-3 whitespace-nowrap">
        {t('canvas.prompt.generationModes.cloud')}
        <ControlSeparator />
        {t(usesFactor ? 'mediaUpscale.topazVideoModel' : 'mediaUpscale.videoModel')}
        <ControlSeparator />
        {usesFactor
          ? interpolateMessage(t('canvas.prompt.videoUpscale.factorTarget'), { factor: source.upscaleFactor ?? 2 })
          : (source.resolution ?? '1080p')}
        {metadata && <ControlSeparator />}
        <span className="flex-1 truncate text-xs text-fg-muted">{metadata}</span>
        {isOrder && modelAvailable && <GenerationCreditCost credits={estimatedCredits} insufficient={insufficientCredits} />}
        {insufficientCredits && !isGenerating && <CreditRechargeButton />}
        <ControlTooltip content={explainAction()} className="flex-none">
          <Button
            type="button"
            iconLeft={<Sparkles size={16} />}
            loading={isGenerating}
            disabled={isUnavailable || (isOrder && (props.pricingLoading || insufficientCredits))}
            onClick={() => props.onRerun()}
          >
            {action}
          </Button>
        </ControlTooltip>
      </div>
    </div>
  )
}

function describeUpscaleSource({ sourceWidth, sourceHeight, sourceDuration, sourceFps }: UpscaleSource, t: Translate): string {
  const round = (value: number) => Number(value.toFixed(2))
  const size = sourceWidth && sourceHeight && `${sourceWidth} × ${sourceHeight}`
  const timing =
    sourceDuration &&
    sourceFps &&
    interpolateMessage(t('mediaUpscale.videoSourceInfo'), { seconds: round(sourceDuration), fps: round(sourceFps) })
  return [size, timing].filter(Boolean).join(' · ')
}
