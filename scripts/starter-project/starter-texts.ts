/** What the starter project tells, in the languages of the interface. In English " copy", which each copy adds, belongs to the names. */
const en = {
  world: 'Moon Harbour – your',
  project: 'The Lamp at Moon Harbour – your',
  style: {
    name: 'Flat Illustration',
    stylePrompt:
      'Flat 2D vector illustration, simple geometric shapes without outlines, faces reduced to a few strokes, each form split into one light and one shaded plane, smooth gradients behind them, a soft warm glow around every light, a limited palette of violet, deep blue and coral with amber accents',
    negativePrompt:
      'photography, live-action footage, real skin, 3D render, outlines, brush or paper texture, fine detail, large anime eyes',
  },
  storyTitle: 'The story',
  story: `Every evening, old Tao lights the lamp above Moon Harbour. Tonight he is late, and the sea is already dark.

Lin Yue hangs her storm lantern on the bow and rows out under the paper lanterns, so that the boats still find their way home.

Watch “The lamp”. Then change something in the prompt of “The boat”, and generate the clip anew.`,
  tao: {
    name: 'Tao',
    description: 'An old lighthouse keeper with a short white beard, a dark blue cap and a dark blue coat. Calm, and never in a hurry.',
  },
  linYue: {
    name: 'Lin Yue',
    description: 'A young boat builder. Straight black hair with a bun and a golden pin, a red jacket with a cream collar.',
  },
  lighthouse: {
    name: 'Lighthouse Point',
    description: 'A white lighthouse with a red band on a dark rock above the sea, at dusk. A small hut stands beside it.',
  },
  harbour: {
    name: 'Lantern Harbour',
    description: 'A quiet harbour in the evening. Paper lanterns hang on a cord over the water, the town lies behind it in violet light.',
  },
  lantern: {
    name: 'Storm Lantern',
    description: 'A brass lantern with four panes and a round handle. Its flame never goes out.',
  },
  lamp: {
    title: 'The lamp',
    prompt:
      'The sun sinks behind @Lighthouse Point. @Tao lights the lamp, and its beam begins to turn over the sea. Slow push in, calm and warm.',
  },
  boat: {
    title: 'The boat',
    prompt:
      '@Lin Yue rows her boat across @Lantern Harbour, the @Storm Lantern on its bow. Paper lanterns sway in the wind. Slow pan to the right.',
  },
}

const zh: typeof en = {
  world: '月港',
  project: '月港的灯',
  style: {
    name: '扁平插画',
    stylePrompt:
      '扁平二维矢量插画，造型由简洁的几何色块构成，没有轮廓线；五官只用寥寥几笔，每个形体只分亮面和暗面；背景为平滑渐变，灯火周围有柔和的暖色光晕；以紫、深蓝与珊瑚色为主，点缀琥珀色',
    negativePrompt: '照片、真人实拍、写实皮肤、3D渲染、轮廓线、笔触或纸张纹理、繁琐细节、动漫大眼',
  },
  storyTitle: '故事',
  story: `每天傍晚，陶伯都会点亮月港上方的灯塔。今晚他来晚了，海面已经暗了下来。

林月把防风灯挂在船头，从一串串纸灯笼下划船出海，好让船只依然找得到回家的路。

先观看“点灯”，再改一改“小船”的提示词，重新生成这个片段。`,
  tao: { name: '陶伯', description: '年老的灯塔看守人，留着短短的白胡子，戴深蓝色帽子，穿深蓝色大衣。神情平静，从不着急。' },
  linYue: { name: '林月', description: '年轻的造船匠。黑色直发挽成发髻，插一支金色发簪，穿米白色领子的红色外套。' },
  lighthouse: { name: '灯塔岬', description: '黄昏时分，海边深色礁石上立着一座带红色环带的白色灯塔，旁边有一间小屋。' },
  harbour: { name: '灯笼港', description: '傍晚宁静的港口。水面上方的绳子挂着纸灯笼，身后的小镇笼罩在紫色的光里。' },
  lantern: { name: '防风灯', description: '四面镶玻璃、带圆形提手的黄铜灯，灯火从不熄灭。' },
  lamp: {
    title: '点灯',
    prompt: '夕阳沉到@灯塔岬后面。@陶伯点亮灯塔，光束开始缓缓扫过海面。镜头慢慢推近，气氛平静温暖。',
  },
  boat: {
    title: '小船',
    prompt: '@林月划着小船穿过@灯笼港，船头挂着@防风灯。纸灯笼在风中轻轻摇晃。镜头缓缓向右摇。',
  },
}

const ja: typeof en = {
  world: '月の港',
  project: '月の港のあかり',
  style: {
    name: 'フラットイラスト',
    stylePrompt:
      'フラットな2Dベクターイラスト。輪郭線のないシンプルな幾何学的な形。顔はわずかな線だけで描き、どの形も明るい面と暗い面の二つに塗り分ける。背景はなめらかなグラデーション、灯りのまわりにはやわらかく暖かい光。色は紫、濃紺、珊瑚色を基調に、琥珀色を添える',
    negativePrompt: '写真、実写映像、リアルな肌、3Dレンダリング、輪郭線、筆や紙の質感、細かな描き込み、アニメ風の大きな目',
  },
  storyTitle: '物語',
  story: `毎晩、年老いた灯台守のタオは、月の港を見下ろす灯台にあかりをともします。今夜は来るのが遅れ、海はもう暗くなっています。

リンユエは舳先に嵐のランタンをつるし、紙の提灯の下をこぎ出します。船が今夜も帰り道を見つけられるように。

まず「灯台のあかり」を見てください。次に「小舟」のプロンプトを少し変えて、クリップを生成し直してみましょう。`,
  tao: { name: 'タオ', description: '年老いた灯台守。短い白いひげ、紺色の帽子、紺色のコート。穏やかで、決して急がない。' },
  linYue: { name: 'リンユエ', description: '若い船大工。まっすぐな黒髪をまとめて金のかんざしを挿し、クリーム色の襟の赤い上着を着ている。' },
  lighthouse: { name: '灯台の岬', description: '夕暮れの海辺。暗い岩の上に赤い帯のある白い灯台が立ち、そばに小さな小屋がある。' },
  harbour: { name: '提灯の港', description: '夕方の静かな港。水の上に張った綱に紙の提灯が下がり、その奥の町は紫の光に包まれている。' },
  lantern: { name: '嵐のランタン', description: '四面にガラスのはまった、丸い取っ手の真鍮のランタン。火は決して消えない。' },
  lamp: {
    title: '灯台のあかり',
    prompt:
      '夕日が@灯台の岬の向こうに沈む。@タオがあかりをともすと、光が海の上をゆっくり回りはじめる。カメラはゆっくり寄る。静かで温かい雰囲気。',
  },
  boat: {
    title: '小舟',
    prompt: '@リンユエが小舟で@提灯の港をこいでいく。舳先には@嵐のランタン。紙の提灯が風に揺れる。カメラはゆっくり右へパンする。',
  },
}

export const STARTER_TEXTS = { en, zh, ja }
