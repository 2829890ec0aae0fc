import { mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { onTestFinished } from 'vitest'

export interface DialogAnswers {
  /** What the user chooses whenever a file is asked for. Until it is said, they cancel. */
  chooseInDialogs: (filePath: string) => void
  /** The same for a folder. */
  chooseInFolderDialogs: (folder: string) => void
}

/** Stands in for the dialog program of a Linux desktop, for a studio that is started with the environment. */
export function standInForDialogs(path = process.env.PATH): DialogAnswers & { environment: Record<string, string> } {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-dialogs-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const program = `#!/bin/sh\ncase "$*" in *--directory*) cat '${folder}/folder' ;; *) cat '${folder}/file' ;; esac\n`
  writeFileSync(join(folder, 'zenity'), program, { mode: 0o755 })
  return {
    environment: { PATH: `${folder}${delimiter}${path}`, XDG_CURRENT_DESKTOP: 'GNOME' },
    chooseInDialogs: (filePath) => writeFileSync(join(folder, 'file'), filePath),
    chooseInFolderDialogs: (chosen) => writeFileSync(join(folder, 'folder'), chosen),
  }
}
