import { listMediaExtensions } from '../media-types'

/** Characters of one request. */
export const ASSISTANT_INPUT_MAX_CHARS = 1_000_000
/** Characters of one answer, and of one tool result as an engine receives it. */
export const ASSISTANT_MESSAGE_MAX_CHARS = 1_000_000
export const ASSISTANT_ATTACHMENT_LIMIT = 8
export const ASSISTANT_MENTION_LIMIT = 32
export const ASSISTANT_FILE_MAX_BYTES = 200 * 1024 * 1024
/** Characters of a document or a mention that a model is given at a time. */
export const ASSISTANT_EXCERPT_CHARS = 12_000

/** Without their dots. */
export const ASSISTANT_INPUT_EXTENSIONS: readonly string[] = [
  ...['pdf', 'doc', 'docx', 'txt', 'md', 'markdown', 'csv', 'json', 'srt', 'vtt', 'fountain'],
  ...['png', 'jpg', 'jpeg', 'webp', 'gif'],
  ...listMediaExtensions('video'),
  ...listMediaExtensions('audio'),
]
