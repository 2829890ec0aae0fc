import { createHash, createHmac } from 'node:crypto'
import type { AssetLibraryConfig } from '../provider-keys'

export type SigningConfig = Pick<
  AssetLibraryConfig,
  'accessKeyId' | 'secretAccessKey' | 'sessionToken' | 'apiBaseUrl' | 'region' | 'service' | 'apiVersion'
>

/** The address and headers of one action, with Volcengine's OpenAPI signature. The body must be sent exactly as given. */
export function signRequest(config: SigningConfig, action: string, body: string, now: Date) {
  const { origin, host, pathname } = new URL(config.apiBaseUrl)
  const time = now.toISOString().replace(/[-:]|\.\d{3}/g, '')
  const query = `Action=${encodeStrictly(action)}&Version=${encodeStrictly(config.apiVersion)}`
  const bodyHash = sha256(body)
  const headers = {
    'content-type': 'application/json',
    'x-content-sha256': bodyHash,
    'x-date': time,
    ...(config.sessionToken && { 'x-security-token': config.sessionToken }),
  }
  const signed = Object.entries({ ...headers, host }).sort(([one], [other]) => (one < other ? -1 : 1))
  const names = signed.map(([name]) => name).join(';')
  const canonical = ['POST', pathname, query, signed.map(([name, value]) => `${name}:${value}\n`).join(''), names, bodyHash].join('\n')
  const scope = [time.slice(0, 8), config.region, config.service, 'request']
  const key = scope.reduce<string | Buffer>(hmac, config.secretAccessKey)
  const signature = hmac(key, ['HMAC-SHA256', time, scope.join('/'), sha256(canonical)].join('\n')).toString('hex')
  const authorization = `HMAC-SHA256 Credential=${config.accessKeyId}/${scope.join('/')}, SignedHeaders=${names}, Signature=${signature}`
  return { url: `${origin}${pathname}?${query}`, headers: { ...headers, authorization } }
}

/** RFC 3986 reserves five characters more than `encodeURIComponent`. */
function encodeStrictly(text: string): string {
  return encodeURIComponent(text).replace(/[!'()*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}

function hmac(key: string | Buffer, text: string): Buffer {
  return createHmac('sha256', key).update(text).digest()
}
