export { textTokenLimitParam } from './client/transports'
export { readSpreadsheetColumnMapping } from './column-mapping'
export { GeminiNovelAssetProvider } from './gemini-novel-asset-provider'
