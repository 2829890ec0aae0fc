/*
 * Leads through an import in two steps inside a dialog: choose a source world, then choose its
 * entities and copy them. The dialog holds the single-run guard and hands it down, while the step
 * components hold the chosen world and the chosen entities. A successful run reports its result to
 * the parent and closes the dialog; a failed one leaves it open with what is still to be copied.
 */
import { useQuery } from '@tanstack/react-query'
import { ArrowLeft } from 'lucide-react'
import { useState } from 'react'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { WorldBundle, WorldSummary } from '#schema/records/world'
import { Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { collectionGridClassName, CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { logFailure, useFailureToast } from '../use-failure-toast'
import { useSingleRun } from '../use-single-run'
import { CardSkeletons, WorldChoice } from '../world-choice'
import { type EntityImportResult, importWorldEntities } from './import-world-entities'
import { SourceEntities } from './source-entities'

export interface WorldAssetImportDialogProps {
  open: boolean
  targetBundle: WorldBundle
  worlds: readonly WorldSummary[]
  onOpenChange: (open: boolean) => void
  onImported: (result: EntityImportResult) => void
}

/** Copies assets of another world into this one. */
export function WorldAssetImportDialog(props: WorldAssetImportDialogProps) {
  const { t } = useI18n()
  // Outside the content, so that a dialog which is closed and opened again starts no second run beside the first.
  const importing = useSingleRun()
  return (
    <Dialog open={props.open} onOpenChange={props.onOpenChange}>
      <DialogContent className="max-w-205">
        <DialogHeader>
          <DialogTitle>{t('worlds.import.title')}</DialogTitle>
          <DialogDescription>
            {interpolateMessage(t('worlds.import.description'), { world: props.targetBundle.world.name })}
          </DialogDescription>
        </DialogHeader>
        <ImportSteps {...props} importing={importing} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * `importing` travels with the dialog's own props, so the steps read `running` from the one guard
 * that also starts the run.
 */
type StepProps = WorldAssetImportDialogProps & { importing: ReturnType<typeof useSingleRun> }

function ImportSteps(props: StepProps) {
  const { t } = useI18n()
  // Null means the first step. Going back sets it to null again, which unmounts the entity step
  // and drops its selection.
  const [source, setSource] = useState<WorldSummary | null>(null)
  if (source) return <EntityStep {...props} source={source} onBack={() => setSource(null)} />
  // The target can't be its own source.
  const candidates = props.worlds.filter(({ id }) => id !== props.targetBundle.world.id)
  if (candidates.length === 0) return <p className="py-10 text-center text-fg-muted">{t('worlds.import.empty')}</p>
  return (
    <div className={`${collectionGridClassName} max-h-[60vh] overflow-y-auto`}>
      {candidates.map((world) => (
        <WorldChoice key={world.id} world={world} onClick={() => setSource(world)} />
      ))}
    </div>
  )
}

function EntityStep({
  source,
  targetBundle,
  importing,
  onBack,
  onImported,
  onOpenChange,
}: StepProps & { source: WorldSummary; onBack: () => void }) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const [chosen, setChosen] = useState<readonly WorldAssetSelection[]>([])
  // With `gcTime: 0` the bundle leaves the cache as soon as nothing uses it, so coming back to a
  // world later loads it afresh instead of offering an old state.
  const sourceQuery = useQuery({ queryKey: ['world-import-source', source.id], queryFn: () => getStoredWorld(source.id), gcTime: 0 })
  // Uses the updater form because the import calls it repeatedly from one closure, where `chosen`
  // is still the list from the start. It builds a new array each time, so the list that the import
  // is walking through doesn't change under it.
  const unchoose = (asset: WorldAssetSelection) => setChosen((known) => known.filter(({ entityId }) => entityId !== asset.entityId))

  // Say three entities are chosen and creating the second fails. The first has already left the
  // choice, the other two stay, and pressing the button again copies just those two. `onImported`
  // isn't called for the failed run.
  async function runImport() {
    // Without a loaded bundle there is nothing to copy from; the check also narrows the type for
    // the call below.
    if (!sourceQuery.data) return
    try {
      // What has arrived leaves the choice, so that a second try doesn't copy it again.
      onImported(await importWorldEntities(sourceQuery.data, targetBundle, chosen, unchoose))
      // Reached only after the whole import has succeeded.
      onOpenChange(false)
    } catch (error) {
      // The error ends here, so it doesn't go on to `importing.run`; it is logged and shown to the
      // user.
      logFailure('import assets', error)
      tellFailure(error)
    }
  }

  // While an import runs, going back and changing the selection are disabled, so this step stays
  // in place and the choice shrinks only through arrivals. The number on the confirm button
  // therefore counts down during the run. The button needs at least one chosen entity, and clicks
  // go through `importing.run`, not straight to `runImport`, so that the guard sees them.
  return (
    <>
      <div className="flex min-w-0 items-center gap-2">
        <Button type="button" variant="ghostSecondary" iconLeft={<ArrowLeft />} disabled={importing.running} onClick={onBack}>
          {t('worlds.import.backToWorlds')}
        </Button>
        <CutText className="font-semibold">{source.name}</CutText>
      </div>
      <div className="grid max-h-[55vh] gap-4 overflow-y-auto">
        {sourceQuery.isPending && (
          <div role="status" aria-label={t('worlds.import.loading')} className={collectionGridClassName}>
            <CardSkeletons count={3} />
          </div>
        )}
        {sourceQuery.isError && (
          <div className="grid justify-items-center gap-3 py-10">
            <p role="alert">{t('common.errors.requestFailed')}</p>
            <Button type="button" variant="secondary" onClick={() => void sourceQuery.refetch()}>
              {t('common.actions.retry')}
            </Button>
          </div>
        )}
        {sourceQuery.data && (
          <SourceEntities
            bundle={sourceQuery.data}
            chosen={chosen}
            disabled={importing.running}
            onChoose={(asset) => setChosen([...chosen, asset])}
            onUnchoose={unchoose}
          />
        )}
      </div>
      <DialogFooter>
        <Button
          type="button"
          size="lg"
          disabled={chosen.length === 0}
          loading={importing.running}
          onClick={() => void importing.run(runImport)}
        >
          {interpolateMessage(t('worlds.import.confirm'), { count: chosen.length })}
        </Button>
      </DialogFooter>
    </>
  )
}
