/*
 * Offers two ways to give a project a world: typing a name for a new one, or picking one from the
 * list. A new world isn't created here; its name is handed to the owner, who goes on from there.
 * Picking only marks a world, and the button in the footer then binds it. While a binding runs,
 * one shared flag disables both ways, so that they can't be mixed.
 */
import { ArrowRight, Globe, Link } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { Button, Input } from '../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../foundation/overlays'
import { collectionGridClassName } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { useWorldsQuery } from '../library/worlds/world-queries'
import { useFailureToast } from './use-failure-toast'
import { useSingleRun } from './use-single-run'
import { CardSkeletons, WorldChoice } from './world-choice'

interface WorldBindingContentProps {
  /**
   * Decides which worlds are listed: those of this workspace, and those without an owner.
   */
  projectWorkspaceId: string
  defaultWorldName: string
  /** The owner closes the dialog when it has succeeded. */
  onBindWorld: (worldId: string) => Promise<unknown>
  /** The owner asks for the style next. */
  onCreateNew: (worldName: string) => void
}

export interface WorldBindingDialogProps extends WorldBindingContentProps {
  open: boolean
  /**
   * Not called here after a success: closing the dialog is left to the owner.
   */
  onOpenChange: (open: boolean) => void
}

/**
 * Applies to typing in the field only, as the browser doesn't shorten a longer name that is set as
 * the default.
 */
const MAX_NAME_LENGTH = 60

/** Gives a project one of the user's worlds, or starts a new one. */
export function WorldBindingDialog({ open, onOpenChange, ...content }: WorldBindingDialogProps) {
  // The form's state lives in the content component, not here, so it starts afresh whenever that
  // content is mounted again.
  const { t } = useI18n()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-205">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <Globe size={18} className="text-fg-secondary" />
            {t('worlds.binding.title')}
          </DialogTitle>
          <DialogDescription>{t('worlds.library.subtitle')}</DialogDescription>
        </DialogHeader>
        <WorldBindingContent {...content} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * While the worlds are loading, the list is empty and placeholders are shown. The hint that there
 * are no worlds has to wait for the end of loading, or it would flash up on each opening.
 */
function WorldBindingContent({ projectWorkspaceId, defaultWorldName, onBindWorld, onCreateNew }: WorldBindingContentProps) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const { data, isPending } = useWorldsQuery()
  // Whoever signs in keeps the worlds from before, which belong to all users of this computer.
  const worlds = data?.filter(({ workspaceId, ownerId }) => workspaceId === projectWorkspaceId || !ownerId) ?? []
  // The default is only the starting value. If it changes later, the typed name stays, but the
  // placeholder and the fallback follow it.
  const [name, setName] = useState(defaultWorldName)
  // Null until a card is clicked, which keeps the bind button disabled. Once a world is chosen,
  // the button for a new one steps back to the secondary look.
  const [selectedId, setSelectedId] = useState<string | null>(null)
  // A failed binding is caught inside the run: the user is told, the controls are freed and the
  // chosen world stays marked for another try.
  const binding = useSingleRun()

  function create(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // With the default "My film", "  Nova " gives "Nova", while a field of blanks only gives "My
    // film".
    if (!binding.running) onCreateNew(name.trim() || defaultWorldName)
  }

  return (
    <>
      <form className="grid gap-2" onSubmit={create}>
        <h3 className="font-semibold">{t('worlds.binding.createSectionTitle')}</h3>
        <div className="flex gap-2">
          <div className="flex-1">
            <Input
              value={name}
              aria-label={t('worlds.select.nameLabel')}
              placeholder={defaultWorldName}
              maxLength={MAX_NAME_LENGTH}
              disabled={binding.running}
              onChange={(event) => setName(event.target.value)}
            />
          </div>
          <Button type="submit" variant={selectedId ? 'secondary' : 'default'} disabled={binding.running}>
            {t('worlds.select.continueToStyle')}
            <ArrowRight size={16} />
          </Button>
        </div>
      </form>
      <div className="flex items-center gap-3 text-xs text-fg-muted">
        <hr className="flex-1 border-border" />
        {t('worlds.binding.or')}
        <hr className="flex-1 border-border" />
      </div>
      <section className="grid gap-2">
        <h3 className="font-semibold">{t('worlds.binding.existingSectionTitle')}</h3>
        {!isPending && worlds.length === 0 ? (
          <div className="grid justify-items-center gap-1 py-8 text-center">
            <Globe size={24} className="mb-1 text-fg-muted" />
            <p className="font-medium">{t('worlds.empty.title')}</p>
            <p className="text-xs text-fg-muted">{t('worlds.binding.emptyHint')}</p>
          </div>
        ) : (
          <div className={`${collectionGridClassName} max-h-[45vh] overflow-y-auto`}>
            {isPending && <CardSkeletons count={8} />}
            {worlds.map((world) => (
              <WorldChoice
                key={world.id}
                world={world}
                showStats={false}
                selectionActive
                selected={world.id === selectedId}
                disabled={binding.running}
                onClick={() => setSelectedId(world.id)}
              />
            ))}
          </div>
        )}
      </section>
      <DialogFooter>
        <Button
          type="button"
          iconLeft={<Link />}
          disabled={!selectedId}
          loading={binding.running}
          onClick={() => selectedId && void binding.run(() => onBindWorld(selectedId).catch(tellFailure))}
        >
          {t('worlds.binding.bindSelected')}
        </Button>
      </DialogFooter>
    </>
  )
}
