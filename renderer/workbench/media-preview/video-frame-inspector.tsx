/*
 * Draws the player, its frame controls and the capture button around one shared inspection. The
 * hook owns the state; the video element, the keys, the slider and the buttons all act through its
 * functions, so each way of moving ends in the same clamped seek. The outer component only binds
 * that state to one video. Until frame data is there the film can be played but not stepped, and a
 * veil over it says so.
 */
import { Pause, Play, StepBack, StepForward } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { assetBytesUrl } from '../../foundation/asset-bytes'
import { Button, Slider } from '../../foundation/controls'
import { isMediaControlTarget } from '../../foundation/media'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { formatVideoFrameTimestamp } from '../format-video-frame-timestamp'
import { FrameCaptureButton, FrameCaptureStatus } from './frame-capture'
import { type CaptureHandler, type FrameInspection, useFrameInspection } from './use-frame-inspection'
import { getFrameTime, getMaxFrameIndex } from './video-frames'

/**
 * The hash is what frames are read and captured by; src only feeds the player. Both should name
 * the same video, or the captured picture would differ from the one on screen.
 */
export interface VideoFrameInspectorProps {
  src: string
  poster?: string | undefined
  title: string
  videoBlobHash: string
  onFrameCaptured: CaptureHandler
}

/** Plays a stored video, steps through its frames, and captures the one that is shown. */
export function VideoFrameInspector(props: VideoFrameInspectorProps) {
  // The key makes a new hash mount a new Inspector. The hook doesn't reset its index, metadata or
  // messages by itself, so without the key they would carry over to the next video.
  return <Inspector key={props.videoBlobHash} {...props} />
}

function Inspector({ src, poster, title, videoBlobHash, onFrameCaptured }: VideoFrameInspectorProps) {
  const { t } = useI18n()
  const inspection = useFrameInspection(videoBlobHash, onFrameCaptured)
  const { metadata, metadataFailed, frameIndex } = inspection
  const group = useRef<HTMLDivElement>(null)

  // Its keys work at once, and go on working when a button that was pressed can't be pressed any more.
  useEffect(() => group.current?.focus({ preventScroll: true }), [])
  // Runs after every render, as any of them may disable the focused button: Next, for example, on
  // reaching the last frame. It moves focus only off a disabled element and leaves it alone
  // elsewhere.
  useEffect(() => {
    if (group.current?.querySelector(':focus:disabled')) group.current.focus({ preventScroll: true })
  })

  function pressKey(event: KeyboardEvent) {
    const { target } = event
    // Controls that use these keys themselves keep them. On the slider, an arrow would otherwise
    // also step the frame here.
    if (isMediaControlTarget(target) || (target as Element).closest('[role="slider"]')) return
    // Spacebar is the name older browsers give the space key. The arrows have no action before
    // metadata is there. At either end they still act, but seekToFrame clamps: -1 becomes 0.
    const act = {
      ' ': inspection.togglePlayback,
      Spacebar: inspection.togglePlayback,
      ArrowLeft: metadata && (() => inspection.seekToFrame(frameIndex - 1)),
      ArrowRight: metadata && (() => inspection.seekToFrame(frameIndex + 1)),
    }[event.key]
    // Keys without an action pass on untouched, to the browser and to the canvas.
    if (!act) return
    event.preventDefault()
    // The canvas below has these keys, too.
    event.stopPropagation()
    act()
  }

  return (
    <div
      ref={group}
      role="group"
      tabIndex={0}
      aria-label={t('canvas.frameInspector.title')}
      className="flex size-full flex-col gap-3 rounded-lg focus-visible:outline-offset-[-2px]!"
      onKeyDown={pressKey}
    >
      <div className="relative min-h-0 flex-1 overflow-hidden rounded-lg bg-well">
        <video
          {...inspection.videoProps}
          src={assetBytesUrl(src)}
          poster={poster}
          aria-label={title}
          playsInline
          preload="auto"
          draggable={false}
          className="size-full object-contain"
          onClick={inspection.togglePlayback}
        />
        {!metadata && !metadataFailed && (
          <div className="pointer-events-none absolute inset-0 grid place-items-center bg-fill-overlay text-fg-on-media">
            {t('canvas.frameInspector.preparing')}
          </div>
        )}
      </div>
      <FrameControls inspection={inspection} />
    </div>
  )
}

function FrameControls({ inspection }: { inspection: FrameInspection }) {
  const { t } = useI18n()
  const { metadata, frameIndex, isPlaying, seekToFrame } = inspection
  // 50 frames give 49. Without metadata this is 0, which disables the slider; with metadata but no
  // known length it is Infinity, which leaves Next enabled. A slider can't end at Infinity, so it
  // ends at the current frame instead, and at 1 or more so that its range is never empty.
  const lastIndex = metadata ? getMaxFrameIndex(metadata) : 0
  // Names what a press will do, not the present state; the icon follows the same flag.
  const playLabel = t(isPlaying ? 'canvas.mediaPlayer.pause' : 'canvas.mediaPlayer.play')
  return (
    <div className="grid gap-2 px-1">
      <Slider
        label={t('canvas.frameInspector.seek')}
        min={0}
        max={Math.max(1, Number.isFinite(lastIndex) ? lastIndex : frameIndex)}
        step={1}
        value={frameIndex}
        valueText={`${t('canvas.frameInspector.currentFrame')} ${frameIndex + 1}`}
        disabled={lastIndex <= 0}
        onValueChange={seekToFrame}
      />
      <div className="flex flex-wrap items-center gap-1">
        <IconButton
          label={t('canvas.frameInspector.previous')}
          icon={StepBack}
          disabled={!metadata || frameIndex === 0}
          onClick={() => seekToFrame(frameIndex - 1)}
        />
        <IconButton label={playLabel} icon={isPlaying ? Pause : Play} onClick={inspection.togglePlayback} />
        <IconButton
          label={t('canvas.frameInspector.next')}
          icon={StepForward}
          disabled={!metadata || frameIndex >= lastIndex}
          onClick={() => seekToFrame(frameIndex + 1)}
        />
        {metadata && (
          <p className="ms-2 flex flex-wrap gap-x-4 text-xs tabular-nums">
            <span className="font-medium">{formatVideoFrameTimestamp(getFrameTime(frameIndex, metadata))}</span>
            <span className="text-fg-secondary">
              {`${t('canvas.frameInspector.currentFrame')} ${frameIndex + 1}`}
              {metadata.frameCount ? ` / ${metadata.frameCount}` : ''}
              {` · ${metadata.frameRateSource === 'fallback' ? '~' : ''}${formatFrameRate(metadata.frameRate)} fps`}
            </span>
          </p>
        )}
        <span className="flex-1" />
        <FrameCaptureButton inspection={inspection} />
      </div>
      <FrameCaptureStatus inspection={inspection} />
    </div>
  )
}

/**
 * The label serves as both tooltip and accessible name, as the button itself shows only an icon.
 */
interface IconButtonProps {
  label: string
  icon: typeof Play
  disabled?: boolean
  onClick: () => void
}

/**
 * The icon is renamed to a capitalised variable because JSX takes lower-case tags for HTML
 * elements.
 */
function IconButton({ label, icon: Icon, disabled = false, onClick }: IconButtonProps) {
  return (
    <WithTooltip tooltip={label} side="top">
      <Button type="button" variant="ghost" size="icon" aria-label={label} disabled={disabled} onClick={onClick}>
        <Icon />
      </Button>
    </WithTooltip>
  )
}

/** Such as 25 or 23.976. */
const formatFrameRate = (rate: number) => `${Number(rate.toFixed(3))}`
