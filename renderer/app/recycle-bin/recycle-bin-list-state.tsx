/*
 * Chooses among four messages for a bin without items: loading, a failed reading with a retry, no
 * bin to read, and an empty one. The order of the checks matters, as each later one takes the
 * earlier for ruled out.
 */
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { AppearLate } from '../../library/appear-late'
import { RecycleBinIcon } from './recycle-bin-icon'
import { NO_RECYCLE_BIN } from './recycle-bin-queries'
import type { RecycleBin } from './use-recycle-bin'

/** What stands in place of the items while there are none. */
export function RecycleBinListState({ list }: { list: RecycleBin['list'] }) {
  const { t } = useI18n()
  if (list.isPending) {
    return (
      <Centred>
        <AppearLate>
          <p role="status" className="appear-late text-fg-secondary">
            {t('recycleBin.loading')}
          </p>
        </AppearLate>
      </Centred>
    )
  }
  // The query reports a missing bin as an error with this message. It is told apart here because
  // it is a state to explain, not a failure to retry.
  const unavailable = list.error?.message === NO_RECYCLE_BIN
  if (list.isError && !unavailable) {
    return (
      <Centred>
        <p role="alert">{t('recycleBin.messages.loadFailed')}</p>
        <Button variant="secondary" loading={list.isFetching} className="mt-2" onClick={() => void list.refetch()}>
          {t('common.actions.retry')}
        </Button>
      </Centred>
    )
  }
  // Both states have a title and a description under the same names, so the prefix is enough to
  // choose.
  const texts = unavailable ? 'recycleBin.unavailable' : 'recycleBin.empty'
  return (
    <Centred>
      <RecycleBinIcon size={32} className="mb-2 text-fg-muted" />
      <h2 className="text-lg font-semibold tracking-title">{t(`${texts}.title`)}</h2>
      <p className="text-fg-secondary">{t(`${texts}.description`)}</p>
    </Centred>
  )
}

const Centred = ({ children }: { children: ReactNode }) => (
  <div className="grid h-full place-content-center justify-items-center gap-1 text-center">{children}</div>
)
