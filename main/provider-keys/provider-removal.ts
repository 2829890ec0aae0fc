import {
  BYOK_CAPABILITIES,
  type ByokCapability,
  defaultProviderRouting,
  type LocalByokProviderId,
  setProviderRoute,
} from '#schema/generation/own-key-providers'
import { disableProvider, isMediaCapability, type KeyDocument, MEDIA_SLOTS } from './key-document'
import type { MediaTaskStore } from './media-task-store'
import type { OrderedVideos } from './ordered-videos'
import { refuseKieText } from './provider-summaries'

/** Takes a configuration out of the document. What is kept of its orders goes first, since that holds the key too. */
export async function removeProvider(
  document: KeyDocument,
  { mediaTasks, orderedVideos }: { mediaTasks: MediaTaskStore; orderedVideos: OrderedVideos },
  provider: LocalByokProviderId,
  capability?: ByokCapability,
): Promise<void> {
  refuseKieText(provider, capability)
  const { providers } = document
  if ((provider === 'kie' || provider === 'openrouter') && capability !== 'text') {
    await mediaTasks.clear(capability, provider)
    if (isMediaCapability(capability)) {
      providers[MEDIA_SLOTS[provider][capability]] = null
      // Nothing reads the record that both shared any more, and it holds the key.
      if (provider === 'kie' && providers.kieImage === null && providers.kieVideo === null) delete providers.kie
      return
    }
    for (const slot of Object.values(MEDIA_SLOTS[provider])) providers[slot] = provider === 'kie' ? undefined : null
  }
  await orderedVideos.clear(provider)
  delete providers[provider]
  disableProvider(document, provider)
  const lost = provider === 'openrouter' && capability ? [capability] : BYOK_CAPABILITIES
  for (const each of lost) {
    if (document.routing[each] === provider) document.routing = setProviderRoute(document.routing, each, defaultProviderRouting[each])
  }
}
