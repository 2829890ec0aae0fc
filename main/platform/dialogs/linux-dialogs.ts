import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { findProgram, installCommand, runProgram } from '../programs'
import type { SystemLanguage } from '../system-language'
import {
  DialogError,
  type DialogOwner,
  type Dialogs,
  type FileDialog,
  type FileFilter,
  type MessageDialog,
  type OpenDialog,
  type SaveDialog,
} from './dialogs'
import { frontWindowOf } from './x11-window'

/** As translations of programs are called here. */
const LANGUAGES: Readonly<Record<SystemLanguage, string>> = { en: 'en', zh: 'zh_CN', ja: 'ja' }

/** What separates the paths of zenity's answer: no path that a dialog gives holds it. */
const SEPARATOR = '/./'

/**
 * Dialogs shown by zenity (GNOME and most others) or kdialog (KDE). Every text from outside is the value of a named
 * option, so it can't become an option itself, and none is read as markup.
 */
export class LinuxDialogs implements Dialogs<string> {
  readonly #find: (name: string) => string | null

  constructor(find: (name: string) => string | null = findProgram) {
    this.#find = find
  }

  async showOpenDialog(dialog: OpenDialog<string>, owner?: DialogOwner): Promise<string[]> {
    const { program, kde } = this.#program()
    // Told nothing, the dialog would list recent files, among which there is no folder to choose.
    const defaultPath = dialog.defaultPath ?? (dialog.pick === 'folder' ? homedir() : undefined)
    const start = defaultPath ? folderWithSlash(defaultPath) : ''
    const filters = dialog.pick === 'folder' ? [] : (dialog.filters ?? [])
    if (kde) {
      const kind = dialog.pick === 'folder' ? '--getexistingdirectory' : '--getopenfilename'
      const several = dialog.pick === 'files' ? ['--multiple', '--separate-output'] : []
      const answer = await ask(program, [...(await common(dialog, owner)), ...several, kind, '--', start, ...kdeFilters(filters)], dialog)
      return answer ? (dialog.pick === 'files' ? answer.split('\n') : [answer]) : []
    }
    const options = [
      '--file-selection',
      ...(dialog.pick === 'folder' ? ['--directory'] : []),
      ...(dialog.pick === 'files' ? ['--multiple', `--separator=${SEPARATOR}`] : []),
      ...(start ? [`--filename=${start}`] : []),
      ...zenityFilters(filters),
    ]
    const answer = await ask(program, [...(await common(dialog, owner)), ...options], dialog)
    return answer ? (dialog.pick === 'files' ? answer.split(SEPARATOR) : [answer]) : []
  }

  async showSaveDialog(dialog: SaveDialog<string>, owner?: DialogOwner): Promise<string | null> {
    const { program, kde } = this.#program()
    const filters = dialog.filters ?? []
    const options = kde
      ? ['--getsavefilename', '--', dialog.defaultPath, ...kdeFilters(filters)]
      : ['--file-selection', '--save', '--confirm-overwrite', `--filename=${dialog.defaultPath}`, ...zenityFilters(filters)]
    return ask(program, [...(await common(dialog, owner)), ...options], dialog)
  }

  async showMessageDialog(dialog: MessageDialog, owner?: DialogOwner): Promise<boolean> {
    const { program, kde } = this.#program()
    const text = dialog.detail ? `${dialog.message}\n\n${dialog.detail}` : dialog.message
    const options = kde ? kdeMessage(dialog, text) : zenityMessage(dialog, text)
    const { code } = await run(program, [...(await common(dialog, owner)), ...options])
    // The confirming button is the second one of kdialog, whose first one is chosen at first.
    return Boolean(dialog.confirm) && code === (kde ? 1 : 0)
  }

  #program(): { program: string; kde: boolean } {
    const onKde = /\bKDE\b/i.test(process.env.XDG_CURRENT_DESKTOP ?? '')
    for (const name of onKde ? ['kdialog', 'zenity'] : ['zenity', 'kdialog']) {
      const program = this.#find(name)
      if (program) return { program, kde: name === 'kdialog' }
    }
    const command = installCommand(onKde ? 'kdialog' : 'zenity')
    throw new DialogError('no-dialog-program', `This desktop has no program that shows dialogs. Install one with "${command}".`)
  }
}

function zenityMessage({ dismiss, confirm }: MessageDialog, text: string): string[] {
  const shown = [`--text=${text}`, '--no-markup', '--width=420']
  if (!confirm) return ['--info', `--ok-label=${dismiss}`, ...shown]
  return ['--question', '--default-cancel', `--ok-label=${confirm}`, `--cancel-label=${dismiss}`, ...shown]
}

function kdeMessage({ dismiss, confirm }: MessageDialog, text: string): string[] {
  // Without this form the dialog guesses whether a text is HTML.
  const html = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br/>')
  if (!confirm) return [`--msgbox=<qt>${html}</qt>`, `--ok-label=${dismiss}`]
  // Only a dialog with three buttons tells the second one from a dialog that was closed.
  return [`--yesnocancel=<qt>${html}</qt>`, `--yes-label=${dismiss}`, `--no-label=${confirm}`]
}

function zenityFilters(filters: readonly FileFilter<string>[]): string[] {
  return filters.map(({ name, extensions }) => `--file-filter=${name.replaceAll('|', ' ')} | ${patterns(extensions)}`)
}

function kdeFilters(filters: readonly FileFilter<string>[]): string[] {
  const lines = filters.map(({ name, extensions }) => `${name.replace(/[()|;\n]/g, ' ')} (${patterns(extensions)})`)
  return lines.length > 0 ? [lines.join('\n')] : []
}

/** Cameras write extensions in capitals, and the patterns mind the case. */
function patterns(extensions: readonly string[]): string {
  const usable = extensions.filter((extension) => /^[\w-]+$/.test(extension))
  return usable.flatMap((extension) => [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`]).join(' ') || '*'
}

/** Both programs begin in a folder only when it ends with a slash. */
function folderWithSlash(path: string): string {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ? `${path.replace(/\/$/, '')}/` : path
}

async function common(dialog: { title?: string }, owner?: DialogOwner): Promise<string[]> {
  const window = owner ? await frontWindowOf(owner.processId) : null
  return [...(dialog.title ? [`--title=${dialog.title}`] : []), ...(window ? [`--attach=${window}`] : [])]
}

async function ask(program: string, args: string[], { language }: FileDialog<string>): Promise<string | null> {
  const { code, stdout } = await run(program, args, language && { ...process.env, LANGUAGE: LANGUAGES[language] })
  return code === 0 ? stdout.replace(/\n$/, '') : null
}

async function run(program: string, args: string[], env?: NodeJS.ProcessEnv): Promise<{ code: number | null; stdout: string }> {
  const result = await runProgram(program, args, { env })
  // Both end with 1 or 2 when the user cancels, and zenity also when it can't reach the desktop.
  if (result.code === null || result.code > 2 || /(open|connect to) display/i.test(result.stderr)) {
    throw new DialogError('failed', `The dialog could not be shown: ${result.stderr.trim() || `${program} ended with ${result.code}`}`)
  }
  return result
}
