import { provesNothingTaken } from '#schema/generation/service-refusals'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { TextModelError } from './text-model-error'
import { afterThoughts, withoutThoughts } from './thoughts'
import { forEachInSlices } from './time-slices'

const STREAM_LINE = /^(?:data|event)?:/u

/**
 * A streamed chat completion in the form of an unstreamed one, read as it arrives. Events that can't be read are skipped,
 * and the plain answer of a provider that doesn't stream is taken as it is.
 */
export async function joinEventStream(
  pieces: AsyncIterable<string> | Iterable<string>,
  onText?: (piece: string) => void,
  /** Called as soon as the model has thought or written anything, which is paid for. */
  onBegun?: () => void,
): Promise<JsonRecord> {
  const completion = new StreamedCompletion(onText, onBegun)
  let unfinished = ''
  for await (const piece of pieces) {
    const [first, ...others] = piece.split('\n')
    const lines = [unfinished + first, ...others]
    unfinished = lines.pop() ?? ''
    await forEachInSlices(lines, (line) => completion.readLine(line))
  }
  completion.readLine(unfinished)
  return completion.end()
}

class StreamedCompletion {
  /** Until a line shows that it is a stream. */
  #plainLines: string[] | undefined = []
  #event = { name: '', data: '' }
  readonly #contents: string[] = []
  #refusal = ''
  #finishReason: unknown
  #usage: JsonRecord | undefined
  readonly #onText: ((piece: string) => void) | undefined
  readonly #onBegun: (() => void) | undefined

  constructor(onText: ((piece: string) => void) | undefined, onBegun: (() => void) | undefined) {
    this.#onText = onText && afterThoughts(onText)
    this.#onBegun = onBegun
  }

  readLine(line: string): void {
    if (this.#plainLines && STREAM_LINE.test(line)) this.#plainLines = undefined
    if (this.#plainLines) this.#plainLines.push(line)
    else if (line.startsWith('data:')) this.#event.data += `${line.slice(5).trim()}\n`
    else if (line.startsWith('event:')) this.#event.name = line.slice(6).trim()
    else if (line.trim() === '') this.#endEvent()
  }

  end(): JsonRecord {
    if (this.#plainLines) return readPlainAnswer(this.#plainLines.join('\n'))
    this.#endEvent()
    const message = { content: this.#contents.join(''), ...(this.#refusal && { refusal: this.#refusal }) }
    return { choices: [{ message, finish_reason: this.#finishReason }], usage: this.#usage }
  }

  #endEvent(): void {
    const { name, data } = this.#event
    this.#event = { name: '', data: '' }
    const chunk = parseChunk(data)
    const choice = toRecord(toList(chunk.choices)[0])
    const failure = chunk.error ?? choice.error
    // The status went out before the provider broke down, and half a script must not pass for a whole one.
    if (failure || name === 'error') throw reportedFailure(failure ?? chunk, data)
    if (Object.entries(toRecord(choice.delta)).some(([field, value]) => field !== 'role' && value)) this.#onBegun?.()
    const message = readTextContent(toRecord(choice.message).content)
    // MiniMax ends a stream with the whole message once more.
    const isRepeated = Boolean(choice.finish_reason) && withoutThoughts(message) === withoutThoughts(this.#contents.join(''))
    const text = readTextContent(toRecord(choice.delta).content) || (isRepeated ? '' : message)
    this.#contents.push(text)
    if (text) this.#onText?.(text)
    this.#refusal += toText(toRecord(choice.delta).refusal)
    this.#finishReason = choice.finish_reason ?? this.#finishReason
    if (isRecord(chunk.usage) && Object.keys(chunk.usage).length > 0) this.#usage = chunk.usage
  }
}

/** Nothing, or a page of somebody between, in place of an answer leaves open whether the model has written one. */
export function readPlainAnswer(answer: string): JsonRecord {
  try {
    return toRecord(JSON.parse(answer))
  } catch {
    throw new TextModelError("The text model's answer was not valid JSON.", { code: 'PROVIDER_RESPONSE_INVALID', mayBePaid: true })
  }
}

/** A text, or the texts of a list of parts. */
export function readTextContent(content: unknown): string {
  if (typeof content === 'string') return content
  return toList(content)
    .map((part) => toRecord(part).text)
    .filter((text) => typeof text === 'string')
    .join('')
}

function parseChunk(data: string): JsonRecord {
  try {
    return data.startsWith('{') ? toRecord(JSON.parse(data)) : {}
  } catch {
    return {}
  }
}

/** What a provider tells under a status of success. */
export function reportedFailure(failure: unknown, data = ''): TextModelError {
  const { message, code } = toRecord(failure)
  const text = [message, failure, data].find((candidate) => typeof candidate === 'string') ?? ''
  const status = typeof code === 'number' ? code : undefined
  const mayBePaid = status !== undefined && !provesNothingTaken({ status, text: JSON.stringify({ error: failure }) })
  return new TextModelError(text.trim() || 'Text provider stream failed.', { httpStatus: status, mayBePaid })
}
