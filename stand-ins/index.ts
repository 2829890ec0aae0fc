import { OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import { startCloudStandIn } from './cloud'
import { type Charge, Ledger } from './ledger'
import { startMediaStandIns } from './media'
import { startTextModelStandIn } from './text-model'

export type StandIns = Awaited<ReturnType<typeof startStandIns>>

/**
 * Every outside service that the studio pays, with one ledger for all. A studio that is started with `env` uses the providers
 * and knows no cloud; `cloud.env` adds that.
 */
export async function startStandIns(onCharge?: (charge: Charge) => void) {
  const ledger = new Ledger(onCharge)
  const [textModel, media, cloud] = await Promise.all([
    startTextModelStandIn(ledger),
    startMediaStandIns(ledger),
    startCloudStandIn(ledger),
  ])
  return {
    ledger,
    textModel,
    media,
    cloud,
    env: { ...withoutRealKeys(), ...media.env, ...textModel.env },
    close: async () => {
      await Promise.all([textModel.close(), media.close(), cloud.close()])
    },
  }
}

/** Whoever works on the studio has real keys in their shell or in an environment file, and those cost money. */
export function withoutRealKeys(): Record<string, string> {
  const names = Object.values(OWN_KEY_PROVIDERS).flatMap(({ variables }) =>
    Object.entries(variables).flatMap(([field, names]) => (/(?:apiKey|baseUrl)$/i.test(field) ? names : [])),
  )
  return {
    ...Object.fromEntries(names.map((name) => [name, ''])),
    TOVAN_CLOUD_API_URL: '',
    TOVAN_DESKTOP_ENV_FILE: 'stand-ins/no-such-file',
  }
}
