/*
 * Drives the deletion actions through a test editor and checks what is left of the document, which
 * notices were shown and which commits were made. A test sets up a small canvas, asks for a
 * deletion or an undo, and then often presses the notice's button or answers the pending question.
 * Notices are caught by spies on the shared toast object, so the button can be pressed without any
 * interface. The order of steps within a test matters: the button belongs to the latest notice,
 * and undo and redo walk through the edits made before.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import { createSampleConnection, createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { appToast, type ToastOptions } from '../../foundation/toasts'
import { NO_CONNECTION_DRAFT } from '../editor/editor-state'
import { createTestEditor } from '../editor/test-editor'

const node = createSampleWindow
/**
 * Mapping gives an array of unknown length. The cast states that there are three, so that each
 * name has a definite type.
 */
const [a, b, c] = ['a', 'b', 'c'].map((id) => node({ id })) as [ReturnType<typeof node>, ReturnType<typeof node>, ReturnType<typeof node>]
const script = node({ id: 'script', type: 'script' })

/**
 * The groups overlap in a: without it the trio still has two members, but the pair has one and
 * falls below the minimum. So one deletion shows a group that shrinks and a group that goes.
 */
const CANVAS = {
  windows: [a, b, c, script],
  connections: [createSampleConnection('a', 'script'), createSampleConnection('b', 'script')],
  groups: [createSampleGroup('trio', [a, b, c]), createSampleGroup('pair', [a, script])],
}

/** The document as far as deletions concern it. */
const summary = ({ windows, connections, groups }: CanvasDocument) => ({
  windows: windows.map(({ id }) => id).toSorted(),
  connections: connections.map(({ id }) => id).toSorted(),
  groups: Object.fromEntries(groups.map(({ id, windowIds }) => [id, windowIds.join(' ')])),
})
/**
 * Nodes and connections are listed sorted, as the summary sorts them, because a restored item is
 * appended at the end. The members of a group keep their order, which compositions depend on.
 */
const WHOLE = {
  windows: ['a', 'b', 'c', 'script'],
  connections: ['a>script', 'b>script'],
  groups: { trio: 'a b c', pair: 'a script' },
}

// The spies sit on an object that the tests share, so without this their calls and replacements
// would reach into the next test.
afterEach(() => void vi.restoreAllMocks())

/** Answers a press of the notice's button. */
function watchNotices() {
  const dismiss = vi.spyOn(appToast, 'dismiss').mockImplementation(() => {})
  // The object itself is handed out and changed later, so reading press from it gives the button
  // of the latest notice. A test that needs an older button has to copy it before the next notice.
  const notices = { shown: [] as string[], press: () => {}, dismiss }
  // Finished deletions use the success tone, while an undo that took results away uses info. Both
  // land in one list, in the order shown.
  for (const tone of ['success', 'info'] as const)
    vi.spyOn(appToast, tone).mockImplementation((message, options?: ToastOptions) => {
      // A notice in these tones without an action would throw here, so each must offer a way back.
      const { onClick } = options!.action as unknown as { onClick: () => void }
      notices.press = onClick
      return notices.shown.push(message)
    })
  vi.spyOn(appToast, 'error').mockImplementation((message) => notices.shown.push(message))
  return notices
}

