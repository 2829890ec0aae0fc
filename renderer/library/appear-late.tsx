import { type ReactNode, useEffect, useState } from 'react'
import './appear-late.css'

const WAIT_MS = 400

/**
 * For words about a wait: one that ends at once shows none. They aren't laid out before either, since the first words of a page
 * hold up everything that comes next.
 */
export function AppearLate({ children }: { children: ReactNode }) {
  const [late, setLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), WAIT_MS)
    return () => clearTimeout(timer)
  }, [])
  return late && children
}
