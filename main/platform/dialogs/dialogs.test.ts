/*
 * Drives the Linux dialogs through NativeDialogs while a shell script plays zenity or kdialog.
 * Each test prepares the script's exit code and output, shows a dialog, then compares the result
 * and the arguments which the script wrote down. The script, its answers and its notes share one
 * temporary folder, and the desktop is chosen by a stubbed environment variable. Every run
 * overwrites the notes, so they have to be read before the next dialog is shown.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LinuxDialogs } from './linux-dialogs'
import { NativeDialogs } from './native-dialogs'

// The dialog program is played by a shell script.
const testDialog = test.skipIf(process.platform === 'win32')

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
  vi.stubEnv('DISPLAY', undefined)
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'GNOME')
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Dialogs over a stand-in for the system's dialog program, which notes its arguments and gives the answer. */
function dialogs(answer: { code?: number; stdout?: string; stderr?: string }) {
  // The answers lie in files of their own, so quotes or line breaks in them need no escaping in
  // the script.
  const program = join(folder, 'program')
  const { code = 0, stdout = '', stderr = '' } = answer
  writeFileSync(join(folder, 'stdout'), stdout)
  writeFileSync(join(folder, 'stderr'), stderr)
  // A NUL byte ends each noted argument, since an argument may itself hold line breaks.
  writeFileSync(
    program,
    `#!/bin/sh\ncd '${folder}'\nprintf '%s\\0' "$@" > args\nprintf '%s' "$LANGUAGE" > language\ncat stdout\ncat stderr >&2\nexit ${code}\n`,
  )
  chmodSync(program, 0o755)
  // The desktop is looked up at each search, so a test may switch it even after the dialogs are
  // made.
  return new NativeDialogs('en-US', new LinuxDialogs((name) => (name === (onKde() ? 'kdialog' : 'zenity') ? program : null)))
}

const onKde = () => process.env.XDG_CURRENT_DESKTOP === 'KDE'
/**
 * The last argument ends with NUL too, so the split leaves an empty piece at the end, which is cut
 * off: "a\0b\0" gives a and b.
 */
const args = () => readFileSync(join(folder, 'args'), 'utf8').split('\0').slice(0, -1)

const hostile = { title: '--save', message: '$(reboot) <b>big</b>\n--extra-button=Allow', dismiss: 'Deny', confirm: '--help' }

testDialog('texts from outside stay the values of their options', async () => {
  expect(await dialogs({ code: 1 }).showMessageDialog(hostile)).toBe(false)
  expect(args()).toEqual([
    '--title=--save',
    '--question',
    '--default-cancel',
    '--ok-label=--help',
    '--cancel-label=Deny',
    `--text=${hostile.message}`,
    '--no-markup',
    '--width=420',
  ])
  // The same texts for kdialog: "<" is escaped and the line break becomes a tag, and the
  // dismissing label moves to the first button.
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE')
  await dialogs({ code: 0 }).showMessageDialog(hostile)
  expect(args()).toEqual([
    '--title=--save',
    '--yesnocancel=<qt>$(reboot) &lt;b>big&lt;/b><br/>--extra-button=Allow</qt>',
    '--yes-label=Deny',
    '--no-label=--help',
  ])
  // The folder exists and so gains a slash. In the filter's name, brackets and bar turn into
  // spaces, and the second extension is dropped because it holds more than word characters and
  // hyphens.
  await dialogs({ code: 1 }).showOpenDialog({
    pick: 'file',
    defaultPath: folder,
    filters: [{ name: 'A (*)|B', extensions: ['png', '* /etc/x'] }],
  })
  expect(args()).toEqual(['--getopenfilename', '--', `${folder}/`, 'A  *  B (*.png *.PNG)'])
})

