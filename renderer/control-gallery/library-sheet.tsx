/*
 * Draws a small film library, page and workspace headers, and two inspector drawers from fixed
 * sample data. The library keeps one selection that clicks, checkboxes and the marquee share, and
 * hands it back to the cards or rows on the next render. Renames live in a separate map over the
 * constant list, so they last until the page reloads. The headers and inspectors keep their own
 * state and do not touch the library's.
 */
import { Box, Download, Folder, FolderOpen, Globe, Image, Pencil, Settings, Trash2, Users } from 'lucide-react'
import { type MouseEvent, useRef, useState } from 'react'
import { Badge, Button, Segment, Segments, Skeleton, ViewfinderCorners } from '../foundation/controls'
import {
  AppPageHeader,
  CollectionCreateCard,
  CollectionSelectionCheckbox,
  CutText,
  collectionGridClassName,
  collectionImageClassName,
  EditableWorkspaceTitle,
  type EntityAction,
  EntityMoreMenu,
  ImageFullScreen,
  InspectorDrawer,
  LibraryEntityCard,
  LibraryEntityRow,
  libraryEntityCardSizeClass,
  libraryEntityListColumnTemplate,
  WorkspaceBreadcrumb,
  WorkspaceHeaderBar,
  WorkspaceHeaderIdentity,
} from '../foundation/page-chrome'
import { getCollectionClickSelection, getCollectionItemClickSelection, MarqueeSelectionSurface } from '../foundation/selection'
import harbour from './harbour.svg'
import linyue from './linyue.svg'
import { Group, Sheet } from './sheet'

/**
 * The text of one card or row. `id` is the React key, the selection id and the key of the rename
 * maps, so it has to be unique. `edited` is shown as written and is not parsed. Without a
 * `picture`, the preview falls back to a folder icon.
 */
interface Film {
  id: string
  name: string
  workspace: string
  edited: string
  picture?: string
}

/**
 * Sample films in drawing order. The names mix scripts, the last workspace name is long enough to
 * need cutting, and the last film has no picture, so those cases are visible side by side. The
 * initial selection refers to `bamboo` by id; changing that id here means changing it there too.
 */
const FILMS: Film[] = [
  { id: 'rain', name: 'Rainy Night 雨夜', workspace: 'Personal', edited: 'Dec 24, 21:08', picture: harbour },
  { id: 'salt', name: 'The Salt Lighthouse', workspace: 'Personal', edited: 'Dec 23, 16:40', picture: linyue },
  { id: 'bamboo', name: '竹林来信', workspace: 'Studio North', edited: 'Dec 22, 09:15', picture: harbour },
  { id: 'train', name: 'Last Train to Hokuto 北斗行き', workspace: 'Personal', edited: 'Dec 20, 23:51', picture: linyue },
  { id: 'moon', name: 'Paper Moon Harbour', workspace: 'This device', edited: 'Dec 18, 14:02', picture: harbour },
  { id: 'untitled', name: 'Untitled project', workspace: 'The whole of Studio North and its friends', edited: 'Dec 9, 10:03' },
]

