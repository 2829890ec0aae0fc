import type { ModelMessage, ToolResultPart, UserModelMessage } from 'ai'
import { cutText, isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import { type AssistantJournal, parseEmbeddedJson } from '../../../db'
import { referenceBlock } from '../../reference-block'
import { ASSISTANT_READ_TOOLS } from '../../tools/tool-kinds'
import { archiveModelInput } from './context-size'

const RECORD = 'studio-request-record'
/** What the studio has told with a request. */
const TOLD = ['studio-request-context', 'studio-inputs', 'saved-conversation']
const LONGEST = { name: 120, told: 400, lookUp: 300, inputs: 8000 }
const MOST_RECORDS = 60
/** Of what later requests work with. The conversation's project stands in the instructions. */
const ID_KEY = /^id$|^(?!project|evidence|skill)\w+Id$/
/** A task's id says nothing when it is over. */
const SHORT_LIVED = /^generation_task_/
const NAMING = new Set(['name', 'title', 'index', 'type', 'kind'])

/**
 * Every step is charged for all that came before it. So a finished request leaves its words, its answer, the ids that it brought up
 * and, for the one after it, what it ordered and changed. The evidence has it whole. Only the next request's first step shortens it: services
 * charge little for a history that stays the same.
 */
export function shortenFinishedRequests(history: ModelMessage[], journal: AssistantJournal): ModelMessage[] {
  const starts = history.flatMap(({ role }, index) => (role === 'user' ? index : []))
  const shorter = history.slice(0, starts[0])
  for (const [index, start] of starts.entries()) {
    const [asked, ...steps] = history.slice(start, starts[index + 1]) as [UserModelMessage, ...ModelMessage[]]
    if (index === starts.length - 1) shorter.push(asked, ...steps)
    else if (steps.some(({ role }) => role === 'tool')) shorter.push(...shorten(asked, steps, shorter, journal))
    else shorter.push(withoutCalls(asked), ...steps)
  }
  return shorter
}

function shorten(asked: UserModelMessage, steps: ModelMessage[], earlier: ModelMessage[], journal: AssistantJournal): ModelMessage[] {
  const results = steps.flatMap(({ role, content }) => (role === 'tool' ? content : [])).filter((part) => part.type === 'tool-result')
  const record = {
    evidenceId: journal.putList(steps.map(archiveModelInput)),
    records: newRecords(results.map(resultOf), JSON.stringify(archiveModelInput(earlier))),
    calls: describeCalls(steps, results),
  }
  const answer = steps.map(textOf).findLast((text) => text !== '') ?? ''
  const request = mapTexts(asked, (text) => mapBlocks(text, TOLD, (data) => cutTexts(data, LONGEST.told)))
  const note = `\n\n${referenceBlock(RECORD, record)}`
  const { content } = request
  const noted = typeof content === 'string' ? content + note : [...content, { type: 'text' as const, text: note }]
  return [
    { ...request, content: noted },
    { role: 'assistant', content: answer },
  ]
}

/** Nobody answers to them or asks to undo them any more. */
function withoutCalls(asked: UserModelMessage): UserModelMessage {
  return mapTexts(asked, (text) => mapBlocks(text, [RECORD], (data) => ({ ...toRecord(data), calls: undefined })))
}

/** What the model has written itself, such as prompts that it has only previewed, it can read nowhere else. */
function describeCalls(steps: readonly ModelMessage[], results: readonly ToolResultPart[]): JsonRecord[] {
  const parts = steps.flatMap(({ role, content }) => (role === 'assistant' && typeof content !== 'string' ? content : []))
  const calls = parts.filter((part) => part.type === 'tool-call')
  const told = calls.filter(({ toolName, input }) => !ASSISTANT_READ_TOOLS.has(toolName) || lengthOf(input) > LONGEST.lookUp)
  const isLong = lengthOf(told.map(({ input }) => input)) > LONGEST.inputs
  return told.map(({ toolName: tool, toolCallId, input }) => {
    const result = results.find((candidate) => candidate.toolCallId === toolCallId)
    const { replaced, error } = toRecord(result && resultOf(result))
    const failure = result?.output.type.startsWith('error') ? resultOf(result) : error
    return { tool, input: isLong ? cutTexts(input, LONGEST.name) : input, replaced, failure: cutTexts(failure, LONGEST.told) }
  })
}

/** Each with its ids and what names it, unless the model has been told of them before. What was read last comes first. */
function newRecords(values: readonly unknown[], earlier: string): JsonRecord[] {
  const found = new Map<string, JsonRecord>()
  const told = new Set<string>()
  const visit = (given: unknown) => {
    if (typeof given !== 'object' || given === null) return
    // A node's shot or asset stands beside it.
    const value = isRecord(given) && isRecord(given.references) ? { ...given.references, ...given, references: undefined } : given
    if (isRecord(value)) {
      const names = Object.entries(value).filter(([key, item]) => NAMING.has(key) && ['string', 'number'].includes(typeof item))
      const ids = Object.entries(value).filter(([key, id]) => ID_KEY.test(key) && typeof id === 'string' && !SHORT_LIVED.test(id))
      const fresh = ids.filter(([, id]) => !told.has(String(id)) && !earlier.includes(String(id)))
      for (const [, id] of fresh) told.add(String(id))
      // Often one is only referred to before it is told of.
      const known = found.get(String(value.id))
      if (known) Object.assign(known, { ...Object.fromEntries([...names, ...fresh]), ...known })
      else if (fresh[0]) found.set(String(value.id ?? fresh[0][1]), Object.fromEntries([...fresh, ...names]))
    }
    for (const inner of Object.values(value)) visit(inner)
  }
  for (const value of values.toReversed()) visit(value)
  return [...found.values()].slice(0, MOST_RECORDS).map((record) => toRecord(cutTexts(record, LONGEST.name)))
}

function resultOf({ output }: ToolResultPart): unknown {
  const value = 'value' in output ? output.value : undefined
  return typeof value === 'string' ? (parseEmbeddedJson(value) ?? value) : value
}

const lengthOf = (value: unknown) => (JSON.stringify(value) ?? '').length

function textOf({ role, content }: ModelMessage): string {
  if (role !== 'assistant') return ''
  return typeof content === 'string' ? content : content.map((part) => (part.type === 'text' ? part.text : '')).join('')
}

function mapTexts(message: UserModelMessage, map: (text: string) => string): UserModelMessage {
  const { content } = message
  if (typeof content === 'string') return { ...message, content: map(content) }
  return { ...message, content: content.map((part) => (part.type === 'text' ? { ...part, text: map(part.text) } : part)) }
}

/** The data that `referenceBlock` has written under one of those markers. */
function mapBlocks(text: string, markers: readonly string[], map: (data: unknown) => unknown): string {
  return text.replace(/<([\w-]+)>\n(.*)\n<\/\1>/g, (block, marker: string, json: string) => {
    const data = markers.includes(marker) ? parseEmbeddedJson(json) : undefined
    return data === undefined ? block : referenceBlock(marker, map(data))
  })
}

function cutTexts(value: unknown, length: number): unknown {
  if (typeof value === 'string') return value.length > length ? `${cutText(value, length)} […]` : value
  if (Array.isArray(value)) return value.map((item) => cutTexts(item, length))
  return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, item]) => [key, cutTexts(item, length)])) : value
}
