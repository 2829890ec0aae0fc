const portalLayerBaseZIndex = 1000
const portalLayerStep = 10

export interface PortalLayer {
  active: boolean
  layerIndex?: number
}

/** Hands out the layers of floating surfaces: what opens last lies on top. */
export class PortalLayerOrder {
  #nextLayerIndex = 0

  resolve(previous: PortalLayer, active: boolean): PortalLayer {
    const opening = active && !previous.active
    const layerIndex = opening || previous.layerIndex === undefined ? this.#nextLayerIndex++ : previous.layerIndex
    return { active, layerIndex }
  }
}

/** A backdrop stands at offset 0 of its layer, the surface itself at offset 1. */
export const getPortalLayerZIndex = (layerIndex: number, offset = 0) => portalLayerBaseZIndex + portalLayerStep * layerIndex + offset
