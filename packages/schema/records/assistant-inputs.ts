import type { AssistantAttachment } from './assistant-attachment'

/** Pages, from 1 and both inclusive, or seconds. */
export interface AssistantInputRange {
  start: number
  end: number
}

export interface AssistantAttachmentSelection {
  id: string
  range?: Partial<AssistantInputRange>
}

/** A node, or an entity or style of the project's world, that a request can name with "@". */
export interface AssistantMention {
  id: string
  source: 'canvas' | 'world'
  windowId?: string
  worldId?: string
  entityId?: string
  label: string
  kind: 'text' | 'production' | 'image' | 'video' | 'audio' | 'character' | 'scene' | 'prop' | 'style'
  /** SHA-256 of the content, in hexadecimal. */
  revision: string
  blobHash?: string
  previewUrl?: string
}

export type AssistantMentionSelection = Pick<AssistantMention, 'id' | 'revision'>

export interface AssistantMentionReference extends AssistantMention {
  content: string
}

/** What a message carried, as it was when it was sent. */
export interface AssistantInputManifest {
  attachments: (AssistantAttachment & { range?: AssistantInputRange })[]
  mentions: AssistantMentionReference[]
}

/** A file on disk, or what was pasted. */
export type AssistantImportFile = { name: string; path: string; bytes?: undefined } | { name: string; bytes: Uint8Array; path?: undefined }

export type AssistantImportResult =
  { name: string; attachment: AssistantAttachment; error?: undefined } | { name: string; error: string; attachment?: undefined }
