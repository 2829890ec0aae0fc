/*
 * Answers a storyboard prompt with a complete script, built from the story that the prompt quotes.
 * The labels in the prompt are the contract: they mark the story text, the language, the number of
 * shots and the timing, and most have a default when they are absent. The story is read into
 * beats, the beats are spread over the demanded number of shots, and each shot, link and header
 * field is filled from the beats and a set of fixed wording. Assets join the answer unless the
 * prompt wants the storyboard alone.
 */
import { estimateSpeechSeconds } from '#schema/production/voices/speech-estimate'
import { clamp, cutText } from '#schema/record-reading'
import { roundUpToHalf } from '#schema/scripts/craft/shot-duration-estimates'
import { answerScriptAssets } from './asset-answers'
import { readBetween, readBlocks, readNumberAfter } from './request-reading'
import { readStory, type Story, type StoryBeat } from './story-reading'
import { STORYBOARD_WORDING, type StoryboardWording } from './storyboard-wording'

interface Timing {
  /**
   * When set, each shot lasts exactly this long and no other bound applies.
   */
  fixedSeconds?: number
  /** Where the whole cut has a length to meet. */
  editorialSeconds?: number
  /**
   * Counts only without a fixed length, and then 10 seconds is the ceiling even if this is higher.
   */
  capSeconds: number
}

/**
 * One object shared by all shots and links, so it mustn't be changed in place.
 */
const CUT = { type: 'cut' }

