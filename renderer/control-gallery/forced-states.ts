const STATES = { ':hover': '.is-hover', ':active': '.is-pressed', ':focus-visible': '.is-focus' }

/** Lets the page show what a pointer or the keyboard would do: `is-hover`, `is-pressed` and `is-focus` look like the real states. */
export function followForcedStates(): void {
  for (const sheet of document.styleSheets) followIn(sheet)
  new MutationObserver(() => {
    for (const sheet of document.styleSheets) followIn(sheet)
  }).observe(document.head, { childList: true, subtree: true, characterData: true })
}

function followIn(parent: CSSStyleSheet | CSSRule): void {
  if (parent instanceof CSSStyleRule) {
    for (const [state, name] of Object.entries(STATES)) {
      if (parent.selectorText.includes(state) && !parent.selectorText.includes(name)) {
        parent.selectorText = parent.selectorText.replaceAll(state, `:is(${state}, ${name})`)
      }
    }
  }
  if ('cssRules' in parent) for (const rule of parent.cssRules as CSSRuleList) followIn(rule)
}
