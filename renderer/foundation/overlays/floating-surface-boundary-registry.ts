/**
 * Keeps track of which elements belong to a floating surface and in what roles, so that elements
 * portalled elsewhere in the page still count as inside. Registrations are counted per element and
 * role, and an element is dropped when its last role goes. Lookups walk the registered elements
 * and ask whether one of them contains the target.
 */
export type FloatingSurfaceRole = 'trigger' | 'anchor' | 'content' | 'portal'

const isTriggerRole = (role: FloatingSurfaceRole) => role === 'trigger' || role === 'anchor'

/** The elements that count as inside one floating surface. */
export class FloatingSurfaceBoundaryRegistry {
  readonly #elements = new Map<Element, Map<FloatingSurfaceRole, number>>()

  /** Answers what takes this one registration back. */
  register(element: Element, role: FloatingSurfaceRole): () => void {
    const roles = this.#elements.get(element) ?? new Map<FloatingSurfaceRole, number>()
    roles.set(role, (roles.get(role) ?? 0) + 1)
    this.#elements.set(element, roles)
    // Makes the returned function work once, so a second call cannot take back somebody else's
    // registration.
    let registered = true
    return () => {
      if (!registered) return
      registered = false
      // From a count of 2 the role stays with 1; from 1 it reaches 0 and is deleted.
      const left = (roles.get(role) ?? 1) - 1
      if (left > 0) roles.set(role, left)
      else roles.delete(role)
      if (roles.size === 0) this.#elements.delete(element)
    }
  }

  has(element: Element): boolean {
    return this.#elements.has(element)
  }

  isTrigger(element: Element): boolean {
    return [...(this.#elements.get(element)?.keys() ?? [])].some(isTriggerRole)
  }

  contains(target: EventTarget | null | undefined): boolean {
    return this.#holds(target, () => true)
  }

  containsTrigger(target: EventTarget | null | undefined): boolean {
    return this.#holds(target, (element) => this.isTrigger(element))
  }

  #holds(target: EventTarget | null | undefined, counts: (element: Element) => boolean): boolean {
    // A node contains itself, so a registered element is found as well as its descendants. Null
    // and targets that are no nodes, such as the window, give false.
    return target instanceof Node && [...this.#elements.keys()].some((element) => counts(element) && element.contains(target))
  }
}
