/*
 * Shows the sections of a world as one scrolling surface with headings, marquee selection and a
 * menu for the background. The windowing hook takes the sections, the scroll element and the
 * measures of the current view and gives back the rows to draw, each either a heading or a line of
 * entries. The settings go down to the items twice: as a prop for what they look like, and in a
 * ref for handlers that outlive a render.
 */
import { Leaf } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { ASSET_KIND_ICONS, assetNamespace } from '../../asset-controls'
import { ContextMenu, ContextMenuTrigger } from '../../foundation/overlays'
import { COLLECTION_CARDS } from '../../foundation/page-chrome'
import { MarqueeSelectionSurface } from '../../foundation/selection'
import { useI18n } from '../../foundation/texts/i18n'
import { useWindowedCollection } from '../../library/windowed-collection/use-windowed-collection'
import {
  WindowedCollectionBody,
  WindowedCollectionCell,
  WindowedCollectionRow,
} from '../../library/windowed-collection/windowed-collection'
import { BackgroundMenu } from './background-menu'
import type { BrowserEntry, BrowserSection } from './browser-entries'
import { BrowserItem, type BrowserSettings } from './browser-item'
import { BROWSER_ROW_HEIGHT } from './browser-row'
import { SectionHeading } from './section-heading'

interface AssetBrowserProps {
  sections: readonly BrowserSection[]
  settings: BrowserSettings
  search: string
  onUploadDraft: () => void
}

/**
 * Kept outside the component so that a view hands the hook the same object on each render.
 */
const LAYOUTS = {
  cards: { ...COLLECTION_CARDS, headingHeight: 40, groupGap: 8 },
  list: { columns: 1, itemHeight: BROWSER_ROW_HEIGHT, gap: 2, headingHeight: 36, groupGap: 12 },
}

const keyOf = ({ key }: BrowserEntry) => key

/** All assets and drafts of a world, of which only the rows in sight are drawn. */
export function AssetBrowser({ sections, settings, search, onUploadDraft }: AssetBrowserProps) {
  const { view, selection, deletion } = settings
  // State and not a ref: once the element is mounted, the component renders again and the hook and
  // the scroll effect receive it. Until then both get null.
  const [surface, setSurface] = useState<HTMLElement | null>(null)
  const { visibleRows, height, itemWidth, gap, getItemRects } = useWindowedCollection(sections, surface, keyOf, LAYOUTS[view])
  // What is found begins at the top, however far the list was scrolled.
  useLayoutEffect(() => {
    // Its answer, a promise, is no clean-up.
    surface?.scrollTo(0, 0)
  }, [surface, search])
  // The ref object stays the same for the life of the component, so passing it down never makes a
  // memoised item draw again.
  const latest = useRef(settings)
  // Without a dependency list it runs after each commit, so a handler finds the settings of what
  // is on the screen.
  useLayoutEffect(() => {
    latest.current = settings
  })

  function openSelected(event: KeyboardEvent) {
    // Enter counts only when the surface itself has the focus, so a key pressed in a card, a row
    // or a name field is left alone.
    if (event.key !== 'Enter' || event.target !== event.currentTarget || selection.ids.size !== 1) return
    event.preventDefault()
    event.stopPropagation()
    // One selected id can be an asset or a draft. With a single draft selected the list of assets
    // is empty, `asset` is undefined and the draft opens.
    const [[asset], [draft]] = [selection.assets, selection.drafts]
    if (asset) settings.openEditor({ kind: asset.kind, id: asset.id })
    else if (draft) settings.openDraft(draft)
  }

  // Cells are placed by their column: with a width of 200 and a gap of 10, the card in column 2
  // starts at 420.
  return (
    <ContextMenu modal={false}>
      <ContextMenuTrigger asChild>
        <MarqueeSelectionSurface
          ref={setSurface}
          aria-label={settings.content.bundle.world.name}
          className="min-h-0 flex-1 overflow-y-auto pb-[max(6rem,var(--batch-bar-room,0px))]"
          orderedIds={selection.orderedKeys}
          selectedIds={selection.ids}
          disabled={deletion.running}
          getItemRects={getItemRects}
          onSelectionChange={selection.update}
          onDeleteSelection={deletion.deleteByKey}
          onKeyDown={openSelected}
        >
          <WindowedCollectionBody height={height}>
            {/* Without a box for each row: a card that moves to another one stays as it is, also while it is being renamed. */}
            {visibleRows.flatMap(({ key, groupId, heading, items, ...place }) =>
              heading ? (
                <WindowedCollectionRow key={key} {...place}>
                  {sections.map(
                    (section) => section.id === groupId && <Heading key={section.id} {...section} isRoomy={view === 'cards'} />,
                  )}
                </WindowedCollectionRow>
              ) : (
                items.map((entry, column) => (
                  <WindowedCollectionCell key={entry.key} {...place} left={column * (itemWidth + gap)} width={itemWidth}>
                    <BrowserItem entry={entry} settings={settings} latest={latest} />
                  </WindowedCollectionCell>
                ))
              ),
            )}
          </WindowedCollectionBody>
        </MarqueeSelectionSurface>
      </ContextMenuTrigger>
      <BackgroundMenu settings={settings} onUploadDraft={onUploadDraft} />
    </ContextMenu>
  )
}

function Heading({ id, count, isRoomy }: BrowserSection & { isRoomy: boolean }) {
  const { t } = useI18n()
  // Drafts are no asset kind, so they have no entry to look up among the kind icons and
  // namespaces. Past this line `id` is narrowed to 'drafts'.
  if (id !== 'drafts') return <SectionHeading icon={ASSET_KIND_ICONS[id]} title={t(`worlds.${assetNamespace(id)}.title`)} count={count} />
  return (
    <SectionHeading
      icon={Leaf}
      title={t('worlds.drafts.title')}
      count={count}
      description={isRoomy ? t('worlds.drafts.subtitle') : undefined}
    />
  )
}
