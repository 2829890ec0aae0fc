/** What the pages of a browser may do. */
export interface PageRules {
  /** The requests that are judged; `*` stands for any text. All others go on. */
  judged: { urlPattern?: string; resourceType?: 'Document' }[]
  judge: (request: PageRequest) => 'allow' | 'refuse' | Detour
  /** Without this the pages can't open windows. */
  mayOpenWindow?: (url: string) => boolean
  /** Names of the DevTools protocol. All other permissions are refused without a question to the user. */
  permissions: string[]
  mayDownload: boolean
  /** Gives a document an address under which the window can load it. */
  addressOf(html: string, windowId: string): string
}

export interface PageRequest {
  url: string
  /** It asks for the window's next page, not for a part of the present one. */
  isPage: boolean
}

/** The request goes to another address with more headers, and the page doesn't notice. */
export interface Detour {
  url: string
  headers: Record<string, string>
}

/** Where the program's own addresses lead. */
export interface OwnAddresses {
  /** The addresses that can only be reached by a detour. */
  readonly patterns: string[]
  /** Tells a browser where the interface's own host is. */
  readonly resolverRule: string
  /** Undefined for an address of somebody else. `pages` gives access to the interface's code only, not to media or services. */
  detour(url: string, access: 'everything' | 'pages'): Detour | undefined
  /**
   * Keeps the document that new windows begin with, and returns the address. The next page of this origin finds a process that
   * is up. Anybody can read it: the browser asks for it before a window has its key. The address ends with the name of the
   * window, which waits for `firstPage` and goes on to that address when there is one.
   */
  keepEmptyPage(html: string, name: string, firstPage: Promise<string | undefined>): string
  /** Keeps a document for a window, in place of its last one, and returns the address. */
  keepHtml(windowId: string, html: string): string
}

export interface WebPageRules {
  /** Asked about every page that the window is about to show, redirects included. */
  mayNavigate: (url: string) => boolean
  /** Asked about every window that the page wants to open. That window has the same rules. */
  mayOpenWindow?: (url: string) => boolean
}

/**
 * With this header the browser refuses to open windows for a page: a sandbox that allows everything else. The program's own
 * pages come with it; pages of somebody else get it on their way.
 */
export const NO_WINDOWS = {
  'Content-Security-Policy':
    'sandbox allow-downloads allow-forms allow-modals allow-orientation-lock allow-pointer-lock allow-presentation allow-same-origin allow-scripts allow-storage-access-by-user-activation allow-top-navigation',
}

const IS_HTML = /(\/|\.html)$/

/** The interface reaches everything, and its window shows nothing else. */
export function interfaceRules(own: OwnAddresses): PageRules {
  return {
    judged: [...own.patterns.map((urlPattern) => ({ urlPattern })), { resourceType: 'Document' }],
    judge({ url, isPage }) {
      if (isPage) return (IS_HTML.test(new URL(url).pathname) && own.detour(url, 'pages')) || 'refuse'
      return own.detour(url, 'everything') ?? 'allow'
    },
    permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    mayDownload: true,
    addressOf: (html, windowId) => own.keepHtml(windowId, html),
  }
}

/** A page that works out of sight has the interface's code and what it is given, and reaches nobody. */
export function workerRules(own: OwnAddresses): PageRules {
  return {
    judged: [{ urlPattern: '*' }],
    judge: ({ url }) => own.detour(url, 'pages') ?? 'refuse',
    permissions: [],
    mayDownload: false,
    addressOf: (html, windowId) => own.keepHtml(windowId, html),
  }
}

/** A page of somebody else reaches the web and nothing of the program. */
export function webPageRules({ mayNavigate, mayOpenWindow }: WebPageRules): PageRules {
  return {
    judged: [{ resourceType: 'Document' }],
    judge: ({ url, isPage }) => (!isPage || mayNavigate(url) ? 'allow' : 'refuse'),
    mayOpenWindow,
    permissions: [],
    mayDownload: false,
    addressOf: (html) => `data:text/html;charset=UTF-8,${encodeURIComponent(html)}`,
  }
}
