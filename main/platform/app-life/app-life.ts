import { spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { InstanceLock } from './instance-lock'

export interface AppLifeEvents {
  /** The program was started again on the same user-data folder; that start has ended. */
  'second-instance': []
  'window-all-closed': []
}

interface QuitStep {
  name: string
  run: () => unknown
  limitMs: number
}

/** What asks a program to end: the terminal, the system's shut-down, the end of the user's session. */
const END_SIGNALS: NodeJS.Signals[] = process.platform === 'win32' ? ['SIGINT', 'SIGBREAK', 'SIGHUP'] : ['SIGINT', 'SIGTERM', 'SIGHUP']

/** The life of this process, from the check that it is the only one on its data to its end. */
export class AppLife {
  readonly #events = new EventEmitter<AppLifeEvents>()
  readonly #quitSteps = new Set<QuitStep>()
  #lock: InstanceLock | null = null
  #quitting: Promise<void> | null = null
  #relaunch = false

  /** From here on a signal to end is a quit request. */
  start(): void {
    for (const signal of END_SIGNALS) process.on(signal, () => void this.quit())
  }

  /** True from the first quit request on. */
  get quitting(): boolean {
    return this.#quitting !== null
  }

  /** False when the program already runs on this folder; it has then been told, and this process should end. */
  async becomeOnlyInstance(userDataFolder: string): Promise<boolean> {
    this.#lock = await InstanceLock.take(userDataFolder, () => this.announce('second-instance'))
    return this.#lock !== null
  }

  on<Name extends keyof AppLifeEvents>(event: Name, listener: () => void): () => void {
    this.#events.on(event, listener as never)
    return () => this.#events.off(event, listener as never)
  }

  /** For the parts of the platform that see these things happen. */
  announce(event: keyof AppLifeEvents): void {
    this.#events.emit(event)
  }

  /**
   * Adds work to be done before the process ends. What was added last runs first, so that services end in the reverse
   * order of their start. Work that fails or exceeds its limit doesn't keep the process from ending.
   */
  beforeQuit(name: string, run: () => unknown, limitMs = 5000): () => void {
    const step = { name, run, limitMs }
    this.#quitSteps.add(step)
    return () => this.#quitSteps.delete(step)
  }

  /** Runs the work added by beforeQuit and ends the process. Further requests join the first. */
  quit(options: { relaunch?: boolean } = {}): Promise<void> {
    this.#relaunch ||= options.relaunch ?? false
    this.#quitting ??= this.#end()
    return this.#quitting
  }

  async #end(): Promise<void> {
    this.#lock?.stopAnswering()
    // A start-up that is still under way may add steps meanwhile.
    for (let step = this.#lastStep(); step; step = this.#lastStep()) {
      this.#quitSteps.delete(step)
      await runWithinLimit(step)
    }
    this.#lock?.release()
    if (this.#relaunch) await startAgain()
    process.exit()
  }

  #lastStep(): QuitStep | undefined {
    return [...this.#quitSteps].at(-1)
  }
}

async function runWithinLimit({ name, run, limitMs }: QuitStep): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`not finished after ${limitMs} ms`)), limitMs)
  })
  try {
    await Promise.race([(async () => run())(), limit])
  } catch (error) {
    console.warn(`[TovanStudio][app] quit step "${name}" failed`, error)
  } finally {
    clearTimeout(timer)
  }
}

async function startAgain(): Promise<void> {
  const next = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], { detached: true, stdio: 'ignore' })
  try {
    await once(next, 'spawn')
    next.unref()
  } catch (error) {
    console.error('[TovanStudio][app] the program could not be started again', error)
  }
}
