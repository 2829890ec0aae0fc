import { readFileSync } from 'node:fs'
import type { WrittenLanguage } from '#schema/text-language'

const FILES = { zh: 'last-ferry.zh.txt', ja: 'last-reel.ja.txt', en: 'night-signal.en.txt' }

/** A whole short story, with dialogue, several places and props that change hands. Tests and tools run in the repository's root. */
export function readSampleStory(language: WrittenLanguage): string {
  return readFileSync(`stand-ins/sample-stories/${FILES[language]}`, 'utf8')
}
