/*
 * Builds the director bible of a generated script from two sources: what a model wrote, and the
 * script itself where the model left a field open. Normalizing reads an untyped answer under both
 * spellings of its keys, cuts it to length and hands it to the resolving function, which fills the
 * gaps. The cuts come before the filling, so texts taken from the script keep their full length.
 */
import { cutText, readPresent, readString, toList, toSnakeCase, toText, toTexts } from '../record-reading'
import { readTextLanguage, type TextLanguage } from '../text-language'

/** What keeps a script of many shots coherent. */
export interface DirectorBible {
  storyPremise: string
  theme: string
  narrativeArc: string
  emotionalArc: string
  pacingPlan: string
  visualStyle: string
  /**
   * Without a text of its own, this lists the characters with their descriptions; the next two do
   * so for scenes and props.
   */
  identityLock: string
  sceneLock: string
  propLock: string
  /**
   * Has no counterpart in the script: if the bible lacks it, it stays empty. The same holds for
   * the rules and the answers below.
   */
  audioStrategy: string
  globalPhysicalRules: string[]
  viewerComprehensionTest: ViewerComprehensionTest
}

/** What a viewer must have understood at the end. */
export interface ViewerComprehensionTest {
  whoWantsWhat: string
  whatBlocksIt: string
  whatChanges: string
  silentRead: string
}

export interface DescribedScriptAsset {
  name: string
  visualDescription?: string
  summary?: string
}

/** The fields of a generated script that its director bible is made from. */
export interface BibleSourceScript {
  title: string
  summary: string
  genre?: string
  durationSuggestion?: string
  tone?: string
  characters: readonly DescribedScriptAsset[]
  scenes: readonly DescribedScriptAsset[]
  props: readonly DescribedScriptAsset[]
  directorBible?: Partial<DirectorBible>
}

/**
 * Longest texts accepted from a model, in the units of `cutText`. The keys have to be fields of
 * `DirectorBible` too, because `readText` uses one key for the answer, the fallback and the limit.
 */
const TEXT_LENGTHS = {
  storyPremise: 1200,
  theme: 480,
  narrativeArc: 1200,
  emotionalArc: 900,
  pacingPlan: 900,
  visualStyle: 1200,
  identityLock: 1600,
  sceneLock: 1600,
  propLock: 1600,
  audioStrategy: 900,
}
const COMPREHENSION_LENGTH = 600
/**
 * Applies before repeated rules are joined, so fewer may be left in the end.
 */
const PHYSICAL_RULE_COUNT = 16
const PHYSICAL_RULE_LENGTH = 480

/** The script's bible; what it leaves open is told by the rest of the script. */
export function resolveGeneratedScriptDirectorBible(script: BibleSourceScript): DirectorBible {
  const bible = script.directorBible
  // Decides only the separator between described assets; the descriptions are not translated.
  const language = readTextLanguage(`${toText(script.title)}${toText(script.summary)}`)
  // `||` rather than `??`, so that an empty text gives way to the script's as a missing one does.
  return {
    storyPremise: toText(bible?.storyPremise) || toText(script.summary),
    theme: toText(bible?.theme) || toText(script.genre),
    narrativeArc: toText(bible?.narrativeArc) || toText(script.summary),
    emotionalArc: toText(bible?.emotionalArc) || toText(script.tone),
    pacingPlan: toText(bible?.pacingPlan) || toText(script.durationSuggestion),
    visualStyle: toText(bible?.visualStyle) || toText(script.tone),
    identityLock: toText(bible?.identityLock) || describeAssets(script.characters, language),
    sceneLock: toText(bible?.sceneLock) || describeAssets(script.scenes, language),
    propLock: toText(bible?.propLock) || describeAssets(script.props, language),
    audioStrategy: toText(bible?.audioStrategy),
    globalPhysicalRules: toTexts(bible?.globalPhysicalRules),
    viewerComprehensionTest: {
      whoWantsWhat: toText(bible?.viewerComprehensionTest?.whoWantsWhat),
      whatBlocksIt: toText(bible?.viewerComprehensionTest?.whatBlocksIt),
      whatChanges: toText(bible?.viewerComprehensionTest?.whatChanges),
      silentRead: toText(bible?.viewerComprehensionTest?.silentRead),
    },
  }
}

/** The bible in a model's answer, cut to length and completed from the script that came with it. */
export function normalizeGeneratedScriptDirectorBible(value: unknown, script: BibleSourceScript): DirectorBible {
  // The bible as the script alone would tell it. It serves for comparison in `readText`; the
  // result is resolved anew below.
  const fallback = resolveGeneratedScriptDirectorBible({ ...script, directorBible: undefined })
  const readText = (key: keyof typeof TEXT_LENGTHS) => {
    const text = readString(value, key, toSnakeCase(key)) ?? ''
    // The script's own texts stay whole, also when the bible has already taken them over.
    return text === fallback[key] ? text : cutText(text, TEXT_LENGTHS[key])
  }
  // The first spelling that is present counts, whatever its type. With 'x' under the first and
  // ['y'] under the second, the rules come out empty, because 'x' is no list.
  const test = readPresent(value, 'viewerComprehensionTest', 'viewer_comprehension_test')
  const readAnswer = (key: keyof ViewerComprehensionTest) => cutText(readString(test, key, toSnakeCase(key)) ?? '', COMPREHENSION_LENGTH)
  // Empty rules go before the count is applied, so they take no place from real ones.
  const rules = toList(readPresent(value, 'globalPhysicalRules', 'global_physical_rules'))
    .map(toText)
    .filter(Boolean)
  // Fields that came out empty are filled from the script here, after the cutting: a summary of
  // 5000 characters becomes a premise of 5000, though a model's premise ends at 1200.
  return resolveGeneratedScriptDirectorBible({
    ...script,
    directorBible: {
      storyPremise: readText('storyPremise'),
      theme: readText('theme'),
      narrativeArc: readText('narrativeArc'),
      emotionalArc: readText('emotionalArc'),
      pacingPlan: readText('pacingPlan'),
      visualStyle: readText('visualStyle'),
      identityLock: readText('identityLock'),
      sceneLock: readText('sceneLock'),
      propLock: readText('propLock'),
      audioStrategy: readText('audioStrategy'),
      globalPhysicalRules: rules.slice(0, PHYSICAL_RULE_COUNT).map((rule) => cutText(rule, PHYSICAL_RULE_LENGTH)),
      viewerComprehensionTest: {
        whoWantsWhat: readAnswer('whoWantsWhat'),
        whatBlocksIt: readAnswer('whatBlocksIt'),
        whatChanges: readAnswer('whatChanges'),
        silentRead: readAnswer('silentRead'),
      },
    },
  })
}

/**
 * Gives 'Lin: black hair; Bo: a sailor' for two assets and an empty text for none. An asset
 * without any description keeps its name and colon.
 */
export function describeAssets(assets: readonly DescribedScriptAsset[], language: TextLanguage): string {
  return assets
    .map((asset) => `${toText(asset.name)}: ${toText(asset.visualDescription) || toText(asset.summary)}`)
    .join(language === 'zh' ? '；' : '; ')
    .trim()
}
