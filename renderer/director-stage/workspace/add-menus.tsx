/*
 * Offers what can be put on the stage, in two dropdown menus that share one private shell for
 * trigger and content. The actor menu reads the stored objects to mark characters that are already
 * there; the primitive menu lists presets alone. Picking an item calls the session, which names,
 * places and selects the new object, so nothing is kept here.
 */
import { PersonStanding, Shapes } from 'lucide-react'
import type { ReactNode } from 'react'
import { DIRECTOR_STAGE_ACTOR_PRESETS, DIRECTOR_STAGE_PRIMITIVE_PRESETS } from '#schema/production/director-stage/director-stage-presets'
import { Button } from '../../foundation/controls'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { WorldCharacter } from './cast-actions'
import { useStageData, useStageSession } from './session-context'

/**
 * A character's gender picks the preset: 'female' gives adult_female, while null or a missing one
 * gives neutral. The mark for placed characters is only a hint, and picking such a character adds
 * another actor bound to it.
 */
export function AddActorMenu({ worldCharacters }: { worldCharacters: readonly WorldCharacter[] }) {
  const { t } = useI18n()
  const { addActor } = useStageSession()
  const { objects } = useStageData()
  // Compares the id and not the revision, so an actor bound to an earlier revision of the
  // character still counts as placed.
  const isPlaced = ({ id }: WorldCharacter) =>
    objects.some(({ worldBinding }) => worldBinding?.kind === 'character' && worldBinding.entityId === id)
  return (
    <AddMenu icon={PersonStanding} label={t('directorStage.objects.addActor')}>
      {worldCharacters.length > 0 && (
        <>
          <DropdownMenuLabel>{t('directorStage.objects.worldCharacters')}</DropdownMenuLabel>
          {worldCharacters.map((character) => (
            <DropdownMenuItem
              key={character.id}
              onSelect={() => addActor(character.gender ? `adult_${character.gender}` : 'neutral', character)}
            >
              {character.name}
              {isPlaced(character) && <span className="ml-auto pl-4 text-2xs text-fg-muted">{t('directorStage.objects.placed')}</span>}
            </DropdownMenuItem>
          ))}
          <DropdownMenuSeparator />
        </>
      )}
      {DIRECTOR_STAGE_ACTOR_PRESETS.map((preset) => (
        <DropdownMenuItem key={preset} onSelect={() => addActor(preset)}>
          {t(`directorStage.actorPresets.${preset}`)}
        </DropdownMenuItem>
      ))}
    </AddMenu>
  )
}

export function AddPrimitiveMenu() {
  const { t } = useI18n()
  const { addPrimitive } = useStageSession()
  return (
    <AddMenu icon={Shapes} label={t('directorStage.objects.addPrimitive')}>
      {DIRECTOR_STAGE_PRIMITIVE_PRESETS.map((preset) => (
        <DropdownMenuItem key={preset} onSelect={() => addPrimitive(preset)}>
          {t(`directorStage.primitivePresets.${preset}`)}
        </DropdownMenuItem>
      ))}
    </AddMenu>
  )
}

/**
 * The icon is renamed with a capital letter because JSX reads a lower-case tag as an HTML element
 * and not as a component.
 */
function AddMenu({ icon: Icon, label, children }: { icon: IconComponent; label: string; children: ReactNode }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="secondary" className="px-2" iconLeft={<Icon size={16} />}>
          {label}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">{children}</DropdownMenuContent>
    </DropdownMenu>
  )
}
