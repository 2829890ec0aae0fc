/*
 * Tries AppLife in real child processes, because the lock, the signals and the exit concern a
 * whole process. Each test writes small scripts into a fresh folder, starts them with run and
 * follows them by the lines they print. Those lines also set the pace: a test waits for one before
 * it sends the next signal or starts a rival.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

let folder: string
let programs: Program[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-life-'))
  programs = []
})

afterEach(async () => {
  for (const { child } of programs) child.kill('SIGKILL')
  // The folder is removed only after the processes have ended, as they may still hold files in it
  // open.
  await Promise.all(programs.map((program) => program.ended))
  rmSync(folder, { recursive: true, force: true })
})

interface Program {
  child: ChildProcess
  lines: string[]
  ended: Promise<unknown>
}

/** A real process that runs the given code with `life`, a started AppLife, on the test's folder. */
function run(code: string, dataFolder = folder): Program {
  const script = join(folder, `program-${programs.length}.mts`)
  // The interval keeps the program alive. The lock's server is unref'ed, so without the interval a
  // program would end by itself once its code had run.
  writeFileSync(
    script,
    `import { AppLife } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'index.ts')))}
     const life = new AppLife()
     life.start()
     setInterval(() => {}, 1000)
     const say = (line: unknown) => process.stdout.write(line + '\\n')
     const folder = ${JSON.stringify(dataFolder)}
     ${code}`,
  )
  const child = spawn(process.execPath, ['--import', 'tsx', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  const lines: string[] = []
  child.stdout.on('data', (text) => lines.push(...String(text).split('\n').filter(Boolean)))
  // The close event comes after the output has ended, so lines is complete once this resolves.
  // Listening from the spawn on means that an early end is not missed.
  const program = { child, lines, ended: once(child, 'close') }
  programs.push(program)
  return program
}

function expectLine(program: Program, line: string): Promise<void> {
  return vi.waitFor(() => expect(program.lines).toContain(line))
}

/**
 * The listener is added before the lock is taken, so that no second start goes unheard.
 */
const START = `
  life.on('second-instance', () => say('second start'))
  if (await life.becomeOnlyInstance(folder)) say('first')
  else { say('handed over'); process.exit() }
`

test('of many starts at the same moment exactly one stays, and it hears of all others', async () => {
  const starts = Array.from({ length: 5 }, () => run(START))
  await vi.waitFor(() => expect(starts.flatMap(({ lines }) => lines).filter((line) => line === 'second start')).toHaveLength(4))
  expect(starts.filter(({ lines }) => lines[0] === 'first')).toHaveLength(1)
})

test('a killed program leaves its folder free, also a folder whose path is too long for a socket', async () => {
  // The repeated part alone has 160 bytes, above the 100 allowed for a socket path. Outside
  // Windows the address then goes through instance-address.txt.
  const longPath = join(folder, 'deep'.repeat(40))
  const killed = run(START, longPath)
  await expectLine(killed, 'first')
  // SIGKILL leaves no chance to release anything, so the lock is freed by the operating system
  // alone.
  killed.child.kill('SIGKILL')
  await killed.ended
  const next = run(START, longPath)
  // The third program starts only after this one holds the lock; otherwise either could win.
  await expectLine(next, 'first')
  await expectLine(run(START, longPath), 'handed over')
  await expectLine(next, 'second start')
  next.child.kill('SIGTERM')
  await next.ended
})

// On Windows a signal from another program is its end at once.
const testSignals = test.skipIf(process.platform === 'win32')

testSignals('a start while the program is quitting waits for its end and takes over', async () => {
  // The quit step lasts until SIGUSR2 arrives, and its limit of 60 seconds replaces the default 5
  // so that it is not cut short. By then the program answers no second starts, so the next one
  // keeps trying for the lock instead of handing over.
  const quitting = run(`
    await life.becomeOnlyInstance(folder)
    life.beforeQuit('slow', () => { say('quitting'); return new Promise((done) => process.once('SIGUSR2', done)) }, 60_000)
    say('first')`)
  await expectLine(quitting, 'first')
  quitting.child.kill('SIGTERM')
  await expectLine(quitting, 'quitting')
  const next = run(`say('started'); ${START}`)
  await expectLine(next, 'started')
  quitting.child.kill('SIGUSR2')
  await expectLine(next, 'first')
})

testSignals.each(['SIGTERM', 'SIGINT', 'SIGHUP'] as const)(
  '%s ends services in reverse order; one that hangs or fails holds nothing up',
  async (signal) => {
    // Steps run from the last added: pages first, then late, which pages adds while quitting. The
    // removed step is skipped, hanging is given up after 50 ms, broken is caught, and database
    // comes last.
    const program = run(`
    console.warn = () => {}
    life.beforeQuit('database', () => say('database closed'))
    life.beforeQuit('broken', () => { throw new Error('expected by the test') })
    life.beforeQuit('hanging', () => new Promise(() => {}), 50)
    const removed = life.beforeQuit('gone', () => say('never'))
    removed()
    life.beforeQuit('pages', async () => {
      await new Promise((done) => setTimeout(done, 20))
      say('pages saved')
      life.beforeQuit('late', () => say('late service ended'))
    })
    say('ready')`)
    await expectLine(program, 'ready')
    program.child.kill(signal)
    program.child.kill(signal)
    await program.ended
    expect(program.lines).toEqual(['ready', 'pages saved', 'late service ended', 'database closed'])
    // A process ended by the signal itself would have null here; 0 shows that it went through
    // quit.
    expect(program.child.exitCode).toBe(0)
  },
)

test('a relaunch starts the program again once the old one has let go of the folder', async () => {
  const log = join(folder, 'log')
  // The relaunched program is not a child of this test and its output is ignored, so both runs
  // report through a file. That file's existence also tells the second run not to relaunch again.
  run(`
    import { appendFileSync, existsSync } from 'node:fs'
    const again = existsSync(${JSON.stringify(log)})
    const only = await life.becomeOnlyInstance(folder)
    appendFileSync(${JSON.stringify(log)}, (again ? 'again ' : 'once ') + only + '\\n')
    void life.quit({ relaunch: !again })`)
  await vi.waitFor(() => expect(readFileSync(log, 'utf8')).toBe('once true\nagain true\n'))
})
