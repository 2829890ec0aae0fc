import type { TextLanguage } from '../../text-language'
import { formatVideoPromptTimelineRange, type VideoPromptTimelineRange } from '../timeline/timed-video-prompt'
import { tellOtherClothes } from '../video/video-reference-bindings'

/** What a language model is told when it rewrites the prompt of one clip. */
export const VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT = `Act as TovanStudio's senior film director and its video prompt editor.
Rewrite a single existing video-node prompt into one production-ready finalPrompt. Do not return scripts, analyses, alternatives, Markdown, or any provider API parameters.
Take currentUserPrompt, where there is one, as the working creative draft: its explicit choices of action, framing, performance, and dialogue survive the rewrite, while assembled boilerplate that repeats itself need not. currentShot is the authority over the source event and over the exact dialogue.
The director plan and generation contract of the current unit, and the incoming and outgoing shot links, are structured evidence, never prose to be written out. Let them fill gaps in action, performance, camera, exceptional physics, and the two boundary changes; then compress everything into a single coherent instruction. What the directorPlan of a unit of several cuts says beyond the plans of its cuts, somebody has written since for the clip as a whole: follow it in every cut that it fits. The user may have rewritten a visualDescription or a line of dialogue since they and the story's narrativeConstraints were written: where these tell of another action or place, or of other clothes or words, or have somebody only heard whom it shows, they are out of date and the visualDescription and the dialogue count.
The incoming link governs only the handoff at the opening. The outgoing link governs only the stable closing pose or the edit cue that is handed on to the next unit. Work what they call for into the visible action; never paste their bridges, reference duty, and transition into the prompt as a complete ledger.
Use the outline, the current unit, the neighboring shots, and references only to restore missing production detail and hold continuity. Never move plot or dialogue that belongs to another shot into this one.
Prefer visible action, performance beats, and camera language. Execute every mandatory bracketed time range that you are given, even for a simple shot with a single state; keep simple phases short rather than replacing them with free-form prose.
Keep all quoted dialogue word for word. Never add a character, event, prop, location, injury, mechanism, or outcome that is absent from the supplied context.
Return valid JSON with exactly one string field named prompt.

HOW TO WRITE FOR A VIDEO MODEL
- Layout: the prompt begins with its first time range, and each range opens a line of its own. With editorial_cuts, the first range is followed by 开场 or Opening, because the film's edit joins the clips, and each later one by its transition; then comes one line for each label of requiredFieldsPerCut, in that order and with exactly those labels. With single_camera_pacing, each range holds one phase of the same continuous take, without cuts or field labels.
- A range inside a field counts from the start of its cut and is written in parentheses with an en dash, such as (0–1s), and never at the start of a line.
- Write what the lens sees: who does what, with which part of the body, toward what, and what it visibly causes. Replace feelings and intentions with a look, a breath, a grip, a shift of weight. Give a short phase one action.
- Each cut has one camera setup and at most one camera move, with a start, a path and speed, an end, and a focus, separated by semicolons. A camera that does not move is locked; say so in all four parts.
- Keep screen direction, eyelines, positions, hands, and held props consistent from phase to phase. Whatever moves has a cause, a weight, and a support.
- Speech names its speaker, adds the delivery in parentheses, and quotes the words. A cut without speech says so: 无对白、无旁白。 or No dialogue or narration. Whoever has no line there doesn't speak, whatever a plan says. Sound effects hold only what nobody says.
- Light comes from a source that the scene has, with a direction and a quality. Keep it unless the source changes it. Where the visualDescription tells a time of day that neither sceneLocation nor litFor has, or the cut has isLitAnew, somebody has chosen that time or light since: the whole cut is shown then. That time of day also holds for later cuts with the same sceneLocation, unless they have isLitAnew or their visualDescription tells another. Where the cut has litFor, its texts were written for that place and time, and sceneLocation has replaced it since: what no longer fits, such as light, sounds, or surroundings, is told as it is where and when the cut plays now. If only the place has changed, light of another time of day was chosen and stays, and the whole cut is shown then.
- Video models lose details in a long prompt: give each field few, plain words, and say nothing twice.
- Everybody and everything in finalPromptMentionRefs is sent with a picture. The frame of each cut names those that it shows, as @ and the label exactly as listed, and tells where they are. The label takes the place of a thing's own name only: any other word, for a part of the thing, for several, or for what is left of it, stays with the label beside it, as in "the lid (@teapot)". A person who changes has one label for each look: use the one that this cut's requiredAssetNames mean.
- Of the looks of what has a picture, tell only what is different in this clip. Passing marks, such as mud, wet clothes, or a bandage, are in no picture: where the firstFrameState of a cut lists one, its frame tells it.
- The picture of a character shows the clothing that characters lists. Where the visualDescription of a cut gives somebody other clothes, its frame tells them in a sentence of their own in this form, which keeps those of the picture out: “${tellOtherClothes.en('@Nora', 'a yellow raincoat')}” or “${tellOtherClothes.zh('@林雁', '天蓝色呢子大衣')}” The frames of later cuts with the same sceneLocation repeat it, unless they tell other clothes. Never write it of clothes that are listed, or that no visualDescription tells.
- Keep every @ mention exactly as written. The visual style, the aspect ratio, and the reference bindings are sent separately: write no style section, no quality slogans such as 8K or masterpiece, and no list of things to avoid.`

