import { useEffect, useEffectEvent, useRef } from 'react'
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { ProviderRouting } from '#schema/generation/own-key-providers'
import type { GenerationSettings } from '#schema/records/generation-settings'
import {
  type ProviderSummaries,
  useByokRoutingQuery,
  useCloudGenerationAccountQuery,
  useGenerationSettingsQuery,
  useProviderSummariesQuery,
} from '../generation-controls'
import { useAuth } from '../library/account/account-context'
import { useEditorState } from '../workbench/editor/editor-context'

/** What the user can generate with. */
export interface GenerationAccess {
  defaultMode: GenerationMode
  isCloudAllowed: boolean
  cloudDefaults: GenerationSettings['cloudModelDefaults'] | undefined
  account: CloudGenerationAccount | undefined
  routing: ProviderRouting | null | undefined
  providers: ProviderSummaries | undefined
  isLoading: Record<GenerationMode, boolean>
  /** False for somebody who is signed out, who is then asked to sign in. */
  requireCloud: () => boolean
}

/** The balance is read again whenever the status of the node's cloud run changes. */
export function useGenerationAccess(run: { status?: unknown; generationMode?: unknown }): GenerationAccess {
  const { openDialog } = useAuth()
  const defaultMode = useEditorState((state) => state.generationModeDefault)
  const settings = useGenerationSettingsQuery()
  const isCloudAllowed = settings.data?.cloudGenerationAllowed === true
  const account = useCloudGenerationAccountQuery({ enabled: isCloudAllowed })
  const routing = useByokRoutingQuery()
  const providers = useProviderSummariesQuery()

  const lastStatus = useRef(run.status)
  const followBalance = useEffectEvent(() => isCloudAllowed && run.generationMode === 'cloud' && void account.refetch())
  useEffect(() => {
    if (lastStatus.current !== run.status) followBalance()
    lastStatus.current = run.status
  }, [run.status])

  return {
    defaultMode,
    isCloudAllowed,
    cloudDefaults: settings.data?.cloudModelDefaults,
    account: isCloudAllowed ? account.data : undefined,
    routing: routing.data,
    providers: providers.data,
    isLoading: { cloud: account.isLoading, local_byok: settings.isLoading || routing.isLoading || providers.isLoading },
    requireCloud() {
      if (!isCloudAllowed) openDialog()
      return isCloudAllowed
    },
  }
}
