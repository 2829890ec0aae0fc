/*
 * Puts together what a model is told of the production guide for a given selection of modules and
 * style. The guide is loaded anew for each call, and its digest ties a conversation to the content
 * it began with. Fixed documents and the style's pack go in first, then selected guides as long as
 * two byte limits allow; an index at the end says which guides are there and which the model has
 * to read. Any document that is needed but absent fails the call with one error code.
 */
import { normalizeAssistantSkills } from '#schema/records/assistant-schemas'
import {
  ASSISTANT_DIRECTOR_STYLES,
  ASSISTANT_SKILL_DEFINITIONS,
  ASSISTANT_SKILL_MODULES,
  type AssistantSkillCatalog,
  type AssistantSkillSelection,
  type AssistantSkillSnapshot,
} from '#schema/records/assistant-skills'
import { GUIDE_ENTRY, GUIDE_ID, type ProductionGuide, type ProductionGuideBundle } from '../../production-guide'
import { GUIDANCE_INDEX_RULES, productionBoundary, STYLE_RULES } from './instructions'

export interface PreloadedDocument {
  path: string
  text: string
  /** The style, when this is its part of the director packs. */
  section?: string
}

export interface AssistantSkillContext {
  selection: AssistantSkillSelection
  snapshot: AssistantSkillSnapshot
  preloaded: PreloadedDocument[]
  instructions: string
}

interface SelectedGuide {
  id: string
  document: string
  summary: string
}

const ALWAYS_PRELOADED = [GUIDE_ENTRY, 'references/assistant-workspace.md']
/**
 * Stands in for the section on making a film. The blank line at its end keeps the next heading
 * apart, as the replaced text ran right up to it.
 */
const ANOTHER_FILM = 'Before you make another film than the one that is there, read SKILL.md.\n\n'
const DIRECTOR_PACKS = 'references/director-language-packs.md'
const DIRECTOR_GUIDE: SelectedGuide = {
  id: 'director-language',
  document: 'modules/director-language/SKILL.md',
  summary: 'Apply the selected primary director-language profile.',
}
/**
 * Shared by the selected guides alone; the fixed documents and the style's pack don't draw on it.
 */
const MAX_GUIDE_BYTES = 8192
/**
 * Bounds the whole assembled text, but is tested only when a guide is about to be added. Counted
 * in bytes, so a Chinese character takes three.
 */
const MAX_INSTRUCTION_BYTES = 32_000

/** The production guide as the assistant uses it. */
export class AssistantSkills {
  readonly #guide: Pick<ProductionGuide, 'load'>

  constructor(guide: Pick<ProductionGuide, 'load'>) {
    this.#guide = guide
  }

  async catalog(): Promise<AssistantSkillCatalog> {
    const bundle = await this.#load()
    // The results are dropped: the loop is there to fail when a module's document is absent.
    for (const { document } of Object.values(ASSISTANT_SKILL_DEFINITIONS)) requireDocument(bundle, document)
    const { manifest, digest } = bundle
    return { id: GUIDE_ID, version: manifest.version, digest, modules: ASSISTANT_SKILL_MODULES, styles: [...ASSISTANT_DIRECTOR_STYLES] }
  }

  /** What a model is told of the guide beforehand. The selected guides that don't fit are named, for it to read itself. */
  async resolve(value: unknown, previous?: AssistantSkillSnapshot, { hasFilm = false } = {}): Promise<AssistantSkillContext> {
    const selection = normalizeAssistantSkills(value)
    const bundle = await this.#load()
    const { digest, manifest } = bundle
    // A conversation that began with other guide content is refused, as its earlier messages rest
    // on that content.
    if (previous && previous.digest !== digest) throw new Error('AGENT_SKILL_UPDATED')

    const guides: SelectedGuide[] = selection.modules.map((id) => ({ id, ...ASSISTANT_SKILL_DEFINITIONS[id] }))
    const preloaded = ALWAYS_PRELOADED.map((path) => forInside(requireDocument(bundle, path), hasFilm))
    if (selection.style) {
      // Comes last among the candidates, so the modules get the room first. The pack itself is
      // added without a size test.
      guides.push(DIRECTOR_GUIDE)
      preloaded.push(requireDirectorPack(bundle, selection.style))
    }
    // Used both to measure a trial and to build the result, so the measured size includes labels,
    // separators and the index as they will be sent.
    const assemble = (documents: PreloadedDocument[]) =>
      [
        productionBoundary,
        describeSelection(manifest.version, selection),
        ...(selection.style ? [STYLE_RULES] : []),
        ...documents.map((document) => `${labelOf(document)} ${document.path}\n${document.text}`),
        ...(guides.length > 0 ? [guidanceIndex(guides, documents)] : []),
      ].join('\n\n')

    let room = MAX_GUIDE_BYTES
    for (const guide of guides) {
      const document = requireDocument(bundle, guide.document)
      const bytes = Buffer.byteLength(document.text)
      // Skips a guide that doesn't fit and goes on to smaller ones. With 8192 bytes of room,
      // guides of 5000, 4000 and 3000 bytes give: first in, second skipped at 3192 left, third in,
      // 192 left.
      if (bytes > room || Buffer.byteLength(assemble([...preloaded, document])) > MAX_INSTRUCTION_BYTES) continue
      preloaded.push(document)
      room -= bytes
    }
    const snapshot = { version: manifest.version, digest, documents: preloaded.map(({ path }) => path) }
    return { selection, snapshot, preloaded, instructions: assemble(preloaded) }
  }