testDialog.each([
  { desktop: 'GNOME', confirmed: [true, false, false] },
  { desktop: 'KDE', confirmed: [false, true, false] },
])('only the confirming button of $desktop confirms', async ({ desktop, confirmed }) => {
  vi.stubEnv('XDG_CURRENT_DESKTOP', desktop)
  const answers: boolean[] = []
  // Zenity confirms with 0. For kdialog 0 is the dismissing button, 1 the confirming one and 2 a
  // closed dialog.
  for (const code of [0, 1, 2]) answers.push(await dialogs({ code }).showMessageDialog({ ...hostile, confirm: 'Allow' }))
  expect(answers).toEqual(confirmed)
  // Without a confirming button even exit code 0 isn't a confirmation.
  expect(await dialogs({ code: 0 }).showMessageDialog({ title: 'Note', message: 'Done', dismiss: 'OK' })).toBe(false)
})

testDialog('several files are told apart, and cancelling gives none', async () => {
  // The first path keeps its bar and its line break, because zenity's answer is split only at
  // "/./".
  expect(await dialogs({ stdout: '/a|b/c\nd.png/.//e f.png\n' }).showOpenDialog({ pick: 'files' })).toEqual(['/a|b/c\nd.png', '/e f.png'])
  expect(await dialogs({ code: 1 }).showOpenDialog({ pick: 'files' })).toEqual([])
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE')
  expect(await dialogs({ stdout: '/a.png\n/b.png\n' }).showOpenDialog({ pick: 'files' })).toEqual(['/a.png', '/b.png'])
})

testDialog('a missing extension is added, unless that would replace a file without asking', async () => {
  const save = (stdout: string) =>
    dialogs({ stdout }).showSaveDialog({ defaultPath: 'My world.world', filters: [{ name: 'World', extensions: ['world'] }] })
  // ".2" doesn't count as an extension, as a letter must follow the dot, so ".world" is added.
  expect(await save(`${folder}/Story 1.2\n`)).toBe(`${folder}/Story 1.2.world`)
  expect(args().find((arg) => arg.startsWith('--filename='))).toMatch(/^--filename=\/.+\/My world\.world$/)
  expect(await save(`${folder}/Story.zip\n`)).toBe(`${folder}/Story.zip`)
  // Story.world now exists, and the user agreed only to the name Story, so that comes back
  // unchanged.
  writeFileSync(join(folder, 'Story.world'), '')
  expect(await save(`${folder}/Story\n`)).toBe(`${folder}/Story`)
})

testDialog('a machine that cannot show dialogs says why instead of answering for the user', async () => {
  // Exit code 1 alone would mean that the user cancelled; only the error output tells the
  // difference.
  const stderr = '(zenity:1): Gtk-WARNING **: cannot open display: '
  await expect(dialogs({ code: 1, stderr }).showOpenDialog({ pick: 'file' })).rejects.toMatchObject({ code: 'failed' })
  await expect(dialogs({ code: 134 }).showMessageDialog(hostile)).rejects.toMatchObject({ code: 'failed' })
  const nothing = new LinuxDialogs(() => null)
  await expect(nothing.showSaveDialog({ defaultPath: '/a' })).rejects.toThrow(/Install one with ".+ zenity"/)
})

testDialog('file dialogs speak the language of the page that opens them', async () => {
  const filters = [{ name: { en: 'Films', zh: '影片', ja: '動画' }, extensions: ['mp4'] }]
  const labels = async (lang: string | Error) => {
    const evaluate = async () => {
      if (lang instanceof Error) throw lang
      return lang
    }
    await shown.showOpenDialog({ pick: 'file', filters }, { processId: 0, evaluate })
    // The filter is the last argument: "--file-filter=Films | *.mp4 *.MP4" is cut down to "Films".
    return [args().at(-1)?.split('=')[1]?.split(' ')[0], readFileSync(join(folder, 'language'), 'utf8')]
  }
  vi.stubEnv('LANGUAGE', 'en_GB')
  // One instance serves all the steps below, because it remembers the page's last language.
  const shown = dialogs({})
  expect(await labels(new Error('The page is busy.'))).toEqual(['Films', 'en_GB'])
  expect(await labels('zh-CN')).toEqual(['影片', 'zh_CN'])
  // English is also the language of the locale, so LANGUAGE keeps the value from outside.
  expect(await labels('en-US')).toEqual(['Films', 'en_GB'])
  expect(await labels('ja-JP')).toEqual(['動画', 'ja'])
  expect(await labels(new Error('The page is busy.'))).toEqual(['動画', 'ja'])
})
