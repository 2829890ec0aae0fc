import { TooltipProvider } from '../foundation/overlays'
import { Toaster } from '../foundation/toasts'
import { FirstPage } from './first-page'

export function App() {
  return (
    <TooltipProvider>
      <FirstPage />
      <Toaster />
    </TooltipProvider>
  )
}
