const EXTERNAL_TYPES = ['Files', 'text/html', 'text/uri-list', 'DownloadURL']

/** What a drag brings, by the types of its data. Undefined for what the canvas doesn't take, such as plain text. */
export function classifyCanvasDrop(types: readonly string[], worldAssetType: string): 'world_asset' | 'external_content' | undefined {
  if (types.includes(worldAssetType)) return 'world_asset'
  return EXTERNAL_TYPES.some((type) => types.includes(type)) ? 'external_content' : undefined
}
