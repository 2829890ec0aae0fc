import { expect, test } from 'vitest'
import { mergeProxyBypassRules, parseProxyRule } from './proxy-rules'

const servers: [text: string, rule: string | undefined, address?: string][] = [
  ['127.0.0.1:8080', 'http://127.0.0.1:8080'],
  [' HTTP://Proxy.LAN:80/path?a ', 'http://proxy.lan:80'],
  ['https://proxy.lan:443', 'https://proxy.lan:443'],
  ['http://proxy.lan:443', 'http://proxy.lan:443'],
  ['SOCKS5h://[::1]:1080', 'socks5://[::1]:1080'],
  ['socks://proxy.lan:80', 'socks://proxy.lan:80'],
  ['http://ann:p%40ss@proxy.lan:8080', 'http://proxy.lan:8080', 'http://ann:p%40ss@proxy.lan:8080'],
  ['proxy.lan', undefined],
  ['https://proxy.lan', undefined],
  ['ftp://proxy.lan:21', undefined],
  ['proxy.lan:99999', undefined],
  [':8080', undefined],
  ['', undefined],
]
test.each(servers)('"%s" names the server %s', (text, rule, address = rule) => {
  expect(parseProxyRule(text) ?? {}).toEqual(rule ? { rule, address } : {})
})

test('lists of hosts join without repeats, and never send the interface itself through the proxy', () => {
  expect(mergeProxyBypassRules('a.test, b.test', '', ' a.test;;<-loopback>\n*.c.test')).toBe('a.test;b.test;*.c.test')
})
