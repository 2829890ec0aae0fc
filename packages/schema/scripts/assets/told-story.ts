import type { GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { findWords, foldWords, normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { listAssetNames } from '../mentions/mention-candidates'

/** In the folded story. */
export interface Passage {
  start: number
  end: number
}

/** What a shot needs, by normalised names, and what it quotes. */
export interface Row {
  names: readonly string[]
  passages: readonly Passage[]
}

export interface Story {
  rows: readonly Row[]
  /** Without those that it holds more than once. */
  findPassages: (evidence: readonly string[] | undefined) => Passage[]
  /** Where it tells of something, if it does. */
  locate: (evidence: readonly string[] | undefined) => number | undefined
  /** How far from a moment it names the asset; infinitely when it doesn't. */
  distance: (asset: GeneratedScriptAsset, moment: number) => number
}

const EVIDENCE_BEGINNING = 24
const NEXT_PLACE = 40

export function readStory(text: string, shots: readonly GeneratedScriptShot[]): Story {
  const folded = foldWords(text)
  const placesOf = new Map<string, readonly number[]>()
  const findPlaces = (name: string) => {
    const places = placesOf.get(name) ?? findWords(folded, name)
    placesOf.set(name, places)
    return places
  }
  const findPassage = (evidence: string): Passage[] => {
    const passage = foldWords(evidence)
    const start = passage === '' ? -1 : folded.indexOf(passage.slice(0, EVIDENCE_BEGINNING))
    return start < 0 ? [] : [{ start, end: start + passage.length }]
  }
  const isOnlyOne = ({ start, end }: Passage) => !folded.includes(folded.slice(start, Math.min(end, start + EVIDENCE_BEGINNING)), start + 1)
  const passagesOf = new Map<string, readonly Passage[]>()
  const findPassages: Story['findPassages'] = (evidence = []) =>
    evidence.flatMap((quote) => {
      const passages = passagesOf.get(quote) ?? findPassage(quote).filter(isOnlyOne)
      passagesOf.set(quote, passages)
      return passages
    })
  const locate: Story['locate'] = (evidence = []) => {
    const places = evidence.flatMap(findPassage).map(({ start }) => start)
    return places.length > 0 ? Math.min(...places) : undefined
  }
  return {
    rows: shots.map(({ requiredAssetNames = [], sourceEvidence }) => ({
      names: requiredAssetNames.map(normalizeMentionText),
      passages: findPassages(sourceEvidence),
    })),
    findPassages,
    locate,
    distance(asset, moment) {
      const distances = [...listAssetNames(asset).flatMap(findPlaces), locate(asset.sourceEvidence) ?? Infinity].map((place) =>
        // The story names a place before it tells what happens there.
        place <= moment ? moment - place : 2 * (place - moment) + NEXT_PLACE,
      )
      return Math.min(...distances)
    },
  }
}

/** Nothing when they overlap. Those that follow each other don't. */
export function measureGap(first: Passage, second: Passage): number {
  return Math.max(0, first.start - second.end + 1, second.start - first.end + 1)
}
