/*
 * Draws a node's two connection buttons, input on the left and output on the right, each with a
 * hover zone if that direction is allowed. It keeps no state: the props decide which port shows,
 * and a press is passed to onStartConnection with the node's id and the direction.
 */
import { memo, type PointerEvent } from 'react'
import type { PortSide } from './connection-port'
import './connection-ports.css'

export type ConnectionDirection = 'incoming' | 'outgoing'

export interface ConnectionPortsProps {
  windowId: string
  labels: { connectInput: string; connectOutput: string }
  canConnectInput: boolean
  canConnectOutput: boolean
  isConnecting: boolean
  isConnectingFrom: boolean
  isConnectingTo: boolean
  /** The side near the pointer while it is over the node. */
  hoveredSide: PortSide | undefined
  reboundingSide: PortSide | undefined
  onStartConnection: (id: string, direction: ConnectionDirection) => void
}

/** Where connections to and from a node begin, and the zones beside it in which its ports come towards the pointer. */
export const ConnectionPorts = memo(function ConnectionPorts(props: ConnectionPortsProps) {
  const { windowId, labels, canConnectInput, canConnectOutput, isConnecting, isConnectingFrom, isConnectingTo } = props

  // While a connection is drawn, a port shows only if it is that connection's anchor; hovering and
  // rebounding no longer count. With isConnecting false and hoveredSide 'left', the left port gets
  // is-visible and the right one doesn't, unless it rebounds.
  const classesOf = (side: PortSide, isAnchor: boolean) => {
    const isRebounding = props.reboundingSide === side
    const isVisible = isAnchor || (!isConnecting && (props.hoveredSide === side || isRebounding))
    const states = [isVisible && 'is-visible', isAnchor && 'is-connecting', isRebounding && 'is-rebounding']
    return ['canvas-connection-port', `is-${side}`, ...states].filter(Boolean).join(' ')
  }

  // The event is held back from the canvas and the node even if no connection starts. While
  // another node's connection is being drawn, a press here starts nothing; a node that is itself
  // an end of it may start again.
  function press(event: PointerEvent, direction: ConnectionDirection) {
    event.preventDefault()
    event.stopPropagation()
    if (!isConnecting || isConnectingFrom || isConnectingTo) props.onStartConnection(windowId, direction)
  }

  return (
    <>
      {canConnectInput && <div className="canvas-hover-zone is-left" aria-hidden="true" />}
      {canConnectOutput && <div className="canvas-hover-zone is-right" aria-hidden="true" />}
      {canConnectInput && (
        <button
          type="button"
          tabIndex={-1}
          data-connection-input=""
          data-window-id={windowId}
          title={labels.connectInput}
          aria-label={labels.connectInput}
          className={classesOf('left', isConnectingTo)}
          onPointerDown={(event) => press(event, 'incoming')}
        />
      )}
      {canConnectOutput && (
        <button
          type="button"
          tabIndex={-1}
          data-connection-output=""
          title={labels.connectOutput}
          aria-label={labels.connectOutput}
          className={classesOf('right', isConnectingFrom)}
          onPointerDown={(event) => press(event, 'outgoing')}
        />
      )}
    </>
  )
})
