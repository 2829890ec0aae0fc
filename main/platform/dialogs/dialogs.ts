/** Extensions have no dot. */
export interface FileFilter {
  name: string
  extensions: readonly string[]
}

export interface OpenDialog {
  title?: string
  pick: 'file' | 'files' | 'folder'
  filters?: readonly FileFilter[]
  /** The folder to begin in, or a file in it. */
  defaultPath?: string
  /** Also shows hidden files, and what lies inside application packages, where the system's dialog can be told so. */
  showHidden?: boolean
}

export interface SaveDialog {
  title?: string
  /** A file name alone stands for a file in the user's downloads folder. */
  defaultPath: string
  filters?: readonly FileFilter[]
}

export interface MessageDialog {
  title: string
  message: string
  detail?: string
  /** Label of the button that is chosen at first, and when the dialog is closed in another way. */
  dismiss: string
  /** Label of the other button. Without it the dialog only tells something. */
  confirm?: string
}

/** The process whose front window the dialog belongs to. */
export interface DialogOwner {
  processId: number
}

/** Dialogs of the operating system. */
export interface Dialogs {
  /** Whole paths; none when the user cancels. */
  showOpenDialog(dialog: OpenDialog, owner?: DialogOwner): Promise<string[]>
  /** Null when the user cancels. The user has agreed to replace a file that is there. */
  showSaveDialog(dialog: SaveDialog, owner?: DialogOwner): Promise<string | null>
  /** True only when the user presses the confirming button. */
  showMessageDialog(dialog: MessageDialog, owner?: DialogOwner): Promise<boolean>
}

export class DialogError extends Error {
  readonly code: 'no-dialog-program' | 'failed'
  constructor(code: DialogError['code'], message: string) {
    super(message)
    this.code = code
  }
}
