import { existsSync } from 'node:fs'

export interface BrowserSwitches {
  profileFolder: string
  /** Draws into memory at full rate, without a window on the screen. */
  hidden?: boolean
  /** What the browser itself paints, before a page does, is dark. Pages learn that the user likes it so. */
  dark?: boolean
  /** Draws WebGL without a graphics card. For tests and machines without one. */
  softwareWebGl?: boolean
  /** Lets other programs drive the browser over this port (0: any free one). For tests only. */
  debuggingPort?: number
  /** Further switches, such as proxy rules. */
  switches?: readonly string[]
}

export function browserSwitches(options: BrowserSwitches, isRoot = process.getuid?.() === 0): string[] {
  return [
    `--user-data-dir=${options.profileFolder}`,
    ...QUIET,
    ...(options.hidden ? UNTHROTTLED : []),
    ...(options.dark ? ['--force-dark-mode'] : []),
    ...(options.softwareWebGl ? ['--enable-unsafe-swiftshader'] : []),
    ...(mayHaveGraphicsCard() ? [] : ['--disable-gpu']),
    ...(options.debuggingPort === undefined ? [] : [`--remote-debugging-port=${options.debuggingPort}`]),
    // The browser refuses to run sandboxed as root. The second switch hides the warning bar that the first puts into the window.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ...(options.switches ?? []),
  ]
}

/**
 * False where the browser would look for one in vain and draw its first picture the later for it. What it draws with then is
 * the same.
 */
function mayHaveGraphicsCard(): boolean {
  return process.platform !== 'linux' || GRAPHICS_DEVICES.some(existsSync)
}

/** The last one is that of a Linux inside Windows. */
const GRAPHICS_DEVICES = ['/dev/dri', '/dev/nvidiactl', '/dev/dxg']

/** On Linux, new windows are filled with the colour of the GTK theme for as long as the browser needs to start. */
export function browserEnvironment({ dark }: BrowserSwitches): NodeJS.ProcessEnv {
  return dark && process.platform === 'linux' ? { ...process.env, GTK_THEME: 'Adwaita:dark' } : process.env
}

/** The browser is the studio's window here: it asks nothing, offers nothing and calls nobody on its own account. */
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-search-engine-choice-screen',
  '--hide-crash-restore-bubble',
  '--disable-default-apps',
  '--disable-component-extensions-with-background-pages',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--metrics-recording-only',
  // The last but one would compile the interface's code anew at each start, past the compiled code that the browser keeps. The last
  // one starts a further process for the page that a user opens next, and there is none.
  '--disable-features=Translate,MediaRouter,DialMediaRouteProvider,OptimizationHints,BackgroundResourceFetch,SpareRendererForSitePerProcess',
  // Sub-pixel text gets a layer of its own wherever its ground changes: hundreds on a large canvas, sorted anew with every move.
  '--enable-prefer-compositing-to-lcd-text',
  // On Windows, Edge and a browser with an administrator's rights would start themselves anew, without the pipe to the studio.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
  // Linux desktops tell programs apart by it.
  '--class=TovanStudio',
  // The profile holds no passwords, so nobody has to unlock the system's key store for it.
  '--password-store=basic',
  '--use-mock-keychain',
]

const UNTHROTTLED = [
  '--headless',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
]
