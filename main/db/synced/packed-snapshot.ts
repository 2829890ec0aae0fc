import { gunzipSync, gzipSync } from 'node:zlib'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { readJsonObject } from '../json-column'

/** The text of a stored snapshot, and the length of its JSON. */
export interface PackedSnapshot {
  text: string
  length: number
}

/** What is shorter is written as fast as it is packed. */
export const PACKED_BYTES = 1024 * 1024

/** For inside a transaction. */
export function packSnapshotNow(payload: JsonRecord): string {
  const json = JSON.stringify(payload)
  return json.length <= PACKED_BYTES ? json : describePacked(payload, gzipSync(json, { level: 1 }))
}

export function unpackSnapshot(text: string): JsonRecord {
  const stored = readJsonObject(text)
  return typeof stored.gzip === 'string' ? readJsonObject(gunzipSync(Buffer.from(stored.gzip, 'base64')).toString()) : stored
}

/** With the names, which queries read. */
export function describePacked({ project, bundle }: JsonRecord, packed: Buffer): string {
  const world = toRecord(toRecord(bundle).world)
  return JSON.stringify({ project, bundle: bundle && { world: { name: world.name } }, gzip: packed.toString('base64') })
}
