import { ClipboardList, Lock, TriangleAlert } from 'lucide-react'
import type { GuideBoardShot, GuideBoardSource } from '#interface-rules/canvas/guide-board-sources'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { joinSentences } from '../../foundation/texts/join-sentences'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ControlTooltip } from '../../generation-controls'
import { CardNotice } from '../../library/collections/card-notice'
import { resolveGuideBoardSource } from './guide-board-source'
import { OptionSelect } from './option-select'

interface StoryboardGuideBoardSourceControlProps {
  data: ImageGenerationData
  sources: readonly GuideBoardSource[]
  disabled: boolean
  onSelectionChange: (selection: { scriptWindowId: string; shotId?: string }) => void
}

/** The shot that a guide board shows: a choice until the board has been drawn, and fixed from then on. */
export function StoryboardGuideBoardSourceControl({ data, sources, disabled, onSelectionChange }: StoryboardGuideBoardSourceControlProps) {
  const { t } = useI18n()
  const { script, shot, video, change } = resolveGuideBoardSource(data, sources)
  const nameShot = ({ index, durationSeconds: seconds, label }: GuideBoardShot) =>
    interpolateMessage(t('canvas.guideBoardNode.sourceShotLabel'), { index, seconds, label })

  function nameBoundSource() {
    if (video) return `${video.title} · ${video.label}`
    return script && shot && !data.storyboardGuideSourceVideoWindowId
      ? `${script.scriptTitle} · ${nameShot(shot)}`
      : t('canvas.guideBoardNode.sourceMissing')
  }

  return (
    <div className="grid grid-cols-1 gap-2">
      <div className="flex min-h-8 items-center gap-3">
        <span className="flex flex-none items-center gap-1.5 text-xs text-fg-muted">
          <ClipboardList size={16} />
          {t('canvas.guideBoardNode.sourceTitle')}
        </span>
        {data.storyboardGuideBinding ? (
          <>
            <CutText className="min-w-0">{nameBoundSource()}</CutText>
            <ControlTooltip content={t('canvas.guideBoardNode.sourceLocked')} className="flex-none text-fg-muted">
              <Lock size={14} />
              <span className="sr-only">{t('canvas.guideBoardNode.sourceLocked')}</span>
            </ControlTooltip>
          </>
        ) : (
          <div className="grid min-w-0 flex-1 grid-cols-[repeat(auto-fit,minmax(10rem,1fr))] gap-2">
            <OptionSelect
              label={t('canvas.guideBoardNode.sourceScript')}
              placeholder={t(sources.length > 0 ? 'canvas.guideBoardNode.selectScript' : 'canvas.guideBoardNode.noScripts')}
              value={script?.scriptWindowId}
              options={sources.map(({ scriptWindowId, scriptTitle }) => ({ value: scriptWindowId, label: scriptTitle }))}
              disabled={disabled || sources.length === 0}
              onChange={(scriptWindowId) => onSelectionChange({ scriptWindowId })}
            />
            <OptionSelect
              label={t('canvas.guideBoardNode.sourceShot')}
              placeholder={t(script ? 'canvas.guideBoardNode.selectShot' : 'canvas.guideBoardNode.selectScriptFirst')}
              value={shot?.id}
              options={script?.shots.map((option) => ({ value: option.id, label: nameShot(option) })) ?? []}
              disabled={disabled || !script}
              onChange={(shotId) => script && onSelectionChange({ scriptWindowId: script.scriptWindowId, shotId })}
            />
          </div>
        )}
      </div>
      {change && (
        <CardNotice
          tone="warning"
          icon={<TriangleAlert size={14} />}
          summary={t('common.cardNotices.stale')}
          detail={joinSentences(t(`canvas.guideBoardNode.${change}`), t(`canvas.guideBoardNode.${change}Description`))}
        />
      )}
    </div>
  )
}
