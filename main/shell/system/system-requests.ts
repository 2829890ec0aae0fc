import { isCanvasClipboardToken } from '#schema/canvas-clipboard'
import { isRecord } from '#schema/record-reading'
import type { AppInfo } from '../../platform/app-life'
import { answer, type Handlers, type ScriptBridge } from '../../platform/bridge'
import type { Clipboard } from '../../platform/clipboard'
import type { Dialogs } from '../../platform/dialogs'
import type { AppWindows } from '../../platform/windows/app-windows'
import { CanvasClipboard } from './canvas-clipboard'
import { readExternalUrl } from './external-url'
import { openInAppBrowser } from './in-app-browser'
import { saveStoryboardTemplate } from './storyboard-template'

interface SystemServices {
  info: Pick<AppInfo, 'locale' | 'resourcesFolder'>
  windows: Pick<AppWindows, 'openWebPage'>
  clipboard: Clipboard
  dialogs: Pick<Dialogs, 'showSaveDialog'>
  openExternal: (url: string) => Promise<void>
}

/** Answers what the interface asks of the user's system. */
export function registerSystemIpc(bridge: Pick<ScriptBridge, 'handle'>, services: SystemServices): void {
  bridge.handle('system', systemRequests(services))
}

function systemRequests({ info, windows, clipboard, dialogs, openExternal }: SystemServices): Handlers<'system'> {
  const canvasClipboard = new CanvasClipboard(clipboard)
  return {
    writeCanvasClipboard: answer(
      (input) => {
        const { token, text } = readTokenInput(input, 'Invalid canvas clipboard input.')
        if (text !== undefined && typeof text !== 'string') throw new Error('Invalid canvas clipboard text.')
        return [{ token, text }]
      },
      ({ token, text }) => canvasClipboard.write(token, text),
    ),
    updateCanvasClipboardImage: answer(
      (input) => {
        const { token, pngBytes } = readTokenInput(input, 'Invalid canvas clipboard image input.')
        if (!(pngBytes instanceof Uint8Array) || pngBytes.length === 0) throw new Error('Invalid canvas clipboard image bytes.')
        return [{ token, pngBytes }]
      },
      ({ token, pngBytes }) => canvasClipboard.updateImage(token, pngBytes),
    ),
    readCanvasClipboardToken: () => canvasClipboard.readToken(),
    openExternalUrl: answer(
      (url) => [readExternalUrl(url)],
      (url) => openExternal(url),
    ),
    saveStoryboardTemplate: ({ window }) => saveStoryboardTemplate(info, dialogs, window.destroyed ? undefined : window),
    openInAppBrowser: answer(
      (url) => [readExternalUrl(url)],
      (url, { window }) => openInAppBrowser(url, { windows, locale: info.locale, parent: window }),
    ),
  }
}

function readTokenInput(input: unknown, refusal: string): { token: string; text?: unknown; pngBytes?: unknown } {
  if (!isRecord(input)) throw new Error(refusal)
  const { token, text, pngBytes } = input
  if (!isCanvasClipboardToken(token)) throw new Error('Invalid canvas clipboard token.')
  return { token, text, pngBytes }
}
