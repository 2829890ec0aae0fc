/*
 * Lists the objects and cameras of the stage beside the 3D view, with a search field and the
 * controls that add more. The search text is local to this component and filters both lists by
 * name, while the selection lives in the workspace state shared with the inspector and the
 * viewport. A click on a row goes to the session, and the changed state comes back as the
 * highlighted row. Each row is drawn by OutlineRow, which takes its badges as children.
 */
import { EyeOff, Lock, Map as MapIcon, Palette, PersonStanding, Shapes, Video } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, classNames, Input } from '../../foundation/controls'
import { matchesSearch } from '../../foundation/matches-search'
import { CutText, type IconComponent } from '../../foundation/page-chrome'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { PaletteSwatch, StagePanelSection } from '../inspectors/inspector-parts'
import { AddActorMenu, AddPrimitiveMenu } from './add-menus'
import type { WorldCharacter } from './cast-actions'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'

/** Everything that is on the stage, and the ways to add to it. */
export function StageOutline({ worldCharacters }: { worldCharacters: readonly WorldCharacter[] }) {
  const { t } = useI18n()
  const session = useStageSession()
  const { objects, cameras, activeCameraId } = useStageData()
  const selected = useWorkspaceState((state) => state.selected)
  // A camera made from the current view needs the viewport handle to read that view, so its button
  // waits until the handle is there.
  const viewportReady = useWorkspaceState((state) => state.viewport !== undefined)
  const pendingCaptures = useWorkspaceState((state) => state.pendingCaptures)
  const [search, setSearch] = useState('')
  // The matcher is built once per render from the search text and then shared by both lists.
  const matches = matchesSearch(search)
  const isFound = ({ name }: { name: string }) => matches(name)
  // Filtering happens on copies for display; the full lists stay in use where the search must not
  // matter, as for the auto-color button, which stays as long as an actor exists, even one the
  // search hides.
  const [foundObjects, foundCameras] = [objects.filter(isFound), cameras.filter(isFound)]
  // An empty list has two possible reasons. A search text with more than blanks means that nothing
  // matched; otherwise the list itself is taken to be empty. A search of three spaces therefore
  // does not produce the message about no match.
  const explainNone = (list: 'objects' | 'cameras') => (
    <p className="px-2 text-xs text-fg-muted">{t(search.trim() ? 'directorStage.outline.noMatch' : `directorStage.${list}.empty`)}</p>
  )

  // The settings row stands for having no selection, so it is highlighted when nothing is selected
  // and clears the selection on click. Object and camera rows compare the id alone with the
  // selection, so ids have to differ between the two lists. A camera row activates its camera
  // instead of merely selecting it, and it can carry both badges at once: one for captures that
  // are still pending, one for being active.
  return (
    <nav aria-label={t('directorStage.outline.title')} className="flex min-h-0 flex-col border-r border-border">
      <div className="grid gap-2 p-3">
        <div className="grid grid-cols-2 gap-2">
          <AddActorMenu worldCharacters={worldCharacters} />
          <AddPrimitiveMenu />
        </div>
        <Button variant="secondary" iconLeft={<Video size={16} />} disabled={!viewportReady} onClick={session.createCameraFromView}>
          {t('directorStage.cameras.fromView')}
        </Button>
        <Input
          aria-label={t('directorStage.outline.search')}
          placeholder={t('directorStage.outline.search')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      </div>
      <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto px-3 pb-3">
        <OutlineRow icon={MapIcon} name={t('directorStage.scene.settings')} current={!selected} onClick={() => session.select(undefined)} />
        <StagePanelSection
          label={t('directorStage.objects.title')}
          action={
            objects.some(({ kind }) => kind === 'actor') && (
              <ToolButton icon={Palette} size="iconSm" label={t('directorStage.actions.autoColor')} onClick={session.autoColorActors} />
            )
          }
        >
          {foundObjects.length === 0 && explainNone('objects')}
          {foundObjects.map(({ id, kind, name, palette, visible, locked }) => (
            <OutlineRow
              key={id}
              icon={kind === 'actor' ? PersonStanding : Shapes}
              name={name}
              current={id === selected?.id}
              onClick={() => session.selectObject(id)}
            >
              {!visible && <EyeOff size={14} />}
              {locked && <Lock size={14} />}
              <PaletteSwatch palette={palette} />
            </OutlineRow>
          ))}
        </StagePanelSection>
        <StagePanelSection label={t('directorStage.cameras.title')}>
          {foundCameras.length === 0 && explainNone('cameras')}
          {foundCameras.map(({ id, name }) => (
            <OutlineRow key={id} icon={Video} name={name} current={id === selected?.id} onClick={() => session.activateCamera(id)}>
              {pendingCaptures.some(({ cameraId }) => cameraId === id) && (
                <span className="text-2xs text-fg-warn">{t('directorStage.capture.pending')}</span>
              )}
              {id === activeCameraId && <span className="text-2xs text-fg-brand">{t('directorStage.cameras.active')}</span>}
            </OutlineRow>
          ))}
        </StagePanelSection>
      </div>
    </nav>
  )
}

interface OutlineRowProps {
  icon: IconComponent
  name: string
  /**
   * Drives both the highlight and aria-current, so what is seen and what is announced stay in
   * step.
   */
  current: boolean
  onClick: () => void
  /**
   * Badges at the right end of the row, after the name.
   */
  children?: ReactNode
}

/**
 * The name takes the remaining width and may shrink below its natural size through min-w-0, so a
 * long name gives way to the badges instead of pushing them out.
 */
function OutlineRow({ icon: Icon, name, current, onClick, children }: OutlineRowProps) {
  return (
    <Button
      variant="ghostSecondary"
      aria-current={current}
      className={classNames('w-full flex-none justify-start gap-2 px-2', current && 'bg-card4 text-accent')}
      onClick={onClick}
    >
      <Icon size={16} />
      <CutText className="min-w-0 flex-1 text-left">{name}</CutText>
      {children}
    </Button>
  )
}
