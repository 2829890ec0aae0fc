/*
 * Turns a story's people, places and props into the answers a text model would give, either as one
 * ranked list or as three lists by kind. Both answers start from describeAssets, so they agree on
 * names and looks. Names, forms of address and evidence stay in the story's language, while
 * summaries and descriptions use the language asked for.
 */
import type { WrittenLanguage } from '#schema/text-language'
import { ASSET_WORDING } from './asset-wording'
import type { Story, StoryPerson, StoryThing } from './story-reading'

/** Asked for all that the story calls somebody, models also list words for anybody. */
const FORMS_OF_ADDRESS = {
  zh: { male: { child: '男孩', young: '年轻人', elderly: '老人' }, female: { child: '女孩', young: '姑娘', elderly: '老人家' } },
  ja: {
    male: { child: '男の子', young: '青年', elderly: '老人' },
    female: { child: '女の子', young: '娘', elderly: '老婦人' },
  },
  en: {
    male: { child: 'the boy', young: 'the man', elderly: 'the old man' },
    female: { child: 'the girl', young: 'the woman', elderly: 'the old woman' },
  },
}
/**
 * Added to the name of a changed person's second sheet, which keeps the two names apart.
 */
const SHORT_HAIR = { zh: '·齐耳短发', ja: '・短髪', en: '·short hair' }

/**
 * The limit cuts across the kinds after ranking, so it doesn't promise a number of each.
 */
export function answerAssetExtraction(story: Story, limit: number, described: WrittenLanguage) {
  const { people, places, props } = describeAssets(story, described)
  const kinds = [
    ['character_sheet', people],
    ['scene_ref', places],
    ['prop_ref', props],
  ] as const
  // Priority falls with the position within a kind: 10, 8, 6, 4, then 2 for all the rest. A person
  // with two looks takes up two positions.
  const candidates = kinds.flatMap(([kind, assets]) =>
    assets.map((asset, position) => ({
      kind,
      ...asset,
      storyRole: asset.summary,
      keyElements: [],
      priority: Math.max(2, 10 - 2 * position),
      confidence: 0.9,
    })),
  )
  // The sort is stable, so equals stay in the order people, places, props. With two of each and a
  // limit of 4, the first of each kind and the second person remain.
  return { candidates: candidates.sort((first, second) => second.priority - first.priority).slice(0, limit) }
}

export function answerScriptAssets(story: Story, described: WrittenLanguage) {
  const { people, places, props } = describeAssets(story, described)
  // Only described people carry a gender, so its presence tells them from places and props.
  const inScript = <Asset extends StoryThing>({ evidence, ...asset }: Asset) => ({
    ...asset,
    sourceEvidence: [evidence],
    independentIdentity: 'gender' in asset,
  })
  return {
    characters: people.map(inScript),
    scenes: places.map(inScript),
    props: props.map(inScript),
  }
}

function describeAssets(story: Story, described: WrittenLanguage) {
  const { summary, place, prop } = ASSET_WORDING[described]
  return {
    people: describePeople(story, described),
    places: story.places.map((thing) => describe(thing, summary.place(thing.name), place(thing.name))),
    props: story.props.map((thing) => describe(thing, summary.prop(thing.name), prop(thing.name))),
  }
}

/** Whoever changes has a sheet for each look. */
function describePeople({ people, language }: Story, described: WrittenLanguage) {
  // Collected for the whole cast first, because an address counts as an alias only if nobody else
  // shares it: with two young men in an English story, neither is "the man".
  const addresses = people.map(({ gender, ageGroup }) => FORMS_OF_ADDRESS[language][gender][ageGroup])
  return people.flatMap((person, position) => {
    const address = addresses[position] ?? ''
    const aliases = addresses.filter((other) => other === address).length === 1 ? [address] : []
    const sheet = { ...describePerson(person, position, language, described), aliases }
    if (!person.change) return [sheet]
    const { comma, shortHair } = ASSET_WORDING[described]
    const hair = comma + shortHair
    // The persona ties both sheets to one person: Ada and "Ada·short hair" both have the persona
    // Ada.
    const [name, persona] = [person.name + SHORT_HAIR[language], person.name]
    const looks = { visualDescription: sheet.visualDescription + hair, imagePrompt: sheet.imagePrompt + hair }
    // The second sheet keeps clothing and voice, but takes the change as its evidence and leaves
    // the aliases to the first.
    return [
      { ...sheet, persona },
      { ...sheet, ...looks, name, aliases: [], persona, evidence: person.change },
    ]
  })
}

/**
 * The position in the cast decides the looks, so the same story gives the same people each time.
 * The voice follows the story's language, with Japanese given as "other".
 */
function describePerson(
  { name, evidence, gender, ageGroup }: StoryPerson,
  position: number,
  language: WrittenLanguage,
  described: WrittenLanguage,
) {
  const { stages, faces, builds, clothes, comma, person, summary } = ASSET_WORDING[described]
  // Wraps round each list by itself: position 5 gets face 0, build 1 and clothes 5.
  const [face, build, clothing] = [faces, builds, clothes].map((options) => options[position % options.length])
  // Clothing stays out of this text and joins only the image prompt.
  const visualDescription = [person(stages[gender][ageGroup]), face, build].join(comma)
  return {
    ...describe({ name, evidence }, summary.person(name), visualDescription),
    subjectForm: 'human',
    species: 'human',
    gender,
    voiceDirection: { ageGroup, language: language === 'ja' ? 'other' : language, traits: position === 0 ? ['lead'] : ['calm'] },
    clothing,
    imagePrompt: visualDescription + comma + clothing,
  }
}

function describe({ name, evidence }: StoryThing, summary: string, visualDescription: string) {
  return { name, aliases: [], evidence, summary, visualDescription, imagePrompt: visualDescription }
}
