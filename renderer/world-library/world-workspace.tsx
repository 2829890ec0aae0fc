import { useI18n } from '../foundation/texts/i18n'
import { renameStoredDraftAssetSourceNode } from '../library/worlds/rename-draft-source-node'
import type { WorldViewProps } from '../library/interface-parts'
import { useOverwrittenTextsNotice } from '../library/worlds/use-overwritten-texts-notice'
import { useWorldQuery } from '../library/worlds/world-queries'
import { Button } from '../foundation/controls'
import { WorldHeaderBar } from './world-asset-header'
import { WorldAssetWorkspace } from './world-asset-workspace'

/** The page of one world. Its left edge stays free for the rail. */
export function WorldWorkspace({ worldId, leaveGuardRef, onClose, onCreateProject }: WorldViewProps) {
  const { t } = useI18n()
  const { data: bundle = null, isPending, isError, refetch } = useWorldQuery(worldId)
  useOverwrittenTextsNotice(bundle)
  return (
    <main className="flex h-full flex-col ps-24 pe-8">
      {bundle || isPending ? (
        <WorldAssetWorkspace
          surface="page"
          bundle={bundle}
          leaveGuardRef={leaveGuardRef}
          onClose={onClose}
          onRenameDraftSourceNode={renameStoredDraftAssetSourceNode}
          onCreateProjectFromWorld={() => onCreateProject(worldId)}
        />
      ) : (
        <>
          <WorldHeaderBar onClose={onClose} />
          <div className="m-auto grid justify-items-center gap-3 text-fg-secondary">
            <p>{t(isError ? 'common.errors.requestFailed' : 'worlds.empty.gone')}</p>
            {isError && (
              <Button type="button" variant="secondary" onClick={() => void refetch()}>
                {t('common.actions.retry')}
              </Button>
            )}
          </div>
        </>
      )}
    </main>
  )
}
