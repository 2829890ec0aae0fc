import { Suspense } from 'react'
import { FEATURES } from './features'

/** Each by itself, so that one that is still being loaded holds up no other. */
export function FeatureLayers({ kind }: { kind: 'Layer' | 'CanvasLayer' }) {
  return FEATURES.map(({ [kind]: Layer }, place) => <Suspense key={place}>{Layer && <Layer />}</Suspense>)
}
