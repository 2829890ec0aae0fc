/*
 * Checks which `.world` file name is offered for names with forbidden characters, device names, an
 * extension of their own, nothing usable or too many bytes.
 */
import { expect, test } from 'vitest'
import { packageExportFileName } from './package-file-name'

/**
 * '海' takes three bytes in UTF-8: 66 of them make 198, and one more would pass the limit of 200.
 */
const cases = [
  { name: ' Rain: act 1/2 ', expected: 'Rain- act 1-2.world' },
  { name: 'Harbour.WORLD', expected: 'Harbour.world' },
  { name: 'Con', expected: 'Con-.world' },
  { name: 'nul.old', expected: 'nul.old-.world' },
  { name: ' . . ', expected: 'TovanStudio World.world' },
  { name: '海'.repeat(100), expected: `${'海'.repeat(66)}.world` },
]
for (const { name, expected } of cases) {
  test(`offers ${expected.slice(0, 30)}`, () => expect(packageExportFileName(name, 'world')).toBe(expected))
}
