const EXTERNAL_TYPES = ['Files', 'text/html', 'text/uri-list', 'DownloadURL']

/** What a drag brings, from the types of its data. Nothing when the canvas can't use it, such as plain text. */
export function classifyCanvasDrop(types: readonly string[], worldAssetMime: string): 'world_asset' | 'external_content' | undefined {
  if (types.includes(worldAssetMime)) return 'world_asset'
  return EXTERNAL_TYPES.some((type) => types.includes(type)) ? 'external_content' : undefined
}
