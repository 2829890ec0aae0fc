/*
 * Holds the phrases from which descriptions of people, places and props are put together, once for
 * each language. A person is composed of a stage of life, a face, a build and clothes, picked by
 * position and joined with the language's comma. Places and props have one fixed text each, in
 * which only the name varies.
 */
import type { WrittenLanguage } from '#schema/text-language'

/** How assets are described, in the language that the studio asks for. */
interface AssetWording {
  /**
   * Looked up by a story person's gender and age group, so these keys must match the values found
   * there.
   */
  stages: Record<'male' | 'female', Record<'child' | 'young' | 'elderly', string>>
  /**
   * Picked by position modulo the list's length, so a list may grow or shrink but must not be
   * empty.
   */
  faces: string[]
  /**
   * Each of these also mentions hair. The second look of a changed person adds shortHair after it
   * and doesn't replace it.
   */
  builds: string[]
  /**
   * With 5 faces, 4 builds and 7 clothes, which share no factor, a full combination returns only
   * after 140 people.
   */
  clothes: string[]
  /**
   * Has no comma of its own, as it is appended after one.
   */
  shortHair: string
  /**
   * Includes any space that must follow, since the parts are joined with nothing else: "boy",
   * "round face" needs ", " in English.
   */
  comma: string
  /**
   * Takes a word from stages, not a name: "boy" gives "Human, boy".
   */
  person: (stage: string) => string
  /**
   * The extraction answer uses these sentences as the story role too.
   */
  summary: Record<'person' | 'place' | 'prop', (name: string) => string>
  /**
   * Two places in one language differ by their name alone; the layout, materials and light are the
   * same.
   */
  place: (name: string) => string
  prop: (name: string) => string
}

/**
 * The Record type makes a language without wording a compile error. The clothes stand in the same
 * order in all three, so position 2 wears the brick-red jacket whichever language is asked for.
 */
export const ASSET_WORDING: Record<WrittenLanguage, AssetWording> = {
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
  ja: {
    stages: {
      male: { child: '男の子、子ども', young: '若い男性', elderly: '老年の男性' },
      female: { child: '女の子、子ども', young: '若い女性', elderly: '老年の女性' },
    },
    faces: ['卵形の顔、切れ長の目', '四角い顔、濃い眉', '丸い顔、大きな目', '面長、高い頬骨', '細い顎、一重まぶた'],
    builds: ['ほっそりした体つき、短い黒髪', '広い肩、刈り上げた髪', '小柄、額にかかる前髪', '背が高く、後ろへなでつけた髪'],
    clothes: [
      '藍色の木綿の上着、黒い布靴',
      '濃い灰色のウールのコート、茶色の革靴',
      '煉瓦色の綿入れ、厚底の靴',
      '深緑のトレンチコート、編み上げ靴',
      '生成りのセーター、ズック靴',
      '黄土色のベスト、ゴム底の靴',
      '紺色の制服、黒い革靴',
    ],
    shortHair: '耳までの短い髪',
    comma: '、',
    person: (stage) => `人間、${stage}`,
    summary: {
      person: (name) => `物語の登場人物、${name}`,
      place: (name) => `物語の舞台となる${name}`,
      prop: (name) => `物語に出てくる${name}`,
    },
    place: (name) =>
      `${name}。長く使われてきた古い場所で、幅はおよそ六メートル、奥行きは十メートル。入口は南側にあり、一本の通路が中央を奥まで伸びている。左側には木の手すり、右側には灰色の煉瓦の低い壁が続く。手前は磨り減った石畳の床、中ほどには焦げ茶の木の柱が二本立ち、奥には低い瓦屋根が見える。木には細かなひびが入り、煉瓦の間には苔が生え、古い灯りが落ち着いた青灰色と茶色の空間に暖かい光を落としている。`,
    prop: (name) => `${name}。片手で持てる古い品で、輪郭は簡素、作りは丈夫、色は暗く、角は長年使われて磨り減っている。`,
  },
}
