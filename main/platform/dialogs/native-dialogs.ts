import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { downloadsFolder } from '../app-life'
import type { DialogOwner, Dialogs, MessageDialog, OpenDialog, SaveDialog } from './dialogs'
import { LinuxDialogs } from './linux-dialogs'
import { MacDialogs } from './mac-dialogs'
import { WindowsDialogs } from './windows-dialogs'

export class NativeDialogs implements Dialogs {
  readonly #system: Dialogs

  constructor(system: Dialogs = dialogsOfThisSystem()) {
    this.#system = system
  }

  showOpenDialog(dialog: OpenDialog, owner?: DialogOwner): Promise<string[]> {
    return this.#system.showOpenDialog(dialog, owner)
  }

  async showSaveDialog(dialog: SaveDialog, owner?: DialogOwner): Promise<string | null> {
    const defaultPath = resolve(downloadsFolder(), dialog.defaultPath)
    const path = await this.#system.showSaveDialog({ ...dialog, defaultPath }, owner)
    const extension = dialog.filters?.[0]?.extensions[0]
    if (!path || !extension || /\.[a-z]\w*$/i.test(path)) return path
    // Not every system adds the extension that a user leaves out. The user has not agreed to replace another file, though.
    const complete = `${path}.${extension}`
    return existsSync(complete) ? path : complete
  }

  showMessageDialog(dialog: MessageDialog, owner?: DialogOwner): Promise<boolean> {
    return this.#system.showMessageDialog(dialog, owner)
  }
}

function dialogsOfThisSystem(): Dialogs {
  if (process.platform === 'darwin') return new MacDialogs()
  if (process.platform === 'win32') return new WindowsDialogs()
  return new LinuxDialogs()
}
