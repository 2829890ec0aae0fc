export type { Clipboard, ClipboardContent } from './clipboard'
export { PageClipboard } from './page-clipboard'
