type ShareLinkCode =
  'INVALID_URL' | 'NOT_CONFIGURED' | 'UNAVAILABLE' | 'EXPIRED' | 'NOT_PACKAGE' | 'TOO_LARGE' | 'TIMEOUT' | 'NETWORK' | 'IMPORT_FAILED'

export class ShareLinkError extends Error {
  constructor(code: ShareLinkCode, text: string, options?: ErrorOptions) {
    super(`[WORLD_LINK_${code}] ${text}`, options)
  }
}

export interface ShareLinkPolicy {
  /** Share links point to this domain or to a host below it. Null where nobody runs a share service. */
  shareDomain: string | null
  /** For development: links may also point to this machine, without encryption. */
  allowDevelopmentHosts: boolean
}

/** The address that a pasted link stands for. */
export function parseWorldShareUrl(link: unknown, policy: ShareLinkPolicy): URL {
  const text = typeof link === 'string' ? link.trim() : ''
  if (!text) throw new ShareLinkError('INVALID_URL', 'Share link is empty.')
  const url = URL.canParse(text) && new URL(text)
  if (!url) throw new ShareLinkError('INVALID_URL', 'Share link is not a valid URL.')
  if (url.username || url.password) throw new ShareLinkError('INVALID_URL', 'Share link must not contain credentials.')
  const isDevelopmentUrl = isDevelopmentHost(url, policy)
  if (!isDevelopmentUrl && !policy.shareDomain) throw new ShareLinkError('NOT_CONFIGURED', 'Share links are not configured.')
  if (!isDevelopmentUrl && !isShareHost(url, policy)) {
    throw new ShareLinkError('INVALID_URL', `Share link must point to ${policy.shareDomain}.`)
  }
  if (!isSecure(url, policy)) throw new ShareLinkError('INVALID_URL', 'Share link must use https.')
  url.hash = ''
  return url
}

/** The share service may send a download to any host, as long as nobody on the way can read or change it. */
export function validateRedirectTarget(target: string, policy: ShareLinkPolicy): URL {
  const url = URL.canParse(target) && new URL(target)
  if (!url) throw new ShareLinkError('UNAVAILABLE', 'Share link redirected to an invalid URL.')
  if (url.username || url.password || !isSecure(url, policy)) {
    throw new ShareLinkError('UNAVAILABLE', 'Share link redirected to an insecure URL.')
  }
  return url
}

function isSecure(url: URL, policy: ShareLinkPolicy): boolean {
  return url.protocol === 'https:' || (url.protocol === 'http:' && isDevelopmentHost(url, policy))
}

function isShareHost({ hostname }: URL, { shareDomain }: ShareLinkPolicy): boolean {
  const domain = shareDomain?.toLowerCase()
  return domain !== undefined && (hostname === domain || hostname.endsWith(`.${domain}`))
}

function isDevelopmentHost({ hostname }: URL, { allowDevelopmentHosts }: ShareLinkPolicy): boolean {
  return allowDevelopmentHosts && /^(localhost|.+\.localhost|127\.0\.0\.1|\[::1\])$/.test(hostname)
}
