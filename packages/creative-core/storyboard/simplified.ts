// i18n-ignore-file: these are signs that texts have

/** Of the words that shot lists are known by, each traditional sign before the simplified one. */
const TRADITIONAL =
  '時时長长數数鏡镜頭头續续間间場场畫画內内說说視视覺觉與与動动詞词對对話话聲声別别機机構构圖图攝摄運运參参樂乐設设計计幀帧頻频態态資资產产標标記记號号編编碼码軸轴點点節节開开結结備备釋释項项議议負负總总裝装燈灯線线風风圍围緒绪調调轉转預预約约無无遠远從从當当沒没問问題题腳脚鐘钟鍾钟'
/** The first of ten signs each, in the languages of the app. */
const ZEROS = '٠۰०০੦௦౦๐'
const signs = new Map([
  ...Array.from(TRADITIONAL.matchAll(/(.)(.)/g), ([, one, other]) => [one!, other!] as const),
  ...Array.from(ZEROS).flatMap(zero =>
    Array.from(
      '0123456789',
      digit => [String.fromCharCode(zero.charCodeAt(0) + Number(digit)), digit] as const,
    ),
  ),
])
const OTHERS = new RegExp(`[！-～${[...signs.keys()].join('')}]`, 'g')

/** A text as all patterns here are written: "鏡頭１：" is "镜头1:". Each sign stays in its place. */
export const simplified = (text: string) =>
  text.replace(OTHERS, sign => signs.get(sign) ?? String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
