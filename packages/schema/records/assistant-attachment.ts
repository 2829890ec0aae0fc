/** A file that the user gave the assistant of a project. */
export interface AssistantAttachment {
  id: string
  name: string
  kind: 'image' | 'video' | 'audio' | 'document'
  mimeType: string
  blobHash: string
  sizeBytes: number
  /** What the assistant can't see of the file, as codes. */
  warnings: string[]
  pageCount?: number
  durationSeconds?: number
  previewBlobHash?: string
  previewUrl?: string
  /** The text that was taken out of a document. */
  textBlobHash?: string
}
