import { expect, onTestFinished, test } from 'vitest'
import { VOLCENGINE_ASSET_DEFAULTS } from '#schema/generation/provider-defaults'
import { startAssetLibraryStandIn } from '../../stand-ins/asset-library'
import { VolcengineAssetLibraryClient } from './asset-library-client'
import { signRequest } from './sign-request'

const CONFIG = { ...VOLCENGINE_ASSET_DEFAULTS, accessKeyId: 'AKLTexample', secretAccessKey: 'c2VjcmV0', sessionToken: '' }

async function openLibrary() {
  const library = await startAssetLibraryStandIn()
  onTestFinished(() => library.close())
  return { library, client: new VolcengineAssetLibraryClient(CONFIG, library) }
}

// The signatures are those that Volcengine's own client library computes.
test.each([
  [{}, '', 'aa46e1b2002020e32f5b36056b360a72009bcd08e087ef9ccb66db8a1ae2fe21'],
  [
    { apiBaseUrl: 'https://library.example:8443/open/api', sessionToken: 'token/+=' },
    ';x-security-token',
    'da70e1893ed9dc246786160220a506e4f1132ba10240b0ca9279149d40b54d82',
  ],
])('a request is signed as Volcengine does it: %o', (config, moreHeaders, signature) => {
  const { headers } = signRequest(
    { ...CONFIG, ...config },
    'CreateAssetGroup',
    '{"Name":"月港 角色"}',
    new Date('2025-03-04T05:06:07.890Z'),
  )
  expect(headers.authorization).toBe(
    `HMAC-SHA256 Credential=AKLTexample/20250304/cn-beijing/ark/request, SignedHeaders=content-type;host;x-content-sha256;x-date${moreHeaders}, Signature=${signature}`,
  )
})

test.each([
  [200, { ResponseMetadata: { Error: { Code: 'SignatureDoesNotMatch', Message: 'No.' } } }, 'invalid_credentials', 'No.'],
  [403, { ResponseMetadata: { Error: { Code: 'Other', Message: '服务未开通' } } }, 'not_entitled', '服务未开通'],
  [403, { message: 'Not for you.' }, 'permission_denied', 'Not for you.'],
  [200, '<html>Sign in to the hotel network</html>', 'unavailable', 'Volcengine Assets API ListAssetGroups failed with HTTP 200.'],
])('HTTP %i with %o fails the access test as %s', async (httpStatus, body, status, message) => {
  const { library, client } = await openLibrary()
  library.faults.at('ListAssetGroups', { kind: 'fail', status: httpStatus, body })
  expect(await client.testAccess()).toMatchObject({ ok: false, status, message })
})

test('the oldest group of a name is found on a later page', async () => {
  const { library, client } = await openLibrary()
  for (let index = 0; index < 250; index++)
    library.groups.push({ Id: `g${index}`, Name: index < 120 ? 'other' : 'ours', ProjectName: 'default' })
  expect(await client.findGroupByExactName(' ours ')).toBe('g120')
  expect(library.requests).toHaveLength(2)
  expect(await client.findGroupByExactName('our')).toBeNull()
})
