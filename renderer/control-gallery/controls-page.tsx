import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { ControlsSheet } from './controls-sheet'
import { LibrarySheet } from './library-sheet'
import { MediaSheet } from './media-sheet'
import { SurfacesSheet } from './surfaces-sheet'
import { TrySheet } from './try-sheet'

/** Every control in every state. The first two sheets have the size and order of the design's pictures. */
export function ControlsPage() {
  return (
    <I18nProvider>
      <TooltipProvider>
        <main>
          <ControlsSheet />
          <SurfacesSheet />
          <LibrarySheet />
          <MediaSheet />
          <TrySheet />
        </main>
      </TooltipProvider>
    </I18nProvider>
  )
}
