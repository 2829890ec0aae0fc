/*
 * Shows the macOS dialogs by running one fixed JavaScript through osascript. Each method turns its
 * dialog into the options of a system command, and the script calls that command by name and
 * prints a JSON list. A cancelled dialog comes back as null, which each method turns into its own
 * answer for "nothing chosen"; other failures are thrown as DialogError.
 */
import { statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { runProgram } from '../programs'
import { DialogError, type Dialogs, type FileFilter, type MessageDialog, type OpenDialog, type SaveDialog } from './dialogs'

/** The dialogs of the system's scripting language. They belong to no window. The request is data, never part of the script. */
export class MacDialogs implements Dialogs<string> {
  async showOpenDialog(dialog: OpenDialog<string>): Promise<string[]> {
    // Options left undefined vanish when the request becomes JSON, so the system's defaults hold
    // for them.
    const options = {
      withPrompt: dialog.title,
      defaultLocation: dialog.defaultPath && existingFolder(dialog.defaultPath),
      invisibles: dialog.showHidden ?? false,
      showingPackageContents: dialog.showHidden,
    }
    // Returns before the file options are added, since these are meant for chooseFile alone.
    if (dialog.pick === 'folder') return (await ask('chooseFolder', options)) ?? []
    const several = { multipleSelectionsAllowed: dialog.pick === 'files', ofType: extensionsOf(dialog.filters) }
    return (await ask('chooseFile', { ...options, ...several })) ?? []
  }

  async showSaveDialog(dialog: SaveDialog<string>): Promise<string | null> {
    // "/x/Worlds/My.world" is offered as the name "My.world" in "/x/Worlds". Filters aren't passed
    // on here; NativeDialogs adds a missing extension afterwards.
    const place = { defaultName: basename(dialog.defaultPath), defaultLocation: existingFolder(dirname(dialog.defaultPath)) }
    return (await ask('chooseFileName', { withPrompt: dialog.title, ...place }))?.[0] ?? null
  }

  async showMessageDialog(dialog: MessageDialog): Promise<boolean> {
    const buttons = dialog.confirm ? [dialog.confirm, dialog.dismiss] : [dialog.dismiss]
    // Buttons count from 1, so the length points at the last one, which is the dismissing button:
    // 2 with a confirming button, 1 without. As the cancel button it ends the command with an
    // error, which makes the answer null and the result false.
    const look = { withTitle: dialog.title, buttons, defaultButton: buttons.length, cancelButton: buttons.length }
    const text = dialog.detail ? `${dialog.message}\n\n${dialog.detail}` : dialog.message
    return (await ask('displayDialog', look, text)) !== null
  }
}

/** Answers a list with the chosen paths or the pressed button. */
const SCRIPT = `function run(request) {
  const { name, options, text } = JSON.parse(request[0])
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.activate()
  if (options.defaultLocation) options.defaultLocation = Path(options.defaultLocation)
  const answer = text === undefined ? app[name](options) : app[name](text, options)
  return JSON.stringify(name === 'displayDialog' ? [answer.buttonReturned] : [answer].flat().map(String))
}`

/** Null when the user cancels. */
async function ask(name: string, options: object, text?: string): Promise<string[] | null> {
  // A text left undefined is missing from the JSON, and by that the script knows to pass the
  // options alone.
  const request = JSON.stringify({ name, options, text })
  const { code, stdout, stderr } = await runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', SCRIPT, request])
  if (code === 0) return JSON.parse(stdout)
  // The system reports a cancelled dialog as error -128. This has to be checked before the general
  // failure, or cancelling would throw.
  if (stderr.includes('-128')) return null
  throw new DialogError('failed', `The dialog could not be shown: ${stderr.trim()}`)
}

/**
 * A folder stands for itself and a file for the folder it lies in. For a path that doesn't exist
 * the result is undefined, so the dialog opens where the system likes.
 */
function existingFolder(path: string): string | undefined {
  const found = statSync(path, { throwIfNoEntry: false })
  return found?.isDirectory() ? path : found && dirname(path)
}

/**
 * The names of the filters are lost: all extensions go into one list. Without filters it is
 * undefined, so that every file can be chosen.
 */
function extensionsOf(filters: readonly FileFilter<string>[] = []): string[] | undefined {
  return filters.length > 0 ? filters.flatMap(({ extensions }) => extensions) : undefined
}
