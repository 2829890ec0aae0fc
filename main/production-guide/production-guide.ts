import { readFile } from 'node:fs/promises'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { sha256Hex } from '../db'

export type GuideManifest = JsonRecord & { id: string; version: string; prompts?: string[] }

export interface ProductionGuideBundle {
  manifest: GuideManifest
  /** Changes with every change of a document. */
  digest: string
  /** By path, in ascending order. */
  documents: Record<string, string>
}

export interface GuideDocument {
  skillId: string
  version: string
  digest: string
  path: string
  text: string
  manifest?: GuideManifest
  availableDocuments?: string[]
  nextStep?: string
}

export const GUIDE_ID = 'tovan-studio'
export const GUIDE_ENTRY = 'SKILL.md'

/** The Markdown documents that tell an agent how to make a film with the studio's tools. The build packs them from `main/agent-skill`. */
export class ProductionGuide {
  readonly #path: string
  #bundle: Promise<ProductionGuideBundle> | undefined

  constructor(path: string) {
    this.#path = path
  }

  load(): Promise<ProductionGuideBundle> {
    this.#bundle ??= readBundle(this.#path).catch((error) => {
      this.#bundle = undefined
      throw error
    })
    return this.#bundle
  }

  async read(path = GUIDE_ENTRY): Promise<GuideDocument> {
    const { manifest, digest, documents } = await this.load()
    const text = Object.hasOwn(documents, path) ? documents[path] : undefined
    if (text === undefined) throw new Error('Unknown production guide document. Use a path from availableDocuments.')
    const document = { skillId: manifest.id, version: manifest.version, digest, path, text }
    if (path !== GUIDE_ENTRY) return document
    return {
      ...document,
      manifest,
      availableDocuments: Object.keys(documents),
      nextStep: 'Read only relevant modules via read_production_guide(path). Resolve active context and capabilities before starting work.',
    }
  }
}

async function readBundle(path: string): Promise<ProductionGuideBundle> {
  const bundle: unknown = JSON.parse(await readFile(path, 'utf8'))
  if (!isBundle(bundle)) throw new Error('Production guide bundle is invalid; reinstall TovanStudio.')
  return bundle
}

function isBundle(value: unknown): value is ProductionGuideBundle {
  if (!isRecord(value)) return false
  const { manifest, documents, digest } = value
  if (!isRecord(manifest) || !isRecord(documents)) return false
  return (
    manifest.id === GUIDE_ID &&
    /^\d+\.\d+\.\d+$/.test(String(manifest.version)) &&
    Boolean(documents[GUIDE_ENTRY]) &&
    Object.entries(documents).every(([path, text]) => isRuntimeDocument(path) && typeof text === 'string') &&
    compact(documents['manifest.json']) === JSON.stringify(manifest) &&
    digest === sha256Hex(JSON.stringify(documents))
  )
}

/** Documents are written to disk under their paths, so none may lead out of its folder. */
function isRuntimeDocument(path: string): boolean {
  return /^(?:[\w-]+\/)*[\w-]+\.(?:md|json|yaml)$/.test(path)
}

function compact(json: unknown): string | undefined {
  try {
    return JSON.stringify(JSON.parse(String(json)))
  } catch {
    return undefined
  }
}
