import type { CapabilityService } from '../capabilities'
import type { NetworkSession } from '../platform/network'
import type { ProductionGuide } from '../production-guide'
import type { RenderWorker } from '../render-worker'
import type { LocalStore, MediaTools } from '../store'
import type { McpGenerationTaskManager } from './generation/task-manager'

/** All that the tools work with. They keep nothing themselves, so two tool servers over the same services behave as one. */
export interface ProductionServices {
  /** Tells those apart that share a store. */
  agentId?: string | undefined
  localStore: LocalStore
  capabilityService: CapabilityService
  generationTasks: McpGenerationTaskManager
  media: MediaTools
  renderWorker: Pick<RenderWorker, 'runDesktopRenderJob'>
  network: Pick<NetworkSession, 'fetch' | 'resolveProxy'>
  productionGuide?: ProductionGuide
  /** How long whoever waits for tasks will wait, whatever shorter time they name: each further call would cost a step of a model. */
  patienceSeconds?: number
}
