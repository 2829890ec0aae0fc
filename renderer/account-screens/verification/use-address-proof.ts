import { useState } from 'react'
import type { VerificationChallenge, VerifiedCode } from '#bridge/auth'
import { CODE_LENGTH } from './verification-rules'

export type AddressProof = ReturnType<typeof useAddressProof>

/** An e-mail address or a phone number, and the code that shows it to be the user's. */
export function useAddressProof(initialAddress = '', onEdit?: () => void) {
  const [{ address, code, challengeId }, setState] = useState({ address: initialAddress, code: '', challengeId: '' })
  const verified: VerifiedCode | null = challengeId && code.length === CODE_LENGTH ? { challengeId, verificationCode: code } : null
  return {
    address,
    code,
    isSent: challengeId !== '',
    /** Null until a code was sent to this address and is typed in full. */
    verified,
    setAddress: (next: string) => {
      setState({ address: next, code: '', challengeId: '' })
      onEdit?.()
    },
    setCode: (next: string) => {
      setState((state) => ({ ...state, code: next }))
      onEdit?.()
    },
    /** A code that arrives after the address has changed belongs to the old one. */
    receive(sentTo: string, challenge: VerificationChallenge) {
      const sent = { address: sentTo, challengeId: challenge.challengeId, code: challenge.localTestCode ?? '' }
      setState((state) => (state.address === sentTo ? sent : state))
    },
  }
}
