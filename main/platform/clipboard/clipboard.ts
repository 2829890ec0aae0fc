export interface ClipboardContent {
  text?: string
  html?: string
  png?: Uint8Array
}

/** The system's clipboard. */
export interface Clipboard {
  /** The HTML without its embedded pictures, which can be many megabytes; an empty text when there is none. */
  readHtml(): Promise<string>
  /** Replaces everything on the clipboard at once. Rejects when `png` is not an image. */
  write(content: ClipboardContent): Promise<void>
}
