import { expect, test } from 'vitest'
import { type ClipRequest, composeClipPrompt } from './clip-prompt'

test.each([
  ['tapestry', 'Tapestry Chamber', 'The general enters the Tapestry Chamber.', 'The general enters the Tapestry Chamber.'],
  ['tapestry', 'corridor', 'A guest leaves the Tapestry Chamber.', 'A guest leaves the Tapestry Chamber.'],
  ['tapestry', 'Tapestry Chamber', 'In the Tapestry Chamber, a tapestry stirs.', 'In the Tapestry Chamber, a @tapestry stirs.'],
  ['灯笼', '灯笼巷', '灯笼巷里挂着灯笼。', '灯笼巷里挂着@灯笼。'],
])('“%s” is no part of the name of a place, in the %s: %s', (thing, place, visualDescription, told) => {
  const request = {
    outputLanguage: 'en',
    story: { title: 'The Guest' },
    currentShot: {
      timelineSegments: [{ startSeconds: 0, endSeconds: 4, visualDescription, requiredAssetNames: [place, thing] }],
      finalPromptMentionRefs: [
        { label: thing, kind: 'prop' },
        { label: place, kind: 'scene' },
      ],
    },
    timelineContract: { lockedFocusPerCut: [] },
  } as unknown as ClipRequest
  expect(composeClipPrompt(request)).toContain(`\nFrame: ${told}\n`)
})
