import { expect, test } from 'vitest'
import {
  canvasClipboardMarkerName as name,
  createCanvasClipboardMarkerHtml,
  createCanvasClipboardTextHtml,
  isCanvasClipboardToken,
  readCanvasClipboardTokenFromHtml,
} from './canvas-clipboard'

const token = 'canvas_clipboard_0123456789abcdef'

const cases = [
  { html: createCanvasClipboardMarkerHtml(token, '<img alt="">'), expected: token },
  { html: createCanvasClipboardTextHtml(token, '<meta name="x">'), expected: token },
  { html: `<html><META charset=utf-8><Meta content='${token}' NAME=${name} /><body>`, expected: token },
  { html: `<meta data-name="${name}" name="other" content="${token}">`, expected: null },
  { html: `<metadata name="${name}" content="${token}">`, expected: null },
  { html: `<meta name="${name}" content="broken">${createCanvasClipboardMarkerHtml(token)}`, expected: null },
  { html: `${createCanvasClipboardMarkerHtml(token)}${createCanvasClipboardMarkerHtml(`${token}2`)}`, expected: token },
  { html: '', expected: null },
  { html: undefined, expected: null },
]
test.each(cases)('the token of $html is $expected', ({ html, expected }) => expect(readCanvasClipboardTokenFromHtml(html)).toBe(expected))

test('copied text stays text, with its lines', () => {
  expect(createCanvasClipboardTextHtml(token, 'a <b> & c\r\nd')).toBe(`<meta name="${name}" content="${token}">a &lt;b&gt; &amp; c<br>d`)
})

test('a token can hold no markup', () => {
  expect([`canvas_clipboard-${crypto.randomUUID()}`, `${token}"><script>`, `${token}\n`, 5].map(isCanvasClipboardToken)).toEqual([
    true,
    false,
    false,
    false,
  ])
})
