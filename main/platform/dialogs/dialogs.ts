import type { SystemLanguage } from '../system-language'

/** In each language of the studio, or the same in all. */
export type DialogText = string | Readonly<Record<SystemLanguage, string>>

/** Extensions have no dot. */
export interface FileFilter<Text = DialogText> {
  name: Text
  extensions: readonly string[]
}

export interface FileDialog<Text = DialogText> {
  title?: Text
  filters?: readonly FileFilter<Text>[]
  /** Of the dialog's own words, where the system lets a program choose it. Told nothing, it is the one of the owner's page. */
  language?: SystemLanguage
}

export interface OpenDialog<Text = DialogText> extends FileDialog<Text> {
  pick: 'file' | 'files' | 'folder'
  /** The folder to begin in, or a file in it. */
  defaultPath?: string
  /** Also shows hidden files, and what lies inside application packages, where the system's dialog can be told so. */
  showHidden?: boolean
}

export interface SaveDialog<Text = DialogText> extends FileDialog<Text> {
  /** A file name alone stands for a file in the user's downloads folder. */
  defaultPath: string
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

export interface DialogOwner {
  /** The process whose front window the dialog belongs to. */
  processId: number
  /** Runs in the window's page. */
  evaluate?: (expression: string) => Promise<unknown>
}

/** Dialogs of the operating system. */
export interface Dialogs<Text = DialogText> {
  /** Whole paths; none when the user cancels. */
  showOpenDialog(dialog: OpenDialog<Text>, owner?: DialogOwner): Promise<string[]>
  /** Null when the user cancels. The user has agreed to replace a file that is there. */
  showSaveDialog(dialog: SaveDialog<Text>, owner?: DialogOwner): Promise<string | null>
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
