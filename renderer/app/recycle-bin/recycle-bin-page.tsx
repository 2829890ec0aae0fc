/*
 * Shows the recycle bin of the current workspace folder: a header with the button that empties it,
 * notices, the list, a batch bar while a selection is active, and two dialogs. The outer component
 * builds a key from the folder's root path and workspace id, and mounts the inner one anew when
 * that key changes. The inner one calls useRecycleBin once and hands the same result to the list
 * and both dialogs, so they work on one selection and one set of requests. Its remove buttons only
 * file a request; the removal itself runs in confirmRemoval.
 */
import { Undo2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../foundation/controls'
import { AppPageHeader } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CollectionBatchActions, CollectionBatchBar } from '../../library/collections/collection-batch-bar'
import { type LibraryViewMode, readStoredLibraryViewMode, storeLibraryViewMode } from '../../library/collections/library-view-mode'
import { LibraryViewModeControl } from '../../library/collections/library-view-mode-control'
import { useHasRecycleBin } from '../../library/use-has-recycle-bin'
import { useLocalWorkspaceFolder } from '../../library/workspace-folder/workspace-folder-context'
import { RecycleBinParentDialog, RecycleBinRemoveDialog } from './recycle-bin-dialogs'
import { RecycleBinIcon } from './recycle-bin-icon'
import { RecycleBinList } from './recycle-bin-list'
import './recycle-bin.css'
import type { RecycleBinReport } from './recycle-bin-report'
import { type RecycleBinScope, useRecycleBin } from './use-recycle-bin'

/** Everything that was deleted into the workspace folder's bins, to be restored or removed for good. */
export function RecycleBinPage({ onBack }: { onBack: () => void }) {
  const { state } = useLocalWorkspaceFolder()
  // A root path '/films' with workspace id 'w1' gives '/films:w1'. Without a state both parts are
  // empty and the key is ':', so the arrival of the state changes the key and mounts the inner
  // component anew.
  const key = `${state?.rootPath ?? ''}:${state?.workspaceId ?? ''}`
  // Lives out here because it has to outlast the keyed child: a request begun under an old key can
  // still ask which key is shown now.
  const shownKey = useRef(key)
  useEffect(() => {
    shownKey.current = key
  }, [key])
  // isCurrent keeps the key of the render that made it, while the ref moves on. If a restore
  // starts under 'A:1' and its answer comes after the switch to 'B:2', the comparison is false and
  // the answer is dropped.
  const scope = { key, revision: state?.lastScanAt ?? null, isCurrent: () => shownKey.current === key }
  // Nothing that was selected or asked in one folder counts in another.
  return <RecycleBinOfFolder key={key} scope={scope} onBack={onBack} />
}

/**
 * Has to be mounted with the scope's key as its React key, since the state inside the hook is not
 * reset when only the scope changes.
 */
function RecycleBinOfFolder({ scope, onBack }: { scope: RecycleBinScope; onBack: () => void }) {
  const { t } = useI18n()
  const bin = useRecycleBin(scope)
  const hasRecycleBin = useHasRecycleBin()
  // The reader is passed without being called, so React runs it for the first render only and not
  // on each one.
  const [viewMode, setViewMode] = useState(readStoredLibraryViewMode)
  const { selection, orderedIds } = bin

  function chooseViewMode(mode: LibraryViewMode) {
    setViewMode(mode)
    storeLibraryViewMode(mode)
  }

  // Emptying the bin asks for every listed id, the batch bar only for the selected ones. Restoring
  // waits for canRestore, which also needs the projects and Worlds; removing waits only until no
  // batch is running. allSelected compares nothing but the two sizes, so it relies on the
  // selection holding listed ids.
  return (
    <main className="recycle-bin">
      <div className="recycle-bin-head">
        <AppPageHeader
          className="min-w-0 flex-1"
          backAction={{ label: t('common.actions.back'), onClick: onBack }}
          icon={RecycleBinIcon}
          title={t('recycleBin.title')}
          description={hasRecycleBin ? t('recycleBin.description') : undefined}
        />
        <LibraryViewModeControl value={viewMode} onValueChange={chooseViewMode} />
        <Button variant="danger" disabled={bin.busy || orderedIds.length === 0} onClick={() => bin.requestRemove(orderedIds, true)}>
          {t('recycleBin.actions.empty')}
        </Button>
      </div>
      {bin.feedback && <Feedback report={bin.feedback} />}
      {bin.parentsFailed && (
        <div role="alert" className="recycle-bin-notice">
          {t('recycleBin.messages.parentsLoadFailed')}
          <Button variant="secondary" size="sm" onClick={bin.readParentsAgain}>
            {t('common.actions.retry')}
          </Button>
        </div>
      )}
      <RecycleBinList bin={bin} viewMode={viewMode} />
      {selection.active && (
        <CollectionBatchBar>
          <CollectionBatchActions
            summary={interpolateMessage(t('worlds.selection.count'), { count: selection.ids.size })}
            allSelected={selection.ids.size === orderedIds.length}
            disabled={bin.busy}
            deleteLoading={bin.removePending}
            deleteLabel={t('recycleBin.actions.remove')}
            onSelectAll={() => selection.update(new Set(orderedIds))}
            onClear={selection.clear}
            onDelete={() => bin.requestRemove([...selection.ids])}
          >
            <Button
              variant="secondary"
              iconLeft={<Undo2 />}
              disabled={!bin.canRestore}
              onClick={() => bin.requestRestore([...selection.ids])}
            >
              {t('recycleBin.actions.restore')}
            </Button>
          </CollectionBatchActions>
        </CollectionBatchBar>
      )}
      <RecycleBinRemoveDialog bin={bin} />
      <RecycleBinParentDialog bin={bin} />
    </main>
  )
}

function Feedback({ report: { message, lines } }: { report: RecycleBinReport }) {
  const { t } = useI18n()
  // The index is part of each key because two lines can read the same, for instance when two items
  // of one name fail for the same reason.
  return (
    <div role="status" className="recycle-bin-notice flex-wrap">
      {message}
      <details className="w-full">
        <summary className="cursor-pointer text-fg-secondary">{t('recycleBin.messages.details')}</summary>
        <ul className="mt-2 grid max-h-40 gap-1 overflow-y-auto text-xs text-fg-secondary select-text">
          {lines.map((line, index) => (
            <li key={`${index} ${line}`} className="wrap-anywhere">
              {line}
            </li>
          ))}
        </ul>
      </details>
    </div>
  )
}
