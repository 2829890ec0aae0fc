import { isEqual } from '../is-equal'
import type { DirectorBible } from '../production/director-bible'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import type { GeneratedScriptShotLink } from '../production/shots/shot-link-record'
import { resolveGeneratedScriptShotLinks, synchronizeShotLinkTransitions } from '../production/shots/shot-links'
import type { ShotPatch } from './shot-patches'

// Edits that leave the order of a storyboard alone. Their results are stored through `editScript`.

/** A prompt tells how its shot follows the one before and leads to the next, so both neighbours go out of date with it. */
export function updateShot(
  script: GeneratedScript,
  shotId: string,
  createPatch: (unit: GeneratedScriptShot) => ShotPatch,
): GeneratedScript | undefined {
  const position = script.shots.findIndex(({ id }) => id === shotId)
  const unit = script.shots[position]
  const patch = unit && createPatch(unit)
  if (!unit || !patch || !hasShotPatchChanges(unit, patch)) return undefined
  const touches = (link: GeneratedScriptShotLink) => link.fromShotId === shotId || link.toShotId === shotId
  return {
    ...script,
    shots: script.shots.with(position, { ...unit, ...patch }).map((shot, at) => (Math.abs(at - position) <= 1 ? outdate(shot) : shot)),
    shotLinks: resolveGeneratedScriptShotLinks(script).map((link) => (touches(link) ? { ...link, status: 'needs_review' } : link)),
  }
}

/** Saving a link is its review. */
export function updateShotLink(script: GeneratedScript, edited: GeneratedScriptShotLink): GeneratedScript {
  const shotLinks = resolveGeneratedScriptShotLinks(script).map((link) =>
    link.id === edited.id ? { ...edited, status: 'ready' as const } : link,
  )
  const shots = synchronizeShotLinkTransitions(script.shots, shotLinks).map((shot) =>
    shot.id === edited.fromShotId || shot.id === edited.toShotId ? outdate(shot) : shot,
  )
  return { ...script, shots, shotLinks }
}

export function updateDirectorBible(script: GeneratedScript, directorBible: DirectorBible): GeneratedScript {
  return { ...script, directorBible, shots: script.shots.map(outdate) }
}

/** Texts count without their outer blanks, and what is absent is the same as what is empty. */
function hasShotPatchChanges(shot: GeneratedScriptShot, patch: ShotPatch): boolean {
  const fields = Object.keys(patch) as (keyof ShotPatch)[]
  return fields.some((field) => !isEqual(toComparable(shot[field]), toComparable(patch[field])))
}

function toComparable(value: unknown): unknown {
  if (typeof value === 'string') return value.trim() || undefined
  return Array.isArray(value) && value.length === 0 ? undefined : value
}

function outdate(shot: GeneratedScriptShot): GeneratedScriptShot {
  return { ...shot, finalPromptStatus: 'stale' }
}
