import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { downloadsFolder } from '../app-life'
import { systemLanguage, type SystemLanguage } from '../system-language'
import type { DialogOwner, Dialogs, DialogText, FileDialog, MessageDialog, OpenDialog, SaveDialog } from './dialogs'
import { LinuxDialogs } from './linux-dialogs'
import { MacDialogs } from './mac-dialogs'
import { WindowsDialogs } from './windows-dialogs'

/** A page that doesn't answer by then is busy, and the user waits for the dialog. */
const LANGUAGE_LIMIT_MS = 500

/** File dialogs speak the language that the user has chosen for the interface, as far as the system lets them. */
export class NativeDialogs implements Dialogs {
  readonly #system: Dialogs<string>
  readonly #locale: string
  /** That of the page when it last answered. */
  #pageLanguage?: string

  constructor(locale: string, system: Dialogs<string> = dialogsOfThisSystem()) {
    this.#locale = locale
    this.#system = system
  }

  async showOpenDialog(dialog: OpenDialog, owner?: DialogOwner): Promise<string[]> {
    const { title, filters, ...place } = dialog
    return this.#system.showOpenDialog({ ...place, ...(await this.#translate({ title, filters }, owner)) }, owner)
  }

  async showSaveDialog(dialog: SaveDialog, owner?: DialogOwner): Promise<string | null> {
    const defaultPath = resolve(downloadsFolder(), dialog.defaultPath)
    const path = await this.#system.showSaveDialog({ ...(await this.#translate(dialog, owner)), defaultPath }, owner)
    const extension = dialog.filters?.[0]?.extensions[0]
    if (!path || !extension || /\.[a-z]\w*$/i.test(path)) return path
    // Not every system adds the extension that a user leaves out. The user has not agreed to replace another file, though.
    const complete = `${path}.${extension}`
    return existsSync(complete) ? path : complete
  }

  showMessageDialog(dialog: MessageDialog, owner?: DialogOwner): Promise<boolean> {
    return this.#system.showMessageDialog(dialog, owner)
  }

  async #translate({ title, filters }: FileDialog, owner: DialogOwner | undefined): Promise<FileDialog<string>> {
    this.#pageLanguage = (await readPageLanguage(owner)) ?? this.#pageLanguage
    const language = systemLanguage(this.#pageLanguage ?? this.#locale)
    return {
      title: title && textIn(title, language),
      filters: filters?.map(({ name, extensions }) => ({ name: textIn(name, language), extensions })),
      // The system knows its own language better: there is more than one Chinese.
      language: language === systemLanguage(this.#locale) ? undefined : language,
    }
  }
}

const textIn = (text: DialogText, language: SystemLanguage) => (typeof text === 'string' ? text : text[language])

async function readPageLanguage(owner: DialogOwner | undefined): Promise<string | undefined> {
  const asked = owner?.evaluate?.('document.documentElement.lang').catch(() => undefined)
  const language = await Promise.race([asked, delay(LANGUAGE_LIMIT_MS, undefined, { ref: false })])
  return typeof language === 'string' && language ? language : undefined
}

function dialogsOfThisSystem(): Dialogs<string> {
  if (process.platform === 'darwin') return new MacDialogs()
  if (process.platform === 'win32') return new WindowsDialogs()
  return new LinuxDialogs()
}
