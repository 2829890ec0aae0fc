import type { ModelMessage, ToolResultPart, UserModelMessage } from 'ai'
import { cutMarked, cutTexts, mapStrings } from '#schema/cut-texts'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { type AssistantJournal, parseEmbeddedJson } from '../../../db'
import { referenceBlock } from '../../reference-block'
import { FILM_STATE, REQUEST_RECORD, SELECTION_NOTICE } from '../../request-context'
import { ASSISTANT_READ_TOOLS, mediaTools } from '../../tools/tool-kinds'
import { archiveModelInput } from './context-size'

/** What the studio has told with a request. */
const TOLD = ['studio-request-context', 'studio-inputs', 'saved-conversation']
const LONGEST = { name: 120, told: 400, lookUp: 300, inputs: 8000, repeated: 40 }
const MOST_RECORDS = 60
const FILM_BLOCK = new RegExp(`<${FILM_STATE}>\\n.*\\n</${FILM_STATE}>\\n`)
/** Of what later requests work with. The conversation's project stands in the instructions, and a ratio or a preset is only a setting. */
const ID_KEY = /^id$|^(?!project|evidence|skill)\w+(?<!Ratio|[pP]reset)Id$/
/** A task's id says nothing when it is over. */
const SHORT_LIVED = /^generation_task_/
const IS_ID = /^[\w:.-]+$/
const NAMING = new Set(['name', 'title', 'index', 'type', 'kind'])

/**
 * Every step is charged for all that came before it. So a finished request leaves its words, its answer, the ids that it brought up
 * and, until another one changes something, what it ordered and changed. The evidence has it whole. Only the next request's first step
 * shortens it: services charge little for a history that stays the same.
 */
export function shortenFinishedRequests(history: ModelMessage[], journal: AssistantJournal): ModelMessage[] {
  const starts = history.flatMap(({ role }, index) => (role === 'user' ? index : []))
  const shorter = history.slice(0, starts[0])
  const film = readFilm(history[starts.at(-1) ?? -1])
  const requests = starts.map((start, index) => history.slice(start, starts[index + 1]) as [UserModelMessage, ...ModelMessage[]])
  // A question in between keeps nobody from asking to undo it.
  const latestChange = requests.findLastIndex((request, index) => index < requests.length - 1 && hasChanged(request))
  for (const [index, [asked, ...steps]] of requests.entries()) {
    if (index === requests.length - 1) shorter.push(asked, ...steps)
    else if (steps.some(({ role }) => role === 'tool')) shorter.push(...shorten(asked, steps, shorter, film, journal))
    else shorter.push(index === latestChange ? asked : withoutDetails(shortenRequest(asked)), ...steps)
  }
  return shorter
}

/** The tools that take the latest change back, as its record tells. To have them described first would cost a step. */
export function listToolsToUndo(history: readonly ModelMessage[]): string[] {
  const tools: string[] = []
  for (const message of history) {
    if (message.role !== 'user') continue
    mapTexts(message, (text) =>
      mapBlocks(text, [REQUEST_RECORD], (record) => {
        const calls = toList(toRecord(record).calls).map(toRecord)
        return tools.push(...calls.map(({ tool, replaced, undo }) => toText(undo ? toRecord(undo).tool : replaced && tool)))
      }),
    )
  }
  return tools.filter(Boolean)
}

/** As its calls say, or the record that has taken their place. */
function hasChanged([asked, ...steps]: [UserModelMessage, ...ModelMessage[]]): boolean {
  const called = steps.flatMap(({ role, content }) => (role === 'assistant' && typeof content !== 'string' ? content : []))
  const tools = called.flatMap((part) => (part.type === 'tool-call' ? part.toolName : []))
  mapTexts(asked, (text) =>
    mapBlocks(text, [REQUEST_RECORD], (record) => tools.push(...toList(toRecord(record).calls).map((call) => toText(toRecord(call).tool)))),
  )
  return tools.some((tool) => !ASSISTANT_READ_TOOLS.has(tool))
}

/** What the request that is to be answered tells of the film. It needn't be told again. */
function readFilm(asked: ModelMessage | undefined): unknown {
  const films: unknown[] = []
  if (asked?.role === 'user') mapTexts(asked, (text) => mapBlocks(text, [FILM_STATE], (film) => films.push(film)))
  return films
}

