/*
 * Draws the sample project as a card or a list row and creates it on a click. The click starts a
 * mutation on the local store; on success the cached store data is read again and the new project
 * is opened. Both shapes take their behaviour from one set of shared props, so loading, failure
 * notice and click work alike in them.
 */
import { useMutation } from '@tanstack/react-query'
import { TriangleAlert } from 'lucide-react'
import { isWorkspaceWriteRequired, localizeUserError } from '../../foundation/errors'
import { MediaThumbnail } from '../../foundation/media'
import {
  collectionMediaZoomClassName,
  LibraryEntityCard,
  LibraryEntityRow,
  starterProjectListColumnTemplate,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { CardNoticeOverlay } from '../../library/collections/card-notice'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { localStore } from '../../library/local-store'
import starterCover from './rainy-night.png'

interface StarterProjectCardProps {
  onOpenProject: (projectId: string) => void
  variant?: LibraryViewMode
}

/** Offers the sample project to whoever doesn't have it. A plain browser has none to offer. */
export function StarterProjectCard({ onOpenProject, variant = 'cards' }: StarterProjectCardProps) {
  const { t } = useI18n()
  // Checked for null after the hooks, since React needs the same hooks on every render. The
  // mutation can rely on a store because nothing clickable is rendered without one.
  const store = localStore()
  const creation = useMutation({
    mutationFn: () => store!.createStarterProject(),
    // The mutation counts as pending until this promise settles, so the card keeps its loading
    // state while the lists are read again. The key is a prefix: it reaches the queries whose keys
    // begin with 'local-store'.
    onSuccess: async ({ projectId }, _input, _result, { client }) => {
      // The list must hold the project before it can be opened.
      await client.invalidateQueries({ queryKey: ['local-store'] })
      onOpenProject(projectId)
    },
  })
  if (!store) return null

  // A refused folder has its own notice.
  const hasFailed = creation.isError && !isWorkspaceWriteRequired(creation.error)
  // After a failure the mutation is no longer pending, so this offers the creation again.
  const status = (
    <span className="flex-none text-xs whitespace-nowrap text-fg-brand">
      {t(creation.isPending ? 'starter.creating' : 'starter.create')}
    </span>
  )
  // The detail goes through a Set because localizeUserError is given 'starter.error' as its key,
  // too. If both texts come out equal, one line is shown instead of the same line twice.
  const shared = {
    ariaLabel: `${t('starter.create')} · ${t('starter.title')}`,
    loading: creation.isPending,
    // A click after a failure tries again, and the notice disappears meanwhile, as a pending
    // mutation is not in its error state.
    onClick: () => creation.mutate(),
    preview: (
      <MediaThumbnail
        kind="image"
        src={starterCover}
        alt={t('starter.title')}
        className="size-full"
        imageClassName={collectionMediaZoomClassName}
      />
    ),
    previewOverlay: hasFailed && (
      <CardNoticeOverlay
        tone="danger"
        icon={<TriangleAlert size={14} />}
        summary={t('common.cardNotices.operationFailed')}
        detail={[...new Set([t('starter.error'), localizeUserError(creation.error, t, 'starter.error')])].join('\n')}
        className="z-(--z-card-action)"
      />
    ),
  }
  if (variant === 'list') {
    return (
      <div className="w-fit min-w-80">
        <LibraryEntityRow {...shared} leading={null} columnTemplate={starterProjectListColumnTemplate}>
          <div className="flex min-w-0 items-center justify-between gap-4">
            <div className="min-w-0">
              <p className="truncate text-base font-semibold tracking-title text-fg">{t('starter.cardTitle')}</p>
              <p className="truncate text-xs text-fg-muted">{t('starter.description')}</p>
            </div>
            {status}
          </div>
        </LibraryEntityRow>
      </div>
    )
  }
  // The card leaves the status text out after a failure, where the notice speaks instead; the row
  // above keeps it.
  return (
    <LibraryEntityCard {...shared} previewBadge={t('starter.badge')} previewBadgePlacement="left">
      <div className="flex h-6 items-center">
        <p className="truncate text-base font-semibold tracking-title">{t('starter.cardTitle')}</p>
      </div>
      <div className="flex justify-between gap-2">
        <p className="truncate text-xs text-fg-muted">{t('starter.description')}</p>
        {!hasFailed && status}
      </div>
    </LibraryEntityCard>
  )
}