test('a node goes at once, with its connections and its place in groups, and nothing names it any more', async () => {
  const notices = watchNotices()
  // Every one of these fields names a or something that goes with it, so that a reference left
  // behind would show up below.
  const editor = createTestEditor(CANVAS, {
    ...{ selectedWindowId: 'a', selectedWindowIds: ['a', 'b'], selectedGroupId: 'pair', selectedConnectionId: 'a>script' },
    ...{ connectingFromWindowId: 'a', connectionDraftPoint: { x: 1, y: 1 }, editingTextWindowId: 'a' },
  })
  await editor.requestDeleteWindow('a')
  expect(summary(editor.documentRef.current)).toEqual({
    windows: ['b', 'c', 'script'],
    connections: ['b>script'],
    groups: { trio: 'b c' },
  })
  expect(editor.get()).toMatchObject({
    ...NO_CONNECTION_DRAFT,
    ...{ selectedWindowId: null, selectedWindowIds: ['b'], selectedGroupId: null, selectedConnectionId: null, editingTextWindowId: null },
  })
  expect(notices.shown).toEqual(['Node deleted'])
  // The rename is a step of its own after the deletion. The first undo takes back just that, with
  // a still missing, so the notice has to stay. The second brings a back, and the watcher on the
  // store dismisses the notice.
  editor.renameWindow('b', 'Rain')
  editor.undo()
  expect(notices.dismiss).not.toHaveBeenCalled()
  editor.undo()
  expect(summary(editor.documentRef.current)).toEqual(WHOLE)
  expect(notices.dismiss).toHaveBeenCalledOnce()
})

describe('the way back in the notice', () => {
  test('leaves no undo step when nothing else happened', async () => {
    const notices = watchNotices()
    const editor = createTestEditor(CANVAS)
    await editor.requestDeleteWindow('a')
    // The press saves with the same transaction id as the deletion, so the two cancel out and no
    // step is left.
    notices.press()
    expect(summary(editor.documentRef.current)).toEqual(WHOLE)
    expect(editor.get().historyState.canUndo).toBe(false)
  })

  test('gives a film the clips of a deleted video as they were cut', async () => {
    const notices = watchNotices()
    const video = (id: string) =>
      node({ id, type: 'video-generation', data: { status: 'complete', videoBlobHash: `sha256:${id}`, videoResultDurationSeconds: 8 } })
    const connections = ['first', 'second'].map((id) => createSampleConnection(id, 'film'))
    const editor = createTestEditor({ windows: [video('first'), video('second'), node({ id: 'film', type: 'composition' })], connections })
    const readClips = () => editor.documentRef.current.windows.find(({ id }) => id === 'film')!.data.clips as CompositionClip[]
    editor.updateWindowWithoutHistory('first', (window) => ({ ...window, title: 'Harbour' }))
    // The second video starts at 0 and the first at 8, against the order of the connections. That
    // and the trimmed start are details that would be lost if the clips were simply made anew.
    const clips = readClips().map((clip) => ({ ...clip, trimStart: 2, startOffset: clip.sourceWindowId === 'first' ? 8 : 0 }))
    editor.updateWindowDataWithoutHistory('film', { clips, clipOrderMode: 'manual' })
    const cut = readClips()
    expect(cut.map(({ sourceWindowId }) => sourceWindowId)).toEqual(['second', 'first'])
    await editor.requestDeleteWindow('second')
    expect(readClips()).toHaveLength(1)
    notices.press()
    // The film itself was never deleted, so its clips come from the patch between the documents
    // before and after the deletion, and not from the list of deleted nodes.
    expect(readClips()).toEqual(cut)
    expect(editor.get().historyState.canUndo).toBe(false)
  })

  test('undoes that deletion whatever was done since, and only once', async () => {
    const notices = watchNotices()
    const editor = createTestEditor(CANVAS)
    await editor.requestDeleteWindow('a')
    // The button of the first notice is kept, since deleting c replaces it. It still holds the way
    // back for a alone.
    const { press } = notices
    editor.renameWindow('b', 'Rain')
    await editor.requestDeleteWindow('c')
    press()
    // The second press finds a present and saves nothing. So there are four commits: two
    // deletions, one rename and one return.
    press()
    expect(summary(editor.documentRef.current)).toEqual({
      windows: ['a', 'b', 'script'],
      connections: WHOLE.connections,
      // The trio was down to one member.
      groups: { trio: 'a b', pair: 'a script' },
    })
    expect(editor.documentRef.current.windows.find(({ id }) => id === 'b')?.title).toBe('Rain')
    expect(editor.commits).toHaveLength(4)
  })
})

