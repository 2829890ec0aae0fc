import { isRecord, type JsonRecord, toList } from '../record-reading'
import type { CanvasConnection, CanvasDocument, CanvasGroup, CanvasMode, CanvasWindow } from './canvas-document'

type Defaults<Entry> = Omit<Entry, 'id' | 'createdBy'>

const WINDOW: Defaults<CanvasWindow> = {
  type: '',
  title: '',
  x: 0,
  y: 0,
  width: 320,
  height: 320,
  zIndex: 1,
  data: {},
  updatedAt: '',
}
const CONNECTION: Defaults<CanvasConnection> = { fromWindowId: '', toWindowId: '', createdAt: '' }
const GROUP: Defaults<CanvasGroup> = {
  title: '',
  windowIds: [],
  backgroundColor: 'gray',
  x: 0,
  y: 0,
  width: 0,
  height: 0,
  createdAt: '',
  updatedAt: '',
}

/** World units. No canvas reaches that far, and sums with larger numbers go wrong. */
const FARTHEST = 1e9

/** Whether a stored value is a canvas document, which may still be damaged. */
export function isCanvasDocument(value: unknown): value is JsonRecord & { windows: unknown[] } {
  return isRecord(value) && Array.isArray(value.windows)
}

/**
 * The stored document, opened in that mode; nothing for a value that is none. Many programs write canvases, and one damaged
 * entry must not keep a project from opening: whatever lacks a field, or has it of another kind, gets a plain one, and of two
 * entries with one id the second gets its own. The viewport is for the reader to judge, who knows the size of the view.
 */
export function readCanvasDocument(value: unknown, mode: CanvasMode): CanvasDocument | undefined {
  if (!isCanvasDocument(value)) return undefined
  const { id, title, updatedAt, ...others } = value
  return {
    id: typeof id === 'string' && id !== '' ? id : 'canvas',
    title: typeof title === 'string' ? title : '',
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
    ...others,
    mode,
    windows: readEntries(value.windows, 'window', WINDOW),
    connections: readEntries(value.connections, 'connection', CONNECTION),
    groups: readEntries(value.groups, 'group', GROUP),
  } as CanvasDocument
}

function readEntries(list: unknown, kind: string, defaults: object): JsonRecord[] {
  const entries = toList(list).filter(isRecord)
  const ids = new Set(entries.map(({ id }) => id))
  const named = new Set<unknown>([''])
  return entries.map((entry, index) => {
    const fields = Object.fromEntries(
      Object.entries(defaults).filter(([key, value]) => !isOfSameKind(entry[key], value) || isFlat(key, entry[key])),
    )
    if (typeof entry.id !== 'string' || named.has(entry.id)) fields.id = inventId(`${kind}-${index + 1}`, ids)
    named.add(entry.id)
    return Object.keys(fields).length > 0 ? { ...entry, ...fields } : entry
  })
}

/** Everybody who reads the same document must find the same id, or an edit of one would be lost on the other's. */
function inventId(proposal: string, taken: ReadonlySet<unknown>): string {
  return taken.has(proposal) ? inventId(`${proposal}-`, taken) : proposal
}

/** Nobody would find a node without a size. */
function isFlat(key: string, value: unknown): boolean {
  return (key === 'width' || key === 'height') && Number(value) <= 0
}

function isOfSameKind(value: unknown, sample: unknown): boolean {
  if (typeof sample === 'number') return typeof value === 'number' && Math.abs(value) <= FARTHEST
  return typeof value === typeof sample && isRecord(value) === isRecord(sample) && Array.isArray(value) === Array.isArray(sample)
}
