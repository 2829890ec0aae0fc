/**
 * Defines what a user can choose to steer the assistant: guide modules to focus on, and a director
 * style with its intensity. The table of definitions is the source for the modules, as both their
 * type and their runtime list are derived from its keys. Styles and intensities work the other way
 * round, with a constant list from which the type is taken. The schema in assistant-schemas.ts
 * checks input against these same lists, so a new entry here is accepted there too.
 */
export type AssistantSkillCategory = 'story' | 'direction' | 'production' | 'review'

/**
 * The folder is passed apart from the module's key because the two can differ: "whole-film" has
 * its document at modules/episode-planning/SKILL.md.
 */
const skill = (category: AssistantSkillCategory, folder: string, summary: string) => ({
  category,
  document: `modules/${folder}/SKILL.md`,
  summary,
})

/** The modules of the production guide that a user can put in focus. The summaries are for the model. */
export const ASSISTANT_SKILL_DEFINITIONS = {
  'world-development': skill('story', 'world-development', 'Develop canonical characters, settings and props.'),
  'whole-film': skill('story', 'episode-planning', 'Plan the episode, story beats and shot sequence.'),
  'shot-intent': skill('story', 'shot-intent', 'Give each shot a narrative purpose and emotional intent.'),
  cinematography: skill('direction', 'cinematography', 'Plan framing, camera movement and lighting.'),
  'performance-motion': skill('direction', 'performance-motion', 'Direct acting, action chains and motion.'),
  'continuity-design': skill('direction', 'continuity-design', 'Plan continuity and transitions between shots.'),
  'reference-direction': skill('direction', 'reference-direction', 'Assign character, scene and prop references without mixing authority.'),
  'sound-dialogue': skill('production', 'sound-dialogue', 'Plan dialogue, voice, sound and music.'),
  'visual-workflows': skill('production', 'visual-workflows', 'Plan portraits, expression sheets, multiviews and visual recipes.'),
  'prompt-compiler': skill('production', 'prompt-compiler', 'Compile shot intent and references into a video prompt.'),
  'generation-routing': skill('production', 'generation-routing', 'Plan generation using supported models and reference requirements.'),
  'prompt-quality': skill('review', 'prompt-quality', 'Resolve prompt ambiguity, contradictions and generic wording.'),
  'take-review': skill('review', 'take-review', 'Review identity, action, timing and shot quality.'),
  'repair-shot': skill('review', 'repair-shot', 'Diagnose weak shots and propose targeted repairs.'),
  'delivery-qc': skill('review', 'delivery-qc', 'Check sequence continuity, sound and delivery readiness.'),
  localization: skill('review', 'localization', 'Adapt dialogue and prompts while preserving intent and timing.'),
  'safety-rights': skill('review', 'safety-rights', 'Review likeness, voice, rights and sensitive content.'),
}

export type AssistantSkillModule = keyof typeof ASSISTANT_SKILL_DEFINITIONS
/**
 * Object.keys is typed as string[], hence the cast. The keys come in the order in which they are
 * written above, and normalizeAssistantSkills puts selected modules in that order, so moving a
 * definition changes normalized selections.
 */
export const ASSISTANT_SKILL_MODULES = Object.keys(ASSISTANT_SKILL_DEFINITIONS) as AssistantSkillModule[]

/**
 * "as const" keeps the literal strings, without which the type below would widen to string and
 * z.enum could not infer the styles.
 */
export const ASSISTANT_DIRECTOR_STYLES = [
  'monumental-suspense',
  'urban-subjective-memory',
  'deadpan-absurdist-comedy',
  'restrained-crime-realism',
  'intimate-humanist-observation',
] as const
export type AssistantDirectorStyle = (typeof ASSISTANT_DIRECTOR_STYLES)[number]

export const ASSISTANT_STYLE_INTENSITIES = ['restrained', 'balanced', 'expressive'] as const
export type AssistantStyleIntensity = (typeof ASSISTANT_STYLE_INTENSITIES)[number]

export interface AssistantSkillSelection {
  modules: AssistantSkillModule[]
  /**
   * When absent, normalizing sets the intensity to "balanced", whatever was chosen.
   */
  style?: AssistantDirectorStyle
  intensity: AssistantStyleIntensity
}

/**
 * One shared, mutable object. normalizeAssistantSkills falls back on it but returns a new
 * selection with its own list, so changing that result leaves the default as it is.
 */
export const DEFAULT_ASSISTANT_SKILLS: AssistantSkillSelection = { modules: [], intensity: 'balanced' }

/** The guide that a conversation began with, and which of its documents the model has been shown. */
export interface AssistantSkillSnapshot {
  version: string
  digest: string
  documents: string[]
}

export interface AssistantSkillCatalog {
  id: string
  version: string
  digest: string
  modules: AssistantSkillModule[]
  styles: AssistantDirectorStyle[]
}
