import { expect, test } from 'vitest'
import { LogRedaction } from './log-redaction'

const redaction = new LogRedaction('/home/ann/.config/TovanStudio')

const KEY = 'sk-proj-abcdefghijklmnop'
const json = JSON.stringify({ prompt: 'She says "run" \\ and runs', seed: 7 })

const texts: [name: string, text: string, redacted: string][] = [
  ['a bearer token', 'Authorization: Bearer abc.def-1 sent', 'Authorization: Bearer [REDACTED] sent'],
  ['another login', 'authorization: Basic YW5uOnB3\nhost: a.test', 'authorization: [REDACTED]\nhost: a.test'],
  ['a key without a name', `Incorrect key provided: ${KEY}.`, 'Incorrect key provided: [REDACTED].'],
  ['a login in an address', 'via http://ann:p@ss@proxy.test:8080/', 'via http://[REDACTED]@proxy.test:8080/'],
  ['an invalid address with a login', 'Invalid URL http://ann:p#s/s@proxy.test:8080', 'Invalid URL http://[REDACTED]@proxy.test:8080'],
  ['no login where none is', 'GET https://a.test:80/@ann/x?at=a@b.test', 'GET https://a.test:80/@ann/x?at=a@b.test'],
  [
    'a signed address',
    'https://a.test/x.png?X-Amz-Signature=af3&size=1&key=9',
    'https://a.test/x.png?X-Amz-Signature=[REDACTED]&size=1&key=[REDACTED]',
  ],
  ['a cookie', 'Set-Cookie: id=1; Path=/; user=ann', 'Set-Cookie: [REDACTED]'],
  ['a password without quotes', 'password=hunter2, retries: 3', 'password=[REDACTED], retries: 3'],
  ['escaped quotes', `answer ${json}`, 'answer {"prompt":"[REDACTED]","seed":7}'],
  [
    'JSON within JSON',
    `answer ${JSON.stringify({ request: json, status: 400 })}`,
    'answer {"request":"{\\"prompt\\":\\"[REDACTED]\\",\\"seed\\":7}","status":400}',
  ],
  [
    'JSON within JSON within JSON',
    JSON.stringify(JSON.stringify(json)),
    JSON.stringify(JSON.stringify('{"prompt":"[REDACTED]","seed":7}')),
  ],
  ['blanks around the colon', '{"system_prompt" : "A girl"}', '{"system_prompt" : "[REDACTED]"}'],
  ['a printed object', `{ text: "It's night", n: 1 }`, '{ text: "[REDACTED]", n: 1 }'],
  ['a text that was cut off', '400: {"seed":7,"prompt":"A girl wal', '400: {"seed":7,"prompt":"[REDACTED]'],
  ['a list of texts', '{"content":[{"text":"a ] girl"},"b"],"n":1}', '{"content":[REDACTED],"n":1}'],
  [
    'words that only look like a field',
    'Invalid prompt: too long. Unexpected token in body',
    'Invalid prompt: too long. Unexpected token in body',
  ],
  ['a path', 'cannot read /home/ann/film.mp4 now', 'cannot read [LOCAL_PATH] now'],
  ['a path with blanks', 'cannot read /Users/ann/My Films/The End.mp4: it is gone', 'cannot read [LOCAL_PATH] it is gone'],
  ['a quoted path with blanks', "open '/home/ann/Ann's films/the end' failed", "open '[LOCAL_PATH]' failed"],
  ['a Windows path', 'open "C:\\Users\\ann\\My Films\\a.mp4" failed', 'open "[LOCAL_PATH]" failed'],
  [
    'a path on another disk',
    'no space on /media/ann/disk for https://a.test/media/x',
    'no space on [LOCAL_PATH] for https://a.test/media/x',
  ],
  ['a file address', 'load file:///opt/x.html failed', 'load [LOCAL_PATH] failed'],
  ['a path in the own folder', 'open /home/ann/.config/TovanStudio/store.db', 'open [USER_DATA]/store.db'],
  ['a folder beside the own one', 'open /home/ann/.config/TovanStudio-2/store.db', 'open [LOCAL_PATH]'],
]
test.each(texts)('hides %s', (_, text, redacted) => {
  expect(redaction.redactString(text)).toBe(redacted)
  expect(redaction.redactString(redacted)).toBe(redacted)
})

test('hides what lies inside of errors, their causes and their own fields', () => {
  const cause = Object.assign(new Error(`Refused ${KEY}`), {
    requestId: 'r1',
    request: { headers: { 'x-api-key': 'k' }, file: '/home/ann/a b.png' },
  })
  const error = Object.assign(new Error('[PROVIDER_DOWN] {"prompt":"A \\"girl\\""}', { cause }), {
    code: 'PROVIDER_DOWN',
    contentType: 'a',
  })
  const entry = redaction.sanitize({ nested: [{ error }] })
  expect(entry).toMatchObject({
    nested: [
      {
        error: {
          message: '[PROVIDER_DOWN] {"prompt":"[REDACTED]"}',
          code: 'PROVIDER_DOWN',
          contentType: '[REDACTED]',
          cause: { name: 'Error', message: 'Refused [REDACTED]', requestId: 'r1' },
        },
      },
    ],
  })
  expect(JSON.stringify(entry)).not.toMatch(/girl|sk-proj|"k"|ann/)
})

test('limits the depth, the length and the size of what it keeps', () => {
  expect(redaction.sanitize({ a: { b: { c: { d: { e: { f: 1 } } } } } })).toEqual({ a: { b: { c: { d: { e: { f: '[TRUNCATED]' } } } } } })
  expect(redaction.sanitize([Array(60).fill(1), 'x'.repeat(5000), new Uint8Array(9), undefined, 3n])).toEqual([
    Array(50).fill(1),
    'x'.repeat(4000),
    '[9 bytes]',
    'undefined',
    '3',
  ])
  const wide: Record<string, unknown> = {}
  for (let index = 0; index < 100; index += 1) wide[`field${index}`] = wide
  expect(JSON.stringify(redaction.sanitize(wide)).length).toBeLessThan(1_000_000)
})

test('stays fast on long texts without an end', () => {
  const start = process.cpuUsage()
  for (const part of ['a', 'text', 'text"', '"text":', '://', '/home/a ', 'C:\\', "'", '\\', 'sk-', 'eyJaaaaaaaa.', '.1', 'a b/'])
    redaction.redactString(part.repeat(200_000))
  // What other programs take of the machine doesn't count.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000)
})

test('finds secrets in pairs and paths in names, and keeps the inner errors of several', () => {
  const error = new AggregateError([new Error('sync at /run/media/ann/disk')], 'Not restarted')
  expect(redaction.sanitize({ headers: [['Authorization', 'Basic YW5u']], '/home/ann/film.mp4': 1, error })).toMatchObject({
    headers: [['Authorization', '[REDACTED]']],
    '[LOCAL_PATH]': 1,
    error: { errors: [{ message: 'sync at [LOCAL_PATH]' }] },
  })
})
