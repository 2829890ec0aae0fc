/*
 * Floats two bars over the 3D view: one names the active camera and offers the way back to the
 * free view, the other holds the transform mode, grid, snapping and timeline switches. Grid and
 * snapping are changes to the stage itself and go through updateStage. The transform mode and the
 * open timeline are workspace state and leave the stage data alone. The bars keep no state of
 * their own and redraw from those two sources.
 */
import { ChartGantt, Grid3x3, Magnet, Move3d, Rotate3d, Scale3d, Video } from 'lucide-react'
import { Button, classNames, Segment, Segments } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { CutText } from '../../foundation/page-chrome'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import type { TransformMode } from '../viewport/viewport-props'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'

/**
 * Takes no position of its own: each user adds the offsets, and the nearest positioned ancestor is
 * what they count from. The width follows the content up to 90% of that ancestor.
 */
export const FLOATING_BAR =
  'absolute flex w-max max-w-[90%] items-center gap-1 rounded-xl border border-border-strong bg-card2 p-1 shadow-float'

/**
 * The const assertion keeps the modes as literal types, so the text keys built from them below
 * stay exact instead of widening to any string.
 */
const TRANSFORM_MODES = [
  { mode: 'translate', Icon: Move3d },
  { mode: 'rotate', Icon: Rotate3d },
  { mode: 'scale', Icon: Scale3d },
] as const

export function StageToolbar() {
  const { t } = useI18n()
  // These methods are taken off the session and called without it, so they must not depend on
  // this.
  const { set, updateStage, toggleTimeline, activateCamera } = useStageSession()
  const { stage, cameras, activeCameraId } = useStageData()
  const transformMode = useWorkspaceState((state) => state.transformMode)
  const timelineOpen = useWorkspaceState((state) => state.timelineOpen)
  // Stays undefined when no camera is active or the id matches none, and then the camera bar is
  // left out.
  const camera = cameras.find(({ id }) => id === activeCameraId)
  // Leaving the camera means activating undefined. The cast on the transform mode holds because
  // the segments take their values from TRANSFORM_MODES. Grid and snapping write the opposite of
  // the value shown. The timeline button also stops playback, since toggleTimeline does so whether
  // it opens or closes the panel.
  return (
    <>
      {camera && (
        <div className={classNames(FLOATING_BAR, 'top-3 left-3 gap-2 pl-3')}>
          <Video size={16} className="flex-none text-fg-brand" />
          <CutText className="max-w-40">{camera.name}</CutText>
          <WithTooltip tooltip={t('directorStage.cameras.freeViewHint')}>
            <Button variant="secondary" size="sm" onClick={() => activateCamera(undefined)}>
              {t('directorStage.cameras.freeView')}
            </Button>
          </WithTooltip>
        </div>
      )}
      <div className={classNames(FLOATING_BAR, 'bottom-3 left-1/2 -translate-x-1/2')}>
        <Segments
          aria-label={t('directorStage.transformModes.title')}
          value={transformMode}
          onValueChange={(mode) => set({ transformMode: mode as TransformMode })}
        >
          {TRANSFORM_MODES.map(({ mode, Icon }) => (
            <Segment key={mode} value={mode} aria-label={t(`directorStage.transformModes.${mode}`)} className="p-0">
              <WithTooltip tooltip={t(`directorStage.transformModes.${mode}`)}>
                <span className="grid h-full w-8 place-items-center">
                  <Icon size={17} />
                </span>
              </WithTooltip>
            </Segment>
          ))}
        </Segments>
        <ToolButton
          icon={Grid3x3}
          label={t('directorStage.scene.grid')}
          pressed={stage.gridVisible}
          onClick={() => updateStage({ gridVisible: !stage.gridVisible })}
        />
        <ToolButton
          icon={Magnet}
          label={t('directorStage.scene.snap')}
          pressed={stage.snapToGrid}
          onClick={() => updateStage({ snapToGrid: !stage.snapToGrid })}
        />
        <span className="mx-1 h-5 w-px bg-border-strong" />
        <Button
          variant="ghostSecondary"
          aria-pressed={timelineOpen}
          className={classNames(timelineOpen && 'bg-card4 text-accent')}
          iconLeft={<ChartGantt size={17} />}
          onClick={toggleTimeline}
        >
          {t('directorStage.timeline.title')}
        </Button>
      </div>
    </>
  )
}
