import type { Dialogs, MessageDialog, OpenDialog, SaveDialog } from './dialogs'

/** Answers in the user's place, in tests of the whole program. */
export class ScriptedDialogs implements Dialogs {
  readonly shown: (OpenDialog | SaveDialog | MessageDialog)[] = []
  /** The answers still to be given: paths, one path, or whether the user confirms. */
  readonly answers: unknown[]

  constructor(...answers: (string[] | string | null | boolean)[]) {
    this.answers = answers
  }

  showOpenDialog(dialog: OpenDialog): Promise<string[]> {
    return this.#answer(dialog, Array.isArray)
  }

  showSaveDialog(dialog: SaveDialog): Promise<string | null> {
    return this.#answer(dialog, (answer) => answer === null || typeof answer === 'string')
  }

  showMessageDialog(dialog: MessageDialog): Promise<boolean> {
    return this.#answer(dialog, (answer) => typeof answer === 'boolean')
  }

  async #answer<T>(dialog: OpenDialog | SaveDialog | MessageDialog, fits: (answer: unknown) => boolean): Promise<T> {
    this.shown.push(dialog)
    const answer = this.answers.shift()
    if (!fits(answer)) throw new Error(`No fitting answer is prepared for the dialog ${JSON.stringify(dialog)}.`)
    return answer as T
  }
}
