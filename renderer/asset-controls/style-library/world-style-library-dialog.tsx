import { ArrowLeft, Check, Palette, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import type { WorldStylePreset } from '#schema/production/styles/world-style-preset'
import { Badge, Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogTitle } from '../../foundation/overlays'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { EmptyStyleResults } from '../styles/empty-style-results'
import { VisualStyleCard } from '../styles/visual-style-card'
import { type StyleLibraryView, WorldStyleLibraryNavigation } from '../styles/world-style-library-navigation'
import { filterEntries, type LibraryEntry, listPresetEntries, listProfileEntries } from './library-entries'
import { StyleDetailAside } from './style-detail-aside'

/** The promises tell whether it was done. Whoever refuses or fails tells the user why. */
export interface WorldStyleLibraryDialogProps {
  open: boolean
  /** Absent, with their callbacks, while there is no world yet. */
  profiles?: readonly WorldStyleProfile[]
  defaultProfileId?: string | undefined
  onOpenChange: (open: boolean) => void
  onSelectPreset: (preset: WorldStylePreset) => Promise<boolean>
  onSelectProfile?: (profileId: string) => Promise<boolean>
  onRemoveProfile?: (profileId: string) => Promise<boolean>
  /** For these two the owner puts the editor in the library's place. */
  onCreateCustom: () => void
  onOpenExisting?: (profileId: string) => void
  onBack?: () => void
}

const NO_PROFILES: readonly WorldStyleProfile[] = []

/** Chooses the style of a world. It writes nothing itself. */
export function WorldStyleLibraryDialog({ open, ...props }: WorldStyleLibraryDialogProps) {
  return (
    <Dialog open={open} onOpenChange={props.onOpenChange}>
      <DialogContent
        closeOnInteractOutside={false}
        aria-describedby={undefined}
        className="flex h-[calc(100dvh-2rem)] max-h-none w-[calc(100vw-2rem)] max-w-none flex-col gap-4 overflow-hidden"
      >
        <StyleLibrary {...props} />
      </DialogContent>
    </Dialog>
  )
}

/** Mounted at each opening, which so begins on the first tab and without a search. */
function StyleLibrary({ profiles = NO_PROFILES, defaultProfileId, ...props }: Omit<WorldStyleLibraryDialogProps, 'open'>) {
  const { t } = useI18n()
  const { onOpenExisting, onRemoveProfile } = props
  const [view, setView] = useState<StyleLibraryView>(profiles.length > 0 ? 'mine' : 'all')
  const [query, setQuery] = useState('')
  const [highlights, setHighlights] = useState({
    profiles: defaultProfileId,
    presets: profiles.find(({ id }) => id === defaultProfileId)?.preset,
  })
  const [busy, setBusy] = useState<'selecting' | 'removing' | null>(null)
  const [pendingRemoval, setPendingRemoval] = useState<LibraryEntry | null>(null)

  const list = view === 'mine' ? 'profiles' : 'presets'
  const entries = useMemo(
    () => (list === 'profiles' ? listProfileEntries : listPresetEntries)(profiles, defaultProfileId, t),
    [list, profiles, defaultProfileId, t],
  )
  const visible = useMemo(() => filterEntries(entries, view, query), [entries, view, query])
  const isHighlighted = ({ id }: LibraryEntry) => id === highlights[list]
  const highlighted = visible.find(isHighlighted) ?? visible[0] ?? entries.find(isHighlighted)
  // A highlight that the search has moved stays there, also when the search goes on to find nothing.
  if (highlighted && !isHighlighted(highlighted)) setHighlights({ ...highlights, [list]: highlighted.id })

  async function run(work: 'selecting' | 'removing', request: () => Promise<boolean> | undefined, onDone: () => void) {
    if (busy) return
    setBusy(work)
    try {
      if (await request()) onDone()
    } finally {
      setBusy(null)
    }
  }

  function select({ profile, preset }: LibraryEntry) {
    const request = () => (profile ? props.onSelectProfile?.(profile.id) : preset && props.onSelectPreset(preset))
    void run('selecting', request, () => props.onOpenChange(false))
  }

  function remove({ id }: LibraryEntry) {
    void run(
      'removing',
      () => onRemoveProfile?.(id),
      () => setPendingRemoval(null),
    )
  }

  const savedBadge = (
    <Badge tone="media">
      <Check size={12} />
      {t('worlds.styles.saved')}
    </Badge>
  )
  return (
    <>
      <header className="-mt-1.5 flex items-center gap-2 pr-8">
        {props.onBack && (
          <Button
            type="button"
            variant="ghost"
            size="icon"
            aria-label={t('worlds.styles.backToWorlds')}
            disabled={busy !== null}
            onClick={props.onBack}
          >
            <ArrowLeft />
          </Button>
        )}
        <Palette size={18} className="text-fg-secondary" />
        <DialogTitle className="mr-auto">{t('worlds.styles.libraryTitle')}</DialogTitle>
        <Button type="button" variant="secondary" iconLeft={<Palette />} onClick={props.onCreateCustom}>
          {t('worlds.styles.createCustom')}
        </Button>
      </header>
      <div className="flex min-h-0 flex-1 flex-col gap-5 md:flex-row">
        <div className="flex min-h-0 min-w-0 flex-1 flex-col gap-4">
          <WorldStyleLibraryNavigation view={view} query={query} onViewChange={setView} onQueryChange={setQuery} />
          {visible.length === 0 ? (
            <EmptyStyleResults reason={list === 'profiles' ? 'emptyMyStyles' : 'noResults'} />
          ) : (
            <div key={view} className="style-grid grid-cols-[repeat(auto-fill,minmax(max(156px,11.2%),1fr))]">
              {visible.map((entry) => (
                <div key={entry.id} className="group relative">
                  <VisualStyleCard
                    title={entry.title}
                    description={entry.description}
                    imageUrl={entry.coverUrl}
                    clipPresetId={entry.clipPresetId}
                    current={entry.current}
                    currentLabel={t('worlds.styles.currentUsing')}
                    selected={entry === highlighted}
                    badge={list === 'presets' && entry.profile && !entry.current && savedBadge}
                    disabled={busy !== null}
                    onClick={() => setHighlights({ ...highlights, [list]: entry.id })}
                    onDoubleClick={() => select(entry)}
                  />
                  {list === 'profiles' && onRemoveProfile && (
                    <Button
                      type="button"
                      variant="overlay"
                      size="iconSm"
                      aria-label={t('worlds.styles.removeFromMyStyles')}
                      disabled={busy !== null}
                      className="absolute top-1.5 right-1.5 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                      onClick={() => setPendingRemoval(entry)}
                    >
                      <X />
                    </Button>
                  )}
                </div>
              ))}
            </div>
          )}
        </div>
        <aside className="flex flex-none flex-col gap-3 rounded-xl bg-card p-4 md:w-88">
          {highlighted && (
            <StyleDetailAside
              entry={highlighted}
              isProfile={list === 'profiles'}
              selecting={busy === 'selecting'}
              disabled={busy !== null}
              onEdit={list === 'profiles' && onOpenExisting ? () => onOpenExisting(highlighted.id) : undefined}
              onSelect={() => select(highlighted)}
            />
          )}
        </aside>
      </div>
      <Confirmation
        open={pendingRemoval !== null}
        title={t('worlds.styles.removeTitle')}
        description={interpolateMessage(t(`worlds.styles.${pendingRemoval?.clipPresetId ? 'removeDescription' : 'removeOwnDescription'}`), {
          style: pendingRemoval?.title ?? '',
        })}
        action={t('worlds.styles.removeFromMyStyles')}
        variant="danger"
        busy={busy === 'removing'}
        onConfirm={() => pendingRemoval && remove(pendingRemoval)}
        onClose={() => setPendingRemoval(null)}
      />
    </>
  )
}
