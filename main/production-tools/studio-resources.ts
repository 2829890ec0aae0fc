import { type McpServer, ResourceTemplate, UriTemplate } from '@modelcontextprotocol/server'
import { GUIDE_ID } from '../production-guide'
import { evidencePage } from './evidence-page'
import { findProject } from './lookups'
import type { ProductionServices } from './production-services'
import { readProjectContext } from './project-context'

const PROJECT_PAGE = 50
const LONGEST_URI = 2000
const mimeType = 'application/json'
const OBJECT = 'Current authorized object. A requested unavailable revision fails instead of returning latest.'

/** Query parameters are optional and may come in any order. */
class StudioUriTemplate extends UriTemplate {
  readonly #path: UriTemplate
  readonly #queryKeys: string[]

  constructor(pattern: string) {
    super(pattern)
    const [path = '', keys = ''] = pattern.split(/\{\?(.*)\}/)
    this.#path = new UriTemplate(path)
    this.#queryKeys = keys.split(',')
  }

  override match(uri: string) {
    const { searchParams } = new URL(uri)
    if (![...searchParams.keys()].every((key) => this.#queryKeys.includes(key))) return null
    const variables = this.#path.match(uri.replace(/\?.*/, ''))
    return variables && { ...variables, ...Object.fromEntries(searchParams) }
  }
}

const TEMPLATES = [
  ['project-index', 'tovan://project{?offset}'],
  ...['project', 'shot', 'world', 'generation_task'].map((name) => [name, `tovan://${name}/{id}{?revision}`, OBJECT] as const),
  ['clip', 'tovan://clip/{id}{?projectId,windowId}', 'Fixed canvas media version, including blob hash and original generation snapshot.'],
  ['skill', 'tovan://skill/tovan-studio{?path,revision}', 'Bundled production guide; revision is its content digest.'],
  [
    'evidence',
    'tovan://agent_session/{id}/evidence/{evidenceId}{?pointer,offset}',
    'Owner-scoped, paged assistant evidence. A URI is not an authorization credential.',
  ],
].map(([name, pattern, description]) => ({
  name,
  description,
  template: new ResourceTemplate(new StudioUriTemplate(pattern), { list: undefined }),
}))

export function registerStudioResources(server: McpServer, services: ProductionServices): void {
  const { userId } = services.localStore.getAccessContext()
  const assertAccount = () => {
    if (services.localStore.getAccessContext().userId !== userId) throw new Error('AGENT_ACCESS_CHANGED')
  }
  const read = async (uri: URL) => {
    assertAccount()
    const value = await readStudioResource(services, uri)
    assertAccount()
    return { contents: [{ uri: uri.href, mimeType, text: JSON.stringify(value) }] }
  }
  const description = 'Accessible projects, paged at 50; bodies are read on demand.'
  server.registerResource('projects', 'tovan://project', { mimeType, description }, read)
  for (const { name, template, description } of TEMPLATES) server.registerResource(name, template, { mimeType, description }, read)
}

async function readStudioResource({ localStore: store, productionGuide }: ProductionServices, uri: URL): Promise<unknown> {
  demand(uri.href.length <= LONGEST_URI)
  const [id, , evidenceId = ''] = uri.pathname.slice(1).split('/').map(decodeURIComponent)
  const query = Object.fromEntries(uri.searchParams)
  const offset = Number(query.offset ?? 0)
  demand(Number.isSafeInteger(offset) && offset >= 0)
  const pinned = <Value>(value: Value | null | undefined, revisionOf: (value: Value) => unknown): Value => {
    demand(value !== null && value !== undefined)
    demand(query.revision === undefined || query.revision === String(revisionOf(value)))
    return value
  }

  if (!id) {
    const projects = store.projects.listProjects()
    const next = offset + PROJECT_PAGE
    return {
      projects: projects.slice(offset, next).map(({ id, name }) => ({ id, name, uri: `tovan://project/${encodeURIComponent(id)}` })),
      ...(next < projects.length && { next: `tovan://project?offset=${next}` }),
    }
  }
  switch (uri.host) {
    case 'project':
      return pinned(findProject(store, id) && readProjectContext(store, id, 'summary'), () => store.canvas.getCanvasDocumentRevision(id))
    case 'shot':
      return pinned(store.production.getShot(id), ({ revision }) => revision)
    case 'world':
      return pinned(store.worlds.getWorld(id), ({ world }) => world.revision)
    case 'generation_task':
      return pinned(store.tasks.getGenerationTask(id), ({ updatedAt }) => updatedAt)
    case 'clip': {
      const project = findProject(store, query.projectId)
      const versions = project && query.windowId ? store.mediaVersions.listCanvasMediaVersions(project.id, query.windowId) : []
      const version = versions.find((candidate) => candidate.id === id)
      demand(version !== undefined)
      return version
    }
    case 'skill':
      return pinned(id === GUIDE_ID ? await productionGuide?.read(query.path) : undefined, ({ digest }) => digest)
    default: {
      demand(/^[0-9a-f]{64}$/.test(evidenceId))
      const journal = store.assistant.assistantJournal(store.assistant.assistantConversationProject(id), id)
      return evidencePage(journal.read(evidenceId), query.pointer, offset)
    }
  }
}

function demand(condition: boolean): asserts condition {
  if (!condition) throw new Error('RESOURCE_UNAVAILABLE')
}
