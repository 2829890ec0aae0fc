import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findProgram, runProgram } from '../programs'
import { openPath } from './open-in-system'

/** Shows a file or folder selected in the file manager. */
export async function showItemInFolder(path: string): Promise<void> {
  await lstat(path)
  const item = resolve(path)
  if (process.platform === 'darwin') await runProgram('/usr/bin/open', ['-R', item])
  else if (process.platform === 'win32') await showInExplorer(item)
  else if (!(await showInLinuxFileManager(item))) await openPath(dirname(item))
}

async function showInExplorer(item: string): Promise<void> {
  const explorer = join(process.env.SystemRoot ?? 'C:\\Windows', 'explorer.exe')
  // Explorer reads its own quotes, which no file name can hold, and answers 1 even when it worked.
  await once(spawn(explorer, [`/select,"${item}"`], { windowsVerbatimArguments: true, stdio: 'ignore' }), 'spawn')
}

/** False on desktops whose file manager can't select an item. */
async function showInLinuxFileManager(item: string): Promise<boolean> {
  const send = findProgram('dbus-send')
  if (!send) return false
  // The list of items is split at commas.
  const uri = pathToFileURL(item).href.replaceAll(',', '%2C')
  const call = [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${uri}`,
    'string:',
  ]
  const { code } = await runProgram(send, call)
  return code === 0
}
