/*
 * Lays out the help on shortcuts: four columns of keys above three gestures. It only describes
 * them and listens for no key, so a binding that changes elsewhere has to be changed here by hand
 * as well. Names and gesture words come from the translations, while key caps such as ⌘ or Delete
 * are written out here and read the same in each language.
 */
import {
  ClipboardPaste,
  Copy,
  Group,
  Hand,
  Keyboard,
  Link,
  Maximize,
  Mouse,
  MousePointerClick,
  Move,
  MoveDiagonal,
  Redo2,
  Trash2,
  Undo2,
  Waypoints,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import { hasCommandKey } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ShortcutColumn } from './shortcut-column'
import { ShortcutGesture } from './shortcut-gesture'
import './shortcut-panel.css'

/**
 * Both arrows are one string and therefore one entry among a row's keys. Nudging a node lists it
 * alone; going to the next node puts ⌘ before it, which makes two entries.
 */
const ARROW_KEYS = '← →'

/** What keys and gestures do on the canvas. */
export function ShortcutPanel() {
  const { t } = useI18n()
  // In `alternatives` the outer list holds the ways to do something, and each inner list the caps
  // of one way. Zooming reads in English as "Pinch", "or", then "⌘ / Ctrl" and "Scroll" together.
  // The last gesture has a hint, so ShortcutGesture leaves its separator out. Its keys repeat the
  // switch codes of temporary-tool-switch.ts and must change along with them. ⌘ is added between
  // Alt and Space only when hasCommandKey is true: five alternatives then, otherwise four.
  return (
    <section aria-label={t('canvas.shortcuts.label')} className="shortcut-panel">
      <div className="shortcut-columns">
        <ShortcutColumn
          title={t('canvas.shortcuts.creation')}
          rows={[
            { icon: Copy, label: t('canvas.shortcuts.rows.copy'), keys: ['⌘', 'C'] },
            { icon: ClipboardPaste, label: t('canvas.shortcuts.rows.paste'), keys: ['⌘', 'V'] },
            { icon: Link, label: t('canvas.shortcuts.rows.connect'), keys: ['⌘', 'L'] },
            { icon: Group, label: t('canvas.shortcuts.rows.groupToggle'), keys: ['⌘', 'G'] },
          ]}
        />
        <ShortcutColumn
          title={t('canvas.shortcuts.zoom')}
          rows={[
            { icon: ZoomIn, label: t('canvas.shortcuts.rows.zoomIn'), keys: ['⌘', '+'] },
            { icon: ZoomOut, label: t('canvas.shortcuts.rows.zoomOut'), keys: ['⌘', '-'] },
            { icon: Maximize, label: t('canvas.shortcuts.rows.fit'), keys: ['⌘', '0'] },
          ]}
        />
        <ShortcutColumn
          title={t('canvas.shortcuts.navigation')}
          rows={[
            { icon: Move, label: t('canvas.shortcuts.rows.moveNode'), keys: [t('canvas.shortcuts.keys.nodeDrag')] },
            { icon: MoveDiagonal, label: t('canvas.shortcuts.rows.stepNode'), keys: [ARROW_KEYS] },
            { icon: Waypoints, label: t('canvas.shortcuts.rows.nextNode'), keys: ['⌘', ARROW_KEYS] },
            { icon: MousePointerClick, label: t('canvas.shortcuts.rows.contextMenu'), keys: [t('canvas.shortcuts.keys.blankMenu')] },
          ]}
        />
        <ShortcutColumn
          title={t('canvas.shortcuts.other')}
          rows={[
            { icon: Undo2, label: t('canvas.shortcuts.rows.undo'), keys: ['⌘', 'Z'] },
            { icon: Redo2, label: t('canvas.shortcuts.rows.redo'), keys: ['⌘', '⇧', 'Z'] },
            { icon: Trash2, label: t('canvas.shortcuts.rows.delete'), keys: ['Delete'] },
          ]}
        />
      </div>
      <div className="shortcut-gestures">
        <ShortcutGesture
          icon={Mouse}
          label={t('canvas.shortcuts.rows.wheelZoom')}
          alternatives={[[t('canvas.shortcuts.keys.pinch')], [t('canvas.shortcuts.keys.modifierZoom'), t('canvas.shortcuts.keys.wheel')]]}
          separator={t('canvas.toolbar.shortcutAlternative')}
        />
        <ShortcutGesture
          icon={Hand}
          label={t('canvas.shortcuts.rows.pan')}
          alternatives={[[t('canvas.shortcuts.keys.blankDrag')], [t('canvas.shortcuts.keys.wheelPan')]]}
          separator={t('canvas.toolbar.shortcutAlternative')}
        />
        <ShortcutGesture
          icon={Keyboard}
          label={t('canvas.shortcuts.rows.temporaryToolSwitch')}
          hint={t('canvas.shortcuts.holdAnyKey')}
          alternatives={[['Shift'], ['Ctrl'], ['Alt / Option'], ...(hasCommandKey ? [['⌘']] : []), ['Space']]}
          separator={t('canvas.toolbar.shortcutAlternative')}
        />
      </div>
    </section>
  )
}
