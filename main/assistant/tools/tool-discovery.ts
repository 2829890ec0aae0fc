import { fingerprint } from '../../db'
import type { ToolDefinition } from '../engine-contract'
import { CONVERSATION_TOOLS } from './tool-kinds'

export const STUDIO_TOOL_GROUPS = ['context', 'story', 'assets', 'generation', 'review', 'delivery'] as const
export type StudioToolGroup = (typeof STUDIO_TOOL_GROUPS)[number]

/** Offered at every step, and paid for at every step: only what the instructions ask for before any production. */
const foundation: ReadonlySet<string> = new Set([...CONVERSATION_TOOLS, 'read_production_guide', 'get_generation_capabilities'])
/**
 * In characters. To find a tool again costs a whole step, and to describe it costs something at every step. So small ones stay for a
 * later request, and large ones leave.
 */
const ROOM_FOR_UNUSED = 1500

const GROUP_PATTERNS: [StudioToolGroup, RegExp][] = [
  ['delivery', /composition|compose_video|export_/],
  ['review', /review|frame|media_version|director_stage/],
  ['generation', /generation|generate_image|generate_video|image_edit|optimize_video/],
  ['assets', /world|character|scene|prop|asset/],
  ['story', /script|episode|shot|skill/],
]

function toolGroup(name: string): StudioToolGroup {
  return GROUP_PATTERNS.find(([, pattern]) => pattern.test(name))?.[0] ?? 'context'
}

/** What making a film takes, as the guide tells it. */
const FILM_MAKING = [
  ...['create_world', 'set_project_active_world', 'create_character', 'create_scene', 'create_prop'],
  ...['upsert_episode', 'replace_episode_shots', 'sync_episode_to_canvas'],
  ...['submit_image_generation', 'submit_image_generation_batch', 'submit_video_generation_batch', 'export_composition'],
]
/** What most changes of a film take, and going back to what was there before. */
const FILM_CHANGING = [
  ...['update_shot', 'create_shot', 'submit_video_generation', 'submit_video_generation_batch'],
  ...['update_character', 'submit_image_generation', 'submit_image_generation_batch', 'activate_world_asset_image_version'],
  ...['list_canvas_media_versions', 'activate_canvas_media_version', 'export_composition'],
  // Of a longer film the request tells only a part.
  ...['get_episode', 'get_shot', 'get_world'],
]

/** What a conversation is about decides what it needs. */
interface Subject {
  hasFilm: () => boolean
  /** Whether it has been sent documents or mentions. */
  hasInputs: () => boolean
}

/** The words of a document that look like the names of tools. */
export function guideToolNames(text: string): string[] {
  return text.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? []
}

/** Which of a conversation's tools the model is shown. It grants nothing: every one of them can be called. */
export class StudioToolDiscovery {
  readonly version: string
  readonly #definitions: readonly ToolDefinition[]
  /** With the step at which each was last loaded or called. */
  readonly #loaded = new Map<string, number>()
  /** That the model is at. */
  step = 0
  readonly #subject: Subject

  constructor(definitions: readonly ToolDefinition[], subject: Subject) {
    this.#definitions = definitions
    this.#subject = subject
    this.version = fingerprint(definitions.map(({ name, inputSchema }) => [name, inputSchema]))
  }

