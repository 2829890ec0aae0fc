const MAX_LENGTH = 4096

/** The normal form of an address that may be opened outside the interface, or null. */
export function externalUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_LENGTH || !URL.canParse(value)) return null
  const { protocol, hostname, username, password, href } = new URL(value)
  return protocol === 'https:' && hostname && !username && !password ? href : null
}

export function readExternalUrl(value: unknown): string {
  const url = externalUrl(value)
  if (!url) throw new Error('External URL must be a valid HTTPS address.')
  return url
}
