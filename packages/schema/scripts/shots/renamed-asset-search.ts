import {
  findNonOverlappingAssetNames,
  isSingleCharacter,
  keyOfName,
  normalizeMentionText,
  segmentWords,
} from '../../prompts/mentions/asset-name-search'
import { readSpokenPlaces } from '../../prompts/quoted-passages'
import { BEFORE_SPEAKER, BEHIND_SPEAKER, findVerbatimText } from '../mentions/prompt-mentions'

/** By the former ones. */
export type NewNames = ReadonlyMap<string, string>

export const mapNormalized = (names: NewNames) => new Map([...names].map(([former, name]) => [normalizeMentionText(former), name]))

/** What a text shows, who says it in front of the words, or a single name. */
export type TextKind = 'text' | 'speech' | 'name'

export interface Range {
  start: number
  end: number
}

/** A range of a text that is to have this name. */
export interface NewName extends Range {
  name: string
}

export type FindNames = (text: string, kind: TextKind, newNames: NewNames) => NewName[]

/** Finds the former names in texts of each kind. `names` are those of all assets, and `lines` what the shots say, which prompts repeat. */
export function createNameFinder(names: readonly string[], lines: ReadonlySet<string>): FindNames {
  const keys = new Set(names.map(normalizeMentionText))
  return (text, kind, newNames) => {
    const findIn = (start: number, end: number): NewName[] =>
      findUnspokenNames(text.slice(start, end), newNames, names).flatMap(({ former, name, ...found }) => {
        const range = { start: start + found.start, end: start + found.end }
        return isSingleCharacter(former) && !standsAlone(text, range, kind === 'speech' || lines.has(readLine(text, range)))
          ? []
          : { ...range, name }
      })
    /** Without quotation marks, the line begins behind the first colon. */
    const findInLine = ({ start, end }: Range) => {
      const line = text.slice(start, end)
      return findIn(start, /["“「『]/u.test(line) ? end : start + line.search(/[:：]/u) + 1)
    }
    if (kind === 'name') {
      const name = mapNormalized(newNames).get(normalizeMentionText(text))
      return name === undefined ? [] : [{ start: 0, end: text.length, name }]
    }
    if (kind === 'speech') {
      return Array.from(text.matchAll(/.+/gu)).flatMap(({ 0: line, index }) => findInLine({ start: index, end: index + line.length }))
    }
    const speeches = findVerbatimText(text, keys)
    const starts = [0, ...speeches.map(({ end }) => end)]
    return [
      ...starts.flatMap((start, position) => findIn(start, speeches[position]?.start ?? text.length)),
      ...speeches.flatMap(findInLine),
    ]
  }
}

/** A clip of several rows tells when each line is said: [0-4s] 蓮：「…」. */
const BEHIND_TIMES = /\[[^\][\n]*\]\s*$/u
const OPENS_LINE = /^\s*(?:[(（][^()（）]*[)）]\s*)?[:：]?\s*["“「『]/u

/** "光" is light, too. It is surely somebody's name behind an at sign, in front of what they say, and where there is nothing else. */
function standsAlone(text: string, { start, end }: Range, isSpoken: boolean): boolean {
  const [before, after] = [text.slice(0, start), text.slice(end)]
  // "光：夕日" tells of the light, and "台词：光：走吧" of a speaker.
  const isLabel = BEHIND_SPEAKER.test(after) && (isSpoken || /[:：]\s*$/u.test(before))
  const speaks = (BEFORE_SPEAKER.test(before) || BEHIND_TIMES.test(before)) && (isLabel || OPENS_LINE.test(after))
  return isMentioned(text, start) || speaks || (before + after).trim() === ''
}

const readLine = (text: string, { end }: Range) => (text.slice(0, end).split('\n').at(-1)! + text.slice(end).split('\n')[0]!).trim()

export const isMentioned = (text: string, start: number) => '@＠'.includes(text.charAt(start - 1) || ' ')

const UNSPACED = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]{2}$/u

/** They are no part of a name, though they make words with its ends: "从小满手里" isn't 从小, "拿着手电" not 着手, and "石桌上" not 桌上. */
const PARTICLES = '的了在从和跟与被把向对给让朝是'
const STANDS_BEFORE = new RegExp(`^[${PARTICLES}着拿沿]`, 'u')
const STANDS_BEHIND = new RegExp(`^.[${PARTICLES}上下里中内外前怀身]$|^\\p{Script=Han}[にの]$`, 'u')

/** 母的 is none in "陈伯母的手". */
const LONGER_WORD = new RegExp(`^\\p{Script=Han}(?![${PARTICLES}])\\p{Script=Han}`, 'u')

/** Though 满以为, 山头 and 长红 are words, "小满以为", "沈万山头上" and "林站长红着脸" go on behind the names. */
function goesOnBehindName(text: string): boolean {
  const [first = '', second] = segmentWords(text).map(({ segment }) => segment)
  return LONGER_WORD.test(first) || second === '着' || /^(?:[手脸眼到]|头上)/u.test(text)
}

/** "王小明" is 小明 with a surname, or somebody else. */
const SURNAME = /^[王李张刘陈杨黄赵周吴徐孙胡朱高林何郭马罗梁宋郑谢韩唐冯董萧程曹袁邓许傅沈曾彭吕苏]$/u

function findUnspokenNames(text: string, newNames: NewNames, names: readonly string[]): FormerName[] {
  const found = findFormerNames(text, newNames, names)
  if (found.length === 0) return found
  const isSpoken = readSpokenPlaces(text)
  return found.filter(({ start }) => !isSpoken(start))
}

interface FormerName extends NewName {
  former: string
}

export function findFormerNames(text: string, newNames: NewNames, names: readonly string[]): FormerName[] {
  const renamings = new Map([...newNames].map(([former, name]) => [keyOfName(former), { former, name }]))
  const found = findNonOverlappingAssetNames(text, names).flatMap(({ start, end, label }) => {
    const renaming = renamings.get(keyOfName(label))
    return renaming ? { start, end, ...renaming } : []
  })
  if (found.length === 0) return found
  // Chinese and Japanese have no blanks between words: "陈伯母" is somebody else than 陈伯, and "はるか" isn't はる.
  const segments = segmentWords(text).map(({ segment, index }) => ({ start: index, end: index + segment.length }))
  const findTorn = (offset: number, particle: RegExp) => {
    const around = text.slice(offset - 1, offset + 1)
    if (!UNSPACED.test(around) || particle.test(around)) return undefined
    return segments.find(({ start, end }) => start < offset && offset < end)
  }
  const isOtherWord = ({ start, end }: Range) => {
    const torn = findTorn(end, STANDS_BEHIND)
    return torn !== undefined && (torn.start <= start || !goesOnBehindName(text.slice(end, end + 20)))
  }
  const isGivenName = (name: string) => /^\p{Script=Han}/u.test(name) && !SURNAME.test(name.charAt(0))
  return found
    .filter(({ start, former }) => !(isGivenName(former) && SURNAME.test(text.charAt(start - 1))))
    .filter(
      (name) =>
        isMentioned(text, name.start) ||
        (!findTorn(name.start, STANDS_BEFORE) && !isOtherWord(name) && !/^[-‐]\p{L}/u.test(text.slice(name.end))),
    )
}

export const replaceNames = (text: string, found: readonly NewName[]): string =>
  found
    .toSorted((first, second) => second.start - first.start)
    .reduce((told, { start, end, name }) => told.slice(0, start) + name + told.slice(end), text)
