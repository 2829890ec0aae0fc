/*
 * Runs a table of key presses and releases through the platform lookup and the update of held
 * keys, and compares what is still held.
 */
import { expect, test } from 'vitest'
import { resolveCanvasKeyboardPlatform, updatePressedCanvasTemporaryToolSwitchCodes as update } from './temporary-tool-switch'

const cases = [
  { name: 'a switch key is added', held: ['Space'], key: 'ShiftLeft', isDown: true, expected: ['Space', 'ShiftLeft'] },
  { name: 'other keys are left alone', held: ['Space'], key: 'KeyA', isDown: true, expected: ['Space'] },
  { name: 'the others stay held when one is released', held: ['Space', 'ShiftLeft'], key: 'Space', isDown: false, expected: ['ShiftLeft'] },
  { name: 'releasing a key that was never pressed changes nothing', held: [], key: 'Space', isDown: false, expected: [] },
  { name: 'Command is one on a Mac', platform: 'MacIntel', held: [], key: 'MetaLeft', isDown: true, expected: ['MetaLeft'] },
  { name: 'the Windows key is none', platform: 'Win32', held: [], key: 'MetaLeft', isDown: true, expected: [] },
]
// A case that names no platform runs as Linux, where the Command codes don't count.
for (const { name, platform = 'Linux x86_64', held, key, isDown, expected } of cases) {
  test(name, () => {
    const before = new Set(held)
    // A Set spreads in the order of insertion, so the expected lists depend on order too.
    expect([...update(before, key, isDown, resolveCanvasKeyboardPlatform(platform))]).toEqual(expected)
    // The update must return a new set and leave the one it was given as it was.
    expect([...before]).toEqual(held)
  })
}
