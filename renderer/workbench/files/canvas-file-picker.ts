import { CANVAS_IMPORT_FILE_ACCEPT } from './canvas-file-types'

interface PickOptions {
  accept?: string
  multiple?: boolean
}

let input: HTMLInputElement | undefined
let finishPick: ((files: File[]) => void) | undefined

/**
 * Lets the user choose files. Answers none when the user cancels, and while an earlier choice is still open. The browser opens
 * the chooser only for a click, so this is called before anything is awaited.
 */
export function pickCanvasFiles({ accept = CANVAS_IMPORT_FILE_ACCEPT, multiple = true }: PickOptions = {}): Promise<File[]> {
  if (finishPick) return Promise.resolve([])
  const chooser = getCanvasFileInput()
  Object.assign(chooser, { accept, multiple, value: '' })
  return new Promise((resolve) => {
    finishPick = resolve
    chooser.click()
  })
}

/** In the document, for a browser may drop a chooser that isn't, together with its answer. */
export function getCanvasFileInput(): HTMLInputElement {
  input ??= createFileInput()
  if (!input.isConnected) document.body.append(input)
  return input
}

function createFileInput(): HTMLInputElement {
  const created = Object.assign(document.createElement('input'), { type: 'file', hidden: true })
  created.setAttribute('data-design-raw-control', 'hidden')
  const finish = () => {
    const files = [...(created.files ?? [])]
    // Choosing the same file again is a change only then.
    created.value = ''
    finishPick?.(files)
    finishPick = undefined
  }
  created.addEventListener('change', finish)
  created.addEventListener('cancel', finish)
  return created
}