describe('an undo that takes a node away', () => {
  const story = node({ id: 'story', type: 'text-editor', data: { text: 'Rain.' } })
  const find = (editor: ReturnType<typeof createTestEditor>, id: string) =>
    editor.documentRef.current.windows.find((window) => window.id === id)

  test('tells that a storyboard went with it, and brings that back whatever was done since', () => {
    const notices = watchNotices()
    const editor = createTestEditor({ windows: [story] })
    editor.renameWindow('story', 'Harbour')
    const id = editor.prepareScriptFromTextWindow('story', 'Rain.')!
    const storyboard = createSampleScript([{ ...createSampleShot({ index: 1 }), finalPrompt: 'My own prompt' }])
    // Written without history, so the undo step that added the node knows nothing of this
    // storyboard, and a redo alone could not be relied on for it.
    editor.updateWindowDataWithoutHistory(id, { script: storyboard })
    const { connections } = editor.documentRef.current
    editor.undo()
    expect(find(editor, id)).toBeUndefined()
    expect(notices.shown).toEqual(['Undo has removed finished work'])
    editor.undo()
    // Counted before the press, because bringing the node back must not use up or clear the steps
    // that can still be redone.
    const { redoCount } = editor.get().historyState
    notices.press()
    expect(find(editor, id)?.data.script).toEqual(storyboard)
    expect(editor.documentRef.current.connections).toEqual(connections)
    expect(editor.get().historyState.redoCount).toBe(redoCount)
    editor.redo()
    expect(find(editor, 'story')?.title).toBe('Harbour')
    // The first redo gave the title back, and this one repeats the adding of the script. Undoing
    // that takes the node away again, which makes the second notice.
    editor.redo()
    editor.undo()
    expect(notices.shown).toHaveLength(2)
    editor.renameWindow('story', 'Pier')
    notices.press()
    expect(find(editor, id)?.data.script).toEqual(storyboard)
    expect(find(editor, 'story')?.title).toBe('Pier')
  })

  test('brings back at once what several in a row have taken, and nothing from before another edit', () => {
    const notices = watchNotices()
    const editor = createTestEditor({ windows: [story] })
    function addPicture(id: string) {
      const { windows, connections } = editor.documentRef.current
      // Each picture hangs on the node before it: story to a, then a to b. A connection returns
      // only if both its ends are there, so a has to be restored before b, the reverse of the
      // order in which they were taken.
      const added = {
        windows: [...windows, node({ id, type: 'image-generation' })],
        connections: [...connections, createSampleConnection(windows.at(-1)!.id, id)],
      }
      editor.saveDocument({ ...editor.documentRef.current, ...added }, recordedCanvasHistoryCommit('node.add'))
      // The picture arrives after the recorded step, as a generated result does, so undoing the
      // step takes away more than it added.
      editor.updateWindowDataWithoutHistory(id, { imageBlobHash: `sha256:${id}` })
    }
    const undoTwice = () => [editor.undo(), editor.undo()]
    for (const id of ['a', 'b']) addPicture(id)
    const { windows, connections } = editor.documentRef.current
    undoTwice()
    expect(editor.documentRef.current.windows).toEqual([story])
    notices.press()
    expect(editor.documentRef.current).toMatchObject({ windows, connections })

    for (const _ of ['a', 'b']) editor.redo()
    undoTwice()
    // Adding c and d is a new edit between the undos. The steps that took a and b no longer belong
    // to the row, so the press below brings back c and d alone.
    for (const id of ['c', 'd']) addPicture(id)
    undoTwice()
    notices.press()
    expect(editor.documentRef.current.windows.map(({ id }) => id)).toEqual(['story', 'c', 'd'])
  })

  // What is in added belongs to the undo step itself, and what is in since comes afterwards
  // without history. The pasted picture has its hash in the step, so nothing is told, while the
  // same hash arriving later counts as finished work.
  test.each([
    { name: 'an empty one', type: 'image-generation', added: {}, since: { status: 'error' }, isTold: false },
    { name: 'an empty script', type: 'script', added: {}, since: { status: 'error' }, isTold: false },
    { name: 'a pasted picture', type: 'image-generation', added: { imageBlobHash: 'sha256:a' }, since: {}, isTold: false },
    { name: 'a generated picture', type: 'image-generation', added: {}, since: { imageBlobHash: 'sha256:a' }, isTold: true },
    { name: 'a generated clip', type: 'video-generation', added: {}, since: { videoBlobHash: 'sha256:a' }, isTold: true },
  ])('says so only for results that came later: $name', ({ type, added, since, isTold }) => {
    const notices = watchNotices()
    const editor = createTestEditor({ windows: [story] })
    editor.saveDocument(
      { ...editor.documentRef.current, windows: [story, node({ id: 'new', type, data: added })] },
      recordedCanvasHistoryCommit('node.paste'),
    )
    editor.updateWindowDataWithoutHistory('new', since)
    editor.undo()
    expect(find(editor, 'new')).toBeUndefined()
    expect(notices.shown).toHaveLength(isTold ? 1 : 0)
  })
})

