/*
 * Checks where redactSignedUrls ends an address: before Chinese punctuation, before the next
 * Chinese word, and before a Markdown link's closing bracket, though not at paired brackets inside
 * the address.
 */
import { expect, test } from 'vitest'
import { redactSignedUrls } from './secret-redaction'

const OMITTED = '[expiring media URL omitted; read the asset again]'

test.each([
  ['参考https://x.cn/a.png?token=1，做一个雨夜追逐的分镜。', `参考${OMITTED}，做一个雨夜追逐的分镜。`],
  ['用https://x.cn/林雨.png?名=林&token=1和https://x.cn/b.png?signature=2生成', `用${OMITTED}和${OMITTED}生成`],
  ['See [her](https://x.cn/a(1).png?token=1&size=(2)) now', `See [her](${OMITTED}) now`],
])('only the signed address goes from %s', (text, expected) => expect(redactSignedUrls(text)).toBe(expected))