  #load(): Promise<ProductionGuideBundle> {
    // Gives each load failure the same code and keeps the original error as its cause.
    return this.#guide.load().catch((cause) => {
      throw new Error('AGENT_SKILL_UNAVAILABLE', { cause })
    })
  }
}

export const isModuleDocument = (path: string) => path.startsWith('modules/')

function requireDocument({ documents }: ProductionGuideBundle, path: string): PreloadedDocument {
  const text = documents[path]
  // An empty document counts as absent.
  if (!text) throw new Error('AGENT_SKILL_UNAVAILABLE')
  return { path, text }
}

/**
 * Without what only an agent outside the studio needs: inside, the request and its budget are the agreement to spend. How a film is made
 * from nothing is of no use where there is one.
 */
function forInside({ path, text }: PreloadedDocument, hasFilm: boolean): PreloadedDocument {
  // Matches a front matter block with the blank lines behind it, or a named section. The lazy
  // match ends at the nearest "## " heading, and the lookahead leaves that heading in place.
  const outside = /^---\n[\s\S]*?\n---\n+|^## (?:Embedded assistant|Connection|Spend gates)\n[\s\S]*?(?=^## )/gm
  const making = /^## Operating loop\n[\s\S]*?(?=^## )/m
  if (path !== GUIDE_ENTRY) return { path, text }
  const told = text.replace(outside, '')
  return { path, text: hasFilm ? told.replace(making, ANOTHER_FILM) : told }
}

function requireDirectorPack(bundle: ProductionGuideBundle, style: string): PreloadedDocument {
  // Splitting on a lookahead keeps each heading with its text, so a part can be found by how it
  // starts.
  const parts = requireDocument(bundle, DIRECTOR_PACKS).text.split(/^(?=## )/m)
  // The @ closes the id, so a style can't match another whose id merely begins the same.
  const text = parts.find((part) => part.startsWith(`## \`${style}@`))
  if (!text) throw new Error('AGENT_SKILL_UNAVAILABLE')
  return { path: DIRECTOR_PACKS, text, section: style }
}

function describeSelection(version: string, { modules, style, intensity }: AssistantSkillSelection): string {
  return `ACTIVE SKILLS: TovanStudio ${version}; modules: ${modules.join(', ') || 'on demand'}; primary style: ${style ?? 'none'}; intensity: ${intensity}.`
}

function labelOf({ path, section }: PreloadedDocument): string {
  // Tested first, since the path of the packs lies outside modules/ and would give the general
  // label.
  if (section) return 'PRIMARY DIRECTOR PACK'
  return isModuleDocument(path) ? 'PRELOADED SELECTED GUIDE' : 'DOCUMENT'
}

/**
 * Lists the guides that didn't fit too: "Read" before a path is how the model learns to fetch it.
 */
function guidanceIndex(guides: SelectedGuide[], preloaded: PreloadedDocument[]): string {
  const lines = guides.map(({ id, summary, document }) => {
    return `${id}: ${summary} ${preloaded.some(({ path }) => path === document) ? 'Preloaded' : 'Read'} ${document}`
  })
  return ['SELECTED GUIDANCE INDEX', GUIDANCE_INDEX_RULES, ...lines].join('\n')
}
