import type { PageSession } from '../browser/page-session'
import type { AppWindowEvents } from './app-window'

type ConsoleMessage = AppWindowEvents['console-message']

interface RemoteValue {
  value?: unknown
  description?: string
}

const CALL_LEVELS: Record<string, ConsoleMessage['level']> = { debug: 0, warning: 2, error: 3, assert: 3 }
const ENTRY_LEVELS: Record<string, ConsoleMessage['level']> = { verbose: 0, info: 1, warning: 2, error: 3 }

/** What the browser says about every page that has the header `NO_WINDOWS`. */
const SANDBOX_REMARK = 'An iframe which has both allow-scripts and allow-same-origin'

/** Passes on what the page writes to its console, what it fails to catch, and what the browser complains about. */
export function reportConsole(page: PageSession, tell: (message: ConsoleMessage) => void) {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const [place] = stackTrace?.callFrames ?? []
    const message = args.map(consoleText).join(' ')
    tell({ level: CALL_LEVELS[type] ?? 1, message, line: (place?.lineNumber ?? -1) + 1, sourceId: place?.url ?? '' })
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
    tell({
      level: 3,
      message: `${text} ${exception?.description ?? exception?.value ?? ''}`.trim(),
      line: lineNumber + 1,
      sourceId: url ?? '',
    })
  })
  page.on('Log.entryAdded', ({ entry }) => {
    if (entry.text.startsWith(SANDBOX_REMARK)) return
    tell({ level: ENTRY_LEVELS[entry.level] ?? 1, message: entry.text, line: (entry.lineNumber ?? -1) + 1, sourceId: entry.url ?? '' })
  })
  for (const domain of ['Runtime', 'Log']) page.send(`${domain}.enable`).catch(() => {})
}

/** Texts as they are, objects as the browser describes them, and what has no description (`null`, `undefined`) by its name. */
function consoleText({ value, description }: RemoteValue): string {
  return typeof value === 'string' ? value : (description ?? JSON.stringify(value) ?? 'undefined')
}
