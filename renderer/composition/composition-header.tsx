import { CircleStop, Download, RefreshCw, Scissors } from 'lucide-react'
import { type CompositionClip, getCompositionDuration } from '#schema/canvas/composition/composition-clip'
import { resolveCompositionOutputSize } from '#schema/canvas/composition/composition-export'
import type { CompositionData } from '#schema/canvas/composition/composition-record'
import { COMPOSITION_EXPORT_PRESET_IDS, getCompositionExportPreset } from '#schema/canvas/composition/export-presets'
import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import { formatMediaTime } from '#schema/format-media-time'
import { Button } from '../foundation/controls'
import { DialogTitle, WithTooltip } from '../foundation/overlays'
import { WorkspaceHeaderBar, WorkspaceHeaderIdentity } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { AspectRatioSelector } from '../generation-controls'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { ChoiceSelect } from '../foundation/controls/choice-select'
import { cancelExport, formatExportShare, useRunningExport } from '../library/film-exports'
import { compositionWorkflow } from './composition-workflow'
import { ToolButton } from '../foundation/page-chrome/tool-button'

interface CompositionHeaderProps {
  windowId: string
  title: string | undefined
  data: CompositionData
  clips: readonly CompositionClip[]
  canResetOrder: boolean
  /** Why nothing can be exported. */
  blockerLabel: string | undefined
}

export function CompositionHeader({ windowId, title, data, clips, canResetOrder, blockerLabel }: CompositionHeaderProps) {
  const { t } = useI18n()
  const workflow = compositionWorkflow(useCanvasEditor())
  const name = title || t('canvas.compositionDialog.title')
  const running = useRunningExport(data)
  const projectSize = resolveCompositionOutputSize({ ...data, exportPresetId: 'project' }, clips)
  const summary = [
    t('canvas.compositionDialog.workspaceSubtitle'),
    interpolateMessage(t('canvas.compositionDialog.summaryClips'), { count: clips.length }),
    formatMediaTime(getCompositionDuration(clips)),
  ]
  const actions = (
    <>
      {canResetOrder && (
        <ToolButton
          icon={RefreshCw}
          label={t('canvas.compositionDialog.resetSourceOrder')}
          onClick={() => workflow.resetCompositionClipOrder(windowId)}
        />
      )}
      <AspectRatioSelector
        label={t('canvas.aspectRatios.label')}
        value={data.aspectRatioId}
        defaultValue={DEFAULT_VIDEO_ASPECT_RATIO_ID}
        onValueChange={(id) => workflow.updateCompositionAspectRatio(windowId, id)}
      />
      <ChoiceSelect
        label={t('canvas.compositionDialog.exportPreset.label')}
        className="w-64 flex-none"
        value={getCompositionExportPreset(data.exportPresetId).id}
        choices={COMPOSITION_EXPORT_PRESET_IDS}
        nameOf={(id) =>
          id === 'project'
            ? interpolateMessage(t('canvas.compositionDialog.exportPreset.projectSize'), { ...projectSize })
            : t(`canvas.compositionDialog.exportPreset.${id}`)
        }
        onChange={(id) => workflow.updateCompositionExportPreset(windowId, id)}
      />
      {running && (
        <ToolButton icon={CircleStop} label={t('canvas.compositionDialog.cancelExport')} onClick={() => cancelExport(running.id)} />
      )}
      <WithTooltip tooltip={blockerLabel}>
        <span>
          <Button
            size="lg"
            iconLeft={<Download size={16} />}
            loading={data.status === 'composing' || running !== undefined}
            disabled={blockerLabel !== undefined}
            onClick={() => void workflow.runComposition(windowId)}
          >
            {running ? formatExportShare(running.share, t) : t('canvas.compositionDialog.compose')}
          </Button>
        </span>
      </WithTooltip>
    </>
  )
  return (
    <>
      <DialogTitle className="sr-only">{name}</DialogTitle>
      <WorkspaceHeaderBar
        leading={<WorkspaceHeaderIdentity icon={Scissors} title={name} description={summary.join(' · ')} />}
        actions={actions}
        closeLabel={t('canvas.compositionDialog.close')}
      />
    </>
  )
}
