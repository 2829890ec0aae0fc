/*
 * Offers to register a stored image with the cloud's video provider and shows whether that has
 * been done. The outer component checks that the cloud is allowed and the user is signed in; the
 * inner one then works for one account and one image. A query reads the status and a mutation does
 * the registering, both under the same key, so that several buttons for one image agree. A
 * successful upload writes its result into the query's cache, which turns the button to its
 * registered state without asking again.
 */
import { useIsMutating, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { CloudCheck, CloudUpload } from 'lucide-react'
import { useI18n } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'
import { NodeBarButton, useGenerationSettingsQuery } from '../generation-controls'
import { useAuth } from '../library/account/account-context'

/**
 * For 30 seconds a known status is reused, so selecting the same image again doesn't ask the
 * service each time.
 */
const STATUS_FRESH_MS = 30_000

/** Registers an image with the cloud's video provider, so that later videos can refer to it. */
export function ProviderAssetUploadButton({ blobHash }: { blobHash: string }) {
  const { state } = useAuth()
  const isCloudAllowed = useGenerationSettingsQuery().data?.cloudGenerationAllowed
  // While the settings are still loading the value is undefined, so the button stays away until
  // permission is known.
  if (!isCloudAllowed || state.status !== 'authenticated') return null
  // The key starts a new component when the account or the image changes, so no upload state
  // passes from one to the other.
  return <AccountAssetUploadButton key={`${state.user.id}:${blobHash}`} ownerId={state.user.id} blobHash={blobHash} />
}

function AccountAssetUploadButton({ ownerId, blobHash }: { ownerId: string; blobHash: string }) {
  const { t } = useI18n()
  const client = useQueryClient()
  // Names the upload too, so that all buttons for this image share one.
  const queryKey = ['baidu-reference-asset', ownerId, 'image', blobHash]
  // Counts uploads in the whole query client, not just this component's, so a bar that is opened
  // during an upload shows it as running.
  const isUploading = useIsMutating({ mutationKey: queryKey }) > 0
  const status = useQuery({
    queryKey,
    queryFn: () => capabilities().getBaiduReferenceAssetStatus(blobHash, 'image'),
    enabled: !isUploading,
    staleTime: STATUS_FRESH_MS,
    retry: false,
  })
  // No retry is configured for the upload: a failure shows a toast, and the button can be pressed
  // again.
  const upload = useMutation({
    mutationKey: queryKey,
    async mutationFn() {
      // Stops a status check that is still under way, whose older answer could otherwise arrive
      // during or after the upload.
      await client.cancelQueries({ queryKey })
      const registration = await capabilities().registerBaiduReferenceAsset(blobHash, 'image')
      // An answer without an error is not enough: the registration must be active and have an id.
      // Otherwise the throw leads to the error toast, and the cache is not set to true.
      if (registration.status !== 'active' || !registration.providerAssetId) throw new Error('Provider asset registration is incomplete.')
      // Cancels again, because another check may have begun while the registration was running and
      // could overwrite the value set next.
      await client.cancelQueries({ queryKey })
      client.setQueryData(queryKey, true)
    },
    onSuccess: () => void appToast.success(t('canvas.nodeTopBar.providerUploadSuccess')),
    onError: (error) => void appToast.errorFrom(error, t('canvas.nodeTopBar.providerUploadFailed')),
  })
  // Undefined, as before the first answer or after a failed check, counts as not registered. The
  // button is disabled while a check runs, but a failed check leaves it usable.
  const isRegistered = status.data === true

  // The click asks the client directly for running uploads, since `isUploading` is only as recent
  // as the last render. Two quick clicks thus start one upload.
  return (
    <NodeBarButton
      icon={isRegistered ? <CloudCheck /> : <CloudUpload />}
      label={t(`canvas.nodeTopBar.${isUploading ? 'providerUploading' : isRegistered ? 'providerUploaded' : 'providerUpload'}`)}
      tooltip={t('canvas.nodeTopBar.providerUploadDescription')}
      loading={isUploading}
      disabled={isRegistered || status.isFetching}
      onClick={() => client.isMutating({ mutationKey: queryKey }) === 0 && upload.mutate()}
    />
  )
}

/**
 * Looked up at each call and not while rendering. When the service is absent, the throw ends up as
 * an error of the query or the mutation and doesn't break the bar.
 */
function capabilities() {
  const service = window.tovan?.capabilities
  if (!service) throw new Error('Cloud generation is unavailable.')
  return service
}