/** A working library, and the headers of pages and workspaces. */
export function LibrarySheet() {
  // New titles by film id. A film without an entry shows its name from `FILMS`, which itself stays
  // unchanged.
  const [names, setNames] = useState<Record<string, string>>({})
  // Counts rename requests by film id. The menu's Rename adds one, so the title gets an
  // `editRequestKey` it has not had before: the first request for `rain` goes from a missing
  // entry, read as 0, to 1, and the next to 2. A boolean would not change on a second request.
  const [renames, setRenames] = useState<Record<string, number>>({})
  // Starts with one film selected, so the first render already shows checkboxes and cards as they
  // look during a selection.
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(new Set(['bamboo']))
  // The film the next selection step is measured from. It is a ref because nothing drawn depends
  // on it; `click` and `toggle` both pass it in and store the anchor they get back.
  const anchorId = useRef<string | null>(null)
  const [asList, setAsList] = useState(false)
  // The same order as the cards and rows below, since both come from `FILMS`. The selection
  // helpers and the marquee are given this order, so sorting the display alone would make them
  // disagree with what is on screen.
  const orderedIds = FILMS.map(({ id }) => id)

  // Turns a click on a card or row into a new selection. The event itself serves as the modifiers,
  // because it carries the Ctrl, Meta and Shift flags.
  function click(id: string, event: MouseEvent) {
    // The second click of a double click has `detail` 2 and is dropped, so a double click changes
    // the selection once. Clicks made from the keyboard have `detail` 0 and pass.
    if (event.detail > 1) return
    const next = getCollectionItemClickSelection({ id, orderedIds, selectedIds, anchorId: anchorId.current, modifiers: event })
    // An empty result means this click leaves both the selection and the anchor as they were.
    if (!next) return
    anchorId.current = next.anchorId
    setSelectedIds(next.selectedIds)
  }

  // The checkbox path. It acts as a click with Ctrl held, whatever keys are really down, so
  // ticking one film is meant to add or remove it without replacing the rest of the selection.
  function toggle(id: string) {
    const modifiers = { ctrlKey: true, metaKey: false, shiftKey: false }
    const next = getCollectionClickSelection({ id, orderedIds, selectedIds, anchorId: anchorId.current, modifiers })
    anchorId.current = next.anchorId
    setSelectedIds(next.selectedIds)
  }

  // Builds one card or row. It is called as a plain function by `FILMS.map`, not rendered as a
  // component, so it must not use hooks; it reads the state of `LibrarySheet` directly. The key
  // therefore sits on the element it returns.
  function item({ id, name, workspace, edited, picture }: Film) {
    const selected = selectedIds.has(id)
    // Only Rename has an effect here; the other entries show how the menu looks, including a
    // destructive and a disabled one. The same list feeds the More button and the context menu.
    const actions: EntityAction[] = [
      { id: 'delete', label: 'Delete project', icon: Trash2, destructive: true, onSelect: () => {} },
      { id: 'rename', label: 'Rename', icon: Pencil, onSelect: () => setRenames({ ...renames, [id]: (renames[id] ?? 0) + 1 }) },
      { id: 'export', label: 'Export project', icon: Download, disabled: true, onSelect: () => {} },
      { id: 'reveal', label: 'Show in folder', icon: Folder, onSelect: () => {} },
    ]
    // The same title serves both views. Cards and rows are different component types, so switching
    // the view mounts it anew; a saved name survives because it is kept in `names`.
    const title = (
      <EditableWorkspaceTitle
        value={names[id] ?? name}
        labels={{ edit: 'Rename', confirm: 'Save' }}
        editRequestKey={renames[id] ?? 0}
        onRename={async (next) => setNames({ ...names, [id]: next })}
        className={`h-6 text-base font-semibold tracking-title text-fg ${asList ? 'max-w-full justify-self-start' : 'flex-1'}`}
      />
    )
    const more = <EntityMoreMenu actions={actions} label="More" triggerSize="iconSm" />
    const checkbox = (
      <CollectionSelectionCheckbox
        selected={selected}
        selectionActive={selectedIds.size > 0}
        placement={asList ? 'inline' : 'overlay'}
        label={`Select ${name}`}
        onToggle={() => toggle(id)}
      />
    )
    // Props that cards and rows have in common. `ariaPressed` is undefined while nothing is
    // selected; as soon as one film is, the others get an explicit false.
    const shared = {
      ariaLabel: name,
      selected,
      ariaPressed: selectedIds.size > 0 ? selected : undefined,
      selectionId: id,
      contextActions: actions,
      onClick: (event: MouseEvent) => click(id, event),
      preview: picture ? (
        <img src={picture} alt="" className={collectionImageClassName} />
      ) : (
        <span className="grid size-full place-items-center text-fg-muted">
          {!asList && <ViewfinderCorners />}
          <FolderOpen />
        </span>
      ),
    }
    // The row receives its cells as direct children, so their order has to fit
    // `libraryEntityListColumnTemplate`. The card stacks the same pieces and puts the checkbox
    // over the preview.
    return asList ? (
      <LibraryEntityRow key={id} {...shared} leading={checkbox} columnTemplate={libraryEntityListColumnTemplate}>
        {title}
        <Badge className="max-w-full justify-self-center">
          <CutText>{workspace}</CutText>
        </Badge>
        <CutText>{edited}</CutText>
        <CutText>Nov 30, 18:22</CutText>
        {more}
      </LibraryEntityRow>
    ) : (
      <LibraryEntityCard key={id} {...shared} previewOverlay={checkbox}>
        <div className="flex h-6 items-center gap-1">
          {title}
          {more}
        </div>
        <CutText className="text-xs text-fg-muted tabular-nums">{edited}</CutText>
        <CutText className="text-xs text-fg-muted">{workspace}</CutText>
      </LibraryEntityCard>
    )
  }

  // The create cards, the loading card and the skeleton appear only in the card view. They are not
  // in `orderedIds`, so they take no part in the selection.
  return (
    <Sheet label="Libraries and workspaces" className="grid gap-8">
      <Headers />
      <Group title="Library: click, drag over the empty space, use the keyboard">
        <Segments aria-label="View" value={asList ? 'list' : 'cards'} onValueChange={(value) => setAsList(value === 'list')}>
          <Segment value="cards">Cards</Segment>
          <Segment value="list">List</Segment>
        </Segments>
        <MarqueeSelectionSurface
          aria-label="Projects"
          orderedIds={orderedIds}
          selectedIds={selectedIds}
          onSelectionChange={setSelectedIds}
          className="mt-3 h-[460px] px-4 py-2"
        >
          <div className={asList ? 'grid gap-1' : collectionGridClassName}>
            {!asList && <CollectionCreateCard label="New project" shape="media" onClick={() => {}} />}
            {FILMS.map(item)}
            {!asList && <CollectionCreateCard label="New" title="Creates a character" onClick={() => {}} />}
            {!asList && (
              <LibraryEntityCard ariaLabel="Opening" loading preview={<img src={harbour} alt="" className={collectionImageClassName} />} />
            )}
            {!asList && <Skeleton className={libraryEntityCardSizeClass} />}
          </div>
        </MarqueeSelectionSurface>
      </Group>
      <Inspectors />
    </Sheet>
  )
}

