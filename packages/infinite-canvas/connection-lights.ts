type Reason = 'navigation' | 'covered'

const reasons = new WeakMap<SVGSVGElement, Set<Reason>>()

/** The lights on the connections stand still for as long as there is a reason: each of their steps is drawn anew. */
export function restLights(lights: SVGSVGElement, reason: Reason, isGiven: boolean): void {
  const given = reasons.get(lights) ?? new Set()
  if (isGiven) given.add(reason)
  else given.delete(reason)
  reasons.set(lights, given)
  if (given.size > 0) lights.pauseAnimations()
  else lights.unpauseAnimations()
}
