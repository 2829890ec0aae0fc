/*
 * Draws a centred logo with the program's name and one line about its purpose, both fixed in
 * English.
 */
import { LogoMark } from '../foundation/logo-mark'

export function FirstPage() {
  return (
    <main className="flex h-full flex-col items-center justify-center gap-4">
      <LogoMark size={72} />
      <h1 className="text-2xl font-semibold">TovanStudio</h1>
      <p className="text-fg-secondary">From a novel or an idea to short videos.</p>
    </main>
  )
}
