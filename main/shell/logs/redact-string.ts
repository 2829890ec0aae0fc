/** Names of fields that hold a secret, wherever in a name the word stands: `accessToken`, `x-api-key`, `Set-Cookie`. */
const SECRETS = 'authorization|password|passwd|token|secret|api[_-]?key|access[_-]?key|cookie|credential|signature'
/** Names of fields that hold what users write and get. */
const TEXTS = 'prompt|content|body|text'

export const PRIVATE_FIELD = new RegExp(`${SECRETS}|${TEXTS}`, 'i')

const MAX_LENGTH = 4000
/** What follows in a longer text is not looked at: redaction shortens texts, but never so much. */
const MAX_INPUT_LENGTH = 64_000

const BEARER = /bearer\s+[\w.~+/=-]+/gi
/** The keys of providers, payment and cloud services, and signed tokens, which are recognised without a name beside them. */
const KEY = /\b(?:(?:sk|pk|rk|ak|hf)[-_][\w-]{12,}|AIza[\w-]{30,}|AK(?:IA|LT)\w{12,}|eyJ[\w-]{8,}\.[\w-]+\.[\w-]*)/g
/** A password with a slash or a hash in it makes the address invalid: then it stands in an error message. */
const ADDRESS_LOGIN = /:\/\/(?:[^\s/?#"'<>]{0,500}|[^\s/?#:"'<>]{0,100}:(?!\d+[/?#])[^\s"'<>]{0,400})@/g
const FIELD = new RegExp(`(?:(${SECRETS}|(?<=[?&])(?:key|sig|auth))|${TEXTS})[\\w-]{0,40}\\\\*["'\`]?\\s{0,9}[:=]\\s{0,9}`, 'gi')
const HEADER = /^(?:authorization|cookie)/i
/** User data also lies on other disks. Addresses may hold such a name too, but not right at the start of a word. */
const PATH = new RegExp(
  [
    String.raw`file:\/\/`,
    String.raw`(?:(?<![A-Za-z])|(?<=\\[nrt]))[A-Za-z]:(?:\\|\/(?!\/))`,
    String.raw`(?<![^\s"'\x60(=])\\\\[\w.-]+\\`,
    String.raw`\/(?:Users|home|private\/var\/folders|var\/folders)\/`,
    String.raw`(?<![\w.\]-])\/(?:root|Volumes|media|run\/media|mnt)\/`,
  ].join('|'),
  'g',
)

/** The text without keys, passwords, prompts and local paths, at most 4000 characters long. */
export function redactString(text: string): string {
  const withoutKeys = text
    .slice(0, MAX_INPUT_LENGTH)
    .replace(BEARER, 'Bearer [REDACTED]')
    .replace(KEY, '[REDACTED]')
    .replace(ADDRESS_LOGIN, '://[REDACTED]@')
  const withoutFields = replaceRanges(withoutKeys, FIELD, '[REDACTED]', fieldValue)
  return replaceRanges(withoutFields, PATH, '[LOCAL_PATH]', (all, match) => [match.index, pathEnd(all, match.index)]).slice(0, MAX_LENGTH)
}

type Range = [start: number, end: number]

function replaceRanges(text: string, pattern: RegExp, mark: string, find: (text: string, match: RegExpExecArray) => Range | null): string {
  let result = ''
  let done = 0
  pattern.lastIndex = 0
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const range = find(text, match)
    if (!range) continue
    result += text.slice(done, range[0]) + mark
    done = range[1]
    pattern.lastIndex = done
  }
  return result + text.slice(done)
}

function fieldValue(text: string, match: RegExpExecArray): Range | null {
  const start = match.index + match[0].length
  const quote = matchAt(/\\*["'`]/y, text, start)
  if (quote) return [start + quote.length, quotedEnd(text, start + quote.length)]
  if (/[[{]/.test(text[start] ?? '')) return [start, bracketEnd(text, start)]
  // Without quotes nobody can tell where a user's text ends, and most of what follows "text:" is a message.
  const isValue = match[1] !== undefined || match[0].endsWith('=')
  if (!isValue || matchAt(/(?:Bearer \[REDACTED\]|null|undefined|true|false)(?!\w)/y, text, start)) return null
  const value = matchAt(HEADER.test(match[0]) ? /[^\r\n"'`]+/y : /[^\s"'`,;&<>()[\]{}\\]+/y, text, start)
  return value ? [start, start + value.length] : null
}

/**
 * Where a quoted text ends, given where it starts. JSON inside of JSON writes its quotes as \" and then as \\\", and the quotes
 * within a text with more backslashes than those around it. A text without an end was cut off.
 */
function quotedEnd(text: string, start: number): number {
  const quote = text[start - 1]!
  const around = backslashesBefore(text, start - 1, 0)
  for (let end = text.indexOf(quote, start); end >= 0; end = text.indexOf(quote, end + 1)) {
    if (quote === "'" && /\w/.test(text[end + 1] ?? '')) continue // An apostrophe, as in the name of a folder.
    const before = backslashesBefore(text, end, start)
    if (quote === '"' ? before % (2 * (around + 1)) === around : before === around) return end - around
  }
  return text.length
}

function backslashesBefore(text: string, index: number, start: number): number {
  let first = index
  while (first > start && text[first - 1] === '\\') first -= 1
  return index - first
}

function bracketEnd(text: string, start: number): number {
  let depth = 0
  for (let index = start; index < text.length; index += 1) {
    const character = text[index]!
    if (/["'`]/.test(character)) index = text.indexOf(character, quotedEnd(text, index + 1))
    else if (/[[{]/.test(character)) depth += 1
    else if (/[\]}]/.test(character) && --depth === 0) return index + 1
    if (index < 0) break
  }
  return text.length
}

const PATH_WORD = /(?:[^\s"'`]|(?<=\w)'(?=\w))+/y
const WHOLE_FILE = /\.\w{1,5}(?:\W[\d\W]*)?$/
const FURTHER_PART = /(?: [^\s"'`\\/.:]{1,60}){0,3}? [^\s"'`\\/.:]{1,60}(?:[\\/]|\.(?=\w))/y

/** Names of folders and files may hold blanks. Without quotes, words belong to the path as long as they lead on to a further part. */
function pathEnd(text: string, start: number): number {
  if (/["'`]/.test(text[start - 1] ?? '')) return quotedEnd(text, start)
  let end = start
  for (;;) {
    end += matchAt(PATH_WORD, text, end)?.length ?? 0
    const further = WHOLE_FILE.test(text.slice(start, end)) ? undefined : matchAt(FURTHER_PART, text, end)
    if (!further) return end
    end += further.length
  }
}

function matchAt(pattern: RegExp, text: string, index: number): string | undefined {
  pattern.lastIndex = index
  return pattern.exec(text)?.[0]
}
