import { findQuotedSpeakers } from '../../prompts/video/quoted-speakers'
import { type JsonRecord, toText } from '../../record-reading'
import { listMentionableNames } from '../../scripts/mentions/mention-candidates'
import { readOwnPrompt } from '../script-linked-prompt'
import type { findVideoSourceShot } from './source-shot'

/**
 * Whom a prompt that somebody has written lets speak, by their names: the user or an agent, for the clip or for its shot. What a model has
 * written from the shot speaks the shot's lines alone.
 */
export function listOwnPromptSpeakers(data: JsonRecord, { script, shot }: NonNullable<ReturnType<typeof findVideoSourceShot>>): string[] {
  const people = script.characters.map((character) => ({ names: listMentionableNames(character), gender: character.gender }))
  const ownPrompt = readOwnPrompt(data)
  if (ownPrompt) return findQuotedSpeakers(ownPrompt, people)
  return shot.finalPromptSource === 'user' ? findQuotedSpeakers(toText(shot.finalPrompt), people, toText(shot.dialogueOrNarration)) : []
}
