import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'

interface FormFile {
  fileName: string
  contentType: string
  sizeBytes: number
  content: AsyncIterable<Uint8Array>
}

type FormField = readonly [name: string, value: string | FormFile]

/**
 * A multipart form, sent as its files are read. Unlike `FormData`, it tells whether its bytes still move, and takes them in pieces of any
 * size: those of 64 KB that a `FormData` is sent in cost twice the computing time.
 */
export class FileForm {
  readonly headers: Record<string, string>
  /** For the log. */
  readonly facts: JsonRecord
  readonly #parts: { head: Buffer; content: AsyncIterable<Uint8Array> | undefined }[]
  readonly #end: Buffer

  /** One file alone is the field "file". */
  constructor(content: FormFile | readonly FormField[]) {
    const fields: readonly FormField[] = 'content' in content ? [['file', content]] : content
    const boundary = randomUUID()
    this.#parts = fields.map(([name, value], index) => ({
      head: Buffer.from(`${index > 0 ? '\r\n' : ''}--${boundary}\r\n${describePart(name, value)}`),
      content: typeof value === 'string' ? undefined : value.content,
    }))
    this.#end = Buffer.from(`\r\n--${boundary}--\r\n`)
    const files = fields.flatMap(([, value]) => (typeof value === 'string' ? [] : value))
    const sizes = [...this.#parts.map(({ head }) => head.length), ...files.map(({ sizeBytes }) => sizeBytes), this.#end.length]
    this.headers = {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(sizes.reduce((sum, size) => sum + size)),
    }
    this.facts = { files: files.map(({ fileName, contentType, sizeBytes }) => ({ fileName, contentType, sizeBytes })) }
  }

  async *read(onProgress?: () => void): AsyncGenerator<Uint8Array> {
    for (const { head, content } of this.#parts) {
      yield head
      for await (const chunk of content ?? []) {
        yield chunk
        onProgress?.()
      }
    }
    yield this.#end
  }
}

/** With the text of a field that is no file. */
function describePart(name: string, value: string | FormFile): string {
  const escaped = (text: string) => text.replace(/["\r\n]/g, encodeURIComponent)
  const disposition = `Content-Disposition: form-data; name="${escaped(name)}"`
  if (typeof value === 'string') return `${disposition}\r\n\r\n${value}`
  return `${disposition}; filename="${escaped(value.fileName)}"\r\nContent-Type: ${escaped(value.contentType)}\r\n\r\n`
}
