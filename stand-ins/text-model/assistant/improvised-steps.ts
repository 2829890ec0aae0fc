import type { AssistantStep, AssistantView } from './scripted-assistant'

const ORDERS = [
  { words: /\b(video|clip)\b|视频/i, tool: 'submit_video_generation', thing: 'video' },
  { words: /\b(draw|picture|image)\b|画|图/i, tool: 'submit_image_generation', thing: 'picture' },
]

/** For rehearsals: looks at the project, and orders one picture or video when the request has a word for one. */
export function improvise({ instructions, request, mediaCount, results }: AssistantView): AssistantStep {
  const hasCalled = (tool: string) => results.some(({ name }) => name === tool)
  if (!hasCalled('get_project_context')) return { text: 'Let me look at the project first.', calls: [{ name: 'get_project_context' }] }

  const [, projectId, mode] = /Current project ID: (\S+)\. Mode: ([\w-]+)/.exec(instructions) ?? []
  const wish = readWish(request)
  const order = mode === 'editing' ? ORDERS.find(({ words }) => words.test(wish)) : undefined
  if (order && !hasCalled(order.tool)) return { calls: [{ name: order.tool, args: { projectId, prompt: wish } }] }
  const lines = [
    `You asked: **${wish}**\n`,
    ...results.map(({ name }) => `- I called \`${name}\`.`),
    ...(mediaCount > 0 ? [`- I was shown ${mediaCount} pictures or sounds.`] : []),
    order
      ? `\nI have ordered the ${order.thing}; the canvas shows how it goes.`
      : '\nAsk me for a picture or a video, and I will order one.',
  ]
  return { text: lines.join('\n'), pauseMs: 15 }
}

/** The user's own words are the last line before the attached material. */
function readWish(request: string): string {
  const [own = ''] = request.split('\nAttached creative material')
  return own.trim().split('\n').at(-1)?.slice(0, 500) ?? ''
}