const TASK = 'Optimize the current video prompt by using the production context below.'
const EVIDENCE =
  "Keep explicit creative choices in currentUserPrompt; compress assembled boilerplate. currentShot decides the plot and exact dialogue. The incoming and outgoing links give only what changes at the unit's two boundaries; previousShot and nextShot serve only as evidence of them."
const OUTPUT = 'Write one concise, continuous, shootable prompt, adapted to the kind of shot, in the output language.'
const REPAIR =
  "REPAIR CONTRACT: draftIssuesToRepair lists known faults of the assembled draft, not creative choices to keep. For any camera issue, write all four movement subfields, anchored in real camera positions; End must name a camera position or framing, not a mere focus target. For one-camera-setup-per-cut, stage both source actions within the declared frame with no further cut. For speech-not-sfx, move every description of spoken delivery (whispers, shouts) from the sound effects to the existing speech line, leaving only non-verbal, source-grounded ambience and foley. The unit's own soundEffect may carry that misclassification from older data: never copy it verbatim. Leave quoted dialogue and speakers untouched. Do all repairs in this one answer and check them silently before returning."
const SOURCE_CHECK =
  "FINAL SOURCE CHECK: Keep every segment's authored camera movement: its lens, distance or angle of movement, locked camera, focus target or focus change, and hold time. Filling in missing subfields is no license to redesign the move. The values of cameraMeasuresPerCut are numeric camera constraints: each must reappear with its meaning (mm = lens, m = travel distance, deg = angle, s = hold) in the framing, camera position, or camera movement field of its own cut; never drop one for brevity or gather them in a global footer. Device lights, flicker, thunder, alarms, additional gestures, and stronger emotion are new events, not decoration; add them only where that cut gives evidence for them or the user edited them in. A powered device may be heard while staying visually still, and stable lighting stays stable. Before returning, compare every frame, sound effect, and lighting line with its source, and with where and when its cut plays."
const ANSWER = 'Return JSON only: {"prompt":"..."}'
const TECHNICAL_WORDING =
  'A camera that moves slightly closer does not make macro photography: add 微距 or macro to a medium or wide framing only when the source calls for macro optics. A push-in or an arc keeps the authored lens and focus behavior. Do not append anything, such as a blackout or a new ending, after the authored final frame.'
const LOCKED_FOCUS =
  'LOCKED FOCUS: lockedFocusPerCut is a hard camera constraint. Repeat its target in the Focus subfield and keep it sharp throughout the whole cut. A character who turns the head or looks at something else changes only the eyeline or the action and never justifies pulling focus to that thing. Never turn a focus lock of the source into a focus transition, not even at the end of the cut.'

/** In front of the questions that a language model is asked of some cuts. */
export const ANSWER_LINES =
  'Each question below is about some of the cuts. For each of these, its answer stands in the prompt, in a line of its own behind everything else that the cut tells. That line begins with the English words in capitals that the question gives, whatever the output language, and is taken out of the prompt.'

