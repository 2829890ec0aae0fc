/*
 * Holds the fixed phrases and small sentence templates that surround the names, actions and spoken
 * lines of a story in a storyboard. One set is picked per answer and handed to the functions that
 * write header, shots and links, so a storyboard doesn't mix the sets.
 */
import type { TextLanguage } from '#schema/text-language'

/** What the stand-in writes around the story's own words. */

const zh = {
  list: '、',
  comma: '，',
  unit: '秒',
  genre: '剧情',
  tone: '克制、温暖',
  style: '低饱和的灰蓝色调，暖黄的灯光',
  sizes: { wide: '全景', medium: '中景', close: '近景' },
  locked: '固定镜头',
  push: '缓慢推进，停在中景',
  angle: '平视，正对主体',
  light: '暖黄的灯光从左侧照来，暗部偏蓝',
  calm: '神情保持专注',
  noProp: '无道具',
  unchanged: '无',
  physics: '双脚着地，物件不离手',
  carries: '位置、朝向与光线保持一致',
  // Takes the place of the action in a beat that has only speech, and is split into clauses like
  // one.
  speaks: (speaker: string) => `${speaker}抬起头，开口说话。`,
  line: (speaker: string, words: string) => `${speaker}（平静）：“${words}”`,
  ambience: (place: string) => `${place}的环境声，衣料摩擦声`,
  // Serves as the first and the last state of a shot alike, so it has to describe a pose and no
  // movement.
  state: (people: string, place: string) => `${people}在${place}，位于画面中央，面朝右`,
  purpose: (people: string, place: string) => `${people}在${place}做完这个动作`,
  shows: (action: string) => `画面中能看清：${action}`,
  hold: '动作结束，姿态保持',
}

/**
 * Typed by the set above, so a key that is missing here fails to compile.
 */
const en: typeof zh = {
  list: ', ',
  comma: ', ',
  unit: 's',
  genre: 'Drama',
  tone: 'Restrained and warm',
  style: 'Muted blue-grey with warm lamplight',
  sizes: { wide: 'Full shot', medium: 'Medium shot', close: 'Close shot' },
  locked: 'Locked camera',
  push: 'Slow push-in that ends on a medium shot',
  angle: 'Eye level, facing the subject',
  light: 'Warm lamplight from the left, blue shadows',
  calm: 'Stays intent',
  noProp: 'No prop',
  unchanged: 'None',
  physics: 'Feet stay on the ground and held things stay in hand',
  carries: 'Positions, facing and light stay as they are',
  speaks: (speaker) => `${speaker} looks up and speaks.`,
  line: (speaker, words) => `${speaker} (evenly): "${words}"`,
  ambience: (place) => `Ambience of the ${place}, rustling cloth`,
  state: (people, place) => `${people} in the ${place}, centre frame, facing right`,
  purpose: (people, place) => `${people} in the ${place} carries the action through`,
  shows: (action) => `The frame clearly shows: ${action}`,
  hold: 'The action is over and the pose holds',
}

export type StoryboardWording = typeof zh
export const STORYBOARD_WORDING: Record<TextLanguage, StoryboardWording> = { zh, en }
