const OPEN_LAYERS = ['dialog', 'alertdialog', 'menu', 'listbox'].map((role) => `[role="${role}"]:not([data-state="closed"])`).join()
const TEXT_ENTRY = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** The surfaces on the page, in the order in which they came. */
const surfaces = new Set<Element>()
let active: Element | null = null

/** Answers what removes the surface again. */
export function addCollectionSurface(surface: Element): () => void {
  surfaces.add(surface)
  return () => {
    surfaces.delete(surface)
    if (active === surface) active = null
  }
}

/** The surface pressed last takes the shortcuts that are pressed elsewhere on the page. */
export function activateCollectionSurface(surface: Element): void {
  active = surface
}

/** Whether a selection shortcut pressed on the target is this surface's. At most one surface answers yes. */
export function ownsShortcut(surface: Element, target: EventTarget | null): boolean {
  if (!(target instanceof Element) || target.closest(TEXT_ENTRY)) return false
  const topLayer = [...document.querySelectorAll(OPEN_LAYERS)].findLast(isVisible)
  const candidates = [...surfaces].filter((candidate) => isVisible(candidate) && (!topLayer || topLayer.contains(candidate)))
  const owner =
    candidates.find((candidate) => candidate.contains(target)) ?? candidates.find((candidate) => candidate === active) ?? candidates.at(-1)
  return owner === surface
}

const isVisible = (element: Element) =>
  element.getClientRects().length > 0 &&
  !element.closest('[inert], [aria-hidden="true"]') &&
  getComputedStyle(element).visibility !== 'hidden'
