const LOCAL_ASSET_URL = /^tovan(?:-asset)?:\/\/blob\/([^?#]+)/

/** Whether the address leads to stored media. Nothing else is kept in memory. */
export function isLocalAssetUrl(url: string): boolean {
  return LOCAL_ASSET_URL.test(url)
}

export function blobHashOf(url: string): string | undefined {
  const [, path] = LOCAL_ASSET_URL.exec(url) ?? []
  return path && decodeURIComponent(path)
}
