/*
 * Starts the whole cloud service on a loopback server and hands its working objects to the caller.
 * Accounts, credits and idempotency keys are made once and shared, so the credits of a paid order
 * are the ones a generation task spends. These objects have to exist before the server starts,
 * since the routes are built from them; the address in env is known only afterwards.
 */
import type { Ledger } from '../ledger'
import { startLoopbackService } from '../loopback-service'
import { referenceUploadRoutes } from '../media/reference-uploads'
import { profileRoutes, signInRoutes } from './account-routes'
import { Accounts } from './accounts'
import { assistantRoutes, CloudAssistant } from './assistant-routes'
import { billingRoutes } from './billing-routes'
import { type CloudDesk, IdempotencyKeys } from './cloud-desk'
import { Credits } from './credits'
import { generationRoutes, openGenerationDesk } from './generation'
import { Orders } from './orders'
import { bannerRoute, type DiagnosticReport, diagnosticsRoutes } from './support-routes'
import { syncRoutes } from './sync-routes'
import { SyncedWorkspaces } from './synced-workspaces'
import { VerificationCodes } from './verification-codes'

export type CloudStandIn = Awaited<ReturnType<typeof startCloudStandIn>>

export const WELCOME_CREDITS = 1000

/** The maker's cloud service. Each of its subjects is a list of routes over the one desk. A studio started with `env` uses it. */
export async function startCloudStandIn(ledger?: Ledger) {
  const credits = new Credits()
  // Gives Accounts a callback that grants the welcome credits to the account it is handed.
  const accounts = new Accounts(({ id }) => credits.grant(id, WELCOME_CREDITS, { reason: '' }))
  const desk: CloudDesk = { accounts, credits, idempotency: new IdempotencyKeys() }
  const codes = new VerificationCodes()
  const orders = new Orders(credits)
  const reports: DiagnosticReport[] = []
  const generation = openGenerationDesk(desk)
  const synced = new SyncedWorkspaces()
  const assistant = new CloudAssistant()
  const service = await startLoopbackService({
    name: 'cloud',
    ledger,
    errorBody: (_status, message) => ({ detail: message }),
    routes: [
      { method: 'GET', path: /^\/health(\/redis)?$/, step: 'health', answer: () => ({ json: { status: 'ok' } }) },
      ...signInRoutes(desk, codes),
      ...profileRoutes(desk, codes),
      ...billingRoutes(desk, orders),
      ...diagnosticsRoutes(desk, reports),
      bannerRoute,
      ...generationRoutes(generation),
      ...syncRoutes(generation, synced),
      ...assistantRoutes(desk, assistant),
      ...referenceUploadRoutes(),
    ],
  })
  // The routes use these same objects, so a price changed or an order paid here counts for the
  // next request. Blocked terms have to be changed within their array, because the routes hold on
  // to that array.
  return { ...service, ...generation, assistant, codes, orders, reports, synced, env: { TOVAN_CLOUD_API_URL: service.origin } }
}