/** One shot for each beat of the story in the prompt, or as many as the prompt demands. */
export function answerScript(prompt: string) {
  const source = readBetween(prompt, 'Referenced source text:\n', '\n\nGeneration requirements:')
  // The line that demands an output language is no part of the story and would otherwise be read
  // as a sentence of it.
  const idea = readBetween(prompt, 'User instruction:\n', '\n\nReferenced source text:').replace(/^Required output language:.*$/mu, '')
  const text = source === '(none)' ? idea : source
  // Each row becomes one line and so one paragraph. From six rows on, the story reader therefore
  // makes its beats row by row.
  const rows = readBlocks(text, 'SOURCE_UNIT').map(({ fields }) => `${fields.visualDescription} ${fields.dialogueOrNarration ?? ''}`)
  const story = readStory(rows.length > 0 ? rows.join('\n') : text)
  const asked = /Required output language: (English|Japanese)/u.exec(prompt)?.[1]
  const language = asked === 'Japanese' ? 'ja' : asked ? 'en' : 'zh'
  const words = STORYBOARD_WORDING[language]
  // A storyboard that is written without the assets calls some things otherwise than they do.
  const isAlone = prompt.includes('- STORYBOARD-ONLY:')
  // The first place keeps its name in either case, and so does a place that isn't in the list.
  const callPlace = (place: string) => {
    const number = story.places.findIndex(({ name }) => name === place)
    return isAlone && number > 0 ? words.otherPlaceNames[number % 2]!(place, story.people[0]?.name ?? '') : place
  }
  const callPerson = (name: string, changed: readonly string[]) =>
    changed.includes(name) ? name + (isAlone ? words.changedForm : words.sheetForm) : name
  // Renames before the shots are written, so that scene changes are told by the same names that
  // the shots show.
  const told = story.beats.map((beat) => ({ ...beat, place: callPlace(beat.place) }))
  const beats = spread(told, readNumberAfter(prompt, /^Shot count: .*\(recommended /mu) ?? told.length)
  // The runtime is shared out evenly, to a tenth of a second: 60 seconds over 8 shots give 7.5
  // each, over 7 shots 8.6.
  const runtime = readNumberAfter(prompt, /^Total runtime: target /mu)
  const timing = {
    fixedSeconds: readNumberAfter(prompt, /\(durationSeconds\): exactly /u),
    editorialSeconds: runtime && Math.round((runtime / beats.length) * 10) / 10,
    capSeconds: readNumberAfter(prompt, /\(durationSeconds\): 4-/u) ?? 15,
  }
  let sceneNo = 0
  const shots = beats.map((beat, position) => {
    // Compares with the shot before only, so a return to an earlier place opens a new scene:
    // places A, A, B, A get the numbers 1, 1, 2, 3. The first shot has none before it and opens
    // scene 1.
    const opensScene = beat.place !== beats[position - 1]?.place
    if (opensScene) sceneNo += 1
    return { index: position + 1, sceneNo, ...writeShot(beat, opensScene, timing, words, callPerson) }
  })
  // Adds up the editorial lengths, not the generated ones, which may be longer.
  const seconds = Math.round(shots.reduce((sum, shot) => sum + shot.editorialDurationSeconds, 0))
  return {
    ...writeHeader(story, `${seconds}${words.unit}`, words),
    ...(!isAlone && answerScriptAssets(story, language)),
    shots,
    shotLinks: shots.slice(1).map((shot) => writeLink(shot, words)),
  }
}

/** That many, evenly from the first to the last. */
function spread(beats: readonly StoryBeat[], count: number): StoryBeat[] {
  // Five beats for three shots give beats 0, 2 and 4; three beats for five shots give 0, 1, 1, 2,
  // 2. The lower bound of 1 avoids a division by zero for a single shot, which gets the first
  // beat. Without beats there are no shots, whatever the count.
  return Array.from({ length: count }).flatMap(
    (_, position) => beats[Math.round((position * (beats.length - 1)) / Math.max(1, count - 1))] ?? [],
  )
}

/**
 * Takes the story's own beats, not the spread ones, so the summary keeps its first and last beat
 * whatever the number of shots.
 */
function writeHeader({ people, places, props, beats }: Story, durationSuggestion: string, words: StoryboardWording) {
  const [cast = '', setting = '', things = ''] = [people, places, props].map((assets) => assets.map(({ name }) => name).join(words.list))
  const [opening, ending] = [beats[0]?.evidence ?? '', beats.at(-1)?.evidence ?? '']
  const summary = `${opening} ${ending}`
  return {
    title: `${people[0]?.name} · ${places[0]?.name}`,
    genre: words.genre,
    durationSuggestion,
    tone: words.tone,
    summary,
    storyContext: { setting, visualStyle: words.style, narrativeConstraints: [words.carries] },
    directorBible: {
      storyPremise: opening,
      theme: words.genre,
      narrativeArc: summary,
      emotionalArc: words.tone,
      pacingPlan: durationSuggestion,
      visualStyle: words.style,
      identityLock: cast,
      sceneLock: setting,
      propLock: things || words.noProp,
      audioStrategy: words.ambience(setting),
      globalPhysicalRules: [words.physics],
      viewerComprehensionTest: { whoWantsWhat: cast, whatBlocksIt: opening, whatChanges: ending, silentRead: summary },
    },
  }
}

function writeShot(
  { evidence, action, line, place, people, changed, props }: StoryBeat,
  opensScene: boolean,
  timing: Timing,
  words: StoryboardWording,
  callPerson: (name: string, changed: readonly string[]) => string,
) {
  // A beat without an action has a spoken line, so its speaker is shown speaking. Clauses after
  // the sixth are dropped.
  const clauses = (action || words.speaks(line?.speaker ?? '')).split(words.clauseEnd).slice(0, 6)
  const visualDescription = clauses.join(words.comma)
  const dialogueOrNarration = line ? words.line(line.speaker, line.words) : ''
  // The share of the runtime comes first. Without one, the longer of action and speech decides;
  // four clauses ask for at least 3.5 seconds.
  const needed =
    timing.editorialSeconds ?? Math.max(1.5 + clauses.length / 2, roundUpToHalf(estimateSpeechSeconds(dialogueOrNarration) + 0.5))
  // Leaves a second to spare within 4 to 10 seconds: a need of 3.5 gives 5, a need of 12 gives 10.
  // The editorial length below is then cut to fit.
  const durationSeconds = timing.fixedSeconds ?? clamp(Math.ceil(needed + 1), 4, Math.min(timing.capSeconds, 10))
  const state = words.state(people.join(words.list), place)
  const held = props.join(words.list) || words.noProp
  // People who look different by now are called by their changed form here, while the state above
  // keeps their plain names.
  const requiredAssetNames = [...people.map((name) => callPerson(name, changed)), place, ...props]
  // The first and last second hold still and the action fills the rest: 4 seconds split into 0-1,
  // 1-3 and 3-4.
  const phases = [
    [0, 1, state],
    [1, durationSeconds - 1, cutText(visualDescription, 400)],
    [durationSeconds - 1, durationSeconds, words.hold],
  ]
  return {
    durationSeconds,
    editorialDurationSeconds: Math.min(needed, durationSeconds),
    acceptanceCriteria: words.shows(clauses[0] ?? ''),
    visualDescription,
    shotSize: words.sizes[opensScene ? 'wide' : line ? 'close' : 'medium'],
    lightingMood: words.light,
    dialogueOrNarration,
    speechMode: line ? 'dialogue' : 'none',
    soundEffect: words.ambience(place),
    cameraMotion: opensScene ? words.push : words.locked,
    emotionChange: words.calm,
    sourceEvidence: [evidence],
    directorPlan: {
      sceneLocation: words.location(place),
      sceneBeat: visualDescription,
      dramaticPurpose: words.purpose(people[0] ?? '', place),
      infoPayload: clauses[0],
      cameraAngle: words.angle,
      ...Object.fromEntries(
        ['composition', 'blocking', 'openingFrame', 'firstFrameState', 'closingFrame', 'lastFrameState'].map((key) => [key, state]),
      ),
      actionProgression: phases.map(([start, end, phase]) => `[${start}-${end}${words.unit}] ${phase}`).join('\n'),
      propContinuity: held,
      propState: { initial: held, change: words.unchanged, final: held, forbidden: '' },
      physicalConstraints: [words.physics],
      referenceStrategy: requiredAssetNames.join(words.list),
      generationMode: 'multi_reference',
      transitionIntent: words.hold,
    },
    requiredAssetNames,
    generationContract: {
      audio: { speech: Boolean(line), ambience: true, foley: true, music: 'global_post' },
      continuity: { incomingState: state, outgoingState: state },
      transition: { incoming: CUT, outgoing: CUT },
      dependency: 'independent',
    },
    finalPrompt: '',
    finalPromptStatus: 'pending',
    referencedAssetIds: [],
  }
}

/**
 * Takes the later shot of a pair. Shots are numbered from 1 without gaps, so the one before is its
 * index less one: shot 2 gives the link from 1 to 2.
 */
function writeLink(to: { index: number; visualDescription: string; soundEffect: string; shotSize: string }, words: StoryboardWording) {
  return {
    fromShotIndex: to.index - 1,
    toShotIndex: to.index,
    narrativeBridge: to.visualDescription,
    actionBridge: words.hold,
    stateBridge: words.carries,
    visualBridge: to.shotSize,
    audioBridge: to.soundEffect,
    transition: CUT,
    referenceMode: 'editorial_only',
    continuityAnchor: '',
  }
}
