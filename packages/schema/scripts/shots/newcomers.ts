import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { nameInShots } from '../assets/character-forms'
import { getScriptAssetCandidates } from '../mentions/mention-candidates'
import { deriveScriptShotReferencedAssetIds } from '../mentions/referenced-assets'

/** The ids of those that the edit has added to the assets. Who is read from the story once more has another id, and is no news. */
export function listNewcomers(before: GeneratedScript, after: GeneratedScript): string[] {
  const kinds = ['characters', 'scenes', 'props'] as const
  if (kinds.every((kind) => before[kind] === after[kind])) return []
  const known = new Set(getScriptAssetCandidates(before).flatMap((asset) => [asset.id, nameInShots(asset)]))
  return getScriptAssetCandidates(after).flatMap((asset) => (known.has(asset.id) || known.has(nameInShots(asset)) ? [] : asset.id))
}

/** Whoever worded a prompt for a shot that names a newcomer took them for a stranger, of whom no picture is sent. */
export function outdateStrangersPrompts(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const newIds = listNewcomers(before, after)
  if (newIds.length === 0) return after
  const listNew = (shot: GeneratedScriptShot) => deriveScriptShotReferencedAssetIds(after, shot).filter((id) => newIds.includes(id))
  const isStranger = (shot: GeneratedScriptShot) =>
    listNew({ ...shot, finalPromptStatus: 'stale' }).some((id) => !listNew(shot).includes(id))
  const outdate = (shot: GeneratedScriptShot): GeneratedScriptShot => ({
    ...shot,
    finalPromptStatus: 'stale',
    finalPromptWrittenFrom: { shot: '' },
    finalPromptPrevious: shot.finalPromptPrevious && { ...shot.finalPromptPrevious, finalPromptWrittenFrom: undefined },
  })
  const shots = after.shots.map((shot) =>
    shot.finalPromptSource === 'optimized' && shot.finalPromptStatus === 'ready' && isStranger(shot) ? outdate(shot) : shot,
  )
  return { ...after, shots }
}
