/*
 * Draws AssistantMarkdown in a real browser and inspects the resulting elements, since widths and
 * wrapping need an actual layout. The first test covers what may become of a model's text, the
 * second how code looks.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { AssistantMarkdown } from './assistant-markdown'

// Both modes are run because a growing reply is split into blocks first, while a finished one is
// parsed whole.
test.each([false, true])('a reply loads nothing, runs nothing, and links only to the web (growing: %s)', async (isGrowing) => {
  const text = [
    '<script>alert(1)</script>\n\n<img src="http://127.0.0.1/raw.png">',
    '![inline](http://127.0.0.1/a.png) ![referred][picture]\n\n[picture]: http://127.0.0.1/b.png',
    '[script](javascript:alert(1)) [file](file:///etc/passwd) [near](/settings) [plain](http://example.com) [web](HTTPS://example.com)',
    '3. third\n\n```\nnever closed',
  ].join('\n\n')
  const { container } = await render(<AssistantMarkdown text={text} isGrowing={isGrowing} />)
  expect(container.querySelector('script, img, a, link')).toBeNull()
  // Of the five addresses only the https one becomes a link, whatever the case of its letters.
  expect([...container.querySelectorAll('[role=link]')].map(({ textContent }) => textContent)).toEqual(['web'])
  expect(container.textContent).toMatch(/inline.*referred/)
  expect(container.querySelector('ol')?.start).toBe(3)
})

test('code has letters of one width, and its long lines wrap in the panel', async () => {
  const { container } = await render(
    <AssistantMarkdown text={`\`iiii\` \`MMMM\`\n\n\`\`\`\n${'A lamp in the fog. '.repeat(200)}\n\`\`\``} />,
  )
  // Four narrow and four wide letters measure the same only in a monospaced font. The third code
  // element, inside the block, is ignored.
  const [narrow, wide] = [...container.querySelectorAll('code')].map((code) => code.getBoundingClientRect().width)
  expect(narrow).toBeCloseTo(wide!)
  const block = container.querySelector('pre')!
  expect(block.scrollWidth).toBe(block.clientWidth)
})
