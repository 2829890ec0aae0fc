export { textTokenLimitParam } from './client/transports'
export { UnfinishedOrders } from './client/unfinished-orders'
export { readSpreadsheetColumnMapping } from './column-mapping'
export { GeminiNovelAssetProvider } from './gemini-novel-asset-provider'
