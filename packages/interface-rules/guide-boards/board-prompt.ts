import { DEFAULT_VIDEO_ASPECT_RATIO_ID, getMediaAspectRatioValue } from '#schema/generation/media-aspect-ratios'
import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { withoutReviewRequests } from '#schema/production/shots/shot-link-fallback'
import { findGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { nameShotSize } from '#schema/production/shots/shot-size'
import { IMAGE_PROMPT_MAX_LENGTH } from '#schema/prompts/images/image-prompt'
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
  /** What the shot is filmed in. */
  filmAspectRatioId?: string | undefined
}

/** The sheet of an upright film stands upright, and so do its panels. */
export function resolveStoryboardGuideBoardLayout(
  { durationSeconds }: Pick<GeneratedScriptShot, 'durationSeconds'>,
  filmAspectRatioId?: string,
) {
  const [long, short] = durationSeconds <= 5 ? [3, 2] : durationSeconds <= 8 ? [3, 3] : [4, 3]
  const isUpright = getMediaAspectRatioValue(filmAspectRatioId, DEFAULT_VIDEO_ASPECT_RATIO_ID) < 1
  const [columns, rows] = isUpright ? [short, long] : [long, short]
  return { panelCount: columns * rows, columns, rows, isUpright, aspectRatioId: isUpright ? '9:16' : '16:9' }
}

/** Leaves room for what the image services are told beside it. */
const MAX_LENGTH = IMAGE_PROMPT_MAX_LENGTH - 1000
const MIN_SHOT_LENGTH = 180

/** Asks for one sheet of pencil panels that breaks a shot into its beats. */
export function buildStoryboardGuideBoardPrompt({
  script,
  shotId,
  locale,
  userInstruction,
  referenceBindings = [],
  filmAspectRatioId,
}: GuideBoardPromptInput): string {
  const words = BOARD_WORDING[locale]
  const shot = resolveStoryboardGuideBoardShot(script, shotId)
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const { incoming, outgoing } = findGeneratedScriptShotLinks(script, shotId)
  const { panelCount, columns, rows, isUpright } = resolveStoryboardGuideBoardLayout(shot, filmAspectRatioId)
  const hasCuts = (shot.timelineSegments?.length ?? 0) > 1
  const subject = { isUpright, hasCuts }
  const edge = panelCount === 6 ? 1 : 2
  const value = (text: string | undefined, limit: number, open = words.unspecified) =>
    text === words.followVideo ? text : compact(text, limit) || open
  const planned = (text: string, limit: number) => value(text, limit, shot.directorPlan ? words.unspecified : words.asTold)
  // What changes from cut to cut stands in the shot's own text.
  const steady = (told: string) => (hasCuts ? words.asTold : told)
  const action = plan.actionProgression === toText(shot.visualDescription) ? words.asTold : value(plan.actionProgression, 150)
  const [handedOver, handedOn] = [incoming, outgoing].map((link) => link && withoutReviewRequests(link).actionBridge)
  const write = (visual: string) =>
    [
      words.heading(shot.index, subject),
      words.grid(panelCount, columns, rows, subject),
      ...buildReferenceIdentityContract(referenceBindings, words),
      words.medium,
      words.panelContent(subject),
      words.duration(shot.durationSeconds, visual),
      words.camera(
        {
          size: steady(value(nameShotSize(shot.shotSize, locale), 28)),
          angle: steady(planned(plan.cameraAngle, 52)),
          composition: planned(plan.composition, 100),
          motion: steady(value(shot.cameraMotion, 72)),
        },
        subject,
      ),
      words.staging(planned(plan.blocking, 130), planned(plan.propContinuity, 90)),
      words.timing(
        { t0: words.panels(1, edge), t1: words.panels(edge + 1, panelCount - edge), t2: words.panels(panelCount - edge + 1, panelCount) },
        { opening: planned(plan.openingFrame, 100), action: steady(action), closing: planned(plan.closingFrame, 100) },
      ),
      words.arc(planned(toText(shot.emotionChange) || plan.dramaticPurpose, 110)),
      words.continuity(value(handedOver, 80), value(handedOn, 80)),
      words.pacing(value(resolveGeneratedScriptDirectorBible(script).pacingPlan, 90)),
      ...(toText(userInstruction) ? [words.note(compact(userInstruction, 320))] : []),
      words.numbering(subject),
      words.exclusions(subject),
    ].join('\n')
  return write(value(shot.visualDescription, Math.max(MIN_SHOT_LENGTH, MAX_LENGTH - write('').length)))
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
