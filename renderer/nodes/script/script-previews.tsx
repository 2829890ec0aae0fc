/*
 * Provides the two small previews that stand beside the steps of a script card: pictures of its
 * assets and the first lines of its shots. Both filter first and cut afterwards, and fall back to
 * three grey placeholders when nothing is left to show.
 */
import { imageAddress } from '#schema/canvas/visible-images'
import type { GeneratedScript } from '#schema/production/generated-script'
import { toText } from '#schema/record-reading'
import { getAllScriptAssets } from '#interface-rules/script-state/index'
import { MediaThumbnail } from '../../foundation/media'

const SHOWN_ASSETS = 5
const SHOWN_SHOTS = 3
const PLACEHOLDERS = [1, 2, 3]

/** The first assets that have a picture. */
export function ScriptAssetPreviewPanel({ script, active }: { script: GeneratedScript; active: boolean }) {
  // Assets without an address are dropped before the cut to five. If the first two of eight have
  // no picture, the third to the seventh are shown, not just three.
  const pictures = getAllScriptAssets(script).flatMap(({ id, name, imageBlobHash, imageUrl }) => {
    const src = imageAddress({ blobHash: imageBlobHash || null, sourceUrl: imageUrl || null })
    return src ? { id, name, src } : []
  })
  return (
    <div className="node-card-panel script-asset-preview">
      {pictures.slice(0, SHOWN_ASSETS).map(({ id, name, src }) => (
        <MediaThumbnail key={id} kind="image" src={src} alt={name} active={active} viewportManaged />
      ))}
      {pictures.length === 0 && PLACEHOLDERS.map((key) => <span key={key} />)}
    </div>
  )
}

export function ScriptShotPreviewPanel({ script: { editorialShots, shots } }: { script: GeneratedScript }) {
  // An empty editorial list counts as none, so the plain shots are used. Numbers are given after
  // filtering: if the first shot has no description, the second is shown as 1.
  const described = (editorialShots?.length ? editorialShots : shots).filter((shot) => toText(shot.visualDescription))
  return (
    <div className="node-card-panel script-shot-preview">
      {described.slice(0, SHOWN_SHOTS).map(({ id, visualDescription }, position) => (
        <p key={id} className="truncate">
          <span className="me-2.5 text-fg-muted tabular-nums">{position + 1}</span>
          {visualDescription.trim()}
        </p>
      ))}
      {described.length === 0 && PLACEHOLDERS.map((key) => <span key={key} className="my-1 h-2 rounded-full bg-card4" />)}
    </div>
  )
}