describe('the user is asked', () => {
  // The plan drops ids that are not in the document and follows the document's order, so c, a,
  // gone becomes a, c. With script and gone a single node is left, which is asked about as a node
  // because it has a production.
  test.each([
    { name: 'a group', selection: { selectedGroupId: 'trio' }, kind: 'group', windowIds: ['a', 'b', 'c'] },
    { name: 'several nodes', selection: { selectedWindowIds: ['c', 'a', 'gone'] }, kind: 'selection', windowIds: ['a', 'c'] },
    {
      name: 'one script among what was selected',
      selection: { selectedWindowIds: ['script', 'gone'] },
      kind: 'node',
      windowIds: ['script'],
    },
  ])('about $name', async ({ selection, kind, windowIds }) => {
    watchNotices()
    const editor = createTestEditor(CANVAS, selection)
    editor.requestDeleteActiveCollection()
    // Nothing is awaited before this, as the question is set before the request first waits.
    expect(editor.get().pendingCanvasDeletion).toMatchObject({ kind, plan: { windowIds } })
    expect(editor.commits).toEqual([])
    await editor.confirmCanvasDeletion()
    expect(editor.commits.map((commit) => commit.kind)).toEqual([`${kind}.delete`])
    expect(editor.get().pendingCanvasDeletion).toBeNull()
  })

  test('about a production, with the shots of its storyboard', async () => {
    const shots = [1, 2, 3].map((index) => createSampleShot({ index }))
    // The two lists differ in length on purpose: one shot against three editorial shots. The count
    // takes the editorial ones when they exist, hence 3.
    const grouped = { ...createSampleScript(shots.slice(0, 1)), editorialShots: shots }
    const editor = createTestEditor({ ...CANVAS, windows: [a, { ...script, data: { script: grouped } }] })
    await editor.requestDeleteWindow('script')
    const none = { assetCount: 0, videoCount: 0, compositionCount: 0, sharedAssetCount: 0 }
    expect(editor.get().pendingCanvasDeletion?.plan.productionImpact).toEqual({ storyboardCount: 3, ...none })
  })

  test('about nothing that is not shown', async () => {
    // One id has a type without a node definition and the other is in no document. Either way the
    // plan is null, by whichever of the three requests it is reached.
    const editor = createTestEditor({ windows: [node({ id: 'later', type: 'later' })] }, { selectedWindowIds: ['later', 'gone'] })
    editor.requestDeleteActiveCollection()
    editor.requestDeleteWindows(['later', 'gone'])
    await editor.requestDeleteWindow('gone')
    expect(editor.get().pendingCanvasDeletion).toBeNull()
    expect(editor.commits).toEqual([])
  })

  test('and the question goes when somebody else has deleted the nodes meanwhile', async () => {
    const editor = createTestEditor(CANVAS, { selectedGroupId: 'trio' })
    editor.requestDeleteActiveCollection()
    editor.saveDocument({ ...editor.documentRef.current, windows: [script] })
    await editor.confirmCanvasDeletion()
    expect(editor.get().pendingCanvasDeletion).toBeNull()
    // The one commit is the outside change. Confirming found an empty plan, so it closed the
    // question without saving.
    expect(editor.commits).toHaveLength(1)
  })
})