export const REWRITTEN_PICTURES =
  'REWRITTEN PICTURES: somebody has rewritten the visualDescription of each cut in rewrittenPicturesPerCut, and it no longer names those in noLongerNamed. First decide for each of them, by the present visualDescription alone, whether that cut still shows them. It does when it goes on about them in other words: a pronoun, what they are, a part of them, or what somebody does where the sentence leaves out who, as Chinese and Japanese do. "He does not turn round", “没有回头” and 「振り返らない」 all show the person who was there. Where it could mean any of several, all of them are still there. Somebody whom the present words name in another look that has a label of its own (“Mara in the yellow coat” where “Mara” stood) is shown in that look alone, so the former label is no longer shown. It does not when it shows something else instead, such as a view, an object, an empty room, or only other people. A thing of which formerDescription, the words before, told nothing either is gone only with whoever had it. A cut with isUnchanged has kept its words, and only another one has lost those: it still shows them where its own directorPlan does. Whoever is still there is mentioned in the frame with @ and the label, never by a pronoun alone. Whoever is not is left out of every field of that cut, and so is what they held, wore, or did; only their lines stay, word for word, off-screen or as narration. The line of that cut says whom you have left out: NOT SHOWN: and their labels from noLongerNamed, separated by semicolons, or nobody. For this, requiredAssetNames, finalPromptMentionRefs, plans, acceptanceCriteria, performance, camera targets, continuity, contract, links, and neighboring shots do not count: they were written for the former picture.'

/** What the model answers of a cut that plays in no place of the storyboard. */
export const PLAYS_ELSEWHERE = 'elsewhere'

export const OPEN_PLACES = `OPEN PLACES: somebody has rewritten the visualDescription or the sceneLocation of each cut in openPlacesPerCut, and it may play in another place now. The first label of its places is where the cut was planned. First decide where the cut plays, that is, where those are whom or what it shows: by the present visualDescription, and where that leaves it open, by the sceneLocation beside it. Most name no other place, or only what the planned one can have, such as a window, a corner, or a path: they play where they were planned. Being named is not enough for another place. “Nora sleeps in the kitchen”, “林夏在厨房睡着了” and 「台所で千夏が眠る」 play in the kitchen. Whoever looks at a place, points to it, thinks or speaks of it, comes from it, or is on the way to it is somewhere else: “Nora looks up at the lighthouse”, “林夏望着灯塔” and 「千夏が灯台を見上げる」 play where they were planned. The outside of a building, its inside, and each of its rooms are different places, and the summaries of the scenes in story tell which of them a label is: with “Inside the barn, Nora counts her money” or the sceneLocation “Interior, barn” a cut plays in its inside, not in the place that shows the barn from outside. Where it could be either, it is where the cut was planned. Only a cut that goes on from one place into another plays in both. A cut that can play in none of its places plays ${PLAYS_ELSEWHERE}, as “Nora sleeps in the kitchen” does where its only place is a pier. Then write every field of that cut for the place where it plays, and mention that with @ and its label, if it has one, also where finalPromptMentionRefs lacks it. Another of its places is not mentioned with @, and is only told of where the visualDescription still does. The line of that cut says where it plays: PLAYS IN: and the label, or both with a semicolon between them, or the word ${PLAYS_ELSEWHERE}. For this, requiredAssetNames, finalPromptMentionRefs, references, plans, acceptanceCriteria, performance, continuity, contract, links, and neighboring shots do not count: they were written for the former picture.`

/** The lines in front of the production context. */
export function listOptimizationInstructions(
  ranges: readonly VideoPromptTimelineRange[],
  hasCuts: boolean,
  language: TextLanguage,
): string[] {
  const sequence = ranges.map((range) => formatVideoPromptTimelineRange(range, language)).join(' -> ')
  return [
    TASK,
    EVIDENCE,
    OUTPUT,
    hasCuts && REPAIR,
    ranges.length > 1 &&
      `The mandatory output timeline range sequence is ${sequence}. Use each range once and only once in this order; every bracketed range must open its own line.`,
    hasCuts && SOURCE_CHECK,
    ANSWER,
    TECHNICAL_WORDING,
    hasCuts && LOCKED_FOCUS,
  ].filter((line) => line !== false)
}
