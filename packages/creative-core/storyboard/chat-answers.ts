// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'

const GREETING =
  /^((sure|certainly|of course|absolutely|great|好的|当然|没问题)\s*[!,.！，。]\s*)?(here('s|’s| is| are)|以下|下面).*([:：](?=\n|$)|storyboard.*|shot list.*|分镜.*)/i
const OFFER =
  /^(?=.*(changes|adjust|tweak|refine|revise|version|prompts?|storyboard|调整|修改|版本|提示词|分镜))(let me know if|would you like me to|want me to|if you.* I can|.*(告诉我|需要我|我可以)).*$/i

/** A chat model may speak of its answer in the first line and in the last paragraph. All else belongs to the film. */
export const withoutGreetings = (blocks: readonly DocumentBlock[]) =>
  blocks.flatMap((block, index) => {
    if (index && index === blocks.length - 1 && OFFER.test(block.text)) return []
    return index ? block : { ...block, text: block.text.replace(GREETING, '') }
  })
