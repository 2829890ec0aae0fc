import { type FocusEvent, type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { isComposingKey } from '../../foundation/composing-key'
import { useCanvasEditor } from '../../workbench/editor/editor-context'

const NODE = '[data-canvas-window]'
const CONTROLS = 'a[href], button, input, select, textarea, [tabindex], [contenteditable="true"]'

/**
 * Makes all nodes one stop of the Tab key, however many there are: it comes to the node that is marked with `tabIndex`, goes through
 * that one's controls, and leaves the canvas. The arrow keys go from node to node.
 */
export function NodeTabOrder({ children }: { children: ReactNode }) {
  const editor = useCanvasEditor()
  const before = useRef<HTMLSpanElement>(null)
  const after = useRef<HTMLSpanElement>(null)
  const isTabbing = useRef(false)

  useEffect(() => {
    function follow({ key }: globalThis.KeyboardEvent) {
      if (key !== 'Tab') return
      isTabbing.current = true
      // The browser moves the focus before any timer.
      setTimeout(() => (isTabbing.current = false))
    }
    window.addEventListener('keydown', follow, true)
    return () => window.removeEventListener('keydown', follow, true)
  }, [])

  function leaveNode(event: KeyboardEvent) {
    const { key, shiftKey, target, currentTarget, defaultPrevented } = event
    if (
      key !== 'Tab' ||
      isComposingKey(event.nativeEvent) ||
      defaultPrevented ||
      !(target instanceof HTMLElement) ||
      !currentTarget.contains(target)
    )
      return
    const node = target.closest<HTMLElement>(NODE)
    if (!node) return
    const stops = [node, ...listTabStops(node)]
    const next = stops.indexOf(target) + (shiftKey ? -1 : 1)
    if (stops[next] === node) {
      event.preventDefault()
      node.focus({ preventScroll: true })
    } else if (!stops[next]) {
      // From there the browser goes on to what comes next on the page.
      const edge = shiftKey ? before : after
      edge.current?.focus({ preventScroll: true })
    }
  }

  function enter({ target, relatedTarget, currentTarget }: FocusEvent<HTMLElement>) {
    if (!isTabbing.current || !currentTarget.contains(target) || currentTarget.contains(relatedTarget)) return
    const stop = currentTarget.querySelector<HTMLElement>(`${NODE}[tabindex="0"]`)
    if (!stop) return
    if (!stop.contains(target)) stop.focus({ preventScroll: true })
    editor.revealWindows([stop.dataset.nodeId ?? ''])
  }

  return (
    <div className="contents" onKeyDown={leaveNode} onFocus={enter}>
      <span ref={before} tabIndex={-1} className="absolute outline-none" />
      {children}
      <span ref={after} tabIndex={-1} className="absolute outline-none" />
    </div>
  )
}

function listTabStops(node: HTMLElement): HTMLElement[] {
  const controls = [...node.querySelectorAll<HTMLElement>(CONTROLS)]
  return controls.filter(
    (control) => control.tabIndex >= 0 && !control.matches(':disabled') && control.checkVisibility({ visibilityProperty: true }),
  )
}
