/*
 * Turns the plain text of a story into people, places, props and beats, by patterns alone. The
 * language of the text picks the patterns; names, places, props and changes of looks are gathered
 * from the whole text first. Then the passages are walked in story order, and the place, the
 * people present and the changed looks carry over from one beat to the next, so the passages can't
 * be read out of order or one by one. The storyboard takes its shots from the beats.
 */
import { findQuotedPassages } from '#schema/prompts/quoted-passages'
import { readWrittenLanguage, type WrittenLanguage } from '#schema/text-language'
import {
  AFTER_CHINESE_NAME,
  AGES,
  CHANGES,
  CHINESE_NAME,
  JAPANESE_SPEAKER,
  JAPANESE_SUBJECT,
  NAMES_TELL,
  NOT_CHINESE_NAMES,
  NOT_ENGLISH_NAMES,
  NOT_JAPANESE_NAMES,
  PLACES,
  PRONOUNS,
  PROPS,
  SPEECH_VERBS,
} from './story-words'

export interface StoryThing {
  name: string
  /** The sentence that first names it. */
  evidence: string
}

export interface StoryPerson extends StoryThing {
  /** The sentence after which they look different. */
  change?: string | undefined
  gender: 'male' | 'female'
  ageGroup: 'child' | 'young' | 'elderly'
}

/** What one shot can show. */
export interface StoryBeat {
  /**
   * The spoken words where there are some, else the action. A beat with neither is dropped.
   */
  evidence: string
  /** Empty where somebody only speaks. */
  action: string
  line?: { speaker: string; words: string }
  place: string
  /**
   * At most three, by first mention outside quotes. A passage that names nobody keeps those of the
   * passage before.
   */
  people: string[]
  /** Those of them who look different by now. */
  changed: string[]
  props: string[]
}

/**
 * People and places hold at least one entry each, since a fallback name steps in. Props and beats
 * may be empty.
 */
export interface Story {
  language: WrittenLanguage
  people: StoryPerson[]
  places: StoryThing[]
  props: StoryThing[]
  beats: StoryBeat[]
}

const UNNAMED = {
  zh: { person: '主人公', place: '故事发生地' },
  ja: { person: '主人公', place: '物語の舞台' },
  en: { person: 'Protagonist', place: 'Story location' },
}
/** A text of fewer paragraphs is told sentence by sentence. */
const MIN_PARAGRAPHS = 6
/**
 * A closed quotation is taken whole, so marks inside it end nothing: “走吧。快！”他说。 is one sentence.
 * Outside quotations a line break ends a sentence too.
 */
const SENTENCE = /(?:“[^”]*”|"[^"]*"|「[^」]*」|[^。！？.!?\n])+[。！？.!?]*/gu

export function readStory(text: string): Story {
  const language = readWrittenLanguage(text)
  const sentences = splitSentences(text)
  // A fallback name stands nowhere in the text, so it gets the first sentence as its evidence.
  const introduce = (name: string) => ({ name, evidence: sentences.find((sentence) => sentence.includes(name)) ?? sentences[0] ?? '' })
  const orElse = (names: string[], fallback: string) => (names.length > 0 ? names : [fallback])
  const names = orElse(FIND_NAMES[language](text), UNNAMED[language].person)
  const places = orElse(findWords(text, PLACES[language]), UNNAMED[language].place)
  const props = findWords(text, PROPS[language])
  const changes = new Map(
    sentences
      .filter((sentence) => CHANGES.test(sentence))
      .flatMap((sentence) => {
        // The first match in the order of the names list wins, not the first in the sentence. If a
        // name has several such sentences, the Map keeps the last.
        const name = names.find((candidate) => sentence.includes(candidate))
        return name ? [[name, sentence] as const] : []
      }),
  )
  const changed = new Set<string>()
  const paragraphs = text.split('\n').filter((paragraph) => paragraph.trim() !== '')

  let place = places[0] ?? ''
  let present = names.slice(0, 1)
  // Five paragraphs with twelve sentences are walked as twelve passages, six paragraphs as six.
  const beats = (paragraphs.length < MIN_PARAGRAPHS ? sentences : paragraphs).map((passage): StoryBeat => {
    // A Japanese story also puts names and titles in such marks.
    const isSpoken = ({ start, end }: { start: number; end: number }) => language !== 'ja' || start === 0 || passage[end] === 'と'
    const quotes = findQuotedPassages(passage, 'double').filter(isSpoken)
    // Cuts from the last quote to the first, so that the offsets of the earlier ones stay right.
    // The line break keeps the text before and after a quote from running into one sentence.
    const told = quotes.reduceRight((rest, { start, end }) => `${rest.slice(0, start)}\n${rest.slice(end)}`, passage)
    // Looks only outside the quotes: somebody who is merely talked about isn't present.
    const named = names.filter((name) => told.includes(name)).sort((first, second) => told.indexOf(first) - told.indexOf(second))
    place = findWords(told, PLACES[language])[0] ?? place
    present = named.length > 0 ? named.slice(0, 3) : present
    const words = splitSentences(quotes[0]?.text ?? '')[0]
    // With a spoken line, sentences such as "she said" tell no action. If nothing else is left,
    // the action stays empty and the shot shows the speaker instead.
    const actions = splitSentences(told).filter((sentence) => !(words && SPEECH_VERBS[language].test(sentence)))
    const action = actions.find((sentence) => named.some((name) => sentence.includes(name))) ?? actions[0] ?? ''
    const line = words ? { speaker: present[0] ?? '', words } : undefined
    // Has to be read before the next line adds to the set. The beat in which the hair is cut still
    // shows the old looks, the one after it the new.
    const looks = present.filter((name) => changed.has(name))
    for (const [name, sentence] of changes) if (passage.includes(sentence)) changed.add(name)
    return {
      evidence: words ?? action,
      action,
      line,
      place,
      people: present,
      changed: looks,
      props: props.filter((prop) => told.includes(prop)),
    }
  })
  const people = names.map((name) => ({ ...introduce(name), ...guessLooks(name, sentences), change: changes.get(name) }))
  return { language, people, places: places.map(introduce), props: props.map(introduce), beats: beats.filter(({ evidence }) => evidence) }
}

