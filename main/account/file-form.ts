import { randomUUID } from 'node:crypto'

interface FormFile {
  fileName: string
  contentType: string
  sizeBytes: number
  content: AsyncIterable<Uint8Array>
}

/**
 * A multipart form with the one field "file", sent as it is read. Unlike `FormData`, it tells whether its bytes still move, and takes
 * them in pieces of any size: those of 64 KB that a `FormData` is sent in cost twice the computing time.
 */
export class FileForm {
  readonly headers: Record<string, string>
  readonly file: Omit<FormFile, 'content'>
  readonly #head: Buffer
  readonly #tail: Buffer
  readonly #content: AsyncIterable<Uint8Array>

  constructor({ fileName, contentType, sizeBytes, content }: FormFile) {
    this.file = { fileName, contentType, sizeBytes }
    const boundary = randomUUID()
    const escaped = (text: string) => text.replace(/["\r\n]/g, encodeURIComponent)
    const disposition = `Content-Disposition: form-data; name="file"; filename="${escaped(fileName)}"`
    this.#head = Buffer.from(`--${boundary}\r\n${disposition}\r\nContent-Type: ${escaped(contentType)}\r\n\r\n`)
    this.#tail = Buffer.from(`\r\n--${boundary}--\r\n`)
    this.#content = content
    this.headers = {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(this.#head.length + sizeBytes + this.#tail.length),
    }
  }

  async *read(onProgress?: () => void): AsyncGenerator<Uint8Array> {
    yield this.#head
    for await (const chunk of this.#content) {
      yield chunk
      onProgress?.()
    }
    yield this.#tail
  }
}
