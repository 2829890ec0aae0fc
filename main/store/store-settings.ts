import { type JsonRecord, readRecord, readString, toRecord, toTexts } from '#schema/record-reading'
import type { CloudCapability, GenerationSettings } from '#schema/records/generation-settings'
import type { LocalSettingsRepository } from '../db'
import type { StoreCore } from './store-core'

const CLOUD_DEFAULT_KEY = 'generation.cloud_default'
const LAST_ACCOUNT_KEY = 'account.last_active'
const AGENT_WORK_KEY = 'agents.projects_with_work'
const AGENT_DRAFTS_KEY = 'agents.cloud_drafts'
const MOST_AGENT_DRAFTS = 20
const SUMMARIZED_SCRIPTS_KEY = 'agents.summarized_scripts'
/** Each can have a megabyte. */
const MOST_SUMMARIZED_SCRIPTS = 3
const EXPORTED_FILES_KEY = 'exports.files'
const MOST_EXPORTED_FILES = 500

/** Another account than the last one starts with the cloud as its default. The same one, after a restart or a new sign-in, keeps its choice. */
export function chooseCloudForNewAccount(settings: LocalSettingsRepository, userId: string): void {
  if (settings.getString(LAST_ACCOUNT_KEY) === userId) return
  settings.setJson(LAST_ACCOUNT_KEY, userId)
  settings.setJson(CLOUD_DEFAULT_KEY, true)
}

export class StoreSettings {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  getGenerationSettings(): GenerationSettings {
    const { settings } = this.#core.repositories
    const cloudGenerationAllowed = this.#core.getAccessContext().userId !== null
    return {
      cloudGenerationAllowed,
      cloudGenerationDefaultEnabled: cloudGenerationAllowed && (settings.getBoolean(CLOUD_DEFAULT_KEY) ?? true),
      cloudModelDefaults: {
        text: settings.getString(modelDefaultKey('text')),
        image: settings.getString(modelDefaultKey('image')),
        video: settings.getString(modelDefaultKey('video')),
      },
    }
  }

  setCloudGenerationDefault(enabled: boolean): GenerationSettings {
    return this.#set(CLOUD_DEFAULT_KEY, enabled)
  }

  setCloudGenerationModelDefault(capability: CloudCapability, modelId: string): GenerationSettings {
    return this.#set(modelDefaultKey(capability), modelId)
  }

  /** The projects on whose canvases an agent has started work that may not have ended. Finding them would mean reading every canvas. */
  listProjectsWithAgentWork(): string[] {
    return toTexts(this.#core.repositories.settings.getJson(AGENT_WORK_KEY))
  }

  noteAgentWork(projectId: string): void {
    const noted = this.listProjectsWithAgentWork()
    if (!noted.includes(projectId)) this.#core.repositories.settings.setJson(AGENT_WORK_KEY, [...noted, projectId])
  }

  forgetAgentWork(projectId: string): void {
    const others = this.listProjectsWithAgentWork().filter((id) => id !== projectId)
    this.#core.repositories.settings.setJson(AGENT_WORK_KEY, others)
  }

  /** The cloud task that writes a script which an agent has ordered and not got yet. */
  findAgentDraft(order: string): string | undefined {
    return readString(this.#core.repositories.settings.getJson(AGENT_DRAFTS_KEY), order)
  }

  /** Without a task the order is forgotten. */
  noteAgentDraft(order: string, taskId: string | undefined): void {
    if (this.findAgentDraft(order) === taskId) return
    const { settings } = this.#core.repositories
    const { [order]: _former, ...others } = toRecord(settings.getJson(AGENT_DRAFTS_KEY))
    const drafts = taskId === undefined ? others : { ...others, [order]: taskId }
    settings.setJson(AGENT_DRAFTS_KEY, Object.fromEntries(Object.entries(drafts).slice(-MOST_AGENT_DRAFTS)))
  }

  /** The whole draft of an order that an agent has read the short form of. */
  findSummarizedScript(order: string): JsonRecord | undefined {
    return readRecord(this.#core.repositories.settings.getJson(SUMMARIZED_SCRIPTS_KEY), order)
  }

  keepSummarizedScript(order: string, draft: object): void {
    const { settings } = this.#core.repositories
    const { [order]: _former, ...others } = toRecord(settings.getJson(SUMMARIZED_SCRIPTS_KEY))
    const drafts = Object.entries({ ...others, [order]: draft }).slice(-MOST_SUMMARIZED_SCRIPTS)
    settings.setJson(SUMMARIZED_SCRIPTS_KEY, Object.fromEntries(drafts))
  }

  /** Whether the studio has written that file for the user. A page may have the system open these, and no others. */
  isExportedFile(filePath: string): boolean {
    return toTexts(this.#core.repositories.settings.getJson(EXPORTED_FILES_KEY)).includes(filePath)
  }

  /** The file is written also when that can't be noted, as where the studio's own drive is full. */
  noteExportedFile(filePath: string): void {
    const { settings } = this.#core.repositories
    try {
      const others = toTexts(settings.getJson(EXPORTED_FILES_KEY)).filter((path) => path !== filePath)
      settings.setJson(EXPORTED_FILES_KEY, [...others, filePath].slice(-MOST_EXPORTED_FILES))
    } catch (error) {
      console.warn('[TovanStudio] The place of an exported file could not be noted.', error)
    }
  }

  /** The stored id may name a project that is gone by now. */
  getActiveProjectId(): string | null {
    return this.#core.repositories.settings.getString(this.#activeProjectKey())
  }

  /** None while the stored one is gone, or belongs to another workspace folder. */
  findOpenProjectId(): string | null {
    const projectId = this.getActiveProjectId()
    return projectId && this.#core.repositories.projects.get(projectId) ? projectId : null
  }

  setActiveProjectId(projectId: string | null): void {
    this.#core.write(() => {
      const { settings } = this.#core.repositories
      if (projectId === null) {
        settings.delete(this.#activeProjectKey())
        this.#core.emitChange('settings')
        return
      }
      this.#core.requireProject(projectId)
      settings.setJson(this.#activeProjectKey(), projectId)
      this.#core.emitChange('settings', { projectId })
    }, 'none')
  }

  #set(key: string, value: boolean | string): GenerationSettings {
    this.#core.write(() => {
      this.#core.repositories.settings.setJson(key, value)
      this.#core.emitChange('settings')
    }, 'none')
    return this.getGenerationSettings()
  }

  #activeProjectKey(): string {
    return `active_project_id:${this.#core.getAccessContext().userId ?? 'anonymous'}`
  }
}

function modelDefaultKey(capability: CloudCapability): string {
  return `generation.cloud_model.${capability}`
}
