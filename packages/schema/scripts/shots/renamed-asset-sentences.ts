import type { RenamedSentence } from '../../production/generated-script'

// Once the satchel is called "bag", nobody reads from "a paper bag beside the bag" which of the two it is. Whoever renames it knows, and
// says it for each such sentence, so that the next name is given to the satchel alone, and the first one gives back what was written.

export type RenamedWord = RenamedSentence['words'][number]

export class RenamedSentences {
  readonly #known = new Map<string, RenamedSentence[]>()
  readonly #told = new Map<string, RenamedSentence[]>()

  constructor(known: readonly RenamedSentence[] = []) {
    for (const one of known) this.#known.set(one.sentence, [...(this.#known.get(one.sentence) ?? []), one])
  }

  /** The words of the text of which that is known. Nothing where none of its sentences was ever in doubt. */
  find(text: string, place: string): RenamedWord[] | undefined {
    const sentences = this.#known.size === 0 ? [] : listSentences(text, place).filter(({ sentence }) => this.#known.has(sentence))
    if (sentences.length === 0) return undefined
    const found = sentences.flatMap(({ sentence, start, place: own }) => {
      const known = this.#known.get(sentence) ?? []
      const { words = [] } = known.find((one) => one.place === own) ?? known.find((one) => !one.place) ?? {}
      return words.map((word) => ({ ...word, start: start + word.start, end: start + word.end }))
    })
    return [...new Map(found.map((word) => [word.start, word])).values()]
  }

  /** `names` are all words that have a new name, and `words` those of which reading doesn't tell whether they are one. */
  tell(text: string, place: string, names: readonly RenamedWord[], words: readonly RenamedWord[]): void {
    const [whole, ...sentences] = listSentences(text, place)
    const isIn = ({ sentence, start }: Sentence, word: RenamedWord) => word.start >= start && word.end <= start + sentence.length
    const add = ({ sentence, start, place: own }: Sentence, told: readonly RenamedWord[], isNamed: boolean) => {
      if (told.length === 0 && !isNamed && !this.#known.has(sentence)) return
      const inSentence = told.map((word) => ({ ...word, start: word.start - start, end: word.end - start }))
      this.#told.set(sentence, [...(this.#told.get(sentence) ?? []), { sentence, words: inSentence, place: own }])
    }
    for (const sentence of sentences) {
      const isInSentence = (word: RenamedWord) => isIn(sentence, word)
      add(sentence, words.filter(isInSentence), names.some(isInSentence))
    }
    // "Mr. Ambler" is in none of them.
    const torn = words.filter((word) => !sentences.some((sentence) => isIn(sentence, word)))
    if (torn.length > 0) add(whole!, torn, true)
  }

  /** Only where the same sentence means different things does it matter which one it is. */
  list(): RenamedSentence[] {
    return [...this.#told].flatMap(([sentence, told]) => {
      const readings = new Map(told.map(({ words }) => [JSON.stringify(words), words]))
      const known = readings.size === 1 ? [...readings.values()].map((words) => ({ sentence, words })) : told
      return known.filter(({ words }) => words.length > 0)
    })
  }
}

interface Sentence {
  sentence: string
  start: number
  place: string
}

/** The whole text, and then its sentences. */
function listSentences(text: string, place: string): Sentence[] {
  const sentences = Array.from(text.matchAll(/[^\s.!?。！？…:：;；][^.!?。！？…:：;；\n]*/gu), ({ 0: sentence, index }, number) => ({
    ...{ sentence, start: index, place: `${place} ${number + 1}` },
  }))
  return [{ sentence: text, start: 0, place }, ...sentences]
}
