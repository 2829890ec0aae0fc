import { expect, test } from 'vitest'
import { shortenTimedPrompt } from './brief-timeline'

const cases = [
  {
    name: 'a place and a light hold until another is named, words and sounds are heard again',
    prompt: `[0-2s] Opening
Scene: the pier
Speech: Ann (calling): "Wait!"
SFX: a bell
Lighting: dusk
[2-4s] Hard cut
Scene: the pier
Speech: Ann (calling): "Wait!"
SFX: a bell
Lighting: dusk
[4-5s] Hard cut
Scene: the ferry
Lighting: lamps
[5-6s] Hard cut
Scene: the pier
Lighting: dusk`,
    sent: `[0-2s] Opening
Scene: the pier
Speech: Ann (calling): "Wait!"
SFX: a bell
Lighting: dusk
[2-4s] Hard cut
Speech: Ann (calling): "Wait!"
SFX: a bell
[4-5s] Hard cut
Scene: the ferry
Lighting: lamps
[5-6s] Hard cut
Scene: the pier
Lighting: dusk`,
  },
  {
    name: 'what is not there goes unsaid, but silence is a direction',
    prompt: '[0-2秒] 起始\n机位：客观视角，主画面，平视\n台词：无对白、无旁白。\n音效：无额外音效。\n[2-3秒] 硬切\n机位：客观视角，主画面',
    sent: '[0-2秒] 起始\n机位：平视\n台词：无对白、无旁白。\n[2-3秒] 硬切',
  },
  {
    name: 'a still camera ends where its framing says',
    prompt: '[0-2秒] 起始\n景别与构图：中景，两人居中\n运镜：起点：中景；路径与速度：固定机位，不移动；终点：中景；焦点：@林远',
    sent: '[0-2秒] 起始\n景别与构图：中景，两人居中\n运镜：固定机位，不移动；焦点：@林远',
  },
  {
    name: 'a still camera keeps the place that only its movement names',
    prompt:
      '[0-2s] Opening\nFraming: Close shot\nCamera movement: Start: behind the counter; Path and speed: locked; End: close shot; Focus: the bowl',
    sent: '[0-2s] Opening\nFraming: Close shot\nCamera movement: locked; Start: behind the counter; Focus: the bowl',
  },
  {
    name: 'only a cut of the same video hands over to the next one',
    prompt:
      '[0-2s] Opening\nFrame: The shed is empty.\nHandoff: Tom stands at the bell\n[2-3s] hard cut\nFrame: Ann comes in.\nHandoff: hard cut; the door opens',
    sent: '[0-2s] Opening\nFrame: The shed is empty.\n[2-3s] hard cut\nFrame: Ann comes in.\nHandoff: hard cut; the door opens',
  },
]
for (const { name, prompt, sent } of cases) {
  test(name, () => expect(shortenTimedPrompt(prompt)).toBe(sent))
}

test.each([
  'Camera movement: Start: medium shot; Path and speed: locked, then a slow push-in; End: close-up; Focus: Ann',
  '运镜：起点：中景；路径与速度：固定一秒后缓慢推近；终点：近景；焦点：林远',
  'A man waits on the pier. The camera follows him.',
])('leaves a moving camera and free text alone: %s', (prompt) => {
  expect(shortenTimedPrompt(`[0-4s] Framing: Medium shot\n${prompt}`)).toContain(prompt)
})
