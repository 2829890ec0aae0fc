/** A media file or document as it has just been stored. */
export interface StoredAsset {
  blobHash: string
  /** "image", "video" or "audio", or what the file is to the writer, such as "novel_source". */
  kind: string
  mimeType: string | null
  sizeBytes: number
  /** Left out when unknown. */
  width?: number
  height?: number
  durationSeconds?: number
  /** The name that the user or the generator gave it. */
  fileName: string
  /** The stored copy. */
  filePath: string
  /** The `file:` address of an image. */
  previewUrl: string | null
  createdAt: string
}
