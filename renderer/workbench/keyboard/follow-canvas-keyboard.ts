import {
  isCanvasTemporaryToolSwitchCode,
  resolveCanvasKeyboardPlatform,
  shouldPreventDefaultForCanvasTemporaryToolSwitch,
  updatePressedCanvasTemporaryToolSwitchCodes,
} from '../chrome/temporary-tool-switch'
import { isCanvasEditableEvent, NONMODAL_PANEL } from '../clipboard/is-canvas-editable-event'
import type { CanvasEditor } from '../editor/canvas-editor'
import { runCanvasShortcut } from './canvas-shortcuts'
import { isBehindModal } from './is-behind-modal'

const NODE = '[data-canvas-window]'
const SURFACE = '[role="dialog"], [role="menu"], [role="listbox"]'

/** Answers the keys of the open project, after whatever has the focus. */
export function followCanvasKeyboard(editor: CanvasEditor): () => void {
  const platform = resolveCanvasKeyboardPlatform(navigator.platform)
  let pressedSwitches: ReadonlySet<string> = new Set()
  /** Since the last press of the pointer, the user has gone from control to control with Tab. */
  let isTabbing = false
  /** One that opened below the pointer closes with Escape, wherever the focus is. */
  let hadOpenSurface = false

  function setPressedSwitches(codes: ReadonlySet<string>) {
    pressedSwitches = codes
    const temporaryToolSwitchActive = codes.size > 0
    if (editor.get().temporaryToolSwitchActive !== temporaryToolSwitchActive) editor.set({ temporaryToolSwitchActive })
  }
  const releaseSwitches = () => setPressedSwitches(new Set())

  function press(event: KeyboardEvent) {
    // What covers the page is asked last: for that the browser looks through all that is drawn, which every typed letter would wait for.
    if (isAnswered(event, hadOpenSurface) || isArrowOfControl(event) || isCanvasEditableEvent(event) || isBehindModal()) return
    const { code, key, repeat } = event
    if (editor.get().projectView === 'canvas' && isCanvasTemporaryToolSwitchCode(code, platform)) {
      if (isPressOfControl(event, isTabbing)) return
      if (shouldPreventDefaultForCanvasTemporaryToolSwitch(code)) event.preventDefault()
      setPressedSwitches(updatePressedCanvasTemporaryToolSwitchCodes(pressedSwitches, code, true, platform))
      return
    }
    const shortcut = { key: key.toLowerCase(), mod: event.metaKey || event.ctrlKey, shift: event.shiftKey }
    if (runCanvasShortcut(editor, shortcut, repeat)) event.preventDefault()
  }

  function release({ code, key }: KeyboardEvent) {
    // macOS tells nothing of other keys that are released while ⌘ is held.
    if (key === 'Meta') releaseSwitches()
    else setPressedSwitches(updatePressedCanvasTemporaryToolSwitchCodes(pressedSwitches, code, false, platform))
  }

  function noteKey({ key }: KeyboardEvent) {
    if (key === 'Tab') isTabbing = true
    hadOpenSurface = key === 'Escape' && document.querySelector(`:is(${SURFACE})[data-state="open"]`) !== null
  }
  function point({ target }: PointerEvent) {
    isTabbing = false
    const { activeElement: focused } = document
    const isOnCanvas = target instanceof Node && editor.containerRef.current?.contains(target)
    if (!isOnCanvas || !(focused instanceof HTMLElement)) return
    // Nodes and the canvas keep their presses to themselves, so a button elsewhere would go on showing that it has the focus,
    // and a text elsewhere would go on taking the keys.
    const owner = focused.isContentEditable ? (focused.closest(NODE) ?? focused) : focused.closest(`button, ${NODE}, ${NONMODAL_PANEL}`)
    if (owner && !owner.contains(target)) focused.blur()
  }

  function leave() {
    if (document.hidden) releaseSwitches()
  }

  const stopFollowingView = editor.store.subscribe(({ projectView }, before) => {
    if (projectView !== before.projectView) releaseSwitches()
  })
  window.addEventListener('pointerdown', point, true)
  window.addEventListener('keydown', noteKey, true)
  window.addEventListener('keydown', press)
  window.addEventListener('keyup', release)
  window.addEventListener('blur', releaseSwitches)
  document.addEventListener('visibilitychange', leave)
  return () => {
    stopFollowingView()
    window.removeEventListener('pointerdown', point, true)
    window.removeEventListener('keydown', noteKey, true)
    window.removeEventListener('keydown', press)
    window.removeEventListener('keyup', release)
    window.removeEventListener('blur', releaseSwitches)
    document.removeEventListener('visibilitychange', leave)
  }
}

/** Escape also sends away a tooltip, which is no answer. */
function isAnswered({ defaultPrevented, key, target }: KeyboardEvent, hadOpenSurface: boolean): boolean {
  return defaultPrevented && (key !== 'Escape' || hadOpenSurface || isInSurface(target))
}

/**
 * Whoever has reached a button with the keyboard presses it with Space. One that was clicked keeps the focus, but Space is then
 * for the canvas: it would undo once more, where the user wants to move the canvas.
 */
function isPressOfControl({ code, target }: KeyboardEvent, isTabbing: boolean): boolean {
  return (
    code === 'Space' && target instanceof Element && target.matches(`button, [role]:not(${NODE})`) && (isTabbing || isInSurface(target))
  )
}

/** Sliders, players and lists have a use of their own for them. */
function isArrowOfControl({ key, target }: KeyboardEvent): boolean {
  return key.startsWith('Arrow') && target instanceof Element && !target.matches(`body, ${NODE}`)
}

function isInSurface(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(SURFACE) !== null
}
