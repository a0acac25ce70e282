// i18n-ignore-file: these are words that files have
import { simplified } from './simplified.ts'
import type { StoryboardField } from './storyboard-document.ts'
import { exportedColumn } from './storyboard-table.ts'

/** What a column holds, or a line that begins with its name. */
export type Heading = keyof typeof words

const words = {
  durationSeconds:
    '时长,秒数,秒,镜头时长,持续时间,duration,dur,run time,seconds,sec,secs,length,shot length,尺',
  scene: '场,场次,场景,sc',
  segment: '片段,段落',
  description:
    '画面,画面描述,画面内容,画面说明,镜头描述,镜头内容,场景描述,描述,内容,视觉,画面与动作,visual,visuals,video,picture,action,visual description,scene description,shot description,映像',
  dialogue:
    '台词,旁白,对白,对话,台词旁白,台词音效,对白声音,解说,解说词,配音,口播,口播文案,口播内容,セリフ,ナレーション,voiceover,script,vo,mvo,fvo,narration,narrator,lines',
  speaker: '说话人,角色,speakers',
  shotSize: '景别,framing,scale,size,shot type',
  camera:
    '机位,机位构图,构图,角度,拍摄角度,镜头角度,镜头语言,机位与运镜,机位运镜,angle,camera angle,composition,カメラ,アングル',
  movement: '运镜,运镜方式,镜头运动,机位运动,运动,camera movement,camera move,カメラワーク',
  lens: '焦段与光圈,焦段,光圈,镜头参数,焦距,focal length,aperture',
  sound:
    '音效,音乐,配乐,声音,声音设计,背景音乐,bgm,audio,sfx,sound effects,sound effect,sound design,music,score,音,音声,効果音',
  imagePrompt: '分镜图提示词,生图提示词,图像提示词,首帧提示词,图片提示词,画面提示词,keyframe prompt',
  videoPrompt: '视频提示词,动态提示词,motion prompt,prompt',
  assets: '资产,素材,资产ID,资产标记,出场资产,引用,asset ids',
  references: '镜头参考',
  number: 'no,nr,shot,shot no,shot number,frame,panel,clip,镜号,序号,编号,镜头,镜头号,分镜,分镜号,镜,カット',
  time: 'time,timing,timecode,timestamp,tc,时间,时间码,时间段,时间轴,时间点,时间节点',
  start: 'start,begin,in,tc in,start time,入点,开始,开始时间',
  end: 'end,out,tc out,end time,出点,结束,结束时间',
  notes:
    '备注,注释,注意,注意事项,提示,建议,拍摄建议,拍摄提示,制作建议,note,remarks,remark,comments,comment,tips,production notes,additional notes,negative prompt,负面提示词,反向提示词,備考,メモ,비고,참고,notizen,hinweise,anmerkungen,tipps,notas,consejos,remarques,conseils,observações,dicas,примечания,заметки,советы,notlar,ghi chú,catatan,mga tala,หมายเหตุ,नोट्स,टीपा,নোট,குறிப்புகள்,గమనికలు,ਨੋਟ,ملاحظات,یادداشت,نوٹ',
  sum: '总时长,总长,全片,総尺,総時間,合计,总计,小计,时长合计,合计时长,total,subtotal,grand total,total running time,total duration,total length,total time,total runtime,합계,итого,всего,durée totale,duración total,duração total,gesamtdauer,gesamtlänge,общая длительность,toplam,gesamt,tổng,tổng cộng,jumlah,kabuuan,รวม,कुल,एकूण,মোট,மொத்தம்,మొత్తం,ਕੁੱਲ,المجموع,مجموع,جمع,کل',
  // known by these is also a heading without markdown's line below it, or a line that isn't said by anybody
  other:
    '说明,人物,地点,道具,服装,灯光,光线,风格,氛围,情绪,色调,字幕,转场,特效,location,props,characters,costume,lighting,style,mood,tone,vfx,text,on screen text,text on screen,text overlay,what happens,ratio,transition,setup time,shooting time,start of shooting,布光时间,拍摄用时,テロップ',
} satisfies Partial<Record<StoryboardField, string>> & Record<string, string>

/** "Est. duration (s)" says the same as "duration". */
const BESIDE_NAME =
  /^(est(imated\b|\.)|预计|预估)|约$|\s*(in seconds|\(\s*(m+:ss|s|secs?\.?|seconds|秒)\s*\))$|[^\p{L}\p{N}]/giu
const keyOf = (text: string) => simplified(text).toLowerCase().replace(BESIDE_NAME, '')
const headings = new Map(
  Object.entries(words).flatMap(([heading, names]) =>
    [heading, ...names.split(',')].map(name => [keyOf(name), heading as Heading]),
  ),
)

/** What a cell or a line may have where there is nothing to tell. */
export const saysNothing = (text: string) =>
  /^[\s([]*(n\/?a|none|no dialogue|无(台词|对白|旁白|对话)?)?[\s)\].。/–—-]*$/i.test(simplified(text))

/** "Sound/Music" is known by the first name that says something, and "Text/VO" by the one that a shot has. */
export function headingOf(text: string) {
  if (text.trim() === '#') return 'number'
  const names = text.length < 40 ? [text, ...text.split('/')] : []
  const known = names.flatMap(name => headings.get(keyOf(name)) ?? [])
  return known.find(heading => heading !== 'other') ?? known[0]
}

/** Other words above a column may as well be those of a shot. */
export const isColumnName = (cell: string) =>
  headingOf(cell) !== undefined || exportedColumn(cell) !== undefined

/** Whether a row holds no shot, but says what those below it tell. It is known by its words. */
export function namesColumns(row: readonly string[]) {
  const cells = row.filter(cell => cell.trim())
  const known = cells.filter(isColumnName).length
  const isNumbered = cells.length > 1 && headingOf(cells[0]!) === 'number' // no shot has that word for its number
  const isProse = cells.some(cell => /^\s/.test(cell) && !isColumnName(cell))
  return known > 0 && (isNumbered || 2 * known >= cells.length) && !isProse
}
