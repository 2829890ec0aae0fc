import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { getPortalLayerZIndex, PortalLayerOrder } from './portal-layer-order'

const pageLayers = new PortalLayerOrder()

/** Whether the modal around a surface is open; surfaces outside any modal count as open. */
const ModalPortalOpenContext = createContext(true)

export function ModalPortalLayerProvider({ open, children }: { open: boolean; children: ReactNode }) {
  return <ModalPortalOpenContext value={open}>{children}</ModalPortalOpenContext>
}

/**
 * Leaves out the surface of a modal until that is first opened: a page has many that nobody opens. From then on the surface stays,
 * so that it can fade out.
 */
export function OnceOpened({ children }: { children: ReactNode }) {
  const open = useContext(ModalPortalOpenContext)
  const [wasOpen, setWasOpen] = useState(open)
  if (open && !wasOpen) setWasOpen(true)
  return wasOpen && children
}

/** The layer of the calling surface. It takes a new one on top of all others whenever it becomes active. */
function usePortalLayerIndex(active: boolean): number {
  const [layer, setLayer] = useState(() => pageLayers.resolve({ active: false }, active))
  if (layer.active === active) return layer.layerIndex ?? 0
  const next = pageLayers.resolve(layer, active)
  setLayer(next)
  return next.layerIndex ?? 0
}

export function useModalPortalLayerStyles() {
  const layerIndex = usePortalLayerIndex(useContext(ModalPortalOpenContext))
  return useMemo(
    () => ({
      overlayStyle: { zIndex: getPortalLayerZIndex(layerIndex) },
      contentStyle: { zIndex: getPortalLayerZIndex(layerIndex, 1) },
    }),
    [layerIndex],
  )
}

/**
 * For popovers, menus, lists and tooltips, which keep their layer while they are mounted. One that outlived the closing of
 * its modal rises together with it when that opens again, or it would open beneath it.
 */
export function usePortalContentLayerStyle() {
  const layerIndex = usePortalLayerIndex(useContext(ModalPortalOpenContext))
  return useMemo(() => ({ zIndex: getPortalLayerZIndex(layerIndex, 1) }), [layerIndex])
}