/** The film was so when the request was made, and is told with each. */
function shortenRequest(asked: UserModelMessage): UserModelMessage {
  return mapTexts(asked, (text) => {
    const own = text.replace(FILM_BLOCK, '').replace(`${SELECTION_NOTICE}\n`, '')
    return mapBlocks(own, TOLD, (data) => cutTexts(withoutState(data), LONGEST.told))
  })
}

function shorten(
  asked: UserModelMessage,
  steps: ModelMessage[],
  earlier: ModelMessage[],
  film: unknown,
  journal: AssistantJournal,
): ModelMessage[] {
  const results = steps.flatMap(({ role, content }) => (role === 'tool' ? content : [])).filter((part) => part.type === 'tool-result')
  const record = {
    evidenceId: journal.putList(steps.map(archiveModelInput)),
    records: newRecords(results.map(resultOf), JSON.stringify([archiveModelInput(earlier), film])),
    calls: describeCalls(steps, results, film),
  }
  const answer = steps.map(textOf).findLast((text) => text !== '') ?? ''
  const request = shortenRequest(asked)
  const note = `\n\n${referenceBlock(REQUEST_RECORD, record)}`
  const { content } = request
  const noted = typeof content === 'string' ? content + note : [...content, { type: 'text' as const, text: note }]
  const told = { ...request, content: noted }
  // Providers refuse an empty message, and with it all later requests.
  return answer === '' ? [told] : [told, { role: 'assistant', content: answer }]
}

/** Of a selection, only what was selected still says something. */
function withoutState(data: unknown): unknown {
  const { targets } = toRecord(data)
  return Array.isArray(targets) ? { targets: targets.map((target) => ({ ...toRecord(target), contentHash: undefined })) } : data
}

/** Nobody asks to undo its calls any more, and its words tell what was selected. */
function withoutDetails(asked: UserModelMessage): UserModelMessage {
  const nameOnly = (target: unknown) => ({ windowId: toRecord(target).windowId, title: toRecord(target).title })
  return mapTexts(asked, (text) => {
    const brief = mapBlocks(text, [REQUEST_RECORD], (data) => ({ ...toRecord(data), calls: undefined }))
    return mapBlocks(brief, ['studio-request-context'], (data) => ({ targets: toList(toRecord(data).targets).map(nameOnly) }))
  })
}

/** What the model has written itself, such as prompts that it has only previewed, it can read nowhere else. */
function describeCalls(steps: readonly ModelMessage[], results: readonly ToolResultPart[], film: unknown): JsonRecord[] {
  const parts = steps.flatMap(({ role, content }) => (role === 'assistant' && typeof content !== 'string' ? content : []))
  const calls = parts.filter((part) => part.type === 'tool-call').filter(({ toolName }) => toolName !== 'discover_studio_tools')
  const isLookUp = ({ toolName }: { toolName: string }) => ASSISTANT_READ_TOOLS.has(toolName)
  const done = new Set(calls.flatMap((call) => (isLookUp(call) ? [] : textsOf(call.input))))
  const isOnlyHere = ({ input }: { input: unknown }) => lengthOf(textsOf(input).filter((text) => !done.has(text))) > LONGEST.lookUp
  const written = new Set(textsOf(film))
  const answerOf = ({ toolCallId }: { toolCallId: string }) => readAnswer(results.find((result) => result.toolCallId === toolCallId))
  /** What it has made stands in the film. */
  const isTold = (call: { toolCallId: string }) => {
    const { made, outcome } = answerOf(call)
    return made.length > 0 && made.every(({ id }) => typeof id === 'string' && written.has(id)) && !outcome.replaced && !outcome.undo
  }
  const hasFailed = (call: { toolCallId: string }) => answerOf(call).outcome.error !== undefined
  /** Told beside a later one that the film tells of, it would read as if nothing had been done. */
  const isMended = (call: (typeof calls)[number], index: number) =>
    hasFailed(call) && calls.slice(index + 1).some((later) => !hasFailed(later) && isSameWork(call, later))
  const told = calls
    .filter((call, index) => (!isLookUp(call) || isOnlyHere(call)) && !isTold(call) && !isMended(call, index))
    // Where one call takes it back, nobody needs the words of what it has made.
    .map((call) => ({ ...call, input: answerOf(call).outcome.undo ? undefined : cutRepeats(call.input, written) }))
  const isLong = lengthOf(told.map(({ input }) => input)) > LONGEST.inputs
  return told.map(({ toolName: tool, input, ...call }) => {
    const { outcome } = answerOf(call)
    const { replaced, undoToken, undo = undoToken && { tool: 'undo_world_asset_deletion', args: { undoToken } }, error } = outcome
    const said = isLong ? cutTexts(input, LONGEST.name) : input
    return { tool, input: said, replaced, undo, failure: cutTexts(error, LONGEST.told) }
  })
}

