import { useEffect, useState } from 'react'
import type { AssetImageRefinement } from '#interface-rules/world-assets/index'

export interface Refinement {
  /** Null outside refine mode. The instruction is as it was typed. */
  current: AssetImageRefinement | null
  /** Something is typed that no run has taken. */
  isUnsent: boolean
  enter: () => void
  leave: () => void
  setInstruction: (instruction: string) => void
  markSubmitted: (instruction: string) => void
  /** For an editor that is closed: only one that goes away by itself comes back with its instruction. */
  forget: () => void
}

type State = AssetImageRefinement & { submitted: string }

/** By session. They outlive a page that signing in or the way to the settings takes away. */
const unsentInstructions = new Map<string, State>()

/** Refine mode, in which the image that is shown is changed by an instruction. It ends when `sessionKey` changes. */
export function useRefinement(sessionKey: string, shownBlobHash: string | null | undefined, isGenerating: boolean): Refinement {
  const [state, setState] = useState<State | null>(() => unsentInstructions.get(sessionKey) ?? null)
  const [session, setSession] = useState(sessionKey)
  const enter = () => setState(shownBlobHash ? { baseBlobHash: shownBlobHash, instruction: '', submitted: '' } : null)
  const change = (patch: Partial<State>) => setState((current) => current && { ...current, ...patch })

  if (session !== sessionKey) {
    setSession(sessionKey)
    setState(unsentInstructions.get(sessionKey) ?? null)
  } else if (state && shownBlobHash && shownBlobHash !== state.baseBlobHash && !isGenerating) {
    // The next instruction is for the image that has just arrived.
    enter()
  }

  const isUnsent = state !== null && !['', state.submitted].includes(state.instruction.trim())
  useEffect(() => {
    if (isUnsent) unsentInstructions.set(sessionKey, state)
    else unsentInstructions.delete(sessionKey)
  }, [isUnsent, sessionKey, state])

  return {
    current: state,
    isUnsent,
    enter,
    leave: () => setState(null),
    setInstruction: (instruction) => change({ instruction }),
    markSubmitted: (submitted) => change({ submitted }),
    forget: () => {
      unsentInstructions.delete(sessionKey)
      setState(null)
    },
  }
}
