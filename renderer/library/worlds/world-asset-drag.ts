import { isRecord, type JsonRecord } from '#schema/record-reading'

/** What marks a drag of a world's asset from the library. */
export const worldAssetDragMime = 'application/x-tovan-world-asset'

/** The asset as the canvas stores it in its node. */
export function writeWorldAssetDragData(transfer: DataTransfer, asset: JsonRecord) {
  transfer.setData(worldAssetDragMime, JSON.stringify(asset))
}

/** Nothing for drags of anything else. */
export function readWorldAssetDragData(transfer: Pick<DataTransfer, 'getData'>): JsonRecord | undefined {
  try {
    const asset: unknown = JSON.parse(transfer.getData(worldAssetDragMime))
    return isRecord(asset) ? asset : undefined
  } catch {
    return undefined
  }
}
