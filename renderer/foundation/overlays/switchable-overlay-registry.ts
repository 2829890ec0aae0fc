/**
 * Tracks the open overlays of each group and closes the rivals of one that opens. Overlays are
 * known by `id`, so activating the same one twice replaces its entry.
 */
export interface SwitchableOverlay {
  group: string
  id: string
  getContent(): Element | null
  getTrigger(): Element | null
  requestCloseForSwitch(): void
}

/** Keeps one overlay of a group open, together with those that it was opened from. */
class SwitchableOverlayRegistry {
  readonly #groups = new Map<string, Map<string, SwitchableOverlay>>()

  activate(next: SwitchableOverlay): void {
    const group = this.#groups.get(next.group) ?? new Map<string, SwitchableOverlay>()
    this.#groups.set(next.group, group)
    const others = [...group.values()].filter((overlay) => overlay.id !== next.id)
    // Entered before the others close, so the group isn't empty when their closing calls
    // `deactivate`.
    group.set(next.id, next)
    const trigger = next.getTrigger()
    for (const overlay of others) {
      // An overlay whose content holds the new trigger is its parent and stays open.
      if (trigger && overlay.getContent()?.contains(trigger)) continue
      group.delete(overlay.id)
      overlay.requestCloseForSwitch()
    }
  }

  deactivate(id: string): void {
    for (const [name, group] of this.#groups) {
      group.delete(id)
      if (group.size === 0) this.#groups.delete(name)
    }
  }
}

export const switchableOverlayRegistry = new SwitchableOverlayRegistry()
