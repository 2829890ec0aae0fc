import type { CanvasToolMode } from './tool-mode-switch'

export type CanvasKeyboardPlatform = 'mac' | 'other'

/** From the system's own name for itself, `navigator.platform`. */
export function resolveCanvasKeyboardPlatform(platform: string): CanvasKeyboardPlatform {
  return /mac|iphone|ipad/i.test(platform) ? 'mac' : 'other'
}

/** Physical keys: a held Shift changes the character of other keys, but not their code. */
const SWITCH_CODES = new Set(['ShiftLeft', 'ShiftRight', 'ControlLeft', 'ControlRight', 'AltLeft', 'AltRight', 'Space'])
const COMMAND_CODES = new Set(['MetaLeft', 'MetaRight'])

/**
 * Whether the key switches the tool for as long as it is held. The Windows key does not: the system answers it, and the page may
 * never hear that it was released.
 */
export function isCanvasTemporaryToolSwitchCode(code: string, platform: CanvasKeyboardPlatform): boolean {
  return SWITCH_CODES.has(code) || (platform === 'mac' && COMMAND_CODES.has(code))
}

/** Space would scroll or press a button, and Alt would move the focus to the window's menu. */
export function shouldPreventDefaultForCanvasTemporaryToolSwitch(code: string): boolean {
  return code === 'Space' || code === 'AltLeft' || code === 'AltRight'
}

/** The switch keys that are held after one more key went down or up. */
export function updatePressedCanvasTemporaryToolSwitchCodes(
  pressed: ReadonlySet<string>,
  code: string,
  isDown: boolean,
  platform: CanvasKeyboardPlatform,
): Set<string> {
  const next = new Set(pressed)
  if (!isCanvasTemporaryToolSwitchCode(code, platform)) return next
  if (isDown) next.add(code)
  else next.delete(code)
  return next
}

/** The tool that a press on the canvas uses now. A held switch key gives the other one. */
export function resolveEffectiveCanvasToolMode(mode: CanvasToolMode, temporaryToolSwitchActive: boolean): CanvasToolMode {
  if (!temporaryToolSwitchActive) return mode
  return mode === 'select' ? 'pan' : 'select'
}
