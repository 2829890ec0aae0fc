/*
 * Keeps the place of a node's ports in two CSS properties on its frame and the side in React
 * state. `follow` writes both as the pointer moves; `springBack` marks the side as rebounding,
 * sends the ports back a frame later and clears the mark after a delay.
 */
import { type PointerEvent, useEffect, useState } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import { type PortSide, placeConnectionPort } from './connection-port'

const REBOUND_MS = 360

/** Lets a node's ports follow the pointer, and spring back when it leaves. */
export function useConnectionPorts() {
  const [activeSide, setActiveSide] = useState<PortSide>('right')
  const [reboundingSide, setReboundingSide] = useState<PortSide>()
  const [rebound] = useState(() => new Rebound())
  // Without this a pending frame or timer would outlive the node.
  useEffect(() => () => rebound.cancel(), [rebound])

  return {
    activeSide,
    reboundingSide,
    follow({ currentTarget: frame, clientX, clientY }: PointerEvent<HTMLElement>, size: CanvasSize, zoom: number) {
      // A pointer that returns during a rebound takes over at once; otherwise the pending frame
      // would still send the port back.
      rebound.cancel()
      setReboundingSide(undefined)
      const { left, top } = frame.getBoundingClientRect()
      // The frame is measured on screen, the size is not scaled: 150 pixels from the left edge at
      // zoom 0.5 are 300 units.
      const port = placeConnectionPort({ x: (clientX - left) / zoom, y: (clientY - top) / zoom }, size)
      setActiveSide(port.side)
      placePorts(frame, port)
    },
    springBack({ currentTarget: frame }: PointerEvent<HTMLElement>, { height }: CanvasSize) {
      setReboundingSide(activeSide)
      rebound.start(
        () => placePorts(frame, { x: 0, y: height / 2 }),
        () => setReboundingSide(undefined),
      )
    },
  }
}

/**
 * Written straight to the element, so a move along the same side needs no render.
 */
function placePorts(frame: HTMLElement, { x, y }: { x: number; y: number }) {
  frame.style.setProperty('--connection-port-x', `${x}px`)
  frame.style.setProperty('--connection-port-y', `${y}px`)
}

class Rebound {
  #frame = 0
  #timer: ReturnType<typeof setTimeout> | undefined

  /** The port takes its new transition first; in the next frame it is sent back. */
  start(sendBack: () => void, onEnd: () => void) {
    this.cancel()
    this.#frame = requestAnimationFrame(() => {
      sendBack()
      this.#timer = setTimeout(onEnd, REBOUND_MS)
    })
  }

  /**
   * Also fine before the first start, since an unknown frame or timer is ignored.
   */
  cancel() {
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#timer)
  }
}
