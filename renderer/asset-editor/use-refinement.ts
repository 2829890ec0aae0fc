import { useState } from 'react'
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
}

type State = AssetImageRefinement & { submitted: string }

/** Refine mode, in which the image that is shown is changed by an instruction. It ends when `sessionKey` changes. */
export function useRefinement(sessionKey: string, shownBlobHash: string | null | undefined, isGenerating: boolean): Refinement {
  const [state, setState] = useState<State | null>(null)
  const [session, setSession] = useState(sessionKey)
  const enter = () => setState(shownBlobHash ? { baseBlobHash: shownBlobHash, instruction: '', submitted: '' } : null)
  const change = (patch: Partial<State>) => setState((current) => current && { ...current, ...patch })

  if (session !== sessionKey) {
    setSession(sessionKey)
    setState(null)
  } else if (state && shownBlobHash && shownBlobHash !== state.baseBlobHash && !isGenerating) {
    // The next instruction is for the image that has just arrived.
    enter()
  }

  return {
    current: state,
    isUnsent: state !== null && !['', state.submitted].includes(state.instruction.trim()),
    enter,
    leave: () => setState(null),
    setInstruction: (instruction) => change({ instruction }),
    markSubmitted: (submitted) => change({ submitted }),
  }
}
