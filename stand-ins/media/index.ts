import type { Ledger } from '../ledger'
import { startArkStandIn } from './ark'
import { startKieStandIn } from './kie'
import { startMediaProtocolsStandIn } from './media-protocols'
import { startOpenAIImagesStandIn } from './openai-images'
import { startRunwayStandIn } from './runway'

export type MediaStandIns = Awaited<ReturnType<typeof startMediaStandIns>>

/** All providers of images and videos. `env` points the studio at them. */
export async function startMediaStandIns(ledger?: Ledger) {
  const services = await Promise.all([
    startKieStandIn(ledger),
    startArkStandIn(ledger),
    startOpenAIImagesStandIn(ledger),
    startRunwayStandIn(ledger),
    startMediaProtocolsStandIn(ledger),
  ])
  const [kie, ark, openAIImages, runway, mediaProtocols] = services
  return {
    kie,
    ark,
    openAIImages,
    runway,
    mediaProtocols,
    env: { ...kie.env, ...ark.env, ...openAIImages.env, ...runway.env },
    async close() {
      await Promise.all(services.map((service) => service.close()))
    },
  }
}
