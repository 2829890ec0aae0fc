import type { TextLanguage } from '#schema/text-language'
import type { Story, StoryPerson, StoryThing } from './story-reading'

/** Assets are described in Chinese whatever the story's language, as the studio asks. */

const LIFE_STAGES = {
  male: { child: '男童', young: '青年男性', elderly: '老年男性' },
  female: { child: '女童', young: '青年女性', elderly: '老年女性' },
}
/** Asked for all that the story calls somebody, models also list words for anybody. */
const FORMS_OF_ADDRESS = {
  zh: { male: { child: '男孩', young: '年轻人', elderly: '老人' }, female: { child: '女孩', young: '姑娘', elderly: '老人家' } },
  en: {
    male: { child: 'the boy', young: 'the man', elderly: 'the old man' },
    female: { child: 'the girl', young: 'the woman', elderly: 'the old woman' },
  },
}
const FACES = ['鹅蛋脸，细长眼', '方脸，浓眉', '圆脸，大眼睛', '长脸，高颧骨', '瓜子脸，单眼皮']
const BUILDS = ['身形清瘦，黑色短发', '肩背宽厚，头发剪得很短', '个子不高，额前有刘海', '身材修长，头发向后梳']
const CLOTHES = [
  '靛蓝棉布外套，黑色布鞋',
  '深灰呢子大衣，棕色皮靴',
  '砖红色夹袄，厚底棉鞋',
  '墨绿色风衣，系带短靴',
  '米白色毛衣，帆布鞋',
  '赭色坎肩，胶底鞋',
  '藏青色制服，黑皮鞋',
]

const SHORT_HAIR = { zh: '·齐耳短发', en: '·short hair' }

export function answerAssetExtraction(story: Story, limit: number) {
  const kinds = [
    ['character_sheet', describePeople(story)],
    ['scene_ref', story.places.map(describePlace)],
    ['prop_ref', story.props.map(describeProp)],
  ] as const
  const candidates = kinds.flatMap(([kind, assets]) =>
    assets.map((asset, position) => ({
      kind,
      ...asset,
      storyRole: asset.summary,
      keyElements: [],
      priority: Math.max(2, 10 - 2 * position),
      confidence: 0.9,
    })),
  )
  return { candidates: candidates.sort((first, second) => second.priority - first.priority).slice(0, limit) }
}

export function answerScriptAssets(story: Story) {
  const { places, props } = story
  const inScript = <Asset extends StoryThing>({ evidence, ...asset }: Asset) => ({
    ...asset,
    sourceEvidence: [evidence],
    independentIdentity: 'gender' in asset,
  })
  return {
    characters: describePeople(story).map(inScript),
    scenes: places.map(describePlace).map(inScript),
    props: props.map(describeProp).map(inScript),
  }
}

/** Whoever changes has a sheet for each look. */
function describePeople({ people, language }: Story) {
  const addresses = people.map(({ gender, ageGroup }) => FORMS_OF_ADDRESS[language][gender][ageGroup])
  return people.flatMap((person, position) => {
    const address = addresses[position] ?? ''
    const aliases = addresses.filter((other) => other === address).length === 1 ? [address] : []
    const sheet = { ...describePerson(person, position, language), aliases }
    if (!person.change) return [sheet]
    const hair = '，齐耳的短发'
    const [name, persona] = [person.name + SHORT_HAIR[language], person.name]
    const looks = { visualDescription: sheet.visualDescription + hair, imagePrompt: sheet.imagePrompt + hair }
    return [
      { ...sheet, persona },
      { ...sheet, ...looks, name, aliases: [], persona, evidence: person.change },
    ]
  })
}

function describePerson({ name, evidence, gender, ageGroup }: StoryPerson, position: number, language: TextLanguage) {
  const [face, build, clothing] = [FACES, BUILDS, CLOTHES].map((options) => options[position % options.length])
  const visualDescription = `人类，${LIFE_STAGES[gender][ageGroup]}，${face}，${build}`
  return {
    ...describe({ name, evidence }, `故事中的角色${name}`, visualDescription),
    subjectForm: 'human',
    species: 'human',
    gender,
    voiceDirection: { ageGroup, language, traits: position === 0 ? ['lead'] : ['calm'] },
    clothing,
    imagePrompt: `${visualDescription}，${clothing}`,
  }
}

function describePlace(place: StoryThing) {
  return describe(
    place,
    `故事发生的地点${place.name}`,
    `${place.name}，使用多年的旧式场所，宽约六米，进深约十米。入口在南侧，一条通道沿中轴通向尽头；左侧是一排木栏杆，右侧是一段灰砖矮墙。前景是磨得发亮的石板地面，中景立着两根深褐色木柱，远处是低矮的瓦屋顶。木料带着细密的裂纹，砖缝里生着青苔，一盏旧灯投下暖黄的光，整体呈沉静的灰蓝与褐色。`,
  )
}

function describeProp(prop: StoryThing) {
  return describe(
    prop,
    `故事中的道具${prop.name}`,
    `${prop.name}，单手可以拿起的旧物件，轮廓简洁，做工结实，颜色偏暗，边角有长年使用留下的磨痕。`,
  )
}

function describe({ name, evidence }: StoryThing, summary: string, visualDescription: string) {
  return { name, aliases: [], evidence, summary, visualDescription, imagePrompt: visualDescription }
}
