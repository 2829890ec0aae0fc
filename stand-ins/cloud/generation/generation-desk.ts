import type { CloudDesk } from '../cloud-desk'
import { CloudAssets } from './assets'
import { Catalogue } from './catalogue'
import { CloudTasks } from './tasks'

export type GenerationDesk = ReturnType<typeof openGenerationDesk>

/** What the routes of generation share, beside accounts and credits. */
export function openGenerationDesk(desk: CloudDesk) {
  return { ...desk, catalogue: new Catalogue(), assets: new CloudAssets(), tasks: new CloudTasks(desk), blockedTerms: ['forbidden'] }
}

/** The path of a task, and what follows it. */
export const taskPath = (rest: string) => new RegExp(`^/v1/generation-tasks/(?<task>gentask_[^/]+)${rest}$`)
