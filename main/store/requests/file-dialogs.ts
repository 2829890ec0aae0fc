import { dirname } from 'node:path'
import type { Sender } from '../../platform/bridge'
import type { DialogOwner, Dialogs, DialogText, FileFilter, SaveDialog } from '../../platform/dialogs'
import type { AppWindow } from '../../platform/windows/app-window'
import type { StoreSettings } from '../store-settings'

export interface FileDialogOptions {
  store: { settings: Pick<StoreSettings, 'noteExportedFile'> }
  dialogs: Pick<Dialogs, 'showOpenDialog' | 'showSaveDialog'>
  /** Undefined for a window that is gone: its dialogs stand alone. */
  findDialogOwner?(window: AppWindow): DialogOwner | undefined
}

/** The file dialogs of the store's requests, over the window that asks. */
export class FileDialogs {
  readonly #options: FileDialogOptions
  /** Where the user last found a file. The next search begins there, whatever it is for. */
  #importFolder: string | undefined

  constructor(options: FileDialogOptions) {
    this.#options = options
  }

  async showRememberedOpenDialog(sender: Sender, filters?: readonly FileFilter[]): Promise<string | null> {
    const [filePath] = await this.#options.dialogs.showOpenDialog(
      { pick: 'file', filters, defaultPath: this.#importFolder },
      this.#ownerOf(sender),
    )
    if (filePath === undefined) return null
    this.#importFolder = dirname(filePath)
    return filePath
  }

  async chooseFolder(sender: Sender, title: DialogText): Promise<string | null> {
    const [folderPath] = await this.#options.dialogs.showOpenDialog({ pick: 'folder', title }, this.#ownerOf(sender))
    return folderPath ?? null
  }

  async chooseDestination(sender: Sender, dialog: SaveDialog): Promise<string | null> {
    const filePath = await this.#options.dialogs.showSaveDialog(dialog, this.#ownerOf(sender))
    if (filePath !== null) this.#options.store.settings.noteExportedFile(filePath)
    return filePath
  }

  #ownerOf({ window }: Sender): DialogOwner | undefined {
    return window.destroyed ? undefined : this.#options.findDialogOwner?.(window)
  }
}
