/*
 * Builds the official prompt library from two tables: the picture presets, reshaped from their own
 * list, and the general ones written out below. Both are keyed by a short id and share one tuple
 * shape, so a single mapping turns them into entries with an id, a title and a prompt. The tables
 * are made once when the module loads, while the titles and prompts are settled anew at each call.
 */
import {
  chineseOrEnglish,
  forModels,
  type ChineseAndEnglish,
} from '#renderer/canvas/node-kit/chinese-or-english'
import { translateUi } from '#renderer/i18n'
import { imagePresets } from './image-presets.ts'

/**
 * Read by position, so the title must come first; it is a translation key. The prompt is either a
 * pair of Chinese and English texts, as the general presets have, or one plain string, as the
 * picture presets have. chineseOrEnglish() is given both forms.
 */
type Texts = [title: string, prompt: ChineseAndEnglish | string]

/**
 * A function rather than a constant, so that titles are translated when the list is asked for. It
 * also lets the body use the two tables declared further down: they are set by the time the module
 * has loaded, but a call before that would throw. Picture presets come first, then the general
 * ones, each in the order of its table. The key `hands` gives the id `official:hands`.
 */
export const officialPromptPresets = () =>
  Object.entries({ ...picturePresets, ...generalPromptPresets }).map(([id, [title, prompt]]) => ({
    id: `official:${id}`,
    title: translateUi(title),
    prompt: chineseOrEnglish(prompt),
  }))

/**
 * The `image:` prefix keeps these keys apart from the general ones; with equal keys, the later
 * spread would replace the earlier entry. Icon and ratio are left behind, so a picture preset
 * taken from this library says nothing of its aspect ratio.
 */
const picturePresets: Record<string, Texts> = Object.fromEntries(
  imagePresets.map(({ id, label, prompt }) => [`image:${id}`, [label, prompt]]),
)

/**
 * Each key ends up in an id that the list of recently used presets may have stored, so renaming
 * one makes it drop out of that list. Rewording a prompt is harmless in this respect, as only the
 * id is kept there. A title has to match its translation key. New entries need a key of their own
 * and appear where they stand in this table.
 */
