import { createContext, type ReactNode, use, useLayoutEffect, useRef } from 'react'
import { type Camera, type Group, type Object3D, Vector3 } from 'three'
import { createStore, type StoreApi, useStore } from 'zustand'

// Page elements that follow points of the scene. They lie over the drawing surface, so no capture has them.

interface SceneOverlay {
  anchor: Object3D
  content: ReactNode
  /** The stacking order of the nearest and of the farthest. */
  zRange: readonly [number, number]
  element: { current: HTMLDivElement | null }
}

export type SceneOverlays = StoreApi<readonly SceneOverlay[]>

export const createSceneOverlays = (): SceneOverlays => createStore<readonly SceneOverlay[]>(() => [])

export const SceneOverlaysContext = createContext(createSceneOverlays())

/** Stands in the scene; its children are drawn by `SceneOverlayLayer`. */
export function SceneAnchor({ height, zRange, children }: { height: number; zRange: SceneOverlay['zRange']; children: ReactNode }) {
  const overlays = use(SceneOverlaysContext)
  const anchor = useRef<Group>(null)
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const overlay = { anchor: anchor.current!, content: children, zRange, element }
    overlays.setState((all) => [...all, overlay], true)
    return () => overlays.setState((all) => all.filter((other) => other !== overlay), true)
  }, [overlays, children, zRange])
  return <group ref={anchor} position-y={height} />
}

/** Its elements stay hidden until a frame has placed them. */
export function SceneOverlayLayer({ overlays, onChange }: { overlays: SceneOverlays; onChange: (() => void) | undefined }) {
  const shown = useStore(overlays)
  useLayoutEffect(() => onChange?.(), [shown, onChange])
  return (
    <div className="pointer-events-none absolute inset-0 isolate overflow-hidden contain-strict">
      {shown.map(({ anchor, content, element }) => (
        <div key={anchor.id} ref={element} className="invisible absolute top-0 left-0 whitespace-nowrap will-change-transform">
          {content}
        </div>
      ))}
    </div>
  )
}

const point = new Vector3()
/** Overlays further away than this share the lowest place. */
const STACKING_DEPTH_METERS = 50

export function placeSceneOverlays(overlays: SceneOverlays, camera: Camera, { width, height }: { width: number; height: number }): void {
  for (const { anchor, element, zRange } of overlays.getState()) {
    const style = element.current?.style
    if (!style) continue
    const depth = Math.min(1, anchor.getWorldPosition(point).distanceTo(camera.position) / STACKING_DEPTH_METERS)
    const { x, y, z } = point.project(camera)
    style.visibility = Math.abs(z) <= 1 ? 'visible' : 'hidden'
    style.zIndex = `${Math.round(zRange[0] + (zRange[1] - zRange[0]) * depth)}`
    style.transform = `translate(${Math.round(((x + 1) / 2) * width)}px, ${Math.round(((1 - y) / 2) * height)}px) translate(-50%, -50%)`
  }
}
