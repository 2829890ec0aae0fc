import { expect, test } from 'vitest'
import { isLocalAddress } from './public-web'

test.each([
  ['192.168.1.1', true],
  ['169.254.169.254', true],
  ['fe80::1', true],
  ['::ffff:10.0.0.1', true],
  ['93.184.216.34', false],
  ['2606:2800:220:1::1', false],
])('%s is local: %s', (address, local) => {
  expect(isLocalAddress(address)).toBe(local)
})