  discover(groups: readonly StudioToolGroup[] = [], query = '', names: readonly string[] = []) {
    const asked = [...names, ...guideToolNames(query)]
    const exact = this.#definitions.filter(({ name }) => asked.includes(name))
    const matches = exact.length > 0 ? exact : this.#search(query.trim())
    const tools = this.#definitions.filter((tool) => groups.includes(toolGroup(tool.name)) || matches.includes(tool))
    this.activate(tools.map(({ name }) => name))
    const unknown = names.filter((name) => !tools.some((tool) => tool.name === name))
    return {
      tools: tools.map(({ name }) => name),
      // Whoever has missed reads here what there is, and needs no further search.
      ...((unknown.length > 0 || tools.length === 0) && { unknown, groups: this.#index() }),
      instructions:
        tools.length > 0
          ? 'These tools are described from the next model step on. Discovery does not grant permissions.'
          : `${query || names.length > 0 ? 'No tool matches. ' : ''}Load those that you need by their names, all in one call.`,
    }
  }

  /**
   * A request begins with what its project plainly calls for, since asking for it would cost a step. Where there is little room, these
   * are the first to go.
   */
  beginRequest(previousStart: number): void {
    const [needed, done] = this.#subject.hasFilm() ? [FILM_CHANGING, FILM_MAKING] : [FILM_MAKING, []]
    for (const name of done) if (!needed.includes(name)) this.#loaded.delete(name)
    this.#dropLongUnused(previousStart)
    for (const name of needed) if (!this.#loaded.has(name)) this.#loaded.set(name, 0)
  }

  /** Also what is only called stays described from then on. */
  activate(names: Iterable<string>): void {
    for (const name of names) this.#loaded.set(name, this.step)
  }

  /** What to offer at the next step, in the order of the listing. */
  names(): string[] {
    const isNeeded = (name: string) => foundation.has(name) && (name !== 'read_assistant_input' || this.#subject.hasInputs())
    return this.#definitions.map(({ name }) => name).filter((name) => isNeeded(name) || this.#loaded.has(name))
  }

  /** Describes no longer what was neither loaded nor called since that step. */
  dropUnused(since: number): void {
    for (const [name] of this.#unusedSince(since)) this.#loaded.delete(name)
  }

  /** The same, but the latest ones stay for as long as they take little room. */
  #dropLongUnused(since: number): void {
    let room = ROOM_FOR_UNUSED
    for (const [name] of this.#unusedSince(since)) {
      const { length } = JSON.stringify(this.#definitions.find((tool) => tool.name === name) ?? '')
      if (length <= room) room -= length
      else this.#loaded.delete(name)
    }
  }

  #unusedSince(since: number): [string, number][] {
    return [...this.#loaded].filter(([, step]) => step < since).sort(([, one], [, other]) => other - one)
  }

  #index() {
    return STUDIO_TOOL_GROUPS.map((group) => {
      const names = this.#definitions.map(({ name }) => name).filter((name) => toolGroup(name) === group)
      return { group, count: names.length, names }
    })
  }

  #search(query: string): ToolDefinition[] {
    if (!query) return []
    const phrase = query.toLowerCase()
    const found = this.#definitions.filter(({ name, description = '' }) => `${name} ${description}`.toLowerCase().includes(phrase))
    return found.length > 0 ? found : findClosest(this.#definitions, phrase)
  }
}

/** What the tools' names call what people say otherwise. */
const WORDS_OF_NAMES: Readonly<Record<string, string>> = {
  add: 'create',
  remove: 'delete',
  edit: 'update',
  change: 'update',
  rename: 'update',
  modify: 'update',
  reorder: 'replace',
  picture: 'image',
  photo: 'image',
}

/**
 * Those that have the most of the words, of which rare ones say more. A name tells best what its tool does; some things are only a part
 * of that, such as the voice of a character, and stand among its arguments.
 */
function findClosest(definitions: readonly ToolDefinition[], query: string): ToolDefinition[] {
  const texts = definitions.map(({ name, description = '', inputSchema }) => {
    const fields = JSON.stringify(inputSchema)
    return { name, description, fields: `${fields} ${fields.replaceAll(/(?<=[a-z])(?=[A-Z])/g, ' ')}` }
  })
  const scores = definitions.map(() => 0)
  for (const asked of new Set(query.match(/[\p{L}\d]{3,}/gu))) {
    const word = asked.replace(/s$/u, '')
    const words = [word, WORDS_OF_NAMES[word]].filter(Boolean).join('|')
    const says = new RegExp(`(?<![\\p{L}\\d])(?:${words})(?:e?[sd]|ing)?(?![\\p{L}\\d])`, 'iu')
    const matches = texts.map(({ name, description, fields }) =>
      says.test(name) ? 2 : says.test(description) ? 1 : says.test(fields) ? 0.5 : 0,
    )
    const weight = Math.log(definitions.length / matches.filter(Boolean).length)
    for (const [index, match] of matches.entries()) if (match > 0) scores[index]! += match * weight
  }
  const best = Math.max(...scores)
  return best > 0 ? definitions.filter((_, index) => scores[index] === best) : []
}
