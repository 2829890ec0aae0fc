import { findProgram, runProgram } from '../programs'

/** The front window of a process on an X11 desktop, which dialogs can be attached to. Other desktops have no such window ids. */
export async function frontWindowOf(processId: number): Promise<string | null> {
  const xprop = process.env.DISPLAY ? findProgram('xprop') : null
  if (!xprop) return null
  const property = async (...args: string[]) => (await runProgram(xprop, args, { limitMs: 2000 }).catch(() => null))?.stdout ?? ''
  const frontLast = (await property('-root', '_NET_CLIENT_LIST_STACKING')).match(/0x[0-9a-f]+/g) ?? []
  const processes = await Promise.all(frontLast.map((window) => property('-id', window, '_NET_WM_PID')))
  return frontLast.findLast((_, index) => processes[index]!.trim().endsWith(`= ${processId}`)) ?? null
}
