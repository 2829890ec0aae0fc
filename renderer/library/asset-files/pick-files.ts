/** Lets the user choose files on this computer. Answers none when the user cancels. */
export function pickBrowserFiles(extensions: readonly string[] = [], multiple = true): Promise<File[]> {
  const input = document.createElement('input')
  input.type = 'file'
  input.ariaLabel = 'Asset files'
  input.accept = extensions.map(withDot).join(',')
  input.multiple = multiple
  input.hidden = true
  // In the document, or the browser may drop it together with its answer.
  document.body.append(input)
  return new Promise((resolve) => {
    const finish = (files: File[]) => {
      input.remove()
      resolve(files)
    }
    input.addEventListener('change', () => finish([...(input.files ?? [])]), { once: true })
    input.addEventListener('cancel', () => finish([]), { once: true })
    input.click()
  })
}

export async function pickBrowserFile(extensions: readonly string[]): Promise<File | null> {
  const [file] = await pickBrowserFiles(extensions, false)
  return file ?? null
}

/** ".png" for "png" as well as for ".PNG". */
export function withDot(extension: string): string {
  return `.${extension.replace(/^\./, '').toLowerCase()}`
}
