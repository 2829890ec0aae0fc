import type { TextLanguage } from '#schema/text-language'

/** How assets are described, in the language that the studio asks for. */
interface AssetWording {
  stages: Record<'male' | 'female', Record<'child' | 'young' | 'elderly', string>>
  faces: string[]
  builds: string[]
  clothes: string[]
  shortHair: string
  comma: string
  person: (stage: string) => string
  summary: Record<'person' | 'place' | 'prop', (name: string) => string>
  place: (name: string) => string
  prop: (name: string) => string
}

export const ASSET_WORDING: Record<TextLanguage, AssetWording> = {
  zh: {
    stages: {
      male: { child: '男童', young: '青年男性', elderly: '老年男性' },
      female: { child: '女童', young: '青年女性', elderly: '老年女性' },
    },
    faces: ['鹅蛋脸，细长眼', '方脸，浓眉', '圆脸，大眼睛', '长脸，高颧骨', '瓜子脸，单眼皮'],
    builds: ['身形清瘦，黑色短发', '肩背宽厚，头发剪得很短', '个子不高，额前有刘海', '身材修长，头发向后梳'],
    clothes: [
      '靛蓝棉布外套，黑色布鞋',
      '深灰呢子大衣，棕色皮靴',
      '砖红色夹袄，厚底棉鞋',
      '墨绿色风衣，系带短靴',
      '米白色毛衣，帆布鞋',
      '赭色坎肩，胶底鞋',
      '藏青色制服，黑皮鞋',
    ],
    shortHair: '齐耳的短发',
    comma: '，',
    person: (stage) => `人类，${stage}`,
    summary: {
      person: (name) => `故事中的角色${name}`,
      place: (name) => `故事发生的地点${name}`,
      prop: (name) => `故事中的道具${name}`,
    },
    place: (name) =>
      `${name}，使用多年的旧式场所，宽约六米，进深约十米。入口在南侧，一条通道沿中轴通向尽头；左侧是一排木栏杆，右侧是一段灰砖矮墙。前景是磨得发亮的石板地面，中景立着两根深褐色木柱，远处是低矮的瓦屋顶。木料带着细密的裂纹，砖缝里生着青苔，一盏旧灯投下暖黄的光，整体呈沉静的灰蓝与褐色。`,
    prop: (name) => `${name}，单手可以拿起的旧物件，轮廓简洁，做工结实，颜色偏暗，边角有长年使用留下的磨痕。`,
  },
  en: {
    stages: {
      male: { child: 'boy', young: 'young man', elderly: 'elderly man' },
      female: { child: 'girl', young: 'young woman', elderly: 'elderly woman' },
    },
    faces: [
      'oval face, narrow eyes',
      'square face, thick eyebrows',
      'round face, large eyes',
      'long face, high cheekbones',
      'heart-shaped face, grey eyes',
    ],
    builds: [
      'slim, short black hair',
      'broad shoulders, hair cropped close',
      'of small build, a fringe over the forehead',
      'tall, hair combed back',
    ],
    clothes: [
      'indigo cotton jacket, black cloth shoes',
      'dark grey woollen coat, brown leather boots',
      'brick-red padded jacket, thick-soled shoes',
      'bottle-green trench coat, laced ankle boots',
      'cream jumper, canvas shoes',
      'ochre waistcoat, rubber-soled shoes',
      'navy uniform, black leather shoes',
    ],
    shortHair: 'hair cut short at the ears',
    comma: ', ',
    person: (stage) => `Human, ${stage}`,
    summary: {
      person: (name) => `The story's character ${name}`,
      place: (name) => `The place ${name}, where the story happens`,
      prop: (name) => `The story's prop ${name}`,
    },
    place: (name) =>
      `${name}, an old place in long use, about six metres wide and ten deep. The entrance is on the south side, and a path follows the main axis to the far end; on the left runs a wooden railing, on the right a low wall of grey brick. The foreground is a floor of worn flagstones, in the midground stand two dark brown timber posts, in the background a low tiled roof. The timber has fine cracks, moss grows between the bricks, and an old lamp casts warm light over quiet blue-greys and browns.`,
    prop: (name) =>
      `${name}, an old object that fits in one hand, of plain outline and solid make, dark in colour, its edges worn by long use.`,
  },
}
