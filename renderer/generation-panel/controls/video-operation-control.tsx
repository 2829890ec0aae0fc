import { Check, ChevronDown } from 'lucide-react'
import { VIDEO_OPERATION_MODES, type VideoOperation, videoOperationSourceLimits } from '#schema/generation/video-operation'
import { Button } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { OptionSelect } from './option-select'
import { type OperationSourceInput, useOperationSource } from './use-operation-source'

const MODES = ['generate', ...VIDEO_OPERATION_MODES] as const
const DIRECTIONS = ['backward', 'forward'] as const

/** Whether a video node makes a new clip, or edits or continues one of its inputs. */
export function VideoOperationControl(props: OperationSourceInput) {
  const { value, supported, disabled, onChange } = props
  const { t } = useI18n()
  const source = useOperationSource(props)
  const current = value?.mode ?? 'generate'

  function chooseMode(mode: (typeof MODES)[number]) {
    if (mode === current) return
    if (mode === 'generate') return onChange(undefined)
    source.keepFor(mode)
    onChange({ mode, sourceBlobHash: '', preserveOtherContent: false, ...(mode === 'extend' && { direction: 'backward' }) })
  }

  return (
    <Popover switchGroup="select">
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          aria-label={`${t('videoOperation.settings')}: ${t(`videoOperation.${current}`)}`}
          disabled={disabled}
          iconRight={<ChevronDown size={14} />}
          className="px-2"
        >
          {t(`videoOperation.${current}`)}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="start"
        collisionPadding={12}
        aria-label={t('videoOperation.settings')}
        className="grid max-h-(--radix-popover-content-available-height) w-80 grid-cols-1 gap-3 overflow-y-auto"
      >
        <div role="group" aria-label={t('videoOperation.mode')} className="grid grid-cols-2 gap-1.5">
          {MODES.map((mode) => (
            <Button
              key={mode}
              type="button"
              variant="secondary"
              aria-pressed={mode === current}
              disabled={disabled || source.isProbing || (mode !== 'generate' && !supported)}
              iconLeft={mode === current && <Check size={14} />}
              className="aria-pressed:bg-card4 aria-pressed:text-accent"
              onClick={() => chooseMode(mode)}
            >
              {t(`videoOperation.${mode}`)}
            </Button>
          ))}
        </div>
        {value && <OperationSettings {...props} value={value} source={source} />}
      </PopoverContent>
    </Popover>
  )
}

interface OperationSettingsProps extends OperationSourceInput {
  value: VideoOperation
  source: ReturnType<typeof useOperationSource>
}

function OperationSettings(props: OperationSettingsProps) {
  const { value, source, supported, otherProviders: providers, disabled, hasOwnClip, modelId, onChange } = props
  const { t } = useI18n()
  const { mode, preserveOtherContent } = value
  const isLocked = disabled || source.isProbing
  const hasSources = source.candidates.length > 0
  const mayMeanOwnClip = hasOwnClip && !value.sourceBlobHash && !source.isProbing
  return (
    <>
      {!supported && (
        <>
          <p className="text-xs text-fg-danger">
            {providers ? interpolateMessage(t('videoOperation.unsupportedByProvider'), { providers }) : t('videoOperation.unsupported')}
          </p>
          <Button type="button" variant="secondary" onClick={() => onChange(undefined)}>
            {t('videoOperation.returnToNormal')}
          </Button>
        </>
      )}
      <OptionSelect
        label={t('videoOperation.source')}
        placeholder={t('videoOperation.source')}
        value={value.sourceBlobHash}
        options={source.candidates.map(({ blobHash, title }) => ({ value: blobHash, label: title }))}
        disabled={isLocked || !hasSources}
        onChange={source.choose}
      />
      {!hasSources && <p className="text-xs text-fg-secondary">{t('videoOperation.noSource')}</p>}
      {(!hasSources || mayMeanOwnClip) && <p className="text-xs text-fg-secondary">{t('videoOperation.ownClip')}</p>}
      {source.error && (
        <p role="alert" className="text-xs text-fg-danger">
          {t(`videoOperation.${source.error}`)}
        </p>
      )}
      {mode === 'local_edit' && <p className="text-xs text-fg-secondary">{t('videoOperation.promptInstructions')}</p>}
      {mode === 'extend' && (
        <OptionSelect
          label={t('videoOperation.direction')}
          value={value.direction ?? 'backward'}
          options={DIRECTIONS.map((direction) => ({ value: direction, label: t(`videoOperation.${direction}`) }))}
          disabled={disabled}
          onChange={(direction) => onChange({ ...value, direction })}
        />
      )}
      <Button
        type="button"
        variant="secondary"
        aria-pressed={preserveOtherContent}
        disabled={isLocked}
        className="aria-pressed:bg-card4 aria-pressed:text-accent"
        onClick={() => onChange({ ...value, preserveOtherContent: !preserveOtherContent })}
      >
        {t(preserveOtherContent ? 'videoOperation.preserveOn' : 'videoOperation.preserveOff')}
      </Button>
      <div className="grid gap-1 text-xs text-fg-muted">
        <p>{t('videoOperation.disclaimer')}</p>
        <p>{interpolateMessage(t('videoOperation.sourceRange'), videoOperationSourceLimits(modelId, mode))}</p>
        <p>{t(mode === 'extend' ? 'videoOperation.outputDuration' : 'videoOperation.sourceDuration')}</p>
      </div>
    </>
  )
}
