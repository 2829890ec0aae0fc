// Journeys run side by side, and windows on one display would take the focus and the clipboard from each other.
import { beforeAll } from 'vitest'
import { openTestDisplay } from '../main/platform/windows/test-display'

beforeAll(() => openTestDisplay())
