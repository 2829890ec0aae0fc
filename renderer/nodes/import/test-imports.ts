/*
 * Replaces the local store for a test and records what is asked of it. Import requests and saved
 * versions are collected in arrays that the test can inspect afterwards, while each file's answer
 * is worked out from its name alone. Notices are read from sonner's list, less those that were
 * there at the start.
 */
import { toast } from 'sonner'
import { onTestFinished } from 'vitest'
import type { CanvasFileImport, CanvasMediaItem } from '#bridge/local-store/files'
import type { NewCanvasMediaVersion } from '#bridge/local-store/projects'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { LocalStore } from '../../library/local-store'
import { provideLocalStore } from '../../library/test-bridge'
import { classifyCanvasExternalMedia } from '../../workbench/files/canvas-file-types'

export const IMPORTED_AT = '2026-03-01T10:00:00.000Z'

/**
 * A store that takes every picture, video and sound, but for those whose names begin with the code of a failure. Files lie on
 * the disk unless their names begin with "pasted".
 */
export function provideImports(others: Partial<LocalStore> = {}) {
  const requests: CanvasFileImport[] = []
  const versions: NewCanvasMediaVersion[] = []
  const importCanvasExternalMedia = async (request: CanvasFileImport) => {
    requests.push(request)
    return { items: request.files.map(answerFile) }
  }
  const upsertCanvasMediaVersion = async (version: NewCanvasMediaVersion) => {
    versions.push(version)
    return { ...version, id: 'version', isCurrent: true } as LocalCanvasMediaVersion
  }
  // 'a.png' gets the path '/home/a.png', and answerFile takes the prefix off again.
  const getPathForFile = async ({ name }: File) => (name.startsWith('pasted') ? '' : `/home/${name}`)
  // The test's own methods come last and win. One that replaces a default here no longer fills the
  // array that belongs to it.
  provideLocalStore({ importCanvasExternalMedia, upsertCanvasMediaVersion, ...others }, { getPathForFile })
  // The list of toasts is shared by the tests of a module, so earlier ids are noted to keep their
  // notices out.
  const seen = new Set(toast.getToasts().map(({ id }) => id))
  onTestFinished(() => void toast.dismiss())
  return {
    requests,
    versions,
    /** What the user was told since, without what was only told meanwhile. */
    readNotices: () => toast.getToasts().flatMap((notice) => (seen.has(notice.id) || !('title' in notice) ? [] : [notice.title])),
  }
}

export const fileNamed = (name: string, type = '') => new File(['x'], name, { type })

function answerFile({ windowId, filePath }: CanvasFileImport['files'][number]): CanvasMediaItem {
  const fileName = filePath.replace('/home/', '')
  // 'drive_full.png' fails with 'drive_full', and the other files of the same request are still
  // imported.
  const errorCode = (['unsupported_format', 'file_too_large', 'invalid_media', 'drive_full'] as const).find((code) =>
    fileName.startsWith(code),
  )
  if (errorCode) return { status: 'failed', windowId, fileName, errorCode }
  // With an empty type the kind rests on the name, so a test file needs an ending that is
  // recognised.
  const kind = classifyCanvasExternalMedia({ name: fileName, type: '' })!
  // Pictures and videos are both 1000 by 2000 without a duration; sounds last 3 seconds and have
  // no size.
  const facts = kind === 'audio' ? { width: null, height: null, durationSeconds: 3 } : { width: 1000, height: 2000, durationSeconds: null }
  return {
    status: 'imported',
    windowId,
    media: {
      ...{ kind, fileName, ...facts, blobHash: `sha256:${fileName}`, mimeType: `${kind}/x`, sizeBytes: 1 },
      ...{ filePath: `/store/${fileName}`, previewUrl: null, createdAt: IMPORTED_AT },
    },
  }
}
