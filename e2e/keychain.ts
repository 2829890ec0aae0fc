import { onTestFinished } from 'vitest'
import { runKeychain } from './run-keychain'

/** For a program that finds no keychain, whatever the desktop of whoever runs the tests has. */
export const NO_KEYCHAIN = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent' }

/** A real keychain that goes with the test. */
export const startKeychain = () => runKeychain(onTestFinished)
