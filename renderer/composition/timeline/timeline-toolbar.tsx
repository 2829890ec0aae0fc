/*
 * Draws the bar above the tracks: edits on one side, playback in the middle, and snapping, zoom,
 * mute and full screen on the other. It holds no part of the film itself: its buttons call the
 * timeline commands, the clock or the callbacks of the parent. What depends on the clock is read
 * through narrow selectors, so that during playback mostly the timecode is rendered.
 */
import {
  Copy,
  Magnet,
  Maximize,
  Minimize,
  MoveHorizontal,
  Pause,
  Play,
  Redo2,
  SkipBack,
  SkipForward,
  SquareSplitHorizontal,
  Trash2,
  Undo2,
  Volume2,
  VolumeX,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import type { RefObject } from 'react'
import { useStore } from 'zustand'
import { getCompositionDuration } from '#schema/canvas/composition/composition-clip'
import { formatTimecode } from '#timeline/timecode'
import { canSplitClip } from '#timeline/timeline-edits'
import { TIMELINE_ZOOM_LEVELS } from '#timeline/timeline-geometry'
import { Slider } from '../../foundation/controls'
import { useFullscreen } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import type { CompositionClock } from '../composition-clock'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import type { ClipEditing, TimelineCommands } from './use-timeline-commands'

interface TimelineToolbarProps extends ClipEditing {
  commands: TimelineCommands
  /**
   * Held by the parent, because the tracks need it too; the magnet button only asks for the
   * opposite.
   */
  snaps: boolean
  /**
   * An index into TIMELINE_ZOOM_LEVELS, whose first and last entries are also the ends of the
   * slider.
   */
  zoomIndex: number
  /** What fills the screen. */
  root: RefObject<HTMLElement | null>
  onSnapsChange: (snaps: boolean) => void
  /**
   * Whoever handles this must clamp the index, as the zoom buttons aren't disabled at the ends: at
   * level 0, zooming out asks for -1, which zoomTo turns back into 0.
   */
  onZoom: (index: number) => void
  /**
   * Needs no argument, since the parent knows both the clips and the width of the view.
   */
  onFit: () => void
}

const TEXTS = 'canvas.compositionDialog.timeline'

/**
 * Delete, duplicate and mute need a selected clip; split also needs the playhead at a place where
 * that clip can be cut.
 */
export function TimelineToolbar({
  clips,
  selected,
  clock,
  commands,
  snaps,
  zoomIndex,
  root,
  onSnapsChange,
  onZoom,
  onFit,
}: TimelineToolbarProps) {
  const { t } = useI18n()
  // Only the flag is selected, so a change of the time alone doesn't render the bar.
  const isPlaying = useStore(clock.store, (state) => state.isPlaying)
  // Gives a boolean, so the bar renders when the answer changes and not with each step of the
  // playhead. Without a selected clip it is false, and canSplitClip isn't asked.
  const canSplit = useStore(clock.store, ({ currentTimeSec }) => selected !== undefined && canSplitClip(selected, currentTimeSec))
  // The root is the section around the bar and the tracks, so both fill the screen together.
  const { isFullscreen, toggleFullscreen } = useFullscreen(root)
  // Serves as the total in the timecode and as the target of the skip to the end.
  const duration = getCompositionDuration(clips)
  return (
    <div className="flex min-h-14.5 flex-wrap items-center justify-between gap-x-4 border-b border-border bg-card px-3">
      <div className="flex items-center gap-0.5">
        <ToolButton icon={Undo2} label={t(`${TEXTS}.undo`)} disabled={!commands.canUndo} onClick={commands.undo} />
        <ToolButton icon={Redo2} label={t(`${TEXTS}.redo`)} disabled={!commands.canRedo} onClick={commands.redo} />
        {RULE}
        <ToolButton icon={SquareSplitHorizontal} label={t(`${TEXTS}.split`)} disabled={!canSplit} onClick={commands.split} />
        <ToolButton icon={Trash2} label={t(`${TEXTS}.delete`)} disabled={!selected} onClick={commands.remove} />
        <ToolButton icon={Copy} label={t(`${TEXTS}.duplicate`)} disabled={!selected} onClick={commands.duplicate} />
      </div>
      <div className="flex items-center gap-1">
        <ToolButton icon={SkipBack} label={t(`${TEXTS}.seekStart`)} onClick={() => clock.seek(0)} />
        <ToolButton
          icon={isPlaying ? Pause : Play}
          label={t(`canvas.compositionDialog.player.${isPlaying ? 'pause' : 'play'}`)}
          variant="secondary"
          size="iconLg"
          round
          onClick={clock.togglePlay}
        />
        <ToolButton icon={SkipForward} label={t(`${TEXTS}.seekEnd`)} onClick={() => clock.seek(duration)} />
        <Timecode {...{ clock, duration }} />
      </div>
      <div className="flex items-center gap-0.5">
        <ToolButton icon={Magnet} label={t(`${TEXTS}.snap`)} pressed={snaps} onClick={() => onSnapsChange(!snaps)} />
        {RULE}
        <ToolButton icon={ZoomOut} label={t(`${TEXTS}.zoomOut`)} onClick={() => onZoom(zoomIndex - 1)} />
        <div className="w-24 px-1 max-[1120px]:hidden">
          <Slider
            label={t(`${TEXTS}.zoom`)}
            min={0}
            max={TIMELINE_ZOOM_LEVELS.length - 1}
            step={1}
            value={zoomIndex}
            onValueChange={onZoom}
          />
        </div>
        <ToolButton icon={ZoomIn} label={t(`${TEXTS}.zoomIn`)} onClick={() => onZoom(zoomIndex + 1)} />
        {RULE}
        <ToolButton
          icon={selected?.muted ? VolumeX : Volume2}
          label={t(`${TEXTS}.${selected?.muted ? 'unmute' : 'mute'}`)}
          disabled={!selected}
          onClick={commands.toggleMute}
        />
        <ToolButton icon={MoveHorizontal} label={t(`${TEXTS}.fit`)} className="max-[960px]:hidden" onClick={onFit} />
        <ToolButton
          icon={isFullscreen ? Minimize : Maximize}
          label={t(`${TEXTS}.${isFullscreen ? 'exitFullscreen' : 'fullscreen'}`)}
          className="max-[960px]:hidden"
          onClick={toggleFullscreen}
        />
      </div>
    </div>
  )
}

/**
 * One element stands in several places, which React allows because elements are never changed. It
 * may be declared below the toolbar, since it is read only when the toolbar renders, after the
 * module has loaded.
 */
const RULE = <span aria-hidden className="mx-1 h-4 w-px bg-border-strong" />

/**
 * A component of its own, so that the running time renders this paragraph and not all the buttons.
 */
function Timecode({ clock, duration }: { clock: CompositionClock; duration: number }) {
  // Formatted inside the selector: the store hook compares the texts, so two times that read the
  // same cause no render.
  const now = useStore(clock.store, ({ currentTimeSec }) => formatTimecode(currentTimeSec))
  return (
    <p role="timer" className="ms-2 whitespace-nowrap text-fg-muted tabular-nums">
      <span className="font-semibold text-fg">{now}</span> / {formatTimecode(duration)}
    </p>
  )
}
