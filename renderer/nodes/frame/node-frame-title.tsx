/*
 * Draws the title line above a node, with the icon and ink taken from the definition of the node's
 * shown type. The compact form ends with the plain name, while the full form hands over to an
 * inner component that adds renaming, voice and media size. That inner part also reports a
 * measured size through a callback, so the stored node can learn it and the reporting stops.
 */
import { useEffect, useEffectEvent } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { CharacterVoiceSummary } from '../../asset-controls'
import { EditableWorkspaceTitle } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { getShownNodeType, getWorkbenchNodeDefinition } from '../../workbench/node-types/node-definitions'
import { getNodeMedia } from '../media/node-media'
import { useNodeMediaResolution } from '../media/use-node-media-resolution'
import './node-frame.css'
import { getNodeDisplayName, getNodeTypeTitle } from './node-frame-names'

export interface NodeFrameTitleProps {
  window: CanvasWindow
  /** Without voice and size of the media, and without renaming. */
  compact?: boolean
  /** Hears the size once, when the node doesn't know it yet. */
  onMediaResolution?: ((size: CanvasSize) => void) | undefined
  onRename?: ((windowId: string, name: string) => void) | undefined
  onValidateRename?: ((windowId: string, name: string) => boolean) | undefined
  onInvalidRename?: (() => void) | undefined
}

/** Above a node: its type, its name, a character's voice, and how many pixels its media has. */
export function NodeFrameTitle({ window, compact = false, ...rest }: NodeFrameTitleProps) {
  const { t } = useI18n()
  // A type without a definition yields an empty object here, so the missing icon makes the whole
  // title disappear instead of throwing.
  const { icon: Icon, ink } = getWorkbenchNodeDefinition(getShownNodeType(window)) ?? {}
  if (!Icon) return null
  const name = getNodeDisplayName(window, t)
  return (
    <div className="node-frame-title">
      <span className="flex" style={{ color: ink }}>
        <Icon size={15} />
      </span>
      <span className={compact ? 'sr-only' : 'node-frame-type'}>
        {getNodeTypeTitle(window, t)}
        <span className="node-frame-dash"> -</span>
      </span>
      {compact ? <b className="truncate">{name}</b> : <FullTitle window={window} name={name} {...rest} />}
    </div>
  )
}

function FullTitle({
  window,
  name,
  onMediaResolution,
  onRename,
  onValidateRename,
  onInvalidRename,
}: Omit<NodeFrameTitleProps, 'compact'> & { name: string }) {
  const { t } = useI18n()
  // Called here and not in the outer component, so a compact title measures nothing.
  const resolution = useNodeMediaResolution(window, true)
  // An effect event calls the newest callback without being a dependency, so a parent that passes
  // a new function on each render doesn't trigger another report.
  const report = useEffectEvent((size: CanvasSize) => onMediaResolution?.(size))
  // True while a size is known here but the node's own media has none; once the size is stored,
  // this turns false.
  const isNews = resolution !== undefined && !getNodeMedia(window).resolution
  useEffect(() => {
    if (isNews && resolution) report(resolution)
  }, [isNews, resolution])

  const { id, type, data } = window
  // World assets and pictures with the external reference role keep a plain name even when a
  // rename callback is given.
  const canRename = onRename && type !== 'world-asset' && !(type === 'image-generation' && data.canvasRole === 'external_reference')
  return (
    <>
      {canRename ? (
        <EditableWorkspaceTitle
          value={name}
          labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
          validate={(next) => onValidateRename?.(id, next) ?? true}
          onInvalid={onInvalidRename}
          onRename={async (next) => onRename(id, next)}
          className="node-frame-name"
        />
      ) : (
        <b className="truncate">{name}</b>
      )}
      {type === 'world-asset' && (
        <span className="node-frame-voice">
          <CharacterVoiceSummary value={data.voiceProfile} compact />
        </span>
      )}
      {resolution && (
        <span className="node-frame-size">
          <span>
            {resolution.width} × {resolution.height}
          </span>
        </span>
      )}
    </>
  )
}
