/*
 * Turns a shot into the text prompt that a video generator is given and that users see. A saved
 * prompt comes first; without one the prompt is composed from the shot's fields, plus its links to
 * neighbouring shots when a script is at hand. A shot with timeline segments becomes timed blocks
 * followed by short handoffs, and one without them becomes a labelled brief whose sections draw on
 * the shot and its director plan. Nothing is stored or changed here: the functions return new
 * strings, and the language of the labels follows the shot's own words.
 */
import { type DirectorPlan, resolveGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { withoutReviewRequests } from '../../production/shots/shot-link-fallback'
import type { GeneratedScriptShotLink } from '../../production/shots/shot-link-record'
import { findGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { describeShotSize } from '../../production/shots/shot-size'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import type { TextLanguage } from '../../text-language'
import { shouldPreserveFinalPrompt } from './final-prompt'
import { cleanPromptText, joinDistinctClauses, joinPresent, promptLanguage, section } from '../prompt-text'
import { composeStructuredShotTimeline, tellScene } from './script-shot-timeline'
import { compositionBesidesShotSize } from '../video/shot-framing'
import { readPresentPlan } from './clip-plan'
import { composeSpreadsheetSourceFacts } from './spreadsheet-facts'
import { plainTextSections, sectionLabels } from '../video/video-prompt-labels'
import { normalizeVideoPromptLayout } from '../video/video-prompt-layout'

/**
 * Partial, so that an empty object can stand for a shot that is told without a script.
 */
type ShotLinks = Partial<ReturnType<typeof findGeneratedScriptShotLinks>>

/** The shot's video prompt as users see it: what somebody wrote, else what the shot's fields tell. */
export function getGeneratedScriptShotVisiblePrompt(shot: GeneratedScriptShot): string {
  // Whether the saved text still counts is decided by shouldPreserveFinalPrompt, not by its mere
  // presence: a stale prompt that was generated gives way to the fields, a stale one by the user
  // stays.
  return shouldPreserveFinalPrompt(shot)
    ? normalizeVideoPromptLayout(shot.finalPrompt)
    : composeVisibleGeneratedScriptShotPromptFromFields(shot)
}

/** The saved prompt of a shot, else what its fields and its script tell. */
export function composeGeneratedScriptShotPrompt(shot: GeneratedScriptShot, script: GeneratedScript): string {
  // The cleaned text only answers whether there is anything to send. What is returned is the
  // stored text itself, with its line breaks and punctuation untouched.
  return cleanPromptText(shot.finalPrompt) ? (shot.finalPrompt ?? '') : composeGeneratedScriptShotPromptFromFields(shot, script)
}

export function composeGeneratedScriptShotPromptFromFields(shot: GeneratedScriptShot, script: GeneratedScript): string {
  return composeVisibleGeneratedScriptShotPromptFromFields(shot, script)
}

/**
 * A brief for a single shot, timed blocks for a unit that plays several. With a script it also tells how the shot joins
 * its neighbours. Empty when the shot shows nothing.
 */
export function composeVisibleGeneratedScriptShotPromptFromFields(shot: GeneratedScriptShot, script?: GeneratedScript): string {
  // Without a script the neighbours are unknown, so both links are undefined and the handoffs drop
  // out. An empty segment list is treated like a missing one and leads to the single-shot brief.
  const links = script ? findGeneratedScriptShotLinks(script, shot.id) : {}
  return shot.timelineSegments?.length ? composeGenerationUnit(shot, links) : composeSingleShot(shot, links)
}

/** How the shot takes over from, or hands over to, a neighbour. */
function formatShotLinkForPrompt(
  link: GeneratedScriptShotLink | undefined,
  language: TextLanguage,
  direction: 'incoming' | 'outgoing',
  compact = false,
): string {
  // An empty string makes the caller's section disappear, so a first or last shot gets no bare
  // handoff label.
  if (!link) return ''
  // Requests meant for a human reviewer are taken out before anything is read, because a generator
  // would take them for part of the scene. The rest pattern leaves the bridge texts in one object,
  // apart from the structured fields.
  const { continuityAnchor, transition, referenceMode, ...texts } = withoutReviewRequests(link)
  const { narrativeBridge, actionBridge, stateBridge, visualBridge, audioBridge } = texts
  // The compact form, used for units with a timeline, leaves out the narrative and audio bridges
  // and keeps what can be seen.
  const bridges = compact
    ? [actionBridge, stateBridge, visualBridge]
    : [narrativeBridge, actionBridge, stateBridge, visualBridge, audioBridge]
  const motif = cleanPromptText(transition.motif)
  const anchor = cleanPromptText(continuityAnchor)
  const words =
    language === 'zh'
      ? { incoming: '入镜连接', outgoing: '出镜连接', transition: '转场', reference: '连续性参考', separator: '；' }
      : {
          incoming: 'Incoming handoff',
          outgoing: 'Outgoing handoff',
          transition: 'Transition',
          reference: 'Continuity reference',
          separator: '; ',
        }
  // The transition and the reference mode are told even when the bridge texts are blank. A motif
  // or anchor is added only if present: match_cut with the motif 门 gives "match_cut (门)", and
  // without it just "match_cut".
  const parts = [
    ...bridges.map(cleanPromptText),
    `${words.transition}: ${transition.type}${motif && ` (${motif})`}`,
    `${words.reference}: ${referenceMode}${anchor && ` — ${anchor}`}`,
  ]
  return `${words[direction]}: ${joinPresent(parts, words.separator)}`
}

/** The plan's three beats. */
function composeStoryboardStateProgression(
  { openingFrame, actionProgression, closingFrame }: DirectorPlan,
  language: TextLanguage,
): string {
  // The labels and the separator must come from the same language, as the three beats end up
  // inside one section of the brief.
  const chinese = language === 'zh'
  return joinPresent(
    [
      section(chinese ? 'T0 开场' : 'T0 opening', openingFrame),
      section(chinese ? 'T1 发展' : 'T1 action', actionProgression),
      section(chinese ? 'T2 收束' : 'T2 closing', closingFrame),
    ],
    chinese ? '；' : '; ',
  )
}

/** What is asked for when a stage's motion preview is all that a video node was given. */
export function directorStagePreviewDefaultPrompt(locale: string): string {
  // Only the exact value "zh" selects the Chinese text; any other locale gets the English one.
  return locale === 'zh'
    ? '将导演台预演中的代理对象替换为已绑定的最终角色、场景和道具，并沿用当前 World 的视觉风格。'
    : 'Replace the Director Stage proxy objects with the bound final characters, scene, and props, using the current World visual style.'
}

function composeGenerationUnit(shot: GeneratedScriptShot, { incoming, outgoing }: ShotLinks): string {
  // No language is passed, so the timeline chooses it from the unit's own words. The labels and
  // handoffs below then follow the finished text and can't differ from it by a choice of their
  // own.
  const timeline = composeStructuredShotTimeline(shot)
  const language = promptLanguage(timeline)
  const labels = sectionLabels(language)
  return joinPresent(
    [
      timeline,
      section(labels.continuityIn, formatShotLinkForPrompt(incoming, language, 'incoming', true)),
      section(labels.continuityOut, formatShotLinkForPrompt(outgoing, language, 'outgoing', true)),
    ],
    '\n',
  )
}

function composeSingleShot(shot: GeneratedScriptShot, { incoming, outgoing }: ShotLinks): string {
  // The description is the one required field. Without it the whole brief is empty, even if the
  // shot has dialogue, sound or a plan.
  const authored = cleanPromptText(shot.visualDescription)
  if (authored === '') return ''
  // Taken from the description alone, so a line of dialogue in another language doesn't switch the
  // labels.
  const language = promptLanguage(authored)
  const labels = sectionLabels(language)
  // Several sections gather the same thought from different fields, so clauses that repeat one
  // another are told once.
  const clauses = (...values: unknown[]) => joinDistinctClauses(values, language)
  // A shot that was never planned tells only what its own fields say.
  const directorPlan = readPresentPlan(shot)
  // The comparison is by identity. If the plan that was read is the stored object, the shot goes
  // on unchanged. Otherwise a copy carries the plan as read and drops the generation contract, so
  // that the resolver doesn't work from a contract beside a plan it no longer matches. The
  // caller's shot isn't modified.
  const told = directorPlan === shot.directorPlan ? shot : { ...shot, directorPlan, generationContract: undefined }
  // Stays undefined for an unplanned shot, and then every plan clause below falls away. Resolving
  // regardless would bring in details that nobody planned.
  const plan = directorPlan && resolveGeneratedScriptShotDirectorPlan(told)
  // The order of this list is the order of the lines in the prompt, and a section without content
  // leaves no line. The plan's opening and closing frames are told twice: as the outer beats of
  // the timing, and beside the handoffs to the neighbours.
  return joinPresent(
    [
      section(labels.primaryShot, joinPresent([authored, composeSpreadsheetSourceFacts(shot.spreadsheetSource, language)], ' ')),
      section(
        labels.storyContext,
        clauses(plan && tellScene({ ...shot, directorPlan: plan }, language), plan?.sceneBeat, plan?.dramaticPurpose),
      ),
      section(labels.continuityIn, clauses(plan?.openingFrame, formatShotLinkForPrompt(incoming, language, 'incoming'))),
      section(labels.visualAction, clauses(plan?.blocking, plan?.actionProgression)),
      section(labels.beatTiming, plan && composeStoryboardStateProgression(plan, language)),
      section(
        labels.shotSize,
        clauses(describeShotSize(cleanPromptText(shot.shotSize), language), compositionBesidesShotSize(plan?.composition, shot.shotSize)),
      ),
      section(labels.camera, clauses(plan?.cameraAngle, shot.cameraMotion)),
      ...plainTextSections(shot, language),
      section(labels.dialogue, shot.dialogueOrNarration),
      section(labels.sound, shot.soundEffect),
      section(labels.physicalInteraction, clauses(plan?.propContinuity, ...(plan?.physicalConstraints ?? []))),
      section(labels.continuityOut, clauses(plan?.closingFrame, formatShotLinkForPrompt(outgoing, language, 'outgoing'))),
    ],
    '\n',
  )
}
