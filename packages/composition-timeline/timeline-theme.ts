/** The page's tokens, as a canvas takes them. */
export function readTimelineTheme(element: Element) {
  const style = getComputedStyle(element)
  const read = (name: string, fallback = 'gray') => style.getPropertyValue(name).trim() || fallback
  return {
    lane: read('--card'),
    ruler: read('--background'),
    rulerText: read('--fg-muted'),
    videoBody: read('--fill-secondary'),
    audioBody: read('--brand-dark'),
    titleBar: read('--fill-overlay'),
    accent: read('--accent'),
    border: read('--border-hover'),
    peaks: read('--brand-muted'),
    grip: read('--muted'),
    font: `${read('--text-3xs', '10px')} ${read('--font-sans', 'sans-serif')}`,
  }
}

export type TimelineTheme = ReturnType<typeof readTimelineTheme>
