/*
 * Turns clicks, presses and keys on a player into calls to its owner and keeps handled input away
 * from whatever lies around it. It holds no playback state: position, volume and the rest come in
 * with the props, go on to the controls, and also serve to work out what a key should do. Only the
 * full-screen state is obtained here, for the root element.
 */
import { type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode, type SyntheticEvent, useRef } from 'react'
import { classNames } from '../../controls'
import './media-player.css'
import { MediaPlayerControls, type MediaPlayerState } from './media-player-controls'
import { isMediaControlTarget, resolveMediaPlayerKeyboardAction } from './media-rules'
import { useFullscreen } from './use-fullscreen'

/**
 * The inherited fields are gathered into one object that feeds both the controls and the keys,
 * except allowFullscreen, which is taken out to get its default.
 */
export interface MediaPlayerControllerProps extends MediaPlayerState {
  /** Whether the player can be reached with the Tab key. */
  active?: boolean
  controlsVariant?: 'overlay' | 'panel'
  /** Instead of starting or pausing. */
  onSurfaceClick?: (() => void) | undefined
  /** Instead of filling the screen. */
  onSurfaceDoubleClick?: (() => void) | undefined
  className?: string | undefined
  surfaceClassName?: string | undefined
  controlsClassName?: string | undefined
  /** The picture. */
  children?: ReactNode
}

/** The surface and the controls of a player whose clock belongs to the caller. */
export function MediaPlayerController({
  active = true,
  allowFullscreen = true,
  controlsVariant = 'overlay',
  onSurfaceClick,
  onSurfaceDoubleClick,
  className,
  surfaceClassName,
  controlsClassName,
  children,
  ...state
}: MediaPlayerControllerProps) {
  // The same element takes the focus and fills the screen, so the controls stay with the picture
  // in full screen.
  const root = useRef<HTMLDivElement>(null)
  const { isFullscreen, toggleFullscreen: toggle } = useFullscreen(root)
  // The check sits here and not just at the button, so that a double-click does nothing either
  // where full screen is not allowed.
  const toggleFullscreen = () => allowFullscreen && toggle()

  function pressKey(event: KeyboardEvent) {
    // A focused control keeps its keys: otherwise ArrowLeft on the volume slider would seek in the
    // media.
    const action = isMediaControlTarget(event.target) ? undefined : resolveMediaPlayerKeyboardAction(event.key, state)
    // A key without an action bubbles on, so Delete still reaches the handlers around the player.
    if (!action) return
    stop(event)
    if (action.type === 'toggle-playback') state.onTogglePlay()
    else if (action.type === 'seek') state.onSeek(action.value)
    else state.onVolumeChange(action.value)
  }

  function press(event: PointerEvent) {
    keep(event)
    // With the focus on the root, keys work right after a click on the picture. A pressed control
    // takes the focus itself.
    if (!isMediaControlTarget(event.target)) root.current?.focus({ preventScroll: true })
  }

  // The first click acts at once and doesn't wait for a second, so a double-click on a paused
  // player starts it and then fills the screen.
  function clickSurface(event: MouseEvent) {
    // The later clicks of a double-click.
    if (event.detail > 1 || isMediaControlTarget(event.target)) return
    if (onSurfaceClick) onSurfaceClick()
    else state.onTogglePlay()
  }

  function doubleClickSurface(event: MouseEvent) {
    stop(event)
    if (onSurfaceDoubleClick) onSurfaceDoubleClick()
    else toggleFullscreen()
  }

  return (
    <div
      ref={root}
      role="group"
      aria-label={state.labels.player}
      tabIndex={active ? 0 : -1}
      data-variant={controlsVariant}
      className={classNames('media-player', className)}
      onKeyDown={pressKey}
      onPointerDown={press}
      onPointerUp={keep}
      onClick={keep}
      onDoubleClick={stop}
    >
      <div
        data-media-player-surface
        className={classNames('media-player-surface', surfaceClassName)}
        onClick={clickSurface}
        onDoubleClick={doubleClickSurface}
      >
        {children}
      </div>
      <MediaPlayerControls
        {...state}
        allowFullscreen={allowFullscreen}
        isFullscreen={isFullscreen}
        onToggleFullscreen={toggleFullscreen}
        variant={controlsVariant}
        className={controlsClassName}
      />
    </div>
  )
}

/** What happens on the player is nothing to the canvas or card beneath it. */
const keep = (event: SyntheticEvent) => event.stopPropagation()

/**
 * Also cancels the browser's own response, such as scrolling the page with Space or an arrow key.
 */
function stop(event: SyntheticEvent) {
  event.preventDefault()
  event.stopPropagation()
}
