/*
 * Checks how a typed base address and a catalog path join into the address of the model list. The
 * host names are passed in, so the result doesn't depend on the setting of the build.
 */
import { expect, test } from 'vitest'
import { mediaModelCatalogPath, resolveMediaApiBaseUrl } from './media-api-address'

const HOSTS = ['media.example', 'api.media.example']

test.each([
  ['  https://media.example  ', 'aipai', 'https://media.example/v1/models'],
  ['https://API.media.example//', 'aipai', 'https://api.media.example/v1/models'],
  ['https://media.example/beta/', 'aipai', 'https://media.example/beta/models'],
  ['https://media.example.org', 'aipai', 'https://media.example.org/models'],
  ['https://other.example/api/v1', 'openrouter', 'https://other.example/api/v1/images/models'],
])('the models of "%s" (%s) are listed at %s', (baseUrl, protocol, address) => {
  const path = mediaModelCatalogPath(protocol, 'image').slice(1)
  expect(new URL(path, resolveMediaApiBaseUrl(baseUrl, HOSTS)).href).toBe(address)
})

test.each(['', '/', 'media.example'])('"%s" is no address', (baseUrl) => {
  expect(() => resolveMediaApiBaseUrl(baseUrl, HOSTS)).toThrow(TypeError)
})
