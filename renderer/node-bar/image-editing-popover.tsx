/*
 * Draws a split button for editing an image. The left half runs the remembered action at once, and
 * the arrow opens a menu with all of them; picking one there both remembers and runs it. The
 * component does no editing itself: it passes the action's name to `onRun`. An obstacle disables
 * both halves, and its text becomes the tooltip of the left one.
 */
import { ChevronDown, Crop, Eraser, Paintbrush, Scan, Scissors } from 'lucide-react'
import { Button } from '../foundation/controls'
import { ActionMenu, ActionMenuContent, ActionMenuItem, ActionMenuTrigger } from '../foundation/overlays'
import { useI18n } from '../foundation/texts/i18n'
import { NodeBarButton } from '../generation-controls'
import { useRememberedChoice } from '../image-editing/use-remembered-choice'

/**
 * The key names no node, so the remembered action is shared by all image nodes. Under a different
 * key the earlier choice would not be found.
 */
const LAST_IMAGE_EDITING_ACTION_KEY = 'tovan-studio:image-editor:last-action:v1'
/**
 * The order here is the order in the menu. A new action also needs an icon in ICONS and a text
 * under `canvas.imageEditor.actions`, since both are looked up by this name.
 */
const ACTIONS = ['crop', 'outpaint', 'localEdit', 'erase', 'removeBackground'] as const
const ICONS = { crop: <Crop />, outpaint: <Scan />, localEdit: <Paintbrush />, erase: <Eraser />, removeBackground: <Scissors /> }

type ImageEditingAction = (typeof ACTIONS)[number]

interface ImageEditingPopoverProps {
  /** Why the image can't be edited now. */
  obstacle: string | undefined
  /**
   * ImageControls passes the action on as the `kind` of the edit dialog, so these names must also
   * be valid dialog kinds.
   */
  onRun: (action: ImageEditingAction) => void
}

/** One half runs the action that was chosen last; the other offers them all. */
export function ImageEditingPopover({ obstacle, onRun }: ImageEditingPopoverProps) {
  const { t } = useI18n()
  // ACTIONS goes along as the list of allowed choices, and the result is used directly as an index
  // into ICONS.
  const [selected, select] = useRememberedChoice(LAST_IMAGE_EDITING_ACTION_KEY, ACTIONS)
  const nameOf = (action: ImageEditingAction) => t(`canvas.imageEditor.actions.${action}`)
  return (
    <div className="flex flex-none">
      <NodeBarButton
        icon={ICONS[selected]}
        label={nameOf(selected)}
        tooltip={obstacle}
        className="rounded-r-none pr-1.5"
        disabled={obstacle !== undefined}
        onClick={() => onRun(selected)}
      />
      <ActionMenu openOn="hover">
        <ActionMenuTrigger asChild disabled={obstacle !== undefined}>
          <Button
            type="button"
            variant="ghost"
            size="icon"
            className="w-6 rounded-l-none"
            aria-label={t('canvas.imageEditor.chooseAction')}
          >
            <ChevronDown size={14} />
          </Button>
        </ActionMenuTrigger>
        <ActionMenuContent align="start" alignOffset={-72} sideOffset={8}>
          {ACTIONS.map((action) => (
            <ActionMenuItem
              key={action}
              selected={action === selected}
              disabled={obstacle !== undefined}
              onSelect={() => {
                // Remembering comes with running, so the left half offers this action the next
                // time. Running from the left half changes nothing in the memory.
                select(action)
                onRun(action)
              }}
            >
              {ICONS[action]}
              {nameOf(action)}
            </ActionMenuItem>
          ))}
        </ActionMenuContent>
      </ActionMenu>
    </div>
  )
}