/**
 * Drops one trailing comma, and whole pieces that hold no letter, such as a lone number or a row
 * of dots.
 */
function splitSentences(text: string): string[] {
  return Array.from(text.matchAll(SENTENCE), ([sentence]) => sentence.trim().replace(/[，、,]$/u, '')).filter((sentence) =>
    /\p{L}/u.test(sentence),
  )
}

function findWords(text: string, words: RegExp): string[] {
  // Distinct, in order of first appearance. The pattern needs its g flag, or matchAll throws.
  return [...new Set(Array.from(text.matchAll(words), ([word]) => word.toLowerCase()))]
}

/** A short text names its people only once. */
function recurs(count: number, text: string): boolean {
  return count >= (text.length < 600 ? 1 : 2)
}

function findChineseNames(text: string): string[] {
  // At the end of the text a full stop stands in for the next character, which counts as no part
  // of a name.
  const starts = Array.from(text.matchAll(CHINESE_NAME), ({ 0: start, index }) => ({ start, next: text[index + 2] ?? '。' }))
  return [...new Set(starts.map(({ start }) => start))].flatMap((start) => {
    const following = starts.filter((other) => other.start === start).map(({ next }) => next)
    if (NOT_CHINESE_NAMES.test(start) || !recurs(following.length, text)) return []
    const [third = ''] = following
    // If 林小 occurs three times and 满 follows each time, the name is 林小满. A single occurrence, or
    // differing characters after it, leaves two characters.
    return following.length > 1 && following.every((next) => next === third) && !AFTER_CHINESE_NAME.test(third) ? start + third : start
  })
}

/** Capitalised words that something is said of, and that the story never writes small. */
function findEnglishNames(text: string): string[] {
  // Of two capitalised words in a row neither counts: the first isn't followed by a small letter,
  // the second has a capitalised word before it.
  const subjects = Array.from(text.matchAll(/(?<!\p{Lu}\p{Ll}+ )\b\p{Lu}\p{Ll}+(?= \p{Ll})/gu), ([word]) => word)
  const small = new Set(text.match(/\b\p{Ll}+/gu))
  const isName = (word: string) => !NOT_ENGLISH_NAMES.test(word) && !small.has(word.toLowerCase())
  return [...new Set(subjects)].filter((word) => isName(word) && recurs(subjects.filter((other) => other === word).length, text))
}

/** Who speaks, or is spoken of with respect, is no thing. */
function findJapaneseNames(text: string): string[] {
  const subjects = Array.from(text.matchAll(JAPANESE_SUBJECT), ([, name = '', title]) => ({ name, title }))
  const speakers = new Set(Array.from(text.matchAll(JAPANESE_SPEAKER), ([, name]) => name))
  const isPerson = ({ name, title }: (typeof subjects)[number]) =>
    Boolean(title) || speakers.has(name) || Object.values(NAMES_TELL).some((ending) => ending.test(name))
  const people = new Set(subjects.filter(isPerson).map(({ name }) => name))
  // Uses search because it ignores lastIndex. The place pattern has the g flag, so test would
  // start where its last match ended.
  return [...people].filter(
    (name) =>
      !NOT_JAPANESE_NAMES.test(name) && name.search(PLACES.ja) < 0 && recurs(subjects.filter((other) => other.name === name).length, text),
  )
}

const FIND_NAMES = { zh: findChineseNames, ja: findJapaneseNames, en: findEnglishNames }

/** By the name, and what is said of somebody where they first appear. */
function guessLooks(name: string, sentences: readonly string[]): Pick<StoryPerson, 'gender' | 'ageGroup'> {
  const first = Math.max(
    0,
    sentences.findIndex((sentence) => sentence.includes(name)),
  )
  const passage = sentences.slice(first, first + 2).join(' ')
  // Starts at the name, so a pronoun before it, which may mean somebody else, has no say.
  const after = passage.slice(Math.max(0, passage.indexOf(name)))
  const [female = -1, male = -1] = [PRONOUNS.female, PRONOUNS.male].map((pronoun) => after.search(pronoun))
  const isElderly = AGES.elderly.test(name) || AGES.elderly.test(after)
  // The nearer pronoun decides: "he" at 5 and "she" at 20 give male. Without a pronoun a child
  // becomes male and anybody else female.
  const told = male >= 0 && (female < 0 || male < female) ? 'male' : female >= 0 || !AGES.child.test(passage) ? 'female' : 'male'
  // The ending of the name outweighs the pronouns, and signs of old age outweigh those of
  // childhood.
  return {
    gender: NAMES_TELL.male.test(name) ? 'male' : NAMES_TELL.female.test(name) ? 'female' : told,
    ageGroup: isElderly ? 'elderly' : AGES.child.test(sentences[first] ?? '') ? 'child' : 'young',
  }
}