function isSameWork(one: { toolName: string; input: unknown }, other: { toolName: string; input: unknown }): boolean {
  // Many pictures belong to nothing that has an id.
  const names = mediaTools.has(one.toolName) ? ['name', 'prompt'] : ['name']
  const subject = Object.entries(toRecord(one.input)).filter(([key]) => (ID_KEY.test(key) && key !== 'operationId') || names.includes(key))
  return one.toolName === other.toolName && subject.every(([key, value]) => toRecord(other.input)[key] === value)
}

/** The records that a call answers, and what it says of itself: with its only one, or behind them. */
function readAnswer(result: ToolResultPart | undefined): { made: JsonRecord[]; outcome: JsonRecord } {
  const value = result && resultOf(result)
  const records = [value].flat(2).filter(isRecord)
  const outcome = records.at(-1) ?? {}
  const isNote = records.length > 1 && !('id' in outcome)
  const failure = result?.output.type.startsWith('error') ? { error: value } : {}
  return { made: isNote ? records.slice(0, -1) : records, outcome: { ...outcome, ...failure } }
}

/** A film's prompts are planned, checked and ordered. Once is enough. */
function cutRepeats(input: unknown, written: Set<string>): unknown {
  return mapStrings(input, (text) => {
    const isRepeated = written.has(text) && !IS_ID.test(text)
    written.add(text)
    return isRepeated ? cutMarked(text, LONGEST.repeated) : text
  })
}

/** Each with its ids and what names it, unless the model has been told of them before. What was read last comes first. */
function newRecords(values: readonly unknown[], earlier: string): JsonRecord[] {
  const records = values.toReversed().flatMap(listRecords)
  const isNamed = (record: JsonRecord) => Object.keys(record).some((key) => NAMING.has(key))
  const ownId = (record: JsonRecord) =>
    typeof record.id === 'string' && !SHORT_LIVED.test(record.id) && isNamed(record) ? record.id : undefined
  const owned = new Set(records.map(ownId))
  let told = new Set<string>()
  const found = new Map<string, JsonRecord>()
  const note = (record: JsonRecord, own?: string) => {
    const entries = Object.entries(record)
    const fresh = entries.filter(([key, id]) => {
      const isFresh = ID_KEY.test(key) && typeof id === 'string' && !SHORT_LIVED.test(id) && !told.has(id) && !earlier.includes(id)
      return isFresh && (id === own || !owned.has(id))
    })
    // Beside the id of something else an index is only a place in a list, such as that of a batch, and no shot's number.
    const names = entries.filter(([key, item]) => NAMING.has(key) && ['string', 'number'].includes(typeof item) && (own || key !== 'index'))
    const known = own && found.get(own)
    if (known) Object.assign(known, { ...Object.fromEntries([...names, ...fresh]), ...known })
    // An id that nothing names tells nobody what it is.
    else if (fresh.length > (!own && 'id' in record ? 1 : 0))
      found.set(own ?? String(fresh[0]?.[1]), Object.fromEntries([...fresh, ...names]))
    else return
    for (const [, id] of fresh) told.add(String(id))
  }
  for (const record of records) if (ownId(record)) note(record, ownId(record))
  // A node tells the name of its asset, which a shot has only referred to.
  told = new Set(found.keys())
  for (const record of records) if (!ownId(record)) note(record)
  return [...found.values()].slice(0, MOST_RECORDS).map((record) => toRecord(cutTexts(record, LONGEST.name)))
}

/** The value and all in it, the outer ones first. */
function listRecords(value: unknown): JsonRecord[] {
  if (Array.isArray(value)) return value.flatMap(listRecords)
  if (!isRecord(value)) return []
  // A node's shot or asset stands beside it.
  const record = isRecord(value.references) ? { ...value.references, ...value, references: undefined } : value
  return [record, ...Object.values(record).flatMap(listRecords)]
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

function textsOf(value: unknown): string[] {
  const texts: string[] = []
  mapStrings(value, (text) => texts.push(text))
  return texts
}