const generalPromptPresets: Record<string, Texts> = {
  'negative-general': [
    '通用负面提示词',
    forModels(
      '避免出现：模糊、噪点、低分辨率、过曝、肢体畸形、多余的手指、五官扭曲、重复的人物、水印、标志和乱码文字。',
      'Avoid blur, noise, low resolution, overexposure, deformed limbs, extra fingers, distorted faces, duplicated people, watermarks, logos and garbled text.',
    ),
  ],
  'consistent-character': [
    '角色一致性',
    forModels(
      '角色的五官、脸型、发型、体型、服装和配饰与参考图完全一致。角度、表情和动作变化时，仍然是同一个人。',
      "Keep the character's face, hair, build, clothing and accessories exactly as in the reference. It stays the same person at every angle, in every expression and pose.",
    ),
  ],
  'multi-character': [
    '多角色不串脸',
    forModels(
      '每个角色只对应自己的参考图，各自保留五官、发型和服装。不要混合或互换角色的特征，也不要增减人数。',
      "Match each character to their own reference only, with their own face, hair and clothing. Don't blend or swap features, and don't add or drop anyone.",
    ),
  ],
  'realistic-skin': [
    '真实皮肤质感',
    forModels(
      '保留真实的皮肤质感：可见的毛孔、细纹、绒毛和自然的肤色变化。不要磨皮，避免塑料感和油光。',
      'Keep real skin texture, with visible pores, fine lines, soft facial hair and natural changes of tone. No smoothing, plastic look or oily shine.',
    ),
  ],
  'clean-render': [
    '画面干净降噪',
    forModels(
      '画面干净通透，边缘清晰，明暗过渡平滑。去除噪点、色带和压缩痕迹，同时保留材质细节，不要过度锐化。',
      'Render a clean image with crisp edges and smooth gradients. Remove noise, banding and compression artifacts, but keep material detail and avoid oversharpening.',
    ),
  ],
  'color-grade-ref': [
    '只参考色调',
    forModels(
      '只借用参考图的色调、对比度和光线氛围。不要沿用其中的人物、物体、场景或构图。',
      "Borrow only the color, contrast and mood of light from the reference. Don't reuse its people, objects, setting or composition.",
    ),
  ],
  'physical-motion': [
    '真实物理运动',
    forModels(
      '所有运动符合重力、惯性和碰撞规律，头发、布料和液体自然跟随。不要漂浮、滑步、穿模或突然变形。',
      'All motion follows gravity, inertia and collisions, and hair, cloth and liquids follow naturally. Nothing floats, slides, passes through things or suddenly changes shape.',
    ),
  ],
  'stable-camera': [
    '镜头稳定不抖',
    forModels(
      '镜头像架在三脚架上一样稳定，地平线保持水平。不要抖动、漂移、突然变焦或跳切。',
      'Keep the camera as steady as on a tripod, with a level horizon. No shake, drift, sudden zooms or jump cuts.',
    ),
  ],
  'push-in': [
    '镜头缓慢推近',
    forModels(
      '镜头从中景缓慢匀速推近到特写，主体始终清晰并位于画面中心，一镜到底。',
      'Push in slowly and evenly from a medium shot to a close-up in a single take, keeping the subject sharp and centered.',
    ),
  ],
  orbit: [
    '环绕主体运镜',
    forModels(
      '镜头以主体为中心平稳环绕，距离和高度不变。主体外观保持一致，背景产生自然的视差。',
      'Orbit smoothly around the subject at a constant distance and height. The subject keeps its look while the background shifts with natural parallax.',
    ),
  ],
  'depth-video-ref': [
    '视频动作参考',
    forModels(
      '只沿用参考视频中的动作、节奏和运镜。人物外观、服装、场景和画风以参考图和提示词为准。',
      'Take only the movement, timing and camera work from the reference video. Characters, clothing, setting and style follow the reference images and the prompt.',
    ),
  ],
  'outfit-swap': [
    '角色换装',
    forModels(
      '把图 1 中角色的服装换成图 2 的服装，还原其款式、颜色和面料。角色的面部、发型、姿势和背景保持不变。',
      'Dress the character of image 1 in the outfit of image 2, true to its cut, color and fabric. Keep the face, hair, pose and background unchanged.',
    ),
  ],
  'product-fidelity': [
    '产品精准还原',
    forModels(
      '产品的外形、比例、材质、颜色、标志和包装文字与参考图完全一致。不要增加、删减或改动任何部件。',
      "Keep the product's shape, proportions, material, color, logo and label text exactly as in the reference. Don't add, remove or redesign any part.",
    ),
  ],
  perspective: [
    '空间透视正确',
    forModels(
      '整个画面使用统一的视平线和消失点，近大远小，比例合理。人物和物体稳稳落地，遮挡和投影方向正确。',
      'Use one horizon and consistent vanishing points, with believable scale at every distance. People and objects rest on the ground, with correct overlaps and shadows.',
    ),
  ],
  hands: [
    '手部结构正确',
    forModels(
      '每只手有五根手指，关节和比例自然，握持动作与物体贴合。不要多指、缺指、粘连或反向弯曲。',
      'Each hand has five fingers with natural joints and proportions, and grips objects convincingly. No extra, missing, fused or backward-bent fingers.',
    ),
  ],
  'exact-text': [
    '画面文字准确',
    forModels(
      '画面中只出现文字“XXX”，逐字准确、清晰可读。不要错字、漏字或任何其他文字。',
      'Show only the text “XXX”, spelled exactly and easy to read. No wrong or missing letters, and no other text.',
    ),
  ],
  'local-edit': [
    '只改指定区域',
    forModels(
      '只修改指定的区域，让边缘、光影和质感与周围自然衔接。其余内容、构图和颜色保持原样。',
      'Change only the specified area, blending its edges, light and texture with what surrounds it. Leave all other content, composition and color as they are.',
    ),
  ],
  'background-music': [
    '纯音乐配乐',
    forModels(
      '配上与画面情绪和节奏相符的纯音乐。不要人声、歌词、对白或旁白。',
      'Add instrumental music that fits the mood and pace of the picture. No vocals, lyrics, dialogue or voice-over.',
    ),
  ],
}
