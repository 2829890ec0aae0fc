/*
 * Keeps the palette in code and the one in the style sheet equal, by comparing what the browser
 * paints before and after the palette is applied.
 */
import { expect, test } from 'vitest'
import { applyProductPalette, buildPaletteVariables, hexToRgb } from './product-palette'

test('the page paints with the colours that its style sheet names', () => {
  const probe = document.body.appendChild(document.createElement('i'))
  const paint = () =>
    Object.keys(buildPaletteVariables()).map((name) => {
      probe.style.color = `var(${name})`
      return `${name} ${getComputedStyle(probe).color}`
    })
  // This has to be read first, since the properties set on the root element override the style
  // sheet.
  const fromStyleSheet = paint()
  applyProductPalette()
  expect(paint()).toEqual(fromStyleSheet)
  // Two readings would also agree if no variable resolved, so one known colour is pinned down.
  expect(fromStyleSheet).toContain('--brand-hover rgb(134, 220, 89)')
  probe.remove()
  document.documentElement.removeAttribute('style')
})

test('a colour is six digits, with or without its sign', () => {
  expect(hexToRgb('72d63e')).toEqual([114, 214, 62])
  expect(() => hexToRgb('#fff')).toThrow('Expected a six-digit hex color, received "#fff".')
})
