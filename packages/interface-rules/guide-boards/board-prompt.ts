import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { withoutReviewRequests } from '#schema/production/shots/shot-link-fallback'
import { findGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { nameShotSize } from '#schema/production/shots/shot-size'
import { cleanPromptText } from '#schema/prompts/prompt-text'
import { cutText, toText } from '#schema/record-reading'
import type { TextLanguage } from '#schema/text-language'
import { resolveStoryboardGuideBoardShot } from './board-source'
import { BOARD_WORDING, type BoardWording, type ReferenceBindingKind } from './board-wording'

/** The name that the prompt ties a reference image to. */
export interface ReferenceBinding {
  kind: ReferenceBindingKind
  name: string
  description?: string | undefined
}

export interface GuideBoardPromptInput {
  script: GeneratedScript
  shotId: string
  locale: TextLanguage
  userInstruction?: string | undefined
  referenceBindings?: readonly ReferenceBinding[]
}

export function resolveStoryboardGuideBoardLayout({ durationSeconds }: Pick<GeneratedScriptShot, 'durationSeconds'>) {
  const [columns, rows] = durationSeconds <= 5 ? [3, 2] : durationSeconds <= 8 ? [3, 3] : [4, 3]
  return { panelCount: columns * rows, columns, rows, aspectRatioId: '16:9' }
}

/** Asks for one sheet of pencil panels that breaks a shot into its beats. */
export function buildStoryboardGuideBoardPrompt({
  script,
  shotId,
  locale,
  userInstruction,
  referenceBindings = [],
}: GuideBoardPromptInput): string {
  const words = BOARD_WORDING[locale]
  const shot = resolveStoryboardGuideBoardShot(script, shotId)
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const { incoming, outgoing } = findGeneratedScriptShotLinks(script, shotId)
  const { panelCount, columns, rows } = resolveStoryboardGuideBoardLayout(shot)
  const edge = panelCount === 6 ? 1 : 2
  const value = (text: string | undefined, limit: number) => (text === words.followVideo ? text : compact(text, limit) || words.unspecified)
  const [handedOver, handedOn] = [incoming, outgoing].map((link) => link && withoutReviewRequests(link).actionBridge)
  return [
    words.heading(shot.index),
    words.grid(panelCount, columns, rows),
    ...buildReferenceIdentityContract(referenceBindings, words),
    words.medium,
    words.panelContent,
    words.duration(shot.durationSeconds, value(shot.visualDescription, 180)),
    words.camera({
      size: value(nameShotSize(shot.shotSize, locale), 28),
      angle: value(plan.cameraAngle, 52),
      composition: value(plan.composition, 100),
      motion: value(shot.cameraMotion, 72),
    }),
    words.staging(value(plan.blocking, 130), value(plan.propContinuity, 90)),
    words.timing(
      { t0: words.panels(1, edge), t1: words.panels(edge + 1, panelCount - edge), t2: words.panels(panelCount - edge + 1, panelCount) },
      { opening: value(plan.openingFrame, 100), action: value(plan.actionProgression, 150), closing: value(plan.closingFrame, 100) },
    ),
    words.arc(value(toText(shot.emotionChange) || plan.dramaticPurpose, 110)),
    words.continuity(value(handedOver, 80), value(handedOn, 80)),
    words.pacing(value(resolveGeneratedScriptDirectorBible(script).pacingPlan, 90)),
    ...(toText(userInstruction) ? [words.note(compact(userInstruction, 320))] : []),
    words.numbering,
    words.exclusions,
  ].join('\n')
}

/** Of bindings with one kind and name the first counts. */
function buildReferenceIdentityContract(bindings: readonly ReferenceBinding[], words: BoardWording): string[] {
  const lines = new Map<string, string>()
  for (const { kind, ...binding } of bindings) {
    const name = cleanPromptText(binding.name)
    const key = `${kind}:${name.toLowerCase()}`
    const description = compact(binding.description, kind === 'character' ? 150 : 100)
    if (name && !lines.has(key)) lines.set(key, words.binding[kind](name, description && words.cues(description)))
  }
  return lines.size === 0 ? [words.lockWithoutBindings] : [words.lockOpening, ...lines.values(), words.lockClosing]
}

/** On one line, and without a full stop of its own, since the wording sets one. */
function compact(text: string | undefined, limit: number): string {
  const line = cleanPromptText(text).replace(/[.。]$/u, '')
  return line.length > limit ? `${cutText(line, limit - 1)}…` : line
}