/**
 * Shows headers with and without a back button, description, steps and actions. Only the
 * breadcrumb title can be renamed; the identity in the bar below is fixed text and does not follow
 * it.
 */
function Headers() {
  const [title, setTitle] = useState('Rainy Night 雨夜')
  return (
    <Group title="Headers of pages, canvases and workspaces">
      <div className="flex flex-wrap items-center gap-12">
        <AppPageHeader title="Settings" icon={Settings} backAction={{ label: 'Back', onClick: () => {} }} />
        <AppPageHeader title="Recycle bin" icon={Trash2} description="Deleted items stay here for 30 days" />
        <WorkspaceBreadcrumb
          title={
            <EditableWorkspaceTitle
              value={title}
              truncate={false}
              labels={{ edit: 'Rename', confirm: 'Save' }}
              onRename={async (next) => setTitle(next)}
            />
          }
          backIcon={FolderOpen}
          backLabel="Projects"
          onBack={() => {}}
          className="static"
        />
      </div>
      <div className="mt-6 grid gap-4">
        <WorkspaceHeaderBar
          responsive
          leading={<WorkspaceHeaderIdentity icon={FolderOpen} title="Rainy Night 雨夜" description="24 shots · 3 min 12 s · Act one" />}
          center={
            <Segments aria-label="Step" defaultValue="assets">
              <Segment value="assets">Assets</Segment>
              <Segment value="storyboard">Storyboard</Segment>
            </Segments>
          }
          actions={
            <Button variant="secondary" size="lg">
              Create video nodes
            </Button>
          }
          closeLabel="Close"
          onClose={() => {}}
        />
        <WorkspaceHeaderBar
          leading={<WorkspaceHeaderIdentity icon={Globe} iconVariant="plain" title="Salt Street 盐街" />}
          backLabel="Back"
          onClose={() => {}}
        />
      </div>
    </Group>
  )
}

function Inspectors() {
  // The layout asked for, or null while the floating drawer is closed.
  const [layout, setLayout] = useState<'stacked' | 'media-details' | null>(null)
  // The last layout asked for. Closing sets `layout` to null but leaves this alone, so after
  // opening `media-details` the drawer still has that layout while it closes.
  const [shown, setShown] = useState<'stacked' | 'media-details'>('stacked')
  const [history, setHistory] = useState(false)
  // Sets both values in one update, so the drawer opens with its new layout already in place.
  const open = (next: 'stacked' | 'media-details') => {
    setShown(next)
    setLayout(next)
  }
  // Shared by the inline and the floating inspector, so both can be compared with the same
  // content.
  const content = {
    title: '林月 Lin Yue',
    description: 'Edit this character',
    closeLabel: 'Close',
    image: <ImageFullScreen src={linyue} alt="林月" closeLabel="Close" className="aspect-video overflow-hidden rounded-lg" />,
    fields: (
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-2 text-fg-secondary">
        <dt>Age</dt>
        <dd>Twenties</dd>
        <dt>Voice</dt>
        <dd>Low, calm</dd>
      </dl>
    ),
    footerActions: <Button>Save character</Button>,
  }
  // The inline drawer is fixed open and ignores requests to close. The floating one treats every
  // open change as a close, since only the two buttons open it. `history` lives out here, so the
  // side panel keeps its state between openings.
  return (
    <Group title="Inspectors and full-window images">
      <div className="mb-4 flex gap-2.5">
        <Button variant="secondary" onClick={() => open('stacked')}>
          Drawer, stacked
        </Button>
        <Button variant="secondary" onClick={() => open('media-details')}>
          Drawer, media and details
        </Button>
      </div>
      <div className="grid h-[420px] w-[440px] rounded-xl border border-border">
        <InspectorDrawer {...content} open presentation="inline" onOpenChange={() => {}} />
      </div>
      <InspectorDrawer
        {...content}
        open={layout !== null}
        layout={shown}
        leadingPanel={
          <div className="grid gap-2">
            {[Users, Image, Box].map((Icon, index) => (
              <span key={index} className="grid aspect-square place-items-center rounded-md bg-muted">
                <Icon />
              </span>
            ))}
          </div>
        }
        leadingPanelOpen={history}
        headerActions={
          <Button variant="ghostSecondary" aria-pressed={history} onClick={() => setHistory(!history)}>
            Versions
          </Button>
        }
        onOpenChange={() => setLayout(null)}
      />
    </Group>
  )
}
