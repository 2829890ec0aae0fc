import { createHash, randomUUID } from 'node:crypto'
import { type JsonRecord, toText } from '#schema/record-reading'
import { cloudRefusal } from '../cloud-desk'

export interface CloudAsset {
  id: string
  ownerId: string
  /** As announced or made: `kind`, `file_name`, `content_type`, `size_bytes`, `source_blob_hash` and the like. */
  facts: JsonRecord
  bytes?: Uint8Array
  isComplete: boolean
  /** The hash under which the studio said that it has stored this result. */
  materializedAs?: string
}

/** Uploaded references and generated results. */
export class CloudAssets {
  readonly all: CloudAsset[] = []
  /** How a task's references are to come: each in a form of its own, all in one form, or by PUT to `storageOrigin`. */
  uploadWay: 'target' | 'batch' | 'signed' = 'target'
  /** The service under HTTPS, which the studio demands of signed uploads. */
  storageOrigin = ''

  announce(ownerId: string, facts: JsonRecord): CloudAsset {
    const missing = ['kind', 'file_name', 'content_type', 'size_bytes', 'source_blob_hash'].find((field) => !facts[field])
    if (missing) throw cloudRefusal(422, 'REQUEST_VALIDATION_FAILED', `${missing} is required.`)
    const asset = { id: `asset_${randomUUID()}`, ownerId, facts, isComplete: false }
    this.all.push(asset)
    return asset
  }

  addResult(ownerId: string, bytes: Uint8Array, facts: JsonRecord): CloudAsset {
    const asset = this.announce(ownerId, { ...facts, size_bytes: bytes.length, source_blob_hash: hashOf(bytes) })
    return Object.assign(asset, { bytes, isComplete: true })
  }

  receive(asset: CloudAsset, bytes: Uint8Array): void {
    if (hashOf(bytes) !== asset.facts.source_blob_hash) throw cloudRefusal(422, 'ASSET_HASH_MISMATCH', 'The file is not the announced one.')
    asset.bytes = bytes
  }

  complete(asset: CloudAsset, codeWhenMissing = 'ASSET_UPLOAD_PENDING'): void {
    if (!asset.bytes) throw cloudRefusal(409, codeWhenMissing, 'Asset object has not been uploaded yet.')
    asset.isComplete = true
  }

  /** Without an owner for the storage, which knows no accounts. */
  find(id: unknown, ownerId?: string): CloudAsset {
    const asset = this.all.find((candidate) => candidate.id === id && candidate.ownerId === (ownerId ?? candidate.ownerId))
    if (!asset) throw cloudRefusal(404, 'RESOURCE_NOT_FOUND', `The specified asset ${toText(id)} is not found.`)
    return asset
  }

  findByHash(ownerId: string, hash: unknown): CloudAsset | undefined {
    return this.all.find((asset) => asset.ownerId === ownerId && asset.isComplete && asset.facts.source_blob_hash === hash)
  }
}

export function describeAsset({ id, facts, isComplete }: CloudAsset) {
  return { ...facts, id, upload_status: isComplete ? 'uploaded' : 'pending' }
}

const hashOf = (bytes: Uint8Array) => `sha256:${createHash('sha256').update(bytes).digest('hex')}`
