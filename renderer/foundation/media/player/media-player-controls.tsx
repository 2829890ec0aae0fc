/*
 * Draws the sliders, buttons and time of a player from the values it is given and reports input
 * through callbacks. It keeps no state, so a slider or an icon changes for good only when the
 * caller passes a new value back. Position, length and volume are brought into range before they
 * reach a slider, while the time text is made from the values as they came.
 */
import { Maximize, Minimize, Pause, Play, Volume2 } from 'lucide-react'
import type { CSSProperties } from 'react'
import { formatMediaTime } from '#schema/format-media-time'
import { Button, classNames } from '../../controls'
import './media-player.css'
import { clampMediaTime, clampMediaVolume, readMediaDuration } from './media-rules'

/** The translated names of the player and its controls. */
export interface MediaPlayerLabels {
  player: string
  play: string
  pause: string
  seek: string
  volume: string
  fullscreen: string
  exitFullscreen: string
}

export interface MediaPlayerState {
  /** In seconds. */
  currentTime: number
  /** In seconds, 0 while it is unknown. */
  duration: number
  /**
   * Chooses the icon and the name of the one button that both starts and pauses.
   */
  isPlaying: boolean
  /** From 0 to 1. */
  volume: number
  labels: MediaPlayerLabels
  onTogglePlay: () => void
  /**
   * Gets the new position in seconds, not a distance from the current one.
   */
  onSeek: (time: number) => void
  /**
   * Gets the new volume from 0 to 1, not the change.
   */
  onVolumeChange: (volume: number) => void
  allowFullscreen?: boolean
}

export interface MediaPlayerControlsProps extends MediaPlayerState {
  /**
   * Affects just the icon and name of the button; the caller does the switching.
   */
  isFullscreen?: boolean
  onToggleFullscreen: () => void
  /** Over the bottom of the picture, or below it. */
  variant?: 'overlay' | 'panel'
  className?: string | undefined
}

/**
 * The volume is rounded again for its text, because 0.57 * 100 comes out slightly below 57 in
 * floating point.
 */
export function MediaPlayerControls({
  currentTime,
  duration,
  isPlaying,
  volume,
  labels,
  onTogglePlay,
  onSeek,
  onVolumeChange,
  onToggleFullscreen,
  allowFullscreen = true,
  isFullscreen = false,
  variant = 'overlay',
  className,
}: MediaPlayerControlsProps) {
  // NaN, infinity and negative lengths become 0. The position is then clamped to 0 as well, and
  // the seek slider is disabled.
  const length = readMediaDuration(duration)
  return (
    <div data-variant={variant} className={classNames('media-player-controls', className)}>
      <MediaRange
        label={labels.seek}
        valueText={`${formatMediaTime(currentTime)} / ${formatMediaTime(duration)}`}
        value={clampMediaTime(currentTime, length)}
        max={length}
        onChange={onSeek}
        className="media-seek"
      />
      <div className="flex items-center gap-2">
        <Button type="button" variant="ghost" size="iconSm" aria-label={isPlaying ? labels.pause : labels.play} onClick={onTogglePlay}>
          {isPlaying ? <Pause fill="currentColor" /> : <Play fill="currentColor" />}
        </Button>
        <span className="mr-auto whitespace-nowrap tabular-nums">
          {formatMediaTime(currentTime)} / {formatMediaTime(duration)}
        </span>
        <div role="group" aria-label={labels.volume} className="flex w-20 items-center gap-1.5">
          <Volume2 size={14} />
          <MediaRange
            label={labels.volume}
            valueText={`${Math.round(clampMediaVolume(volume) * 100)}%`}
            value={clampMediaVolume(volume)}
            max={1}
            onChange={onVolumeChange}
            className="media-volume"
          />
        </div>
        {allowFullscreen && (
          <Button
            type="button"
            variant="ghost"
            size="iconSm"
            aria-label={isFullscreen ? labels.exitFullscreen : labels.fullscreen}
            onClick={onToggleFullscreen}
          >
            {isFullscreen ? <Minimize /> : <Maximize />}
          </Button>
        )}
      </div>
    </div>
  )
}

interface MediaRangeProps {
  label: string
  /**
   * Read out by a screen reader in place of the bare number, such as "95%" for 0.95.
   */
  valueText: string
  /**
   * Has to lie between 0 and max, since the progress below is worked out without a clamp.
   */
  value: number
  /**
   * 0 disables the slider.
   */
  max: number
  onChange: (value: number) => void
  className: string
}

/**
 * The style sheet gets the filled part as a percentage: 3 of 4 seconds give 75%. A max of 0 is
 * handled apart, because 0 / 0 would give "NaN%".
 */
function MediaRange({ label, valueText, value, max, onChange, className }: MediaRangeProps) {
  return (
    <input
      type="range"
      aria-label={label}
      aria-valuetext={valueText}
      min={0}
      max={max}
      step={0.01}
      value={value}
      disabled={max === 0}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
      className={classNames('media-range', className)}
      style={{ '--media-player-progress': `${max === 0 ? 0 : (value / max) * 100}%` } as CSSProperties}
    />
  )
}
