import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { TextModelError } from './text-model-error'
import { forEachInSlices } from './time-slices'

export function looksLikeEventStream(answer: string): boolean {
  // Only a line feed ends a line: JSON may hold the other line breaks of Unicode inside its texts.
  return /(?:^\s*|\n)(?:data|event)?:/u.test(answer)
}

/** A streamed chat completion in the form of an unstreamed one. Events that can't be read are skipped. */
export async function joinEventStream(stream: string): Promise<JsonRecord> {
  const pieces: string[] = []
  let usage: unknown
  await forEachInSlices(splitServerSentEvents(stream.trim()), ({ name, data }) => {
    const chunk = parseChunk(data)
    const choice = toRecord(toList(chunk.choices)[0])
    const failure = chunk.error ?? choice.error
    // The status went out before the provider broke down, and half a script must not pass for a whole one.
    if (failure || name === 'error') throw streamFailure(failure ?? chunk, data)
    pieces.push(readTextContent(toRecord(choice.delta).content) || readTextContent(toRecord(choice.message).content))
    if (isRecord(chunk.usage) && Object.keys(chunk.usage).length > 0) usage = chunk.usage
  })
  return { choices: [{ message: { content: pieces.join('') } }], usage }
}

/** A text, or the texts of a list of parts. */
export function readTextContent(content: unknown): string {
  if (typeof content === 'string') return content
  return toList(content)
    .map((part) => toRecord(part).text)
    .filter((text) => typeof text === 'string')
    .join('')
}

function* splitServerSentEvents(stream: string): Generator<{ name: string; data: string }> {
  let event = { name: '', data: '' }
  for (let start = 0; start < stream.length; ) {
    const lineFeed = stream.indexOf('\n', start)
    const end = lineFeed < 0 ? stream.length : lineFeed
    const line = stream.slice(start, end)
    start = end + 1
    if (line.startsWith('data:')) event.data += `${line.slice(5).trim()}\n`
    else if (line.startsWith('event:')) event.name = line.slice(6).trim()
    else if (line === '' || line === '\r') {
      yield event
      event = { name: '', data: '' }
    }
  }
  yield event
}

function parseChunk(data: string): JsonRecord {
  try {
    return data.startsWith('{') ? toRecord(JSON.parse(data)) : {}
  } catch {
    return {}
  }
}

function streamFailure(failure: unknown, data: string): TextModelError {
  const { message, code } = toRecord(failure)
  const text = [message, failure, data].find((candidate) => typeof candidate === 'string') ?? ''
  return new TextModelError(text.trim() || 'Text provider stream failed.', { httpStatus: typeof code === 'number' ? code : undefined })
}
