/*
 * Checks the comparison of versions, the test for a system's minimum version and the choice of a
 * target. Platform and architecture are passed in as arguments, so each row gives the same result
 * on any machine.
 */
import { expect, test } from 'vitest'
import { resolveDesktopUpdateTargetForRuntime } from './update-target'
import { compareDesktopUpdateVersions, isVersionAtLeast } from './update-versions'

test.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.9', '1.3', -1],
] as const)('%s compared with %s gives %i', (first, second, result) => {
  expect(compareDesktopUpdateVersions(first, second)).toBe(result)
  // Subtracting from 0 instead of negating avoids -0, which toBe tells apart from 0.
  expect(compareDesktopUpdateVersions(second, first)).toBe(0 - result)
})

// Only the leading number of a system counts: "6.8.0-45-generic" is 6.8.0, below 6.8.1. An
// unreadable number on either side gives false.
test.each([
  ['10.0.22631', '10.0.19041', true],
  ['6.8.0-45-generic', '6.8', true],
  ['6.8.0-45-generic', '6.8.1', false],
  ['6.1.55-75.123.amzn2023.x86_64', '5.4.0', true],
  ['6.8.0', '6.x', false],
  ['unknown', '0', false],
])('the system %s with the minimum %s: %s', (system, minimum, expected) => {
  expect(isVersionAtLeast(system, minimum)).toBe(expected)
})

// A translated x64 process on a Mac gets the arm64 package.
test.each([
  ['win32', 'x64', false, 'windows-x64'],
  ['win32', 'arm64', false, null],
  ['linux', 'x64', false, 'linux-x64'],
  ['linux', 'arm64', false, null],
  ['darwin', 'arm64', false, 'macos-arm64'],
  ['darwin', 'x64', true, 'macos-arm64'],
  ['darwin', 'x64', false, 'macos-x64'],
  ['freebsd', 'x64', false, null],
])('%s on %s (translated: %s) gets %s', (platform, arch, translated, target) => {
  expect(resolveDesktopUpdateTargetForRuntime(platform, arch, translated)).toBe(target)
})
