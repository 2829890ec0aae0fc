import { request } from './method'

export interface CanvasClipboardInput {
  /** Recognises the copied canvas nodes when they are pasted. */
  token: string
  text?: string
}

export interface CanvasClipboardImageInput {
  token: string
  pngBytes: Uint8Array
}

export interface StoryboardTemplateResult {
  status: 'saved' | 'canceled'
}

/** What a web page can't do by itself. */
export const system = {
  writeCanvasClipboard: request<(input: CanvasClipboardInput) => Promise<void>>(),
  /** False when something else has been copied since the token was written. */
  updateCanvasClipboardImage: request<(input: CanvasClipboardImageInput) => Promise<boolean>>(),
  readCanvasClipboardToken: request<() => Promise<string | null>>(),
  /** Opens an HTTPS address in the user's browser. */
  openExternalUrl: request<(url: string) => Promise<void>>(),
  saveStoryboardTemplate: request<() => Promise<StoryboardTemplateResult>>(),
  /** Opens an HTTPS address in a small window over this one. */
  openInAppBrowser: request<(url: string) => Promise<void>>(),
}
