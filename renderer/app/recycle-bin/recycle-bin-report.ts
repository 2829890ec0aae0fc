/*
 * Turns the result of a batch into what the user reads: one message, the lines behind it, and the
 * ids that failed. Failures come first in the lines; a restore adds notes on items that came back
 * under another name or without some connections. A batch without failures can therefore still
 * have lines.
 */
import type { RecycleBinBatchResult, RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { describeFileFailure } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

export type BatchKind = 'restore' | 'remove'

/** What the user reads after a batch. */
export interface RecycleBinReport {
  message: string
  /** What went wrong, and what came back in another way than it was. */
  lines: string[]
  /** These stay selected. */
  failedIds: string[]
}

export function reportRecycleBinBatch(
  { items: done, failures }: RecycleBinBatchResult,
  kind: BatchKind,
  listed: readonly RecycleBinItem[],
  t: Translate,
): RecycleBinReport {
  // Needs the list as it was when the batch was sent, to find names for ids. An id that is not
  // listed stands for itself.
  const nameOf = (id: string) => listed.find((item) => item.id === id)?.displayName ?? id
  const notes = kind === 'restore' ? done.flatMap((item) => notesOf(item, t)) : []
  // Any failure switches to the counted message: three done and one failed reads 'Done: 3, failed:
  // 1'. The counts cover what was sent, so children taken along with a project are counted, too.
  const message =
    failures.length === 0
      ? t(kind === 'restore' ? 'recycleBin.messages.restored' : 'recycleBin.messages.removed')
      : interpolateMessage(t('recycleBin.messages.partial'), { success: done.length, failed: failures.length })
  return {
    message,
    lines: [...failures.map((failure) => `${nameOf(failure.id)}: ${describeFileFailure(failure.message, t) ?? failure.message}`), ...notes],
    failedIds: failures.map(({ id }) => id),
  }
}

/**
 * One item can yield both notes. If 'Film' comes back as 'Film 2' with two connections skipped,
 * the first note names both names and the second speaks of 'Film 2', the name the user will now
 * find.
 */
function notesOf({ displayName, restoredName, skippedConnectionCount = 0 }: RecycleBinItem, t: Translate): string[] {
  const notes: string[] = []
  if (restoredName && restoredName !== displayName) {
    notes.push(interpolateMessage(t('recycleBin.messages.renamed'), { from: displayName, to: restoredName }))
  }
  if (skippedConnectionCount > 0) {
    notes.push(
      interpolateMessage(t('recycleBin.messages.skippedConnections'), { name: restoredName ?? displayName, count: skippedConnectionCount }),
    )
  }
  return notes
}
