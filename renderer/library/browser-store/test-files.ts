import { onTestFinished, vi } from 'vitest'

/** For tests: stands for the user who chooses these files as soon as the page asks for some. */
export async function chooseFiles<Result>(files: File[], ask: () => Promise<Result>): Promise<Result> {
  const answer = ask()
  const input = await vi.waitUntil(() => document.querySelector<HTMLInputElement>('input[aria-label="Asset files"]'))
  const transfer = new DataTransfer()
  for (const file of files) transfer.items.add(file)
  input.files = transfer.files
  input.dispatchEvent(new Event(files.length > 0 ? 'change' : 'cancel'))
  return answer
}

/** For tests: the files that the page offers for download from now on. */
export function watchDownloads(): Blob[] {
  const files: Blob[] = []
  const create = URL.createObjectURL.bind(URL)
  const spy = vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => {
    files.push(file as Blob)
    return create(file)
  })
  onTestFinished(() => spy.mockRestore())
  return files
}
