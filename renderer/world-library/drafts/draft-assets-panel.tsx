import { Leaf } from 'lucide-react'
import { emptyAssetGroups } from '#interface-rules/world-assets/index'
import { collectionGridClassName } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { DraftListProps } from '../../library/projects/project-draft-assets-dialog'
import { SectionHeading } from '../browser/section-heading'
import { useFailureToast } from '../use-failure-toast'
import { CardSkeletons } from '../world-choice'
import { DraftAssetCard } from './draft-asset-card'
import { isDraftAssetNameAvailable, selectShownDrafts } from './draft-assets'
import { useLibraryDraftAssets } from './use-library-draft-assets'

/** Drafts on their own. The page of a world lists them together with its assets instead. */
export function DraftAssetsPanel({ projectId, showHeader, ...handling }: DraftListProps) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const { data, isLoading } = useLibraryDraftAssets(handling.worldId, projectId)
  const drafts = selectShownDrafts(data, '', t)
  return (
    <section className="grid gap-3">
      {showHeader && (
        <SectionHeading icon={Leaf} title={t('worlds.drafts.title')} count={drafts.length} description={t('worlds.drafts.subtitle')} />
      )}
      {!isLoading && drafts.length === 0 && <p className="text-fg-muted">{t('worlds.drafts.empty')}</p>}
      <div className={collectionGridClassName}>
        {isLoading && <CardSkeletons count={1} />}
        {drafts.map((draft) => (
          <DraftAssetCard
            key={draft.id}
            {...handling}
            draft={draft}
            onRenameDraft={(named, name) =>
              handling.onRenameDraft(named, name).catch((error) => {
                tellFailure(error)
                throw error
              })
            }
            validateTitle={(named, name) => isDraftAssetNameAvailable(emptyAssetGroups, data, named, name)}
          />
        ))}
      </div>
    </section>
  )
}