test('a refused deletion keeps the question and says nothing', async () => {
  const notices = watchNotices()
  const editor = createTestEditor(CANVAS, { selectedGroupId: 'trio' })
  editor.requestDeleteActiveCollection()
  editor.refusesChanges = true
  const before = editor.get()
  await editor.confirmCanvasDeletion()
  // The very same state object, so the refusal changed nothing at all, the question included.
  expect(editor.get()).toBe(before)
  expect(notices.shown).toEqual([])
})

test('what could not be stored comes back, beside what was made meanwhile, and the user may try again', async () => {
  const notices = watchNotices()
  const editor = createTestEditor(CANVAS, { selectedGroupId: 'trio' })
  let fail = (_error: Error) => {}
  // The promise stays open until the test rejects it, which leaves time to edit the document
  // between the deletion and its failure.
  const flushPersistence = vi.fn(() => new Promise<void>((_resolve, reject) => (fail = reject)))
  // This works after the actions were created because they read flushPersistence from the editor
  // at each deletion.
  Object.assign(editor, { flushPersistence })
  editor.requestDeleteActiveCollection()
  const deleting = editor.confirmCanvasDeletion()
  // Ignored while the first is under way. Otherwise it would find the nodes gone already and close
  // the question, which has to survive the failure.
  await editor.confirmCanvasDeletion()
  const { current } = editor.documentRef
  const again = node({ id: 'a', title: 'Made again' })
  editor.saveDocument({ ...current, windows: [...current.windows, node({ id: 'new' }), again] })
  fail(new Error('disk full'))
  await deleting
  expect(summary(editor.documentRef.current)).toEqual({ ...WHOLE, windows: ['a', 'b', 'c', 'new', 'script'] })
  // Compared by identity: a node made meanwhile under a deleted id is kept, and the old one is not
  // put over it.
  expect(editor.documentRef.current.windows).toContain(again)
  expect(editor.commits.at(-1)).toMatchObject({ kind: 'system.failed-deletion-rollback', history: 'ignore' })
  expect(notices.shown).toEqual(['Could not be saved'])
  expect(editor.get().pendingCanvasDeletion?.kind).toBe('group')

  flushPersistence.mockResolvedValue()
  await editor.confirmCanvasDeletion()
  expect(editor.documentRef.current.windows.map(({ id }) => id).toSorted()).toEqual(['new', 'script'])
})

test('the way back puts no node into two groups', async () => {
  const notices = watchNotices()
  const editor = createTestEditor({ windows: [a, b, c], groups: [createSampleGroup('first', [a, b])] })
  await editor.requestDeleteWindow('a')
  // Without a the first group was down to b and went. Now b belongs to another group, so the
  // restored first would have a alone, too few to bring it back.
  editor.saveDocument({ ...editor.documentRef.current, groups: [createSampleGroup('second', [b, c])] })
  notices.press()
  expect(summary(editor.documentRef.current)).toMatchObject({ windows: ['a', 'b', 'c'] })
  expect(summary(editor.documentRef.current).groups).toEqual({ second: 'b c' })
})

test('a project that is left while a deletion is stored offers no way back', async () => {
  const notices = watchNotices()
  const editor = createTestEditor(CANVAS)
  const deleting = editor.requestDeleteWindow('c')
  // The deletion is saved by now and waits to be stored. Whether the editor is open is asked after
  // that wait, so closing it here is early enough to suppress the notice.
  editor.isClosed = true
  await deleting
  expect(notices.shown).toEqual([])
})
