import { useEffect, useState } from 'react'
import type { ManualCharacterBinding } from '#bridge/volcengine-assets'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { isLibraryAvailable, type LibraryState } from './binding-status'

/** The main process registers characters in the background, and tells nobody. */
const POLL_MS = 2000

type Outcome = 'bound' | 'unlinked' | { error: unknown }

/** A character's place in the user's asset library, kept fresh while it is shown. */
export function useCharacterBinding(worldId: string, { id, revision, previewBlobHash }: AssetCard) {
  const { t } = useI18n()
  const service = window.tovan?.volcengineAssets
  const [state, setState] = useState<LibraryState>({ library: null, binding: null })
  const [pending, setPending] = useState<'bind' | 'unlink' | null>(null)
  const [outcome, setOutcome] = useState<Outcome | null>(null)

  useEffect(() => {
    if (!service) return
    let isCurrent = true
    const read = async () => {
      const [library, binding] = await Promise.all([service.getLibrary(), service.getCharacterBinding(id)])
      if (isCurrent) setState({ library, binding })
      return library
    }
    const load = async () => {
      if (!isLibraryAvailable(await read()) || !isCurrent) return
      // The binding tells when it has failed.
      await service.ensureCharacterAsset(worldId, id).catch(() => {})
      await read()
    }
    load().catch((error: unknown) => isCurrent && setOutcome({ error }))
    const poll = setInterval(() => void read().catch(() => {}), POLL_MS)
    return () => {
      isCurrent = false
      clearInterval(poll)
    }
  }, [service, worldId, id, revision, previewBlobHash])

  async function change(action: 'bind' | 'unlink', request: Promise<LibraryState['binding']> | undefined): Promise<boolean> {
    if (!request) return false
    setPending(action)
    setOutcome(null)
    try {
      const binding = await request
      setState((current) => ({ ...current, binding }))
      setOutcome(binding ? 'bound' : 'unlinked')
      return true
    } catch (error) {
      setOutcome({ error })
      return false
    } finally {
      setPending(null)
    }
  }

  return {
    ...state,
    pending,
    feedback:
      typeof outcome === 'string'
        ? t(`worlds.assetDialog.volcengineLibrary.feedback.${outcome}`)
        : outcome && localizeUserError(outcome.error, t, 'common.errors.requestFailed'),
    /** False when it was refused. */
    bind: (binding: ManualCharacterBinding) => change('bind', service?.bindExistingCharacterAsset(binding)),
    unlink: () =>
      change(
        'unlink',
        service?.unlinkCharacter(id).then(() => null),
      ),
  }
}
