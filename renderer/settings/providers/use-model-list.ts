import { useState } from 'react'
import { hasUsableKey, type ProviderForm } from './provider-form-values'

export interface ModelList<Model> {
  /** Undefined until a list has arrived. */
  models?: Model[]
  failure?: unknown
  loading?: boolean
  canLoad: boolean
  load: () => void
}

/** A service's models, read when the user asks. They count only while the form still names that service and key. */
export function useModelList<Model>(form: ProviderForm, read: () => Promise<Model[]>): ModelList<Model> {
  const { baseUrl, apiKey, mediaProtocol } = form.values
  const service = JSON.stringify([baseUrl, apiKey, mediaProtocol])
  const [list, setList] = useState<Pick<ModelList<Model>, 'models' | 'failure' | 'loading'> & { service: string }>()
  if (list && list.service !== service) setList(undefined)

  async function load() {
    const request = { service, loading: true }
    setList(request)
    const outcome = await read().then(
      (models) => ({ models }),
      (failure: unknown) => ({ failure }),
    )
    setList((latest) => (latest === request ? { service, ...outcome } : latest))
  }
  return { ...list, canLoad: baseUrl.trim() !== '' && hasUsableKey(form), load: () => void load() }
}
