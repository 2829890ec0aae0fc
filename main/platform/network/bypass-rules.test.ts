import { expect, test } from 'vitest'
import { isBypassed, withSubdomains } from './bypass-rules'

const cases: [url: string, rules: string, bypassed: boolean][] = [
  ['http://localhost:8080/', '', true],
  ['https://[::1]/', '', true],
  ['http://127.8.9.1/', '', true],
  ['https://api.example.com/', '', false],
  ['https://api.example.com/', '*.Example.com', true],
  ['https://example.com/', '*.example.com', false],
  ['https://api.example.com/', '.example.com', true],
  ['https://badexample.com/', '.example.com', false],
  ['https://apixexample.com/', 'api.example.com', false],
  ['https://nas/', '<local>', true],
  ['https://[2001:db8::7]/', '<local>', false],
  ['http://10.1.2.3/', 'a.test, 10.0.0.0/8', true],
  ['http://10.1.2.3/', '10.0.0.0/99;11.0.0.0/8', false],
  ['http://192.168.7.1/', '192.168.*', true],
  ['https://[2001:db8::7]/', '2001:0db8:0::7', true],
  ['https://a.test/', 'a.test:443', true],
  ['https://a.test:8443/', 'a.test:443', false],
  ['http://a.test/', 'https://a.test', false],
  ['https://a.test/', 'https://a.test', true],
  ['https://anything.test/', '*', true],
]
test.each(cases)('%s with "%s" is reached directly: %s', (url, rules, bypassed) => {
  expect(isBypassed(new URL(url), rules)).toBe(bypassed)
})

test('a domain of a list from outside the browser means its subdomains too', () => {
  const rules = withSubdomains([' example.com', '', '.suffix.test', '10.0.0.0/8', '*.wild.test'])
  const bypassed = ['example.com', 'api.example.com', 'notexample.com', 'a.suffix.test', '10.9.9.9', 'a.wild.test'].map((host) =>
    isBypassed(new URL(`https://${host}/`), rules),
  )
  expect(bypassed).toEqual([true, true, false, true, true, true])
})
